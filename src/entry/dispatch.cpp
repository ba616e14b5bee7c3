// The host's two entry points: the library's start, and every command on its way to its group.
#include <algorithm>
#include <iterator>

#include "dsp/dsp.h"
#include "encode/osd_tsk.h"
#include "pack/cipher_tsk.h"
#include "platform/log.h"
#include "platform/status.h"
#include "system/command_groups.h"
#include "system/hardware_record.h"
#include "system/history.h"
#include "system/init_para.h"
#include "system/version.h"
#include "vproc/eif_tsk.h"

LOG_SOURCE("DSP", "InitDsp");

namespace {

struct CommandGroup {
    u32 group;
    i32 (*run)(u32 cmd, u32 chan, void *param);
};

/** No board has an iris camera. */
i32 answerIris(u32, u32, void *)
{
    return 255;
}

constexpr CommandGroup groups[] = {
    {0x80000000, CmdProc_sysCmdProc},   {0x80010000, CmdProc_captCmdProc},
    {0x80070000, CmdProc_captCmdProc},  {0x80020000, CmdProc_encCmdProc},
    {0x80030000, CmdProc_vdecCmdProc},  {0x80040000, CmdProc_dispCmdProc},
    {0x80050000, CmdProc_audioCmdProc}, {0x80060000, CmdProc_osdCmdProc},
    {0x80080000, CmdProc_dfrCmdProc},   {0x80090000, CmdProc_vdaCmdProc},
    {0x800A0000, CmdProc_fldCmdProc},   {0x800B0000, answerIris},
    {0x800C0000, CmdProc_eifCmdProc},   {0x800E0000, CmdProc_cipherCmdProc},
};

void ProgramVersionShow()
{
    constexpr const char *rule = "*****************************************************";
    constexpr const char *space = "**                                                 **";
    LOG_INFO("%s", "");
    LOG_INFO("%s", rule);
    LOG_INFO("%s", space);
    LOG_INFO("** MODULE       : Plat %s Com Ver %s", dsp::PLATFORM_NAME, dsp::COMMON_VERSION);
    LOG_INFO("** MODULE       : DSP %d.%d.%d ", dsp::MAJOR_VERSION, dsp::MINOR_VERSION,
             dsp::PATCH_VERSION);
    LOG_INFO("** MODULE       : Svn %d ", dsp::BUILD_NUMBER);
    LOG_INFO("** COMPILE USER : %s ", "");
    LOG_INFO("** BUILD TIME   : %s %s", dsp::BUILD_DATE, dsp::BUILD_TIME);
    LOG_INFO("%s", space);
    LOG_INFO("%s", rule);
    LOG_INFO("%s", "");
}

} // namespace

i32 InitDspSys(DSP_INIT_PARA **ppDspInitPara, DSP_DATA_CALLBACK callback)
{
    ProgramVersionShow();
    if (SystemPrm_initDspPara(ppDspInitPara, callback) != 0)
        return -1;
    g_stDspStatus.buildNumber = dsp::BUILD_NUMBER;
    if (Cpld_dspInit() != 0) {
        LOG_ERROR("Cpld_dspInit err !!!");
        return -1;
    }
    return 0;
}

i32 SendCmdToDsp(u32 cmd, u32 chan, u32, void *param)
{
    SystemPrm_saveAppHostCmd(cmd, chan, HOST_CMD_RUNNING);
    i32 result = -1;
    auto group = std::ranges::find(groups, cmd & 0xFFFF0000, &CommandGroup::group);
    if (group != std::end(groups))
        result = group->run(cmd, chan, param);
    else
        LOG_ERROR("CMD <%x> is NOT SUPPORT !!!", cmd);
    SystemPrm_saveAppHostCmd(cmd, chan, result);
    return result;
}
