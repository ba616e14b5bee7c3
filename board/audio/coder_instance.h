// What the instances of the closed coders have in common: the caller's block holds only the number
// of the coder that works for it, since nobody tells when an instance ends.
#pragma once

#include <span>

#include "board/audio/instance.h"
#include "board/audio/sound_coder.h"

namespace board {

/**
 * Codes a frame with the coder of this number, which is 0 before the first call, and answers the
 * bytes written: 0 when that fails or `out` has no room. A coder that 32 others have been used
 * after is closed, and begins anew with its next frame.
 */
u32 codeSound(u32 &number, const SoundCoderSettings &settings, std::span<const u8> frame,
              std::span<u8> out);

template <typename Record, SoundCodec codec, bool isEncoder, u32 channels = 1>
struct CoderInstance : AudioInstance<Record> {
    u32 number;

    u32 code(std::span<const u8> frame, void *out, u32 room)
    {
        SoundCoderSettings settings = {codec, isEncoder, channels};
        if constexpr (isEncoder)
            settings.sampleRate = this->parameters.sampleRate;
        return codeSound(number, settings, frame, {static_cast<u8 *>(out), room});
    }
};

/** Answers a coder's call by `work(instance, call)`, when handle and record are right. */
template <typename Instance, typename Call, typename Work>
i32 runCoder(const char *function, void *handle, Call *call, Work work)
{
    if (auto ordered = countCall(function))
        return *ordered;
    auto *instance = findInstance<Instance>(handle);
    return instance && call && call->in && call->out ? work(*instance, *call) : audioFailure;
}

/** An encoder's information: how many samples each call takes. */
inline i32 tellFrame(const char *function, i32 info[4], i32 samples)
{
    if (auto ordered = noteCall(function))
        return *ordered;
    if (!info)
        return audioFailure;
    std::fill_n(info, 4, 0);
    info[0] = samples;
    return 1;
}

} // namespace board
