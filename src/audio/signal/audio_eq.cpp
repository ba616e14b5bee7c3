#include "audio/signal/audio_eq.h"

#include <array>
#include <atomic>
#include <mutex>

#include "audio/audio_status.h"
#include "platform/closed_library.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_eq");

namespace {

constexpr u32 frameSamples = AUDIO_DEVICE_RATE / 25;

constexpr AUDIO_EQ_PRM flat = {
    .centre = {400, 400, 400, 400, 400, 400, 400, 400},
    .width = {100, 100, 100, 100, 100, 100, 100, 100},
    .gain = {},
    .highPass = 100,
    .lowPass = 4000,
    .highShelf = 1000,
    .highShelfGain = 0,
    .lowShelf = 1000,
    .lowShelfGain = 0,
    .isEnabled = 1,
    .hasHighPass = 0,
    .hasLowPass = 0,
    .hasPeaking = 0,
    .hasHighShelf = 0,
    .hasLowShelf = 0,
};

/** Eight octaves from 125 Hz, each with its gain. */
constexpr AUDIO_EQ_PRM octaves(const std::array<i32, AUDIO_EQ_BANDS> &gains, bool hasHighPass)
{
    AUDIO_EQ_PRM setting = flat;
    for (u32 band = 0; band < AUDIO_EQ_BANDS; band++) {
        setting.centre[band] = 125 << band;
        setting.width[band] = setting.centre[band] / 2;
        setting.gain[band] = gains[band];
    }
    setting.hasPeaking = 1;
    setting.hasHighPass = hasHighPass;
    return setting;
}

constexpr AUDIO_EQ_PRM stEqParamAll[] = {
    flat,
    octaves({8, 4, 0, 0, 0, 0, 0, 0}, false),
    octaves({0, 1, 4, 3, 1, 0, -1, 1}, true),
    octaves({0, 0, 0, 0, -3, -3, -4, -3}, true),
    octaves({-4, 3, -2, 1, -5, 3, 4, 5}, true),
    octaves({-4, 0, 3, 3, 3, 3, 2, 2}, true),
};
constexpr u32 ownSetting = std::size(stEqParamAll);

struct Equaliser : dsp::LibraryInstance {
    std::mutex lock;       // guards the instance
    std::atomic<u32> mode; // a preset, or ownSetting
};
Equaliser equaliser;

/** Makes the instance anew; the caller holds the lock. */
i32 rebuild(const AUDIO_EQ_PRM &setting)
{
    constexpr ZOR_AUDIO_PARAMETERS parameters = {1, AUDIO_DEVICE_RATE, 16, frameSamples};
    auto create = [&](const ZOR_AUDIO_PARAMETERS *prm, ZOR_AUDIO_MEMORY *memory, void **handle) {
        return ZOR_EQ_Create(prm, memory, &setting, handle);
    };
    dsp::LibraryResult result =
        dsp::openInstance(equaliser, "AudEq", parameters, ZOR_EQ_GetMemSize, create);
    switch (result.failed) {
    case dsp::LibraryResult::SIZE:
        LOG_ERROR("error: ZOR_EQ_GetMemSize failed.%0x", result.answer);
        return -1;
    case dsp::LibraryResult::MEMORY:
        LOG_ERROR("error: Memory malloc failed.");
        return -1;
    case dsp::LibraryResult::CREATION:
        LOG_ERROR("error: ZOR_EQ_Create failed.%0x", result.answer);
        return -1;
    default:
        return 0;
    }
}

/** Reads what stands behind the twelve single keys and the bands. */
bool readSetting(i32 (&values)[ZOR_EQ_GET_PEAKING_PARA - ZOR_EQ_GET_LIB_ENABLE],
                 ZOR_EQ_PEAKING &peaking)
{
    std::lock_guard guard(equaliser.lock);
    for (u32 i = 0; i < std::size(values); i++) {
        ZOR_AUDIO_CONFIG config = {i32(ZOR_EQ_GET_LIB_ENABLE + i), 0};
        i32 answer = ZOR_EQ_GetConfig(equaliser.handle, ZOR_AUDIO_ONE_KEY, &config, sizeof(config));
        if (answer != ZOR_AUDIO_OK) {
            LOG_ERROR("error: ZOR_EQ_GET_LIB_ENABLE error.%0x", answer);
            return false;
        }
        values[i] = config.value;
    }
    i32 answer =
        ZOR_EQ_GetConfig(equaliser.handle, ZOR_EQ_PEAKING_BANDS, &peaking, sizeof(peaking));
    if (answer != ZOR_AUDIO_OK)
        LOG_ERROR("error: ZOR_EQ_GET_PEAKING_PARAM error.%0x", answer);
    return answer == ZOR_AUDIO_OK;
}

void printBands(const char *title, const ZOR_EQ_PEAKING &peaking, i32 ZOR_EQ_PEAKING::Band::*field)
{
    LOG_TABLE("%s|", title);
    for (const ZOR_EQ_PEAKING::Band &band : peaking.bands)
        LOG_TABLE("%10d|", band.*field);
    LOG_TABLE("\n");
}

const char *nameOf(i32 key)
{
    static constexpr const char *setNames[] = {
        "ZOR_EQ_SET_LIB_ENABLE",          "ZOR_EQ_SET_HIGHPASS_ENABLE",
        "ZOR_EQ_SET_LOWPASS_ENABLE",      "ZOR_EQ_SET_PEAKING_ENABLE",
        "ZOR_EQ_SET_HIGHSHELF_ENABLE",    "ZOR_EQ_SET_LOWSHELF_ENABLE",
        "ZOR_EQ_SET_HIGHPASS_FREQUENCY",  "ZOR_EQ_SET_LOWPASS_FREQUENCY",
        "ZOR_EQ_SET_HIGHSHELF_FREQUENCY", "ZOR_EQ_SET_HIGHSHELF_GAIN",
        "ZOR_EQ_SET_LOWSHELF_FREQUENCY",  "ZOR_EQ_SET_LOWSHELF_GAIN",
    };
    static constexpr const char *getNames[] = {
        "ZOR_EQ_GET_LIB_ENABLE",          "ZOR_EQ_GET_HIGHPASS_ENABLE",
        "ZOR_EQ_GET_LOWPASS_ENABLE",      "ZOR_EQ_GET_PEAKING_ENABLE",
        "ZOR_EQ_GET_HIGHSHELF_ENABLE",    "ZOR_EQ_GET_LOWSHELF_ENABLE",
        "ZOR_EQ_GET_HIGHPASS_FREQUENCY",  "ZOR_EQ_GET_LOWPASS_FREQUENCY",
        "ZOR_EQ_GET_HIGHSHELF_FREQUENCY", "ZOR_EQ_GET_HIGHSHELF_GAIN",
        "ZOR_EQ_GET_LOWSHELF_FREQUENCY",  "ZOR_EQ_GET_LOWSHELF_GAIN",
        "ZOR_EQ_GET_PEAKING_PARA",
    };
    u32 set = key - ZOR_EQ_SET_LIB_ENABLE, get = key - ZOR_EQ_GET_LIB_ENABLE;
    return set < std::size(setNames)   ? setNames[set]
           : get < std::size(getNames) ? getNames[get]
                                       : "unknown key";
}

} // namespace

