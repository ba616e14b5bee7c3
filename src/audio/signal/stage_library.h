// The stages of the signal: closed libraries that are made, set up and run alike.
#pragma once

#include <initializer_list>

#include "platform/closed_library.h"
#include "soc/audio_signal.h"

namespace dsp {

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
