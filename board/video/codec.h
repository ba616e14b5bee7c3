// Picture, video and sound coding of the simulated units, the cipher of the crypto engine, and 2D
// codes. libavcodec, libavutil and ZXing do the work, in a library that is loaded with its first
// use.
#pragma once

#include <memory>
#include <span>

#include "board/analytics/code.h"
#include "board/audio/sound_coder.h"
#include "board/memory/picture.h"
#include "dsp/types.h"

namespace board {

enum class Codec { Jpeg, Png, H264, H265 };

struct DecodedPicture {
    /** SOC_FORMAT_I420 or SOC_FORMAT_GREY, its sides rounded down to even numbers. */
    Picture picture;
    u64 timeUs;
    /** Of a JPEG that was cut short: how much of the picture came out before the end. */
    u32 decodedPercent;
};

class Decoder {
public:
    virtual ~Decoder() = default;

    /** Takes one coded picture; false when it cannot be decoded. */
    virtual bool push(std::span<const u8> data, u64 timeUs) = 0;

    /** The next picture in the order of showing, valid until the next call; nullptr for none yet.
     */
    virtual const DecodedPicture *pull() = 0;
};

struct EncoderSettings {
    Codec codec;
    u32 width;
    u32 height;
    u32 quality = 0; // of a JPEG, 1 to 100

    // Of films.
    u32 frameRate = 25;
    u32 bitRate = 0;
    u32 smallestQp = 0;
    u32 largestQp = 51;

    bool operator==(const EncoderSettings &) const = default;
};

class Encoder {
public:
    virtual ~Encoder() = default;

    /**
     * Codes an NV12 picture of the encoder's size; the bytes stay until the next call. The first
     * picture of a film is a key frame, all others only on request.
     */
    virtual std::span<const u8> encode(const Picture &nv12, bool isKey = false) = 0;
};

class Codecs {
public:
    virtual ~Codecs() = default;
    virtual std::unique_ptr<Decoder> makeDecoder(Codec codec) = 0;
    virtual std::unique_ptr<Encoder> makeEncoder(const EncoderSettings &settings) = 0;
    virtual std::unique_ptr<SoundCoder> makeSoundCoder(const SoundCoderSettings &settings) = 0;

    /** Codes whole blocks of 16 bytes with AES-128, each for itself; both places may be one. */
    virtual void codeBlocks(const u8 key[16], bool decrypts, const u8 *in, u8 *out, u32 blocks) = 0;

    /** The 2D codes of a picture, at most ten; no bar codes. */
    virtual std::vector<FoundCode> findCodes(const Plane &luma) = 0;
    virtual CodeSquares drawCode(const std::string &text) = 0;
};

Codecs &codecs();

/** Copies a decoded picture into an NV12 one of its size. */
void copyToNv12(const Picture &decoded, const Picture &nv12);

} // namespace board
