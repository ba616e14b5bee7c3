// Encoding with libavcodec.
#include "board/codec/encoder.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

#include "picture/colour_pixel.h"

extern "C" {
#include <libavutil/opt.h>
}

namespace board {
namespace {

struct Option {
    const char *name;
    const char *value;
};

// The encoder's name in libavcodec, the pixel format it is fed with, and its private options.
struct Coder {
    const char *name;
    AVPixelFormat format;
    std::initializer_list<Option> options;
};

// The coders are static because the reference and the arrays behind the option lists must outlive
// the call.
const Coder &coderOf(Codec codec)
{
    static const Coder jpeg = {"mjpeg", AV_PIX_FMT_YUVJ420P, {{"huffman", "default"}}};
    // Without scene cuts, key frames come when asked for, and forced-idr makes each of them a
    // point where a decoder can start. Zero latency lets encode() fetch a packet right after each
    // frame.
    static const Coder h264 = {"libx264",
                               AV_PIX_FMT_NV12,
                               {{"profile", "baseline"},
                                {"preset", "ultrafast"},
                                {"tune", "zerolatency"},
                                {"forced-idr", "1"},
                                {"x264-params", "sliced-threads=0:slices=1:scenecut=0"}}};
    // The parameter sets are repeated with each key frame, so that decoding can begin at any of
    // them.
    static const Coder h265 = {"libx265",
                               AV_PIX_FMT_YUV420P,
                               {{"preset", "ultrafast"},
                                {"tune", "zerolatency"},
                                {"forced-idr", "1"},
                                {"x265-params", "repeat-headers=1:info=0:scenecut=0:bframes=0:"
                                                "open-gop=0:frame-threads=1:pools=8:"
                                                "log-level=none"}}};
    return codec == Codec::H264 ? h264 : codec == Codec::H265 ? h265 : jpeg;
}

/** The codec's own scale, on which 1 is the finest. */
int jpegQuantiser(u32 quality)
{
    // Both branches meet at 8: quality 49 gives 400 / 49 = 8 and quality 50 gives 50 / 6 = 8.
    // Quality 100 gives 0, raised to 1; quality 0 is taken as 1, and its 400 is cut to 31.
    return std::clamp<int>(quality < 50 ? 400 / std::max(quality, 1U) : (100 - quality) / 6, 1, 31);
}

// Goes line by line because the strides of the two sides may differ.
void copyLines(const Plane &plane, u8 *data, int stride)
{
    for (u32 y = 0; y < plane.height; y++)
        memcpy(data + stride * y, plane.line(y), plane.width * plane.pixelBytes);
}

} // namespace

AvEncoder::AvEncoder(const EncoderSettings &settings)
    : frame_(av_frame_alloc()), packet_(av_packet_alloc())
{
    const Coder &coder = coderOf(settings.codec);
    context_.reset(avcodec_alloc_context3(avcodec_find_encoder_by_name(coder.name)));
    context_->width = settings.width;
    context_->height = settings.height;
    context_->pix_fmt = coder.format;
    // One tick is one frame, which is why encode() raises pts by 1.
    context_->time_base = {1, int(settings.frameRate)};
    context_->thread_count = 1;
    if (settings.codec == Codec::Jpeg) {
        // The library's default minimum of 2 would keep the finest quantiser out of reach.
        context_->qmin = 1;
        context_->flags |= AV_CODEC_FLAG_QSCALE | AV_CODEC_FLAG_BITEXACT; // no comment in the file
    } else {
        context_->gop_size = INT32_MAX; // key frames come on request
        context_->level = settings.codec == Codec::H264 ? 50 : context_->level;
        context_->bit_rate = context_->rc_max_rate = settings.bitRate;
        // A quarter of a second: 2000000 bits per second give a buffer of 500000 bits.
        context_->rc_buffer_size = settings.bitRate / 4;
        context_->qmin = settings.smallestQp;
        context_->qmax = settings.largestQp;
    }
    // Private options must be set before avcodec_open2(), which reads them.
    for (const Option &option : coder.options)
        av_opt_set(context_->priv_data, option.name, option.value, 0);
    avcodec_open2(context_.get(), nullptr, nullptr);

    frame_->width = settings.width;
    frame_->height = settings.height;
    frame_->format = context_->pix_fmt;
    // Quality is given in lambda units: quality 75 gives quantiser 4, times 118 is 472. It takes
    // effect through the QSCALE flag, which only JPEG sets.
    frame_->quality = jpegQuantiser(settings.quality) * FF_QP2LAMBDA;
    frame_->pts = 0;
    av_frame_get_buffer(frame_.get(), 0);
}

// The returned bytes lie in packet_ and hold until the next call; the span is empty if coding
// failed.
std::span<const u8> AvEncoder::encode(const Picture &nv12, bool isKey)
{
    // The encoder may still hold a reference to the last picture's buffer; then the frame gets a
    // new one instead of overwriting it.
    av_frame_make_writable(frame_.get());
    const Plane &pairs = nv12.planes[1];
    copyLines(nv12.planes[0], frame_->data[0], frame_->linesize[0]);
    // JPEG and H.265 take separate planes, so the interleaved pairs are split for them.
    if (frame_->format == AV_PIX_FMT_NV12)
        copyLines(pairs, frame_->data[1], frame_->linesize[1]);
    else
        dsp::copyPairs(dsp::nv12Chroma<const u8>(pairs.data, pairs.stride),
                       dsp::planarChroma(frame_->data[1], frame_->data[2], frame_->linesize[1]),
                       pairs.width, pairs.height);
    // NONE leaves the choice of type to the encoder.
    frame_->pict_type = isKey ? AV_PICTURE_TYPE_I : AV_PICTURE_TYPE_NONE;

    av_packet_unref(packet_.get());
    bool isCoded = avcodec_send_frame(context_.get(), frame_.get()) == 0 &&
                   avcodec_receive_packet(context_.get(), packet_.get()) == 0;
    // Advances after a failure too, so that no time stamp is used twice.
    frame_->pts++;
    return isCoded ? std::span<const u8>(packet_->data, size_t(packet_->size))
                   : std::span<const u8>();
}

} // namespace board
