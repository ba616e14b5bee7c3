// How the closed audio libraries are driven. An instance lies in a block of ours and ends with it.
// Used by the stages; any record with `handle` and `memory`, as a coder, can hold an instance.
#pragma once

#include <initializer_list>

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

/** The functions that echo canceller, noise reduction, gain and level control and mixer share. */
struct StageLibrary {
    i32 (*getMemSize)(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory);
    i32 (*create)(const ZOR_AUDIO_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory, void **handle);
    i32 (*setConfig)(void *handle, i32 command, const void *values, i32 length);
    i32 (*process)(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes);
};

using StageSettings = std::initializer_list<ZOR_AUDIO_CONFIG>;

/** Applies one setting after the other, up to the first that is refused. */
i32 configureStage(const StageLibrary &library, void *handle, StageSettings settings);

/** Makes an instance and applies its settings. A refusal leaves none behind. */
LibraryResult openStage(const StageLibrary &library, LibraryInstance &instance, const char *tag,
                        const ZOR_AUDIO_PARAMETERS &parameters, StageSettings settings);

/**
 * Runs samples through noise reduction or gain control, frame by frame. What is left at the end
 * goes through as a frame that is filled up with silence. Answers as the library does.
 */
i32 processStage(const StageLibrary &library, void *handle, u32 frameSamples, const i16 *in,
                 i16 *out, u32 samples);

} // namespace dsp
