// What board/video/codec.h offers, over libavcodec and ZXing.
#include "board/video/codec.h"

#include "board/codec/codes.h"
#include "board/codec/decoder.h"
#include "board/codec/encoder.h"
#include "board/codec/sound.h"
#include "board/memory/clock.h"

extern "C" {
#include <libavutil/aes.h>
#include <libavutil/log.h>
#include <libavutil/mem.h>
}

namespace {

// Holds no state of its own: each make function returns a new object that belongs to the caller.
class AvCodecs : public board::Codecs {
public:
    std::unique_ptr<board::Decoder> makeDecoder(board::Codec codec) override
    {
        return std::make_unique<board::AvDecoder>(codec);
    }
    std::unique_ptr<board::Encoder> makeEncoder(const board::EncoderSettings &settings) override
    {
        return std::make_unique<board::AvEncoder>(settings);
    }
    std::unique_ptr<board::SoundCoder>
    makeSoundCoder(const board::SoundCoderSettings &settings) override
    {
        if (settings.isEncoder)
            return std::make_unique<board::AvSoundEncoder>(settings);
        return std::make_unique<board::AvSoundDecoder>(settings);
    }

    // AES with a 128-bit key over blocks of 16 bytes, so 3 blocks read and write 48 bytes. Without
    // an initial vector each block is coded independently of the others. The direction goes to
    // both calls, since the key schedule depends on it too.
    void codeBlocks(const u8 key[16], bool decrypts, const u8 *in, u8 *out, u32 blocks) override
    {
        AVAES *cipher = av_aes_alloc();
        av_aes_init(cipher, key, 128, decrypts);
        av_aes_crypt(cipher, out, in, blocks, nullptr, decrypts);
        av_free(cipher);
    }

    std::vector<board::FoundCode> findCodes(const board::Plane &luma) override
    {
        std::lock_guard guard(board::exitLock);
        // The namespace is needed: a bare findCodes would name this method and call itself without
        // end.
        return board::findCodes(luma);
    }
    board::CodeSquares drawCode(const std::string &text) override { return board::drawCode(text); }
};

} // namespace

// C linkage keeps the plain name that codec.cpp looks up with dlsym(). The object is held there by
// a static reference and is not deleted.
extern "C" board::Codecs *makeCodecs()
{
    av_log_set_level(AV_LOG_QUIET);
    return new AvCodecs;
}
