// The debug shell's "cipher:" commands, which write what a channel does into files.
#include "pack/cipher/channel.h"
#include "pack/cipher_tsk.h"
#include "system/shell_table.h"

LOG_SOURCE("DSP_VENC", "cipher_drv");

namespace {

/** Sets a switch of an encryption channel, or of a decryption channel, which writes no files. */
i32 setSaving(std::atomic<bool> CIPHER_CHN_INFO::*saving, u32 chn, u32 direction, u32 enable)
{
    if (chn >= CIPHER_CHN_MAX) {
        LOG_ERROR("Enc Save Stream FAIL!");
        return -1;
    }
    CIPHER_CHN_INFO *channels =
        direction == 0 ? g_stCipherCommon.encrypt : g_stCipherCommon.decrypt;
    channels[chn].*saving = enable != 0;
    return 0;
}

i32 Cipher_drvSaveStream(u32 chn, u32 direction, u32 enable)
{
    return setSaving(&CIPHER_CHN_INFO::savesStream, chn, direction, enable);
}

i32 Cipher_drvSaveRtp(u32 chn, u32 direction, u32 enable)
{
    return setSaving(&CIPHER_CHN_INFO::savesRtp, chn, direction, enable);
}

constexpr dsp::ShellRow commands[] = {
    {"stream", 4, dsp::withWords<Cipher_drvSaveStream>,
     PLEASE_INPUT("stream:devchan encrypt/decrypt enable"),
     "dspinfo cipher:stream (chnid) (encrypt/decrypt) (enable)   :    dump cipher stream "
     "eg:dspinfo cipher:stream 0 0 1\n"},
    {"rtp", 4, dsp::withWords<Cipher_drvSaveRtp>,
     PLEASE_INPUT("rtp:devchan encrypt/decrypt enable"),
     "dspinfo cipher:rtp (chnid) (encrypt/decrypt) (enable)      :    dump cipher rtp "
     "eg:dspinfo cipher:rtp 0 0 1\n"},
};

constexpr dsp::ShellTable shell = {
    .source = logSource, .rows = commands, .unknown = "Input ERROR !"};

} // namespace

i32 Cipher_drvProcProcess(char *text)
{
    return dsp::runShellCommand(shell, text);
}

void Cipher_drvHelpInfo()
{
    dsp::printShellHelp(shell);
}

const char *Cipher_tskGetFuncitonList()
{
    return " cipher stream rtp";
}
