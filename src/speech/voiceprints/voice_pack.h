// Audio packs: the utterances of which a voiceprint was made, and behind them its model. They go to
// the host with each voiceprint, and it can bring them back.
#pragma once

#include <array>
#include <span>

#include "dsp/audio.h"

namespace dsp {

constexpr u32 UTTERANCES_OF_PACK = 5; // at most, also of a longer enrolment

/** A pack in the making. Used by the voice listener, under its lock. */
class VoicePack {
public:
    /** Gets the memory, unless it is there. */
    i32 create();

    void clear() { length_ = utteranceNum_ = 0; }

    /** Takes an utterance that lies in two parts, unless the pack is full. */
    void add(const std::array<std::span<const u8>, 2> &sound);

    /** The pack with this model behind the utterances. It stays until the next one begins. */
    std::span<const u8> finish(const u8 (&model)[DVPR_MODEL_SIZE]);

private:
    u8 *memory_ = nullptr;
    u32 length_ = 0; // of the utterances
    u32 utteranceNum_ = 0;
};

constexpr u32 UTTERANCE_MAX = 192'000; // bytes, 6 s: more the engine does not take at once

/** What a host's pack holds. */
struct VoicePackContent {
    std::array<std::span<const u8>, 6> utterances;
    u32 utteranceNum;
    std::span<u8> model; // empty: none
    bool isTooLong;      // an utterance, for the engine
};

/** Reads up to the first record that is unknown, not whole, or one too many. */
VoicePackContent readVoicePack(std::span<u8> pack);

} // namespace dsp
