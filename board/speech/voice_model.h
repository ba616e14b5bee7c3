// How the simulated board tells voices apart: by where the energy of their sound lies. So a tone
// stands for a speaker; pitches more than 250 Hz apart are two speakers.
#pragma once

#include <array>
#include <span>

#include "dsp/types.h"
#include "soc/voice_library.h"

namespace board {

constexpr u32 voiceBands = 16; // of 250 Hz each

struct VoiceModel {
    char header[4];
    float shares[voiceBands]; // of the energy
    u8 reserved68[984];
};
static_assert(sizeof(VoiceModel) == SVRE_MODEL_SIZE);

/** The energy of each band in all that has been heard of a voice. */
class VoiceEnergy {
public:
    void add(std::span<const i16> window);
    void add(const VoiceEnergy &other);
    VoiceModel model() const;

private:
    std::array<double, voiceBands> bands_ = {};
};

bool isModel(const VoiceModel &model);

/** 1: equal, 0: nothing in common. */
float similarityOf(const VoiceModel &first, const VoiceModel &second);

} // namespace board
