// Host commands for streams that the host sends.
#include "dsp/decode.h"
#include "platform/log.h"
#include "playback/vdec_tsk.h"
#include "system/command_groups.h"
#include "system/command_table.h"

LOG_SOURCE("DSP", "vdec_hostcmd");

namespace {

using dsp::call;

constexpr dsp::CommandRow commands[] = {
    {HOST_CMD_DEC_START, call<Vdec_tskHostDecStart>, "Vdec Start Chn %d Failed !!!"},
    {HOST_CMD_DEC_STOP, call<Vdec_tskHostDecStop>, "Vdec Stop Chn %d Failed !!!"},
    {HOST_CMD_DEC_TRANS_PACK, call<Vdec_tskHostDecTransPack>, "dec tansPack %d Failed !!!"},
    {HOST_CMD_DEC_ATTRI, call<Vdec_tskHostDecAttri>, "Vdec Attri Chn %d Failed !!!"},
    {HOST_CMD_DEC_JPEG, call<Vdec_tskHostDecJpeg>, "Vdec Jpg Chn %d Failed !!!"},
    {HOST_CMD_DEC_TRANS_TO_ENC, call<Vdec_tskHostDecTransToEnc>, "dec tansPack %d Failed !!!"},
    {HOST_CMD_DEC_STREAM_TYPE, call<Vdec_tskHostDecStreamType>,
     "Vdec Stream Type Chn %d Failed !!!"},
};

} // namespace

i32 CmdProc_vdecCmdProc(u32 cmd, u32 chan, void *param)
{
    LOG_INFO("Chn: %d cmd: 0x%x !!!", chan, cmd);
    const dsp::CommandRow *row = dsp::findCommand(commands, cmd);
    if (!row) {
        LOG_ERROR("MODULE_VENC: <0x%x> is nonsupport !!!", cmd);
        return -1;
    }
    i32 result = row->run(chan, param);
    if (result != 0)
        LOG_ERROR(row->failure, chan);
    return result;
}
