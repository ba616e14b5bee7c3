// Coding and decoding of sound with libavcodec.
#pragma once

#include <vector>

#include "board/audio/sound_coder.h"
#include "board/codec/owners.h"

namespace board {

// Codes one full frame per call; the result lies in packet_ and holds until the next call.
class AvSoundEncoder : public SoundCoder {
public:
    explicit AvSoundEncoder(const SoundCoderSettings &settings);

    std::span<const u8> code(std::span<const u8> samples) override;

private:
    AvContext context_;
    AvFrame frame_;
    AvPacket packet_;
};

// Decodes one packet per call into interleaved 16-bit samples, which stay in samples_ until the
// next call.
class AvSoundDecoder : public SoundCoder {
public:
    explicit AvSoundDecoder(const SoundCoderSettings &settings);

    std::span<const u8> code(std::span<const u8> frame) override;

private:
    AvContext context_;
    AvFrame frame_;
    // The channel count from the settings, an upper limit for the output.
    int channels_;
    std::vector<i16> samples_;
};

} // namespace board
