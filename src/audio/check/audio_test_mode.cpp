/*
 * Keeps the switches of three tests in one shared object, with the channel and path for captured
 * samples. A start sets the volume through the HAL first and raises its switch only when that
 * worked, so a refused start leaves the state as it was. The query functions turn a switch into 0
 * or -1 for code that runs elsewhere. Setting the equaliser also ends the speaker's test.
 */
#include "audio/check/audio_test_mode.h"

#include <cstring>

#include "audio/audio_status.h"
#include "audio/signal/audio_eq.h"
#include "audio/signal/audio_hal.h"
#include "platform/file.h"
#include "platform/log.h"
#include "system/command_lock.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

namespace {

struct AUDIO_TEST_MODE {
    dsp::CommandLock commandLock; // of a start or a stop of the microphone's test
    AUDIO_SWITCH aiTestEnable;
    std::atomic<u32> aoTestEnable;
    std::atomic<u32> eqSaveEnable;

    std::mutex lock; // of the next two
    u32 aiTestChn;
    char aiTestPath[sizeof(AUDIO_TEST_AI::path)];
};
AUDIO_TEST_MODE stAudioTestMode;

} // namespace

// --- Microphone ----------------------------------------------------------------------------------

i32 Audio_drvTestIsAiTestMode()
{
    return stAudioTestMode.aiTestEnable ? 0 : -1;
}

i32 Audio_drvTestAiStart(const AUDIO_TEST_AI *setting)
{
    if (!setting)
        return -1;
    AUDIO_TEST_MODE &mode = stAudioTestMode;
    // Held over volume, target and switch together, so that a stop cannot fall between them and be
    // undone by the rest of a start.
    std::lock_guard command(mode.commandLock);
    if (i32 result = Audio_halTestAiSetVolume(setting->chan, setting->gain)) {
        LOG_ERROR("Audio_halTestAiSetVolume err %#x!", result);
        return -1;
    }
    {
        std::lock_guard guard(mode.lock);
        mode.aiTestChn = setting->chan;
        // The last byte is never written and stays zero from static storage, so a path that fills
        // the whole field is still terminated.
        memcpy(mode.aiTestPath, setting->path, sizeof(mode.aiTestPath) - 1);
    }
    mode.aiTestEnable = 1;
    return 0;
}

i32 Audio_drvTestAiStop()
{
    std::lock_guard command(stAudioTestMode.commandLock);
    stAudioTestMode.aiTestEnable = 0;
    return 0;
}

i32 Audio_drvTestAiSaveData(u32 chan, const void *data, u32 len)
{
    AUDIO_TEST_MODE &mode = stAudioTestMode;
    char path[sizeof(mode.aiTestPath)];
    {
        std::lock_guard guard(mode.lock);
        if (chan != mode.aiTestChn)
            return 0;
        // A private copy lets the file be written without the lock; a start that changes the path
        // need not wait for the disk.
        memcpy(path, mode.aiTestPath, sizeof(path));
    }
    // A failed write is only logged. The result is 0 as well, so capturing goes on.
    if (SAL_dumpDataToFile(data, len, path) != 0)
        LOG_WARN("Dump Audio Data Fail!!!");
    return 0;
}

// --- Speaker -------------------------------------------------------------------------------------

i32 Audio_drvTestIsAoTestMode()
{
    return stAudioTestMode.aoTestEnable ? 0 : -1;
}

i32 Audio_drvTestAoStart(const AUDIO_TEST_AO *setting)
{
    if (!setting)
        return -1;
    if (i32 result = Audio_halTestAoSetVolume(setting->chan, setting->gain)) {
        LOG_ERROR("Audio_halTestAoSetVolume err %#x!", result);
        return -1;
    }
    stAudioTestMode.aoTestEnable = 1;
    return 0;
}

i32 Audio_drvTestAoStop()
{
    stAudioTestMode.aoTestEnable = 0;
    return 0;
}

// --- Equaliser -----------------------------------------------------------------------------------

i32 Audio_drvIsEqTestMode()
{
    return stAudioTestMode.eqSaveEnable ? 0 : -1;
}

i32 Audio_drvEqSet(const AUDIO_EQ_PRM *setting)
{
    if (!setting) {
        LOG_ERROR("pstSetEQ(%p) Err!", static_cast<const void *>(setting));
        return -1;
    }
    if (Audio_drvEqSetAllParam(setting) != 0)
        return -1;
    // Reached only when all parameters were accepted: a refused setting leaves the speaker's test
    // running.
    stAudioTestMode.aoTestEnable = 0;
    g_stAudioDrvStatus.eqEnabled = 1;
    return 0;
}

i32 Audio_drvEqSaveStart()
{
    stAudioTestMode.eqSaveEnable = 1;
    LOG_INFO("EQ Audio Data Save!!!");
    return 0;
}

i32 Audio_drvEqSaveStop()
{
    stAudioTestMode.eqSaveEnable = 0;
    LOG_INFO("EQ Audio Data Save Stop!!!");
    return 0;
}
