// How the closed libraries for sound are driven. An instance lies in a block of ours and ends with
// it; any record with `handle` and `memory`, as a coder, can hold one.
#pragma once

#include "platform/heap.h"
#include "soc/audio_signal.h"

namespace dsp {

struct LibraryInstance {
    void *handle; // NULL: none
    void *memory;
};

/** The step that a library has refused, with its answer. */
struct LibraryResult {
    enum Step { DONE, SIZE, MEMORY, CREATION, SETTING } failed;
    i32 answer;
    u32 size; // of the memory
};

/** Ends an instance, if there is one. */
template <typename Instance>
void closeInstance(Instance &instance)
{
    SAL_allocMemFree(instance.memory);
    instance.handle = instance.memory = nullptr;
}

/** Makes an instance, in place of the one that is there. A refusal leaves none behind. */
template <i32 success = ZOR_AUDIO_OK, typename Instance, typename Parameters, typename Memory,
          typename Create>
LibraryResult openInstance(Instance &instance, const char *tag, Parameters &parameters,
                           i32 (*getMemSize)(Parameters *, Memory *), Create create)
{
    closeInstance(instance);
    Memory memory = {};
    if (i32 answer = getMemSize(&parameters, &memory); answer != success)
        return {LibraryResult::SIZE, answer, 0};
    instance.memory = memory.base = SAL_memAlign(memory.size, memory.alignment, tag);
    if (!memory.base)
        return {LibraryResult::MEMORY, 0, memory.size};
    if (i32 answer = create(&parameters, &memory, &instance.handle); answer != success) {
        closeInstance(instance);
        return {LibraryResult::CREATION, answer, memory.size};
    }
    return {LibraryResult::DONE, success, memory.size};
}

} // namespace dsp
