// The last 80 s that the microphone has heard of a speaker. The engine hears them here, in pieces
// of 400 ms, and the utterances that it finds are copied from here. Used by the voice listener,
// under its lock.
#pragma once

#include <array>
#include <span>

#include "speech/speech_queue.h"

namespace dsp {

class VoiceRecording {
public:
    static constexpr u32 PIECE_BLOCKS = 10; // what the engine hears at once

    /** Gets the memory, unless it is there. */
    i32 create();

    /** Forgets everything. What the engine is hearing stays untouched. */
    void clear();
    void add(const u8 (&block)[SPEECH_BLOCK_BYTES]);

    // A place is a number of blocks; it never comes again.
    u64 begin() const; // of the oldest piece
    u64 end() const { return end_; }

    /** A piece, which begins at begin() or whole pieces behind it. */
    std::span<const i16> piece(u64 begin) const;

    /** What was heard between two places, in up to two parts. */
    std::array<std::span<const u8>, 2> sound(u64 begin, u64 end) const;

private:
    u8 *memory_ = nullptr;
    u64 begin_ = 0;
    u64 end_ = 0;
};

} // namespace dsp
