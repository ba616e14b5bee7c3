// A frame of talk, 40 ms of G.711 in both directions, against libavcodec.
extern "C" {
#include <libavcodec/avcodec.h>
}

#include <vector>

#include "audio/codec/g711.h"
#include "bench/bench.h"
#include "dsp/codec.h"

namespace {

// Times G.711 encoding and decoding against libavcodec, for the mu and the A law. compareLaw
// treats one law in both directions, and the order matters: the encoding laps leave the coded
// bytes and the packet that the decoding laps then read. At 8000 samples a second, 320 samples
// last 40 ms.
constexpr int samples = 320;

AVCodecContext *open(const AVCodec *codec)
{
    AVCodecContext *context = avcodec_alloc_context3(codec);
    context->sample_rate = 8000;
    context->sample_fmt = AV_SAMPLE_FMT_S16;
    av_channel_layout_default(&context->ch_layout, 1);
    // The codec was given when the context was allocated, so it need not be named again.
    avcodec_open2(context, nullptr, nullptr);
    return context;
}

void compareLaw(u32 type, AVCodecID id, const char *encoding, const char *decoding)
{
    AVCodecContext *encoder = open(avcodec_find_encoder(id));
    AVFrame *frame = av_frame_alloc();
    frame->nb_samples = samples;
    frame->format = AV_SAMPLE_FMT_S16;
    av_channel_layout_copy(&frame->ch_layout, &encoder->ch_layout);
    // The buffer is sized from the sample count, format and channel layout, which therefore have
    // to be set before.
    av_frame_get_buffer(frame, 0);
    auto *talk = reinterpret_cast<i16 *>(frame->data[0]);
    for (int i = 0; i < samples; i++)
        talk[i] = i16(i * i * 40503);

    AVPacket *packet = av_packet_alloc();
    // G.711 codes each sample as one byte.
    std::vector<u8> coded(samples);
    bench::compare(
        encoding, [&] { G711ENC_Encode(type, samples, talk, coded.data()); }, "libavcodec",
        [&] {
            avcodec_send_frame(encoder, frame);
            avcodec_receive_packet(encoder, packet);
        });

    AVCodecContext *decoder = open(avcodec_find_decoder(id));
    std::vector<i16> decoded(samples);
    bench::compare(
        decoding, [&] { G711DEC_Decode(type, samples, decoded.data(), coded.data()); },
        "libavcodec",
        [&] {
            avcodec_send_packet(decoder, packet);
            // Receiving first releases what the frame held, so talk must not be used from here on.
            avcodec_receive_frame(decoder, frame);
        });

    avcodec_free_context(&encoder);
    avcodec_free_context(&decoder);
    av_packet_free(&packet);
    av_frame_free(&frame);
}

} // namespace

BENCH(G711)
{
    compareLaw(AUDIO_ENC_TYPE_G711U, AV_CODEC_ID_PCM_MULAW, "40 ms to G.711 (mu)",
               "40 ms from G.711 (mu)");
    compareLaw(AUDIO_ENC_TYPE_G711A, AV_CODEC_ID_PCM_ALAW, "40 ms to G.711 (A)",
               "40 ms from G.711 (A)");
}
