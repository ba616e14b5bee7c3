// Creation, keys, start and stop of the channels, on the threads of host commands.
#include "pack/cipher/channel.h"

#include <cstring>

#include "pack/mux.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VENC", "cipher_drv");

CIPHER_COMMON &g_stCipherCommon = *new CIPHER_COMMON; // its threads outlive main

namespace {

constexpr u32 defaultRingLength = 0x200000; // on board 107

// --- Creation ------------------------------------------------------------------------------------

/** Frees all that a creation has taken. */
void Cipher_drvEncryptRelease(CIPHER_CHN_INFO &chn)
{
    for (u32 *handle : {&chn.rtpHandle, &chn.psHandle}) {
        if (*handle != CIPHER_NO_PACKER)
            dsp::closePacker(*handle);
        *handle = CIPHER_NO_PACKER;
    }
    if (chn.packOutputBuf)
        SAL_allocMemFree(chn.packOutputBuf);
    chn.packOutputBuf = nullptr;
    for (CIPHER_STREAM_SLOT &slot : chn.slots) {
        if (slot.data)
            SAL_allocMemFree(slot.data);
        slot = {};
    }
    chn.readIdx = chn.writeIdx = chn.fullCount = 0;
}

i32 Cipher_drvPackCreate(CIPHER_CHN_INFO &chn)
{
    if (chn.packsPs) {
        if (dsp::openPacker(MUX_PS, &chn.psHandle) != 0) {
            LOG_ERROR("Ps Pack Create Failed!");
            return -1;
        }
        LOG_INFO("Mux created, PsHandle:%d", chn.psHandle);
    }
    if (chn.packsRtp) {
        if (dsp::openPacker(MUX_RTP, &chn.rtpHandle) != 0) {
            LOG_ERROR("RTP Pack Create Failed!");
            return -1;
        }
        LOG_INFO("Mux created, RtpHandle:%d", chn.rtpHandle);
    }
    chn.packOutSize = dsp::packedPictureSize;
    chn.packOutputBuf = static_cast<u8 *>(SAL_memAlloc(chn.packOutSize, "cipherPackOutBuf"));
    if (!chn.packOutputBuf) {
        LOG_ERROR("packOutputBuf malloc err!");
        return -1;
    }
    return 0;
}

i32 Cipher_drvEncryptAlloc(CIPHER_CHN_INFO &chn)
{
    for (CIPHER_STREAM_SLOT &slot : chn.slots) {
        slot.data = static_cast<u8 *>(SAL_memAlloc(CIPHER_DATA_SIZE, "cipherStream"));
        if (!slot.data) {
            LOG_ERROR("cipher data buffer malloc err!");
            return -1;
        }
    }
    return 0;
}

i32 prepareEncryption(CIPHER_CHN_INFO &chn)
{
    if (Cipher_drvPackCreate(chn) != 0)
        LOG_ERROR("Cipher_drvPackCreate error!");
    else if (Cipher_drvEncryptAlloc(chn) != 0)
        LOG_ERROR("Cipher_drvChnAllocResource error!");
    else
        return 0;
    Cipher_drvEncryptRelease(chn);
    return -1;
}

i32 prepareDecryption(CIPHER_CHN_INFO &chn)
{
    LOG_WARN("Cipher_drvChnAllocResource %d", chn.chan);
    return 0;
}

i32 createChannel(CIPHER_CHN_INFO *channels, u32 chn, u32 algType,
                  i32 (*prepare)(CIPHER_CHN_INFO &chn))
{
    constexpr u32 otherBits = 0x4; // no algorithm
    if ((algType & ~otherBits) == 0) {
        LOG_ERROR("Alg Type is %d !!!", algType);
        return -1;
    }
    if (chn >= CIPHER_CHN_MAX) {
        LOG_ERROR("Chn(%u) is Large Than MAX(%d) !!!", chn, CIPHER_CHN_MAX);
        return -1;
    }
    CIPHER_CHN_INFO &info = channels[chn];
    if (info.isCreated) {
        LOG_WARN("Cipher Chn Prm Is create before!!!");
        return 0;
    }
    if (prepare(info) != 0)
        return -1;
    info.prm.algType = algType;
    info.isCreated = true;
    return 0;
}

// --- Keys ----------------------------------------------------------------------------------------

i32 setKey(CIPHER_CHN_INFO *channels, u32 chn, const CIPHER_CONFIG_INFO *cfg, bool isEncryption)
{
    if (!cfg) {
        LOG_ERROR("Cipher Chn %u Config Info is NULL!", chn);
        return -1;
    }
    if (chn >= CIPHER_CHN_MAX) {
        LOG_ERROR("Chn(%u) is Large Than MAX(%u)!", chn, CIPHER_CHN_MAX);
        return -1;
    }
    CIPHER_CHN_INFO &info = channels[chn];
    if (!info.isCreated) {
        LOG_ERROR(isEncryption ? "Encrypt chn %d not created!!!" : "Decrypt chn %d not created!!!",
                  chn);
        return -1;
    }
    if (info.prm.algType != CIPHER_ALG_AES || cfg->workMode != CIPHER_WORK_MODE_ECB) {
        LOG_ERROR("Alg Type(%x) or Work Mode(%x) error! ", info.prm.algType, cfg->workMode);
        return -1;
    }
    if (cfg->bitWidth != 16 && cfg->bitWidth != 24 && cfg->bitWidth != 32) {
        LOG_ERROR("Unsupported bitWidth(%x)!", cfg->bitWidth);
        return -1;
    }
    CIPHER_ALG_ATTR attr = {};
    attr.keyLength = cfg->bitWidth;
    memcpy(attr.key, cfg->key, cfg->bitWidth);
    if (Cipher_halConfigAes(chn, &attr, isEncryption) != 0) {
        LOG_ERROR("Cipher Hal Config Aes Failed!");
        return -1;
    }
    info.hasKey = true;
    return 0;
}

// --- Start ---------------------------------------------------------------------------------------

/**
 * Gives a ring memory if the host brings none. What is too short now stays allocated, since the
 * host's earlier records point to it.
 */
bool provideRing(u32 chn, CIPHER_OWN_MEMORY &own, u8 *&address, u32 length, const char *name)
{
    const bool isGiven = address;
    if (!isGiven && length > own.length)
        if (u8 *larger = static_cast<u8 *>(SAL_memAlloc(length, name)))
            own = {larger, length};
    if (!isGiven && length <= own.length)
        address = own.address;
    if (!address || length == 0) {
        LOG_ERROR("chan %d,init fail,len %d", chn, length);
        return false;
    }
    if (isGiven)
        LOG_WARN("chan %d,get vAddr is %p", chn, static_cast<void *>(address));
    return true;
}

void takeOver(CIPHER_CHN_INFO &chn, NET_POOL_INFO &pool)
{
    std::lock_guard guard(chn.poolLock);
    chn.pCryptShare = &pool;
    dsp::publish(pool.wIdx, 0);
    memset(pool.vAddr, 0, pool.TotalLen);
}

i32 startChannel(CIPHER_CHN_INFO &chn)
{
    if (!chn.isCreated || !chn.hasKey) {
        LOG_ERROR("Chn(%u) not create, should be set key first!", chn.chan);
        return -1;
    }
    if (chn.isRunning) {
        LOG_WARN("Chn(%u) Cipher_drvThrMain already run!", chn.chan);
        return 0;
    }
    if (!chn.hasThread &&
        SAL_thrCreate(&chn.thread, Cipher_drvThrMain, dsp::middlePriority(), 0, &chn) != 0) {
        LOG_ERROR("SAL_thrCreate error!!");
        return -1;
    }
    chn.hasThread = true;
    std::lock_guard guard(chn.lock);
    chn.isRunning = true;
    chn.changed.notify_all();
    return 0;
}

/** Ends the thread after its frame, and waits for a producer that still fills a slot. */
void endChannel(CIPHER_CHN_INFO &chn)
{
    {
        std::unique_lock guard(chn.lock);
        chn.isCreated = chn.isRunning = false;
        chn.changed.notify_all();
        chn.changed.wait(guard, [&] { return !chn.isTaken; });
    }
    if (chn.hasThread)
        SAL_thrJoin(&chn.thread);
    chn.hasThread = false;
    Cipher_drvEncryptRelease(chn);
    chn.hasKey = chn.packsRtp = chn.packsPs = chn.savesStream = chn.savesRtp = false;
    chn.pCryptShare = nullptr;
    chn.pDecShare = nullptr;
}

} // namespace

