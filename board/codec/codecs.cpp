// What board/codec.h offers, over libavcodec.
#include "board/codec.h"

#include "board/codec/decoder.h"
#include "board/codec/encoder.h"

extern "C" {
#include <libavutil/log.h>
}

namespace {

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
};

} // namespace

extern "C" board::Codecs *makeCodecs()
{
    av_log_set_level(AV_LOG_QUIET);
    return new AvCodecs;
}
