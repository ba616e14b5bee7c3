// Host commands of the encryption, and its start-up.
#include <mutex>

#include "pack/cipher_drv.h"
#include "pack/cipher_tsk.h"
#include "pack/links.h"
#include "system/capabilities.h"
#include "system/command_lock.h"
#include "system/command_table.h"

LOG_SOURCE("DSP", "cipher_tsk");

namespace {

dsp::CommandLock commandLock; // hosts may send from several threads

i32 FUN_HOST_CMD_AES_CONFIG(u32 chan, const CIPHER_CONFIG_INFO *cfg)
{
    if (!cfg) {
        LOG_ERROR("Cipher Chn %u Prm Is NULL!", chan);
        return -1;
    }
    if (Cipher_drvSetRtpPack(chan) != 0) {
        LOG_ERROR("Cipher Chn %u Cipher_drvSetRtpPack Failed!", chan);
        return -1;
    }
    // Playback deciphers what comes from a host with the same key.
    if (Cipher_drvEncryptCreate(chan, CIPHER_ALG_AES) != 0 ||
        Cipher_drvDecryptCreate(chan, CIPHER_ALG_AES) != 0) {
        LOG_ERROR("Cipher Chn %u Created Failed!", chan);
        return -1;
    }
    if (Cipher_drvSetEncryptPrm(chan, cfg) != 0 || Cipher_drvSetDecryptPrm(chan, cfg) != 0) {
        LOG_ERROR("Cipher Chn %u Set Prm Failed!", chan);
        return -1;
    }
    return 0;
}

/** Board 107: the host's stream comes through the demultiplexer of playback. */
i32 startWithHostStream(u32 chan, CIPHER_DEC_START_PRM *prm)
{
    if (Cipher_drvConfigdecBuf(chan, prm) != 0) {
        LOG_ERROR("Cipher Chn %u Start Failed!", chan);
        return -1;
    }
    if (dsp::openHostStream(chan, prm) != 0) {
        LOG_ERROR("Vdec_tskCreateEncrypt err %d", chan);
        return -1;
    }
    if (Cipher_drvStartDec(chan) != 0) {
        LOG_ERROR("Cipher Chn %u Start Failed!", chan);
        return -1;
    }
    if (dsp::encipherHostStream(chan, 1) != 0) {
        LOG_ERROR("Vdec_tskEncryptCtrl ERR chan %d !!", chan);
        return -1;
    }
    if (dsp::runHostStream(chan, 1) != 0) {
        LOG_ERROR("Vdec_tskDemuxCtrl ERR chan %d !!", chan);
        return -1;
    }
    return 0;
}

i32 FUN_HOST_CMD_AES_START(u32 chan, void *prm)
{
    LOG_INFO("FUN_HOST_CMD_AES_START chan:%d", chan);
    if (chan >= CIPHER_CHN_MAX) {
        LOG_ERROR("input error!!!");
        return -1;
    }
    if (!prm) {
        LOG_WARN("prm is NULL");
        return -1;
    }
    if (dsp::enciphersHostStreams())
        return startWithHostStream(chan, static_cast<CIPHER_DEC_START_PRM *>(prm));
    if (Cipher_drvStartEnc(chan, static_cast<CIPHER_START_PRM *>(prm)) != 0) {
        LOG_ERROR("Cipher Chn %u Start Failed!", chan);
        return -1;
    }
    return 0;
}

i32 stopHostStream(u32 chan)
{
    if (dsp::encipherHostStream(chan, 0) != 0) {
        LOG_ERROR("Vdec_tskEncryptCtrl ERR chan %d!!", chan);
        return -1;
    }
    if (dsp::runHostStream(chan, 0) != 0) {
        LOG_ERROR("Vdec_tskDemuxCtrl ERR chan %d !!", chan);
        return -1;
    }
    if (dsp::resetHostStream(chan) != 0) {
        LOG_ERROR("Vdec_tskDemuxreset ERR chan %d !!", chan);
        return -1;
    }
    return 0;
}

i32 FUN_HOST_CMD_AES_STOP(u32 chan)
{
    LOG_INFO("FUN_HOST_CMD_AES_STOP chan:%d", chan);
    if (chan >= CIPHER_CHN_MAX) {
        LOG_ERROR("input error!!!");
        return -1;
    }
    // First of all: the demultiplexer may wait for a free slot, and only rests once it has gone on.
    Cipher_drvStop(chan);
    return dsp::enciphersHostStreams() ? stopHostStream(chan) : 0;
}

i32 accept(u32, void *)
{
    return 0;
}

constexpr const char *failure = "Chn %u Host Cmd %x Failed!";

constexpr dsp::CommandRow commands[] = {
    {0x800E0000, accept},
    {HOST_CMD_AES_CONFIG, dsp::call<FUN_HOST_CMD_AES_CONFIG>, failure},
    {HOST_CMD_AES_START, dsp::call<FUN_HOST_CMD_AES_START>, failure},
    {HOST_CMD_AES_STOP, dsp::call<FUN_HOST_CMD_AES_STOP>, failure},
    {HOST_CMD_AES_CONFIG_2, dsp::call<FUN_HOST_CMD_AES_CONFIG>, failure},
    {HOST_CMD_AES_START_2, dsp::call<FUN_HOST_CMD_AES_START>, failure},
    {HOST_CMD_AES_STOP_2, dsp::call<FUN_HOST_CMD_AES_STOP>, failure},
};

constexpr dsp::CommandSwitch cipher = {
    .source = logSource,
    .rows = commands,
    .refusedBoards = {123, 127},
    .unknown = "CMD <%x> is ERROR!",
};

} // namespace

i32 CmdProc_cipherCmdProc(u32 cmd, u32 chan, void *prm)
{
    std::lock_guard guard(commandLock);
    return dsp::runCommand(cipher, cmd, chan, prm);
}

i32 Cipher_tskInit()
{
    if (Cipher_drvInit() != 0) {
        LOG_ERROR("Cipher_drvInit init failed!");
        return -1;
    }
    return 0;
}

i32 Cipher_tskDeInit()
{
    if (Cipher_drvDeInit() != 0) {
        LOG_ERROR("Cipher_drvDeInit deinit failed!");
        return -1;
    }
    return 0;
}
