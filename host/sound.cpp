// Talk-back carries G.711 with 8,000 Hz, unless the host asks for another codec.
#include "sound.h"

#include <atomic>
#include <cmath>
#include <iterator>
#include <numbers>
#include <span>

namespace {

constexpr u32 sampleRate = 8000;

struct WaveHeader {
    char riff[4] = {'R', 'I', 'F', 'F'};
    u32 riffLength;
    char wave[4] = {'W', 'A', 'V', 'E'};
    char format[4] = {'f', 'm', 't', ' '};
    u32 formatLength = 16;
    u16 coding = 1; // samples
    u16 channels = 1;
    u32 rate = sampleRate;
    u32 bytesPerSecond = sampleRate * 2;
    u16 bytesPerSample = 2;
    u16 bits = 16;
    char data[4] = {'d', 'a', 't', 'a'};
    u32 dataLength;
};
static_assert(sizeof(WaveHeader) == 44);

/** A sample of G.711, µ-law. */
i16 expand(u8 code)
{
    constexpr int bias = 0x84;
    const int bits = ~code;
    const int value = ((bits & 0x0F) << 3 | bias) << (bits >> 4 & 7);
    return bits & 0x80 ? bias - value : value - bias;
}

void write(FILE *file, std::span<const u8> talk)
{
    for (u8 code : talk) {
        const i16 sample = expand(code);
        fwrite(&sample, sizeof(sample), 1, file);
    }
}

} // namespace

Sound::Sound(DSP_INIT_PARA &para, const std::string &folder) : pool_(para.talkBackPool)
{
    if (!folder.empty())
        path_ = folder + "/talk.wav";
}

void Sound::ring()
{
    // Two seconds of "ding, dong". The library copies it.
    static i16 tone[2 * sampleRate];
    for (u32 i = 0; i < std::size(tone); i++) {
        const u32 hertz = i < sampleRate ? 660 : 520, strokeTime = i % sampleRate;
        const double loudness = 9000 * std::exp(-3.0 * strokeTime / sampleRate);
        tone[i] = loudness * std::sin(2 * std::numbers::pi * hertz * strokeTime / sampleRate);
    }
    AUDIO_PLAY_PRM clip = {};
    clip.audioBuf = tone;
    clip.audioDataLen = sizeof(tone);
    clip.sampleRate = sampleRate;
    clip.enType = AUDIO_CLIP_RAW;
    clip.audioPlayType = 1;
    const bool plays = SendCmdToDsp(HOST_CMD_START_AUDIO_PLAY_BACK, 0, 0, &clip) == 0;
    fprintf(stderr, "the ring tone %s\n", plays ? "plays" : "does not play");
}

void Sound::startTalk()
{
    AUDIO_ENABLE_PRM on = {1};
    isTalking_ = SendCmdToDsp(HOST_CMD_SET_TALKBACK, 0, 0, &on) == 0;
    if (!isTalking_)
        fprintf(stderr, "nobody can talk with the visitor\n");
}

void Sound::stopTalk()
{
    AUDIO_ENABLE_PRM off = {0};
    if (isTalking_)
        SendCmdToDsp(HOST_CMD_SET_TALKBACK, 0, 0, &off);
    drain();
    if (!file_)
        return;
    const u32 length = ftell(file_);
    WaveHeader header = {.riffLength = length - 8, .dataLength = length - u32(sizeof(header))};
    rewind(file_);
    fwrite(&header, sizeof(header), 1, file_);
    fclose(file_);
    file_ = nullptr;
}

void Sound::drain()
{
    // What lies before the writer's index has been written completely.
    const u32 end = std::atomic_ref(pool_.DspWIdx).load(std::memory_order_acquire);
    if (pool_.HostRIdx != end && !file_ && !path_.empty()) {
        file_ = fopen(path_.c_str(), "wb");
        if (file_)
            fseek(file_, sizeof(WaveHeader), SEEK_SET);
    }
    while (pool_.HostRIdx != end) {
        if (file_)
            write(file_, pool_.out[pool_.HostRIdx]);
        std::atomic_ref(pool_.HostRIdx)
            .store((pool_.HostRIdx + 1) % TALKBACK_FRAME_CNT, std::memory_order_release);
    }
}

void Sound::tellPlayEnd(const AUDIO_PLAY_END_INFO &end)
{
    fprintf(stderr, "the ring tone %s\n", end.playEnd ? "has ended" : "was interrupted");
}
