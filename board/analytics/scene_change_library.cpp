// The scene-change library: compares each picture with a background that follows the pictures
// slowly.
#include <cstdlib>
#include <new>

#include "board/device/calls.h"
#include "soc/analytics.h"

namespace {

constexpr i32 failure = 0;
constexpr u32 memorySize = 4096;
constexpr u32 stateOffset = 128; // the given address can lie that much before the caller's block
constexpr u32 step = 8;          // pixels and lines from one sample to the next
constexpr u32 mostSamples = 320 * 240 / (step * step);

struct SceneState {
    u32 values[6]; // by key
    bool hasBackground;
    u16 background[mostSamples]; // in sixteenths
};
static_assert(stateOffset + sizeof(SceneState) <= memorySize);

/** Compares, then moves the background by a sixteenth; the mean difference. */
u32 compare(SceneState &state, const ZORSCD_PARAM &param)
{
    u32 sum = 0;
    u16 *sample = state.background;
    for (u32 y = 0; y < param.height; y += step)
        for (u32 x = 0; x < param.width; x += step, sample++) {
            u32 luma = param.planes[0][y * param.width + x];
            if (!state.hasBackground)
                *sample = luma * 16;
            sum += abs(i32(luma) - *sample / 16);
            *sample += luma - *sample / 16;
        }
    state.hasBackground = true;
    return sum / (sample - state.background);
}

} // namespace

i32 ZORSCD_GetMemSize(const ZORSCD_PARAM *, ZORSCD_MEMORY *memory)
{
    if (auto ordered = board::noteCall("ZORSCD_GetMemSize"))
        return *ordered;
    memory->size = memorySize;
    return ZORSCD_OK;
}

i32 ZORSCD_Create(const ZORSCD_PARAM *param, ZORSCD_MEMORY *memory, void **handle)
{
    if (auto ordered = board::noteCall("ZORSCD_Create", *param))
        return *ordered;
    if (!memory->base || param->width * param->height > mostSamples * step * step)
        return failure;
    *handle = new (memory->base + stateOffset) SceneState{};
    return ZORSCD_OK;
}

i32 ZORSCD_SetConfig(void *handle, u32 command, const ZORSCD_CONFIG *config, u32 size)
{
    if (auto ordered = board::noteCall("ZORSCD_SetConfig", *config))
        return *ordered;
    auto *state = static_cast<SceneState *>(handle);
    if (!state || command != ZORSCD_KEY_COMMAND || size != sizeof(*config) ||
        config->key >= std::size(state->values))
        return failure;
    state->values[config->key] = config->value;
    return ZORSCD_OK;
}

i32 ZORSCD_Process(void *handle, const ZORSCD_PARAM *param, u32, u32, ZORSCD_RESULT *result,
                   u32 size)
{
    if (auto ordered = board::countCall("ZORSCD_Process"))
        return *ordered;
    auto *state = static_cast<SceneState *>(handle);
    if (!state || size != sizeof(*result))
        return failure;
    *result = {compare(*state, *param) > (100 - state->values[ZORSCD_TAMPER_LEVEL]) / 2, {}};
    return ZORSCD_OK;
}
