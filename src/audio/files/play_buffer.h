// Sound of any format on its way from the thread that converts it to the playback thread: frames of
// 40 ms at the device's rate, which are read in place.
//
// The owner's lock guards the buffer, and is held only for a moment. Whoever resets the buffer
// leaves word by it: the converting thread finds another session then.
#pragma once

#include <mutex>

#include "audio/audio_status.h"
#include "audio/signal/audio_resample.h"

namespace dsp {

struct SoundFormat {
    u32 sampleRate;
    u32 channels; // 1, or 2 of which the first is heard

    bool operator==(const SoundFormat &) const = default;
};

class PlayBuffer {
public:
    /** Gets the memory, unless it is there; false when there is none. */
    bool create(std::mutex &lock, u32 frames, const char *memoryTag);

    // --- For the converting thread. `session` is that in which its sound began. Each waits while
    // the buffer is full, and is false when there was a reset: the sound is not wanted any more.

    bool write(u32 session, SoundFormat format, const void *data, u32 length);
    /** The sound is over: fills up its last frame, and adds silent ones. */
    bool finish(u32 session, u32 silentFrames);

    // --- With the lock

    /** Drops everything. A new session begins. */
    void reset();
    u32 session() const { return session_; }

    // --- With the lock, for the playback thread

    /** The next frame, which stays until the next call; NULL when there is none. */
    void *take();
    /** True once behind the last frame of a sound. */
    bool takeEnd();

private:
    using Frame = i16[audioFrameBytes(AUDIO_DEVICE_RATE) / sizeof(i16)];

    bool addBlock(u32 session);
    Frame *waitForRoom(u32 session);
    bool convertBlock(Frame &frame);

    std::mutex *lock_;
    Frame *frames_;
    u32 size_;

    // With the lock. Frames are counted from the first one on.
    u32 session_;
    u64 written_;
    u64 taken_; // the last of them is in the hands of the playback thread
    u64 dropped_;
    u64 end_; // of the sound, if it is over
    bool hasEnd_;

    // Of the converting thread.
    AUDIO_RESAMPLE_HNDL resampler_;
    SoundFormat format_;
    u32 blockSession_;
    u32 blockFill_;
    alignas(i16) u8 block_[2 * AUDIO_FRAME_MAX]; // 40 ms as they came
};

} // namespace dsp
