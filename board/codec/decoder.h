// Decoding with libavcodec.
#pragma once

#include <memory>

#include "board/codec.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

namespace board {

/** Frees an object with the function of its library, which takes its address or the object. */
template <auto release>
struct AvRelease {
    template <typename T>
    void operator()(T *object) const
    {
        if constexpr (std::is_invocable_v<decltype(release), T **>)
            release(&object);
        else
            release(object);
    }
};

using AvContext = std::unique_ptr<AVCodecContext, AvRelease<avcodec_free_context>>;
using AvFrame = std::unique_ptr<AVFrame, AvRelease<av_frame_free>>;
using AvPacket = std::unique_ptr<AVPacket, AvRelease<av_packet_free>>;
using AvScaler = std::unique_ptr<SwsContext, AvRelease<sws_freeContext>>;

class AvDecoder : public Decoder {
public:
    explicit AvDecoder(Codec codec);

    bool push(std::span<const u8> data, u64 timeUs) override;
    const DecodedPicture *pull() override;

private:
    bool convert();

    Codec codec_;
    AvContext context_;
    AvFrame frame_;
    AvFrame converted_;
    DecodedPicture picture_ = {};
};

} // namespace board