CIPHER_CHN_INFO *dsp::findEncryption(u32 chn)
{
    if (chn < CIPHER_CHN_MAX)
        return &g_stCipherCommon.encrypt[chn];
    LOG_ERROR("chn error! chn: %u", chn);
    return nullptr;
}

i32 Cipher_drvInit()
{
    if (g_stCipherCommon.isStarted) // its channels go on
        return 0;
    const i32 result = Cipher_halInitDevice();
    if (result != 0)
        LOG_ERROR("Cipher_halInitDevice failed!");
    g_stCipherCommon.isStarted = result == 0;
    return result;
}

i32 Cipher_drvDeInit()
{
    for (CIPHER_CHN_INFO &chn : g_stCipherCommon.encrypt)
        if (chn.isCreated)
            endChannel(chn);
    for (CIPHER_CHN_INFO &chn : g_stCipherCommon.decrypt)
        chn.isCreated = chn.hasKey = false;
    g_stCipherCommon.isStarted = false;
    return Cipher_halDeInitDevice();
}

i32 Cipher_drvSetRtpPack(u32 chn)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    if (!info)
        return -1;
    info->packsRtp = true;
    return 0;
}

i32 Cipher_drvSetPSPack(u32 chn)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    if (!info)
        return -1;
    info->packsPs = true;
    return 0;
}