i32 Audio_drvEqInit()
{
    std::lock_guard guard(equaliser.lock);
    if (rebuild(stEqParamAll[0]) != 0)
        return -1;
    equaliser.mode = 0;
    LOG_INFO("EQ init success !!!\n!!!!");
    return 0;
}

i32 Audio_drvEqProcess(const void *in, void *out, u32 len)
{
    std::lock_guard guard(equaliser.lock);
    if (!in || !out) {
        LOG_ERROR("input pointer is NULL !!!");
        return -1;
    }
    if (len != frameSamples * sizeof(i16)) {
        LOG_ERROR("Input EQ datalen error !!!");
        return -1;
    }
    if (!equaliser.handle) {
        LOG_ERROR("pstEqHndl is NULL !!!");
        return -1;
    }
    ZOR_EQ_IN input = {static_cast<const i16 *>(in), frameSamples, {}};
    ZOR_EQ_OUT output = {static_cast<i16 *>(out), {}};
    i32 answer = ZOR_EQ_Process(equaliser.handle, &input, sizeof(input), &output, sizeof(output));
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("error: ZOR_EQ_Process failed.%0x", answer);
        return -1;
    }
    return 0;
}

i32 Audio_drvEqSetAllParam(const AUDIO_EQ_PRM *setting)
{
    if (!setting) {
        LOG_WARN("Input EQ param NULL !!!");
        return -1;
    }
    {
        std::lock_guard guard(equaliser.lock);
        equaliser.mode = ownSetting;
        if (rebuild(*setting) != 0)
            return -1;
    }
    LOG_INFO("Set EQ param success !!!!!");
    Audio_drvEqGetAllParamInfo();
    return 0;
}

