// Blocks of captured speech on their way to a recogniser: the capture thread offers them, the
// recogniser's own thread takes them. Used by all that listen.
#pragma once

#include <atomic>

#include "dsp/types.h"
#include "platform/queue.h"

namespace dsp {

constexpr u32 SPEECH_BLOCK_BYTES = 1280; // 40 ms of 16,000 Hz

struct SpeechBlock {
    u8 speech[SPEECH_BLOCK_BYTES];
    u64 arrival; // milliseconds
};

/** Lives as long as the process. */
class SpeechQueue {
public:
    explicit constexpr SpeechQueue(const char *name) : name_(name) {} // for the log

    /** Makes it, once; after a failure the next call goes on. `tag` names the memory. */
    i32 create(u32 blockNum, const char *tag);

    /** Copies a block of at most SPEECH_BLOCK_BYTES. Without room it drops it at once, with 0. */
    i32 offer(const void *speech, u32 len);

    /** The next block, or NULL when there is none in time (milliseconds). */
    SpeechBlock *take(u32 timeout);
    void giveBack(SpeechBlock *block);

    void drop(); // all that waits

    u32 fullNum() const { return SAL_queGetCount(full_); }
    u32 emptyNum() const { return SAL_queGetCount(empty_); }

private:
    const char *const name_;
    SAL_QUE *full_ = nullptr;
    SAL_QUE *empty_ = nullptr;
    SpeechBlock *blocks_ = nullptr;
    std::atomic<bool> isSlow_ = false; // the last block found no room
};

} // namespace dsp