i32 Cipher_drvEncryptCreate(u32 chn, u32 algType)
{
    return createChannel(g_stCipherCommon.encrypt, chn, algType, prepareEncryption);
}

i32 Cipher_drvDecryptCreate(u32 chn, u32 algType)
{
    return createChannel(g_stCipherCommon.decrypt, chn, algType, prepareDecryption);
}

i32 Cipher_drvSetEncryptPrm(u32 chn, const CIPHER_CONFIG_INFO *cfg)
{
    return setKey(g_stCipherCommon.encrypt, chn, cfg, true);
}

i32 Cipher_drvSetDecryptPrm(u32 chn, const CIPHER_CONFIG_INFO *cfg)
{
    return setKey(g_stCipherCommon.decrypt, chn, cfg, false);
}

i32 Cipher_drvStartEnc(u32 chn, CIPHER_START_PRM *prm)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    if (!info || !prm)
        return -1;
    NET_POOL_INFO &pool = prm->netPool;
    const bool isNew = !pool.vAddr;
    if (!provideRing(chn, info->ownPool, pool.vAddr, pool.TotalLen, "CryptVirShareBuf"))
        return -1;
    if (isNew)
        LOG_WARN("chan %d,pCryptShare->vAddr is NULL,alloc len %d", chn, pool.TotalLen);
    takeOver(*info, pool);
    if (startChannel(*info) != 0)
        return -1;
    LOG_WARN("Chn(%u) Cipher_drvStart !", chn);
    return 0;
}

i32 Cipher_drvStartDec(u32 chn)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    return info ? startChannel(*info) : -1;
}

i32 Cipher_drvConfigdecBuf(u32 chn, CIPHER_DEC_START_PRM *prm)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    if (!info)
        return -1;
    if (!prm) {
        LOG_ERROR("====chn error! chn: %u", chn);
        return -1;
    }
    NET_POOL_INFO &pool = prm->netPool;
    const bool isPoolNew = !pool.vAddr;
    if (isPoolNew || pool.TotalLen == 0)
        pool.TotalLen = defaultRingLength;
    if (!provideRing(chn, info->ownPool, pool.vAddr, pool.TotalLen, "CryptVirShareBuf"))
        return -1;
    if (isPoolNew)
        LOG_WARN("NET chan %d,vAddr:%p,alloc len %u", chn, static_cast<void *>(pool.vAddr),
                 pool.TotalLen);
    takeOver(*info, pool);

    SHARE_RING_INFO &ring = prm->decRing;
    const bool isRingNew = !ring.pVirtAddr;
    if (isRingNew || ring.bufLen == 0)
        ring.bufLen = defaultRingLength;
    if (!provideRing(chn, info->ownDecRing, ring.pVirtAddr, ring.bufLen, "DecShareBuf"))
        return -1;
    if (isRingNew)
        LOG_WARN("Dec chan %d, pVirtAddr is %p,alloc len %d", chn,
                 static_cast<void *>(ring.pVirtAddr), ring.bufLen);
    info->pDecShare = &ring;
    dsp::publish(ring.rIdx, 0);
    memset(ring.pVirtAddr, 0, ring.bufLen);
    return 0;
}

i32 Cipher_drvStop(u32 chn)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    if (!info)
        return -1;
    {
        std::lock_guard guard(info->lock);
        info->isRunning = false;
        info->changed.notify_all();
    }
    Cipher_drvDropSound(chn);
    LOG_WARN("Chn(%u) Cipher_drvStop !", chn);
    return 0;
}

SHARE_RING_INFO *Cipher_GetDecStruct(u32 chn)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    return info ? info->pDecShare : nullptr;
}

i32 Cipher_drvGetState(u32 chn)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    if (!info)
        return -1;
    return info->isRunning;
}

u32 Cipher_drvIsAvaliable(u32 chn)
{
    CIPHER_CHN_INFO *info = dsp::findEncryption(chn);
    return info && info->isCreated;
}
