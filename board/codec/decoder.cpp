// Decoding with libavcodec.
#include "board/codec/decoder.h"

#include <cstring>

#include "picture/colour_pixel.h"

namespace board {
namespace {

constexpr AVCodecID codecId(Codec codec)
{
    switch (codec) {
    case Codec::Jpeg:
        return AV_CODEC_ID_MJPEG;
    case Codec::Png:
        return AV_CODEC_ID_PNG;
    case Codec::H264:
        return AV_CODEC_ID_H264;
    case Codec::H265:
        return AV_CODEC_ID_HEVC;
    }
    return AV_CODEC_ID_NONE;
}

// --- How much of a JPEG was decoded ------------------------------------------------------------

constexpr int blockSize = 8;

constexpr u8 unpainted[blockSize] = {0, 255, 0, 255, 0, 255, 0, 255}; // no picture looks like this

/** The first line of the last block of a row of blocks. */
u8 *lastBlock(const AVFrame &frame, int row)
{
    int column = (frame.width - 1) / blockSize * blockSize;
    return frame.data[0] + ptrdiff_t(frame.linesize[0]) * row * blockSize + column;
}

int blockRows(const AVFrame &frame)
{
    return (frame.height + blockSize - 1) / blockSize;
}

/** Marks the end of each row of blocks, to see afterwards how far the decoder has come. */
int getMarkedBuffer(AVCodecContext *context, AVFrame *frame, int flags)
{
    int result = avcodec_default_get_buffer2(context, frame, flags);
    for (int row = 0; result >= 0 && row < blockRows(*frame); row++)
        memcpy(lastBlock(*frame, row), unpainted, blockSize);
    return result;
}

/** Counts the rows that were painted to their end, and takes the marks out of the others. */
u32 decodedPercent(const AVFrame &frame)
{
    u32 painted = 0;
    for (int row = 0; row < blockRows(frame); row++) {
        if (memcmp(lastBlock(frame, row), unpainted, blockSize) != 0)
            painted++;
        else
            memset(lastBlock(frame, row), 0, blockSize);
    }
    return painted * 100 / blockRows(frame);
}

// --- Formats -----------------------------------------------------------------------------------

bool isPlanar420(const AVFrame &frame)
{
    return frame.format == AV_PIX_FMT_YUV420P || frame.format == AV_PIX_FMT_YUVJ420P;
}

Plane planeOf(const AVFrame &frame, int index, u32 width, u32 height)
{
    return {frame.data[index], width, height, u32(frame.linesize[index]), 1};
}

Picture describe(const AVFrame &frame)
{
    Picture picture = {};
    picture.width = frame.width & ~1;
    picture.height = frame.height & ~1;
    picture.planes[0] = planeOf(frame, 0, picture.width, picture.height);
    picture.format = SOC_FORMAT_GREY;
    if (isPlanar420(frame)) {
        picture.format = SOC_FORMAT_I420;
        for (int i : {1, 2})
            picture.planes[i] = planeOf(frame, i, picture.width / 2, picture.height / 2);
    }
    return picture;
}

/** Brings full-scale grey into the limited range of pictures that come from red, green and blue. */
void limitLuma(const AVFrame &frame)
{
    for (int y = 0; y < frame.height; y++) {
        u8 *line = frame.data[0] + ptrdiff_t(frame.linesize[0]) * y;
        for (int x = 0; x < frame.width; x++)
            line[x] = dsp::lumaOf({line[x], line[x], line[x]});
    }
}

} // namespace

AvDecoder::AvDecoder(Codec codec)
    : codec_(codec), context_(avcodec_alloc_context3(avcodec_find_decoder(codecId(codec)))),
      frame_(av_frame_alloc()), converted_(av_frame_alloc())
{
    context_->thread_count = 1;
    context_->flags |= AV_CODEC_FLAG_LOW_DELAY;
    if (codec == Codec::Jpeg)
        context_->get_buffer2 = getMarkedBuffer;
    avcodec_open2(context_.get(), nullptr, nullptr);
}

bool AvDecoder::push(std::span<const u8> data, u64 timeUs)
{
    // Without a buffer of its own the packet is copied, with the room that the decoder reads over.
    AvPacket packet(av_packet_alloc());
    packet->data = const_cast<u8 *>(data.data());
    packet->size = int(data.size());
    packet->pts = i64(timeUs);
    return !data.empty() && avcodec_send_packet(context_.get(), packet.get()) == 0;
}

const DecodedPicture *AvDecoder::pull()
{
    if (avcodec_receive_frame(context_.get(), frame_.get()) != 0)
        return nullptr;
    picture_.decodedPercent = codec_ == Codec::Jpeg ? decodedPercent(*frame_) : 100;
    picture_.timeUs = u64(frame_->pts);

    bool isUsable =
        isPlanar420(*frame_) || (codec_ == Codec::Jpeg && frame_->format == AV_PIX_FMT_GRAY8);
    if (!isUsable && !convert())
        return nullptr;
    picture_.picture = describe(isUsable ? *frame_ : *converted_);
    return &picture_;
}

/** Brings any other layout into planar 4:2:0. JPEG pictures keep their full scale. */
bool AvDecoder::convert()
{
    av_frame_unref(converted_.get());
    converted_->width = frame_->width;
    converted_->height = frame_->height;
    converted_->format = codec_ == Codec::Jpeg ? AV_PIX_FMT_YUVJ420P : AV_PIX_FMT_YUV420P;
    if (av_frame_get_buffer(converted_.get(), 0) != 0)
        return false;
    AvScaler scaler(sws_getContext(frame_->width, frame_->height, AVPixelFormat(frame_->format),
                                   converted_->width, converted_->height,
                                   AVPixelFormat(converted_->format),
                                   SWS_BILINEAR | SWS_ACCURATE_RND, nullptr, nullptr, nullptr));
    bool isDone =
        scaler && sws_scale(scaler.get(), frame_->data, frame_->linesize, 0, frame_->height,
                            converted_->data, converted_->linesize) == frame_->height;
    if (isDone && frame_->format == AV_PIX_FMT_MONOBLACK) // libswscale forgets it
        limitLuma(*converted_);
    return isDone;
}

} // namespace board
