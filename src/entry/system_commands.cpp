// Host commands that start and end the library and tell its version.
#include <cstdio>
#include <mutex>

#include "audio/audio_tsk.h"
#include "dsp/dsp.h"
#include "dsp/system.h"
#include "encode/jpeg_tsk.h"
#include "entry/shared_memory.h"
#include "entry/shell.h"
#include "entry/start_up.h"
#include "entry/status_dump.h"
#include "face/dfr_tsk.h"
#include "platform/log.h"
#include "platform/log4j.h"
#include "platform/text.h"
#include "system/command_groups.h"
#include "system/command_table.h"
#include "system/hardware_record.h"
#include "system/init_para.h"
#include "system/version.h"

LOG_SOURCE("DSP", "sys_hostcmd");

namespace {

/** Once for a board: after the failure of a later step its pools and units stand already. */
i32 startMediaLayer()
{
    static u32 startedBoard = 0xFFFFFFFF;
    const u32 board = SystemPrm_getDevBoardType(); // 0 until the hardware record can be read
    if (board != startedBoard && System_commonPlatSysInit(board) != 0)
        return -1;
    startedBoard = board;
    return 0;
}

constexpr dsp::StartUpRow startUp[] = {
    {dsp::EVERY_BOARD, startMediaLayer, "System_commonPlatSysInit err !!!"},
    {dsp::EVERY_BOARD, Log4j_init, "Log4j_init err !!!"},
    {dsp::EVERY_BOARD, System_ProcDspTsk, "System_ProcDspTsk err !!!"},
    {dsp::EVERY_BOARD, System_commonDspShareBuffInit, "System_commonDspShareBuffInit err !!!"},
    {dsp::EVERY_BOARD, System_commonDspSysInit, "Sys_tskInit err !!!"},
    {dsp::BoardSet::allBut({123, 132}), System_commonDspAiInit, "System_commonDspAiInit err !!!",
     LOG_LEVEL_WARN},
    {dsp::EVERY_BOARD, System_commonDevInit, "System_commonDevInit err !!!", LOG_LEVEL_WARN},
};

i32 FUN_HOST_CMD_DSP_INIT(u32 chan, void *)
{
    static std::mutex lock;
    static bool isStarted;
    std::lock_guard guard(lock);
    if (isStarted) {
        LOG_WARN("DSP is started already");
        return dsp::CAMERA_BOARDS.contains(SystemPrm_getDevBoardType()) ? -1 : 0;
    }
    LOG_WARN("=========DSP Init START==============");
    if (Cpld_dspUpdate() != 0)
        return -1;
    if (const dsp::StartUpRow *failed = dsp::startInOrder(startUp)) {
        LOG_AT(failed->failureLevel, "%s", failed->failure);
        return -1;
    }
    isStarted = true;
    LOG_WARN("=========DSP Init SUCCESS============");
    if (chan < DSP_MAX_CHN)
        LOG_INFO("VCAP chan:%d type is %d(0: PAL, 1: NTSC)", chan,
                 SystemPrm_getDspInitPara()->viChnPrm[chan].videoStandard);
    return 0;
}

/**
 * The process ends within the face module's step, on every board; behind that comes only who sends
 * this within an event while another thread ends it. The rings stay: threads of the host may read
 * them until then.
 */
i32 FUN_HOST_CMD_DSP_DEINIT(u32, void *)
{
    Audio_tskDeInit();
    Dfr_tskDeInit();
    Jpeg_tskDeInit();
    LOG_INFO("DSP DeInit Done !!!");
    return 0;
}

i32 FUN_HOST_CMD_DSP_GET_VERSION(u32, void *buf)
{
    if (!buf) {
        LOG_ERROR("pBuf is NULL !");
        return -1;
    }
    auto *version = static_cast<DSP_VERSION_INFO *>(buf);
    version->majorVersion = dsp::MAJOR_VERSION;
    version->minorVersion = dsp::MINOR_VERSION;
    version->buildNumber = dsp::BUILD_NUMBER;
    dsp::copyText(version->buildDate, dsp::BUILD_DATE);
    dsp::copyText(version->buildTime, dsp::BUILD_TIME);
    dsp::copyText(version->platform, dsp::PLATFORM_NAME);
    snprintf(version->commonVersion, sizeof(version->commonVersion), "%s.%d",
             dsp::COMMON_VERSION + 1, dsp::BUILD_NUMBER); // without the V
    return 0;
}

constexpr dsp::CommandRow commands[] = {
    {HOST_CMD_DSP_INIT, FUN_HOST_CMD_DSP_INIT},
    {HOST_CMD_DSP_DEINIT, FUN_HOST_CMD_DSP_DEINIT},
    {HOST_CMD_DSP_GET_VERSION, FUN_HOST_CMD_DSP_GET_VERSION},
    {HOST_CMD_DSP_HANDLE_SIGNAL, dsp::call<Proc_handleSignal>},
};

constexpr dsp::CommandSwitch systemSwitch = {.source = logSource, .rows = commands};

} // namespace

i32 CmdProc_sysCmdProc(u32 cmd, u32 chan, void *param)
{
    return dsp::runCommand(systemSwitch, cmd, chan, param) == -1 ? -1 : 0;
}
