// Reads packed streams back with libavformat, which knows nothing of this library.
#pragma once

#include <span>
#include <vector>

#include "dsp/codec.h"
#include "dsp/types.h"

namespace test {

struct StreamPacket {
    bool isVideo;
    u32 streamId; // of a program stream, such as 0xE0
    i64 pts;      // 90 kHz, or -1
    std::vector<u8> data;
};

struct DecodedPicture {
    u32 width;
    u32 height;
    i64 pts;
    std::vector<u8> luma; // rows without padding
    std::vector<u8> blue; // the first chroma plane, of half the width and height
};

/** A BMP file, top row first. */
struct BmpPicture {
    u32 width;
    u32 height;
    std::vector<u32> pixels; // 0xAARRGGBB; of files without alpha AA counts for nothing
};

/** An MP4 film, or a wave file. */
struct Film {
    struct Track {
        u32 length; // milliseconds from the film's start to the track's end
        u32 width;
        u32 height;
        u32 sampleRate;
    };
    std::vector<Track> tracks;
    std::vector<StreamPacket> packets; // streamId is the track's, NAL units have start codes
};

class StreamReader {
public:
    virtual ~StreamReader() = default;

    /** Overwrites the frame number in each pack header, which others take for a start code. */
    virtual std::vector<StreamPacket> readProgramStream(std::span<const u8> stream) = 0;

    /** Video packets as the pools hold them, each behind its 4-byte prefix. */
    virtual std::vector<StreamPacket> readRtp(std::span<const u8> packets,
                                              VIDEO_ENC_TYPE codec) = 0;
    /** The same for A-law. */
    virtual std::vector<StreamPacket> readRtpSound(std::span<const u8> packets) = 0;

    virtual Film readFilm(std::span<const u8> file) = 0;

    /** Deciphers blocks of 16 bytes, each for itself (AES-128), in place. */
    virtual void decipher(const u8 key[16], std::span<u8> blocks) = 0;

    virtual std::vector<DecodedPicture> decode(const std::vector<StreamPacket> &packets,
                                               VIDEO_ENC_TYPE codec) = 0;

    virtual BmpPicture decodeBmp(std::span<const u8> file) = 0;
};

StreamReader &streamReader();

/** All payload bytes of the video packets, or of the others. */
std::vector<u8> joinPackets(const std::vector<StreamPacket> &packets, bool isVideo = true);

} // namespace test
