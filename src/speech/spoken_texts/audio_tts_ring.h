// The speech of a text between the synthesiser and the speaker, or of one piece for the host.
#pragma once

#include "dsp/types.h"

namespace dsp {

/** Its users hold the lock of text-to-speech. */
class SpeechRing {
public:
    /** Gets the memory, unless it is there. */
    bool create();

    // Both empty it. The frame in the speaker's hands stays whole.
    /** For speech that is played. */
    void beginPlay();
    /** For a wave file, which lies in one piece. */
    void beginFile();

    /** Takes samples; false when some found no room. */
    bool write(const void *data, u32 length);
    /** Fills the last frame up with silence. */
    void fillFrame(u32 frameBytes);

    /** The next frame, if it is whole. It stays untouched until the next call. */
    u8 *read(u32 frameBytes);

    /** Puts the header before the samples; answers the file and its size. */
    u8 *finishFile(u32 sampleRate, u32 &size);

    u32 written() const { return written_; }
    u32 taken() const { return read_; }
    u32 waiting() const { return written_ - read_; }

private:
    u8 *at(u32 count) const;

    u8 *memory_ = nullptr;
    u32 first_ = 0; // place of the first byte
    u32 size_ = 0;  // how many may wait
    // The place behind the frame in the speaker's hands; 0 also for none.
    u32 handEnd_ = 0;
    // Bytes since the last emptying.
    u32 written_ = 0;
    u32 read_ = 0;
};

} // namespace dsp
