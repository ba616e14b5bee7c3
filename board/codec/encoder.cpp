// Encoding with libavcodec.
#include "board/codec/encoder.h"

#include <algorithm>
#include <cstring>

extern "C" {
#include <libavutil/opt.h>
}

namespace board {
namespace {

/** The codec's own scale, on which 1 is the finest. */
int quantiser(u32 quality)
{
    return std::clamp<int>(quality < 50 ? 400 / std::max(quality, 1U) : (100 - quality) / 6, 1, 31);
}

void splitChroma(const Plane &chroma, const AVFrame &frame)
{
    for (u32 y = 0; y < chroma.height; y++) {
        const u8 *pairs = chroma.line(y);
        u8 *u = frame.data[1] + frame.linesize[1] * y;
        u8 *v = frame.data[2] + frame.linesize[2] * y;
        for (u32 x = 0; x < chroma.width; x++) {
            u[x] = pairs[2 * x];
            v[x] = pairs[2 * x + 1];
        }
    }
}

} // namespace

AvEncoder::AvEncoder(const EncoderSettings &settings)
    : context_(avcodec_alloc_context3(avcodec_find_encoder(AV_CODEC_ID_MJPEG))),
      frame_(av_frame_alloc()), packet_(av_packet_alloc())
{
    context_->width = settings.width;
    context_->height = settings.height;
    context_->pix_fmt = AV_PIX_FMT_YUVJ420P;
    context_->time_base = {1, 25};
    context_->thread_count = 1;
    context_->qmin = 1;
    context_->flags |= AV_CODEC_FLAG_QSCALE | AV_CODEC_FLAG_BITEXACT; // no comment in the file
    av_opt_set(context_->priv_data, "huffman", "default", 0);
    avcodec_open2(context_.get(), nullptr, nullptr);

    frame_->width = settings.width;
    frame_->height = settings.height;
    frame_->format = context_->pix_fmt;
    frame_->quality = quantiser(settings.quality) * FF_QP2LAMBDA;
    av_frame_get_buffer(frame_.get(), 0);
}

std::span<const u8> AvEncoder::encode(const Picture &nv12)
{
    av_frame_make_writable(frame_.get());
    const Plane &luma = nv12.planes[0];
    for (u32 y = 0; y < luma.height; y++)
        memcpy(frame_->data[0] + frame_->linesize[0] * y, luma.line(y), luma.width);
    splitChroma(nv12.planes[1], *frame_);

    av_packet_unref(packet_.get());
    if (avcodec_send_frame(context_.get(), frame_.get()) != 0 ||
        avcodec_receive_packet(context_.get(), packet_.get()) != 0)
        return {};
    return {packet_->data, size_t(packet_->size)};
}

} // namespace board
