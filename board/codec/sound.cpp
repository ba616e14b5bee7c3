// Coding and decoding of sound with libavcodec.
#include "board/codec/sound.h"

#include <algorithm>
#include <cmath>
#include <cstring>

extern "C" {
#include <libavutil/opt.h>
}

namespace board {
namespace {

struct Coder {
    SoundCodec codec;
    AVCodecID id;
    const char *encoder;
    // Samples per channel in one frame.
    int frameSamples;
    int bitRate;
    int codeBits; // of a sample, where the decoder must be told
};

// The values of G726 belong together: 16000 bits per second at 8000 samples per second are 2 bits
// per sample, so 320 samples make 80 bytes.
constexpr Coder coders[] = {
    {SoundCodec::G722, AV_CODEC_ID_ADPCM_G722, "g722", 640, 64000, 0},
    {SoundCodec::G726, AV_CODEC_ID_ADPCM_G726LE, "g726le", 320, 16000, 2},
    {SoundCodec::Aac, AV_CODEC_ID_AAC, "aac", 1024, 16000, 0},
    {SoundCodec::Mp3, AV_CODEC_ID_MP3, "libmp3lame", 1152, 128000, 0},
};

// The result of the search is used without a check, so every SoundCodec needs its row in the
// table.
const Coder &coderOf(SoundCodec codec)
{
    return *std::ranges::find(coders, codec, &Coder::codec);
}

// The coders take and give either 16-bit samples as they are, or a plane of floats per channel.
constexpr float fullScale = 32768;

// Valid only for planar float frames, where each channel has a plane of its own.
float *planeOf(const AVFrame &frame, int channel)
{
    return reinterpret_cast<float *>(frame.extended_data[channel]);
}

} // namespace

AvSoundEncoder::AvSoundEncoder(const SoundCoderSettings &settings)
    : frame_(av_frame_alloc()), packet_(av_packet_alloc())
{
    const Coder &coder = coderOf(settings.codec);
    const AVCodec *codec = avcodec_find_encoder_by_name(coder.encoder);
    context_.reset(avcodec_alloc_context3(codec));
    if (settings.codec == SoundCodec::Mp3) // each frame gives one back, whatever its bit rate
        av_opt_set_int(context_->priv_data, "reservoir", 0, 0);
    context_->sample_rate = settings.sampleRate;
    // A bit rate of 0 in the settings selects the one from the table.
    context_->bit_rate = settings.bitRate ? settings.bitRate : coder.bitRate;
    context_->frame_size = coder.frameSamples;
    // Whatever does not list interleaved 16-bit samples first gets planar floats; code() can fill
    // just these two layouts.
    context_->sample_fmt =
        codec->sample_fmts[0] == AV_SAMPLE_FMT_S16 ? AV_SAMPLE_FMT_S16 : AV_SAMPLE_FMT_FLTP;
    av_channel_layout_default(&context_->ch_layout, settings.channels);
    if (settings.codec == SoundCodec::Aac) {
        // With a bit rate it would save up for single frames, and its slow search wavers on a tone.
        constexpr double quality = 0.5;
        av_opt_set(context_->priv_data, "aac_coder", "fast", 0);
        // This flag switches from bit rate to constant quality; 0.5 becomes 59 in lambda units.
        context_->flags |= AV_CODEC_FLAG_QSCALE;
        context_->global_quality = static_cast<int>(quality * FF_QP2LAMBDA);
    }
    avcodec_open2(context_.get(), nullptr, nullptr);

    // An encoder may set its own frame size while opening. MP3 at low sample rates has frames of
    // 576 samples, so the smaller number replaces the table's 1152.
    frame_->nb_samples = std::min(context_->frame_size, coder.frameSamples);
    frame_->format = context_->sample_fmt;
    av_channel_layout_copy(&frame_->ch_layout, &context_->ch_layout);
    av_frame_get_buffer(frame_.get(), 0);
    // Feeds one frame of silence, 2048 bytes for a single channel, so that the caller's first
    // frame already gives a packet. It has to come last, as code() needs the open context and the
    // frame's buffer.
    if (settings.codec == SoundCodec::Aac) // its first frame gives nothing back
        code(std::vector<u8>(coder.frameSamples * sizeof(i16)));
}

std::span<const u8> AvSoundEncoder::code(std::span<const u8> samples)
{
    int channels = frame_->ch_layout.nb_channels;
    // Takes exactly one frame and collects no partial ones: G722 with one channel needs 640
    // samples, which are 1280 bytes. Any other size gives an empty result and leaves the encoder
    // untouched.
    if (samples.size() != frame_->nb_samples * channels * sizeof(i16))
        return {};
    // The encoder may still refer to the buffer of the previous frame.
    av_frame_make_writable(frame_.get());
    if (frame_->format == AV_SAMPLE_FMT_S16) {
        memcpy(frame_->data[0], samples.data(), samples.size());
    } else {
        // Takes the interleaved samples apart into one plane per channel, scaled to -1 up to just
        // below 1: -16384 becomes -0.5.
        auto *in = reinterpret_cast<const i16 *>(samples.data());
        for (int i = 0; i < frame_->nb_samples; i++)
            for (int channel = 0; channel < channels; channel++)
                planeOf(*frame_, channel)[i] = *in++ / fullScale;
    }

    av_packet_unref(packet_.get());
    bool isCoded = avcodec_send_frame(context_.get(), frame_.get()) == 0 &&
                   avcodec_receive_packet(context_.get(), packet_.get()) == 0;
    // Points into packet_, so the bytes hold until the next call.
    return isCoded ? std::span<const u8>(packet_->data, size_t(packet_->size))
                   : std::span<const u8>();
}

AvSoundDecoder::AvSoundDecoder(const SoundCoderSettings &settings)
    : frame_(av_frame_alloc()), channels_(settings.channels)
{
    const Coder &coder = coderOf(settings.codec);
    context_.reset(avcodec_alloc_context3(avcodec_find_decoder(coder.id)));
    // G726 data does not tell its code size, so the decoder needs the 2 from the table; the other
    // codecs pass 0.
    context_->bits_per_coded_sample = coder.codeBits;
    av_channel_layout_default(&context_->ch_layout, settings.channels);
    avcodec_open2(context_.get(), nullptr, nullptr);
}

std::span<const u8> AvSoundDecoder::code(std::span<const u8> frame)
{
    // Without a buffer of its own the packet is copied, with the room that the decoder reads over.
    AvPacket packet(av_packet_alloc());
    packet->data = const_cast<u8 *>(frame.data());
    packet->size = int(frame.size());
    // Empty input is turned away first, because a packet without data tells the decoder that the
    // stream has ended.
    if (frame.empty() || avcodec_send_packet(context_.get(), packet.get()) != 0 ||
        avcodec_receive_frame(context_.get(), frame_.get()) != 0)
        return {};

    // The output has no more channels than the settings ask for, even if the stream carries more.
    int channels = std::min(frame_->ch_layout.nb_channels, channels_);
    samples_.resize(size_t(frame_->nb_samples) * channels);
    if (frame_->format == AV_SAMPLE_FMT_S16) {
        memcpy(samples_.data(), frame_->data[0], samples_.size() * sizeof(i16));
    } else {
        i16 *out = samples_.data();
        // Interleaves the planes again. Clamping is needed at the top: 1.0 becomes 32768, one more
        // than an i16 holds, and is cut to 32767.
        for (int i = 0; i < frame_->nb_samples; i++)
            for (int channel = 0; channel < channels; channel++)
                *out++ = std::clamp(std::lrintf(planeOf(*frame_, channel)[i] * fullScale),
                                    long(INT16_MIN), long(INT16_MAX));
    }
    // Points into samples_, which the next call overwrites.
    return {reinterpret_cast<const u8 *>(samples_.data()), samples_.size() * sizeof(i16)};
}

} // namespace board