i32 Audio_drvEqSetMode(u32 mode)
{
    if (mode >= std::size(stEqParamAll) ||
        (mode != equaliser.mode && Audio_drvEqSetAllParam(&stEqParamAll[mode]) != 0)) {
        LOG_ERROR("Set Eq Type err!!");
        return -1;
    }
    equaliser.mode = mode;
    LOG_INFO("set eq type %d success!!!! ", mode);
    return 0;
}

void Audio_drvEqGetAllParamInfo()
{
    i32 values[ZOR_EQ_GET_PEAKING_PARA - ZOR_EQ_GET_LIB_ENABLE];
    ZOR_EQ_PEAKING peaking = {};
    if (!readSetting(values, peaking))
        return;
    auto value = [&](ZOR_EQ_KEY key) { return values[key - ZOR_EQ_GET_LIB_ENABLE]; };

    LOG_TABLE("=================================== EQ status info "
              "==============================================\n");
    LOG_TABLE("          |   EQ    | PEAKING | HIGHPASS | LOWPASS | HIGHSHELF | LOWSHELF |\n");
    LOG_TABLE("  Enable  |   %2d    |   %2d    |    %2d    |    %2d   |     %2d    |     %2d   |\n",
              value(ZOR_EQ_GET_LIB_ENABLE), value(ZOR_EQ_GET_PEAKING_ENABLE),
              value(ZOR_EQ_GET_HIGHPASS_ENABLE), value(ZOR_EQ_GET_LOWPASS_ENABLE),
              value(ZOR_EQ_GET_HIGHSHELF_ENABLE), value(ZOR_EQ_GET_LOWSHELF_ENABLE));
    LOG_TABLE("-------------------------------------Peaking info---------- "
              "-------------------------------------\n");
    LOG_TABLE(" Peaking  | Peaking1 | Peaking2 | Peaking3 | Peaking4 | Peaking5 | Peaking6 | "
              "Peaking7 | Peaking8 |\n");
    printBands("Center Frq", peaking, &ZOR_EQ_PEAKING::Band::centre);
    printBands(" Band Frq ", peaking, &ZOR_EQ_PEAKING::Band::width);
    printBands("   Gain   ", peaking, &ZOR_EQ_PEAKING::Band::gain);
    LOG_TABLE("-------------------------------------Filter "
              "info-------------------------------------------------\n");
    LOG_TABLE("HIGHPASS  frequency:%5d                 | LOWPASS  frequency:%5d\n",
              value(ZOR_EQ_GET_HIGHPASS_FREQUENCY), value(ZOR_EQ_GET_LOWPASS_FREQUENCY));
    LOG_TABLE("HIGHSHELF frequency:%5d  gain:%d         | LOWSHELF frequency:%5d  gain:%d\n",
              value(ZOR_EQ_GET_HIGHSHELF_FREQUENCY), value(ZOR_EQ_GET_HIGHSHELF_GAIN),
              value(ZOR_EQ_GET_LOWSHELF_FREQUENCY), value(ZOR_EQ_GET_LOWSHELF_GAIN));
    LOG_TABLE("-----------------------------------------------------------------------------------"
              "--------------\n");
}

i32 Audio_drvEqSetSingleParam(const ZOR_AUDIO_CONFIG *param)
{
    if (!param) {
        LOG_ERROR("param is Null !!!");
        return -1;
    }
    std::lock_guard guard(equaliser.lock);
    i32 answer = ZOR_EQ_SetConfig(equaliser.handle, ZOR_AUDIO_ONE_KEY, param, sizeof(*param));
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("%s set error. %0x", nameOf(param->key), answer);
        return -1;
    }
    return answer;
}

i32 Audio_drvEqGetSingleParam(ZOR_AUDIO_CONFIG *param)
{
    if (!param) {
        LOG_ERROR("param is Null !!!");
        return -1;
    }
    std::lock_guard guard(equaliser.lock);
    i32 answer = ZOR_EQ_GetConfig(equaliser.handle, ZOR_AUDIO_ONE_KEY, param, sizeof(*param));
    if (answer != ZOR_AUDIO_OK) {
        LOG_ERROR("%s get error. %0x", nameOf(param->key), answer);
        return -1;
    }
    return answer;
}
