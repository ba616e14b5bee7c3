/*
 * Cuts incoming sound into blocks of 40 ms, turns each into a mono frame at the device's rate and
 * hands it to playback through a ring. The converting thread passes from write() or finish() to
 * addBlock(), which waits for a free place, converts without the lock and then counts the frame as
 * written. take() counts on the other side. A reset changes the session number, by which the
 * converting thread notices that its sound was dropped.
 */
#include "audio/files/play_buffer.h"

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "audio/stereo.h"
#include "platform/align.h"
#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "play_buffer");

namespace dsp {
namespace {

constexpr u32 fullPause = 20; // milliseconds

u32 sampleBytes(SoundFormat format)
{
    return format.channels * sizeof(i16);
}

u32 blockBytes(SoundFormat format)
{
    return format.channels * audioFrameBytes(format.sampleRate);
}

} // namespace

// Threads outlive main.
static_assert(std::is_trivially_destructible_v<PlayBuffer>);

// The lock has to outlive the buffer. Session and counts are not set here, so the object must
// start zeroed, as one with static storage does.
bool PlayBuffer::create(std::mutex &lock, u32 frames, const char *memoryTag)
{
    lock_ = &lock;
    size_ = frames;
    format_ = {AUDIO_DEVICE_RATE, 1};
    return allocOnce(frames_, frames * sizeof(Frame), memoryTag);
}

// --- Conversion ----------------------------------------------------------------------------------

bool PlayBuffer::write(u32 session, SoundFormat format, const void *data, u32 length)
{
    if (session != blockSession_)
        blockFill_ = 0;
    blockSession_ = session;
    // What waits in the block is still of the old format, so it has to become a frame before
    // format_ changes.
    if (format != format_ && blockFill_ > 0 && !addBlock(session))
        return false;
    format_ = format;

    auto *from = static_cast<const u8 *>(data);
    while (length > 0) {
        // At 16000 Hz and one channel a block has 1280 bytes: with 1000 waiting, 3000 more are
        // taken as 280, 1280, 1280 and 160.
        const u32 taken = std::min(length, blockBytes(format) - blockFill_);
        memcpy(block_ + blockFill_, from, taken);
        blockFill_ += taken;
        from += taken;
        length -= taken;
        if (blockFill_ == blockBytes(format) && !addBlock(session))
            return false;
    }
    return true;
}

bool PlayBuffer::finish(u32 session, u32 silentFrames)
{
    const bool hasRest = session == blockSession_ && blockFill_ > 0;
    if (hasRest && !addBlock(session))
        return false;
    // From an empty block addBlock() makes pure silence.
    blockFill_ = 0;
    for (u32 i = 0; i < silentFrames; i++)
        if (!addBlock(session))
            return false;
    std::lock_guard guard(*lock_);
    if (session != session_)
        return false;
    end_ = written_;
    hasEnd_ = true;
    return true;
}

/** Makes a frame of the block, whose missing samples are silent. */
bool PlayBuffer::addBlock(u32 session)
{
    const u32 fill = alignDown(blockFill_, sampleBytes(format_));
    memset(block_ + fill, 0, blockBytes(format_) - fill);
    blockFill_ = 0;
    Frame *frame = waitForRoom(session);
    if (!frame)
        return false;
    if (!convertBlock(*frame))
        return true; // it is missing, the sound goes on
    std::lock_guard guard(*lock_);
    if (session != session_)
        return false;
    // The frame was filled without the lock; take() can't reach it before this count includes it.
    written_++;
    return true;
}

PlayBuffer::Frame *PlayBuffer::waitForRoom(u32 session)
{
    while (true) {
        {
            std::lock_guard guard(*lock_);
            if (session != session_)
                return nullptr;
            // One place stays free, since playback still reads the frame it took last: of 60
            // places at most 59 wait.
            if (written_ - taken_ < size_ - 1)
                return &frames_[written_ % size_];
        }
        SAL_msleep(fullPause);
    }
}

bool PlayBuffer::convertBlock(Frame &frame)
{
    i16 first[AUDIO_FRAME_MAX / sizeof(i16)], second[AUDIO_FRAME_MAX / sizeof(i16)];
    auto *samples = reinterpret_cast<const i16 *>(block_);
    const u32 length = audioFrameBytes(format_.sampleRate);
    if (format_.channels == 2) {
        Audio_drvDoub2Sign(samples, first, second, length / sizeof(i16));
        samples = first;
    }
    if (format_.sampleRate == AUDIO_DEVICE_RATE) {
        memcpy(frame, samples, length);
        return true;
    }
    return resampleFrame(resampler_, samples, format_.sampleRate, frame) == 0;
}

// --- Playback ------------------------------------------------------------------------------------

void PlayBuffer::reset()
{
    session_++;
    // taken_ keeps its value: moving it here would let the frame that is being played be
    // overwritten.
    dropped_ = written_;
    hasEnd_ = false;
}

void *PlayBuffer::take()
{
    // Only here the frame of the last call becomes free, also after a reset.
    taken_ = std::max(taken_, dropped_);
    return taken_ < written_ ? &frames_[taken_++ % size_] : nullptr;
}

bool PlayBuffer::takeEnd()
{
    // taken_ can lag behind dropped_ until the next take(), so the larger one counts.
    if (!hasEnd_ || std::max(taken_, dropped_) < end_)
        return false;
    hasEnd_ = false;
    return true;
}

} // namespace dsp
