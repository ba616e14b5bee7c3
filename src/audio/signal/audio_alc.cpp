/*
 * Sets sound to a level of 0 to 100 with the ZOR_ALC library, through a table of stages by adjust
 * type. A stage remembers the level last accepted, so that a process call, which brings its level
 * along, configures the library only when that level differs. Audio_drvAlcInit has to open the
 * stages first.
 */
#include "audio/signal/audio_alc.h"

#include <algorithm>

#include "audio/signal/audio_volume.h"
#include "audio/signal/stage_library.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_alc");

namespace {

constexpr dsp::StageLibrary levelControl = {ZOR_ALC_GetMemSize, ZOR_ALC_Create, ZOR_ALC_SetCongfig,
                                            ZOR_ALC_Process};

constexpr u32 levelMax = 100;
// Lies above the range that Audio_drvAlcSetLev clamps to, so it equals no requested level and
// forces a configuration.
constexpr u32 levelUnknown = levelMax + 1;

struct Stage : dsp::LibraryInstance {
    u32 level;
};
Stage stages[AUDIO_ADJUST_TYPE_CNT];

i32 createStage(u32 type)
{
    Stage &stage = stages[type];
    i32 rate = dsp::adjustTypeRate(type);
    dsp::LibraryResult result =
        dsp::openStage(levelControl, stage, "AudAlc", {1, rate, 16, rate / 25},
                       {{2, 1}, {3, levelMax}, {1, levelMax}});
    // Static storage starts at 0, so without this a first request for level 0 would count as done
    // while the library stands at 100.
    stage.level = levelUnknown;
    if (!result.failed)
        return 0;
    if (result.failed == dsp::LibraryResult::SETTING)
        LOG_ERROR("Zor Alc set Config Failed, %x !!!", result.answer);
    else if (result.failed != dsp::LibraryResult::MEMORY) // which the heap has told
        LOG_ERROR("Zor Alc Create Failed, %x !!!", result.answer);
    return -1;
}

bool areGiven(const i16 *in, const i16 *out, u32 samples)
{
    if (!in || !out)
        LOG_ERROR("Input Data Is NULL !!!");
    else if (samples == 0)
        LOG_ERROR("Input Data Len Is 0 !!!");
    return in && out && samples != 0;
}

} // namespace

i32 Audio_drvAlcInit(u32 chnNum)
{
    for (u32 type = 0; type < AUDIO_ADJUST_TYPE_CNT; type += chnNum == 2 ? 1 : 2)
        if (createStage(type) != 0)
            return -1;
    return 0;
}

i32 Audio_drvAlcSetLev(u32 type, u32 level)
{
    Stage &stage = stages[type];
    level = std::min(level, levelMax);
    if (level == stage.level)
        return 0;
    // If 80 is refused after 60, a later request for 60 is sent again instead of being taken as
    // still in force.
    stage.level = levelUnknown; // a refusal may leave half of it
    i32 value = level;
    i32 answer = dsp::configureStage(levelControl, stage.handle, {{2, 1}, {3, value}, {1, value}});
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("Zor Alc set Config Failed, %x !!!", answer);
        return -1;
    }
    stage.level = level;
    return 0;
}

i32 Audio_drvAlcProcessWithLev(u32 type, const i16 *in, i16 *out, u32 samples, u32 level)
{
    if (!areGiven(in, out, samples))
        return -1;
    if (i32 result = Audio_drvAlcSetLev(type, level)) {
        LOG_ERROR("Audio_drvAlcSetLev Failed, %x !!!", result);
        return -1;
    }
    // The library is given bytes, not samples: 640 samples are 1280 bytes.
    u32 bytes = samples * sizeof(i16);
    i32 answer = ZOR_ALC_Process(stages[type].handle, in, bytes, out, bytes);
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("Zor Alc Process Failed, %x !!!", answer);
        return -1;
    }
    return 0;
}

i32 Audio_drvAlcProcess(u32 type, const i16 *in, i16 *out, u32 samples)
{
    // This replaces a level set earlier by Audio_drvAlcSetLev, and 100 stays in force for the type
    // afterwards.
    if (Audio_drvAlcProcessWithLev(type, in, out, samples, levelMax) != 0) {
        LOG_ERROR("Alc Process Failed !!!");
        return -1;
    }
    return 0;
}
