// Owners of the codec libraries' objects.
#pragma once

#include <memory>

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

} // namespace board
