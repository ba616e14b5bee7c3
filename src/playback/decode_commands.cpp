// Host commands for streams that the host sends.
#include "dsp/decode.h"
#include "platform/log.h"
#include "playback/vdec_tsk.h"
#include "system/command_groups.h"
#include "system/command_table.h"

// Routes the host's decode commands to their handlers in Vdec_tsk. CmdProc_vdecCmdProc hands
// command, channel and parameter to dsp::runCommand along with the table below, and returns its
// answer unchanged.
LOG_SOURCE("DSP", "vdec_hostcmd");

namespace {

using dsp::call;

// Each row joins a command number, its handler and the text for a failure. Every text has exactly
// one %d, which a new row should keep to.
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

constexpr dsp::CommandSwitch decoding = {
    .source = logSource,
    .rows = commands,
    .received = "Chn: %d cmd: 0x%x !!!",
};

} // namespace

i32 CmdProc_vdecCmdProc(u32 cmd, u32 chan, void *param)
{
    return dsp::runCommand(decoding, cmd, chan, param);
}
