// The thread of an encryption channel: each frame is enciphered in its slot, packed and written to
// the host's pool.
#include <cstdio>
#include <span>

#include "pack/cipher/channel.h"
#include "pack/cipher/unit_range.h"
#include "pack/mux.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/log.h"
#include "system/init_para.h"
#include "system/stream_pools.h"

LOG_SOURCE("DSP_VENC", "cipher_drv");

namespace {

/** Appends to a debug file, whose name has the folder and the channel. */
void save(const CIPHER_CHN_INFO &chn, const char *name, const u8 *data, u32 length)
{
    char path[64];
    snprintf(path, sizeof(path), name, dsp::dataFolder, chn.chan);
    SAL_WriteFile(path, data, length);
}

void savePieces(const CIPHER_CHN_INFO &chn, const char *name, const CIPHER_ALG_DATA &pieces)
{
    if (chn.savesStream)
        for (u32 i = 0; i < pieces.count; i++)
            save(chn, name, pieces.source[i], pieces.length[i]);
}

void addPiece(CIPHER_ALG_DATA &pieces, std::span<u8> data)
{
    const u32 i = pieces.count++;
    pieces.source[i] = pieces.destination[i] = data.data();
    pieces.length[i] = data.size();
}

CIPHER_ALG_DATA findPieces(CIPHER_STREAM_SLOT &slot)
{
    CIPHER_ALG_DATA pieces = {};
    const std::span<u8> data(slot.data, slot.dataLen);
    if (slot.kind == CIPHER_KIND_AUDIO) {
        addPiece(pieces, data);
        return pieces;
    }
    for (std::span<u8> unit :
         {std::span(slot.sps, slot.spsLen), std::span(slot.pps, slot.ppsLen), data})
        addPiece(pieces, dsp::rangeToEncipher(unit));
    return pieces;
}

i32 Cipher_drvEncryptBitsData(CIPHER_CHN_INFO &chn, CIPHER_STREAM_SLOT &slot)
{
    const CIPHER_ALG_DATA pieces = findPieces(slot);
    savePieces(chn, "%svenc_aes_before_stream_%d.rtp", pieces);
    if (Cipher_halAesEncrypt(chn.chan, &chn.prm, &pieces) != 0) {
        LOG_ERROR("Cipher Hal Chn %d Aes Encrypt Failed !!!", chn.chan);
        return -1;
    }
    savePieces(chn, "%svenc_aes_after_stream_%d.rtp", pieces);
    return 0;
}

MUX_IN_DATA_BUFF describeFrame(const CIPHER_CHN_INFO &chn, const CIPHER_STREAM_SLOT &slot,
                               u32 frameRate)
{
    MUX_IN_DATA_BUFF in = {};
    in.pNaluAddr[0] = slot.data;
    in.uiNaluLen[0] = slot.dataLen;
    in.uiNaluNum = 1;
    in.uiFps = frameRate;
    in.uiAudioType = slot.audioType;
    in.u64Pts = slot.timeStamp;
    in.bEncrypt = 1;
    in.pOutBuf = chn.packOutputBuf;
    in.uiOutBufSize = chn.packOutSize;
    in.bVideo = slot.kind != CIPHER_KIND_AUDIO;
    if (in.bVideo && slot.spsLen) { // receivers drop key frames without parameter sets
        in.pSpsAddr = slot.sps;
        in.uiSpsLen = slot.spsLen;
        in.pPpsAddr = slot.pps;
        in.uiPpsLen = slot.ppsLen;
        in.bKeyFrame = 1;
        in.uiNaluNum = 3;
    }
    return in;
}

void deliverRtp(CIPHER_CHN_INFO &chn, const CIPHER_STREAM_SLOT &slot, MUX_IN_DATA_BUFF in)
{
    in.uiChan = chn.rtpHandle;
    if (dsp::packFrame(in) != 0)
        return;
    if (chn.savesRtp)
        save(chn, "%svenc_aes_stream_%d.rtp", in.pOutBuf, in.uiOutLen);
    const NET_POOL_WRITE write = {in.pOutBuf, in.uiOutLen, in.bVideo};
    std::lock_guard guard(chn.poolLock);
    if (!slot.isDropped)
        SystemPrm_writeToCryptNetPool(chn.chan, 0, chn.pCryptShare, &write);
}

void deliverPs(const CIPHER_CHN_INFO &chn, MUX_IN_DATA_BUFF in)
{
    in.uiChan = chn.psHandle;
    if (dsp::packFrame(in) != 0)
        return;
    REC_POOL_WRITE write = {};
    write.data = in.pOutBuf;
    write.length = in.uiOutLen;
    write.isVideo = 1;
    write.frameType = in.bKeyFrame;
    SAL_getDateTime(&write.dateTime);
    write.pts = in.u64Pts;
    write.frameLength = in.uiOutLen << 1 | 1;
    if (SystemPrm_writeRecPool(chn.chan, 0, &write) != 0)
        LOG_ERROR("SystemPrm_writeRecPool err");
}

} // namespace

void *Cipher_drvThrMain(void *channel)
{
    auto &chn = *static_cast<CIPHER_CHN_INFO *>(channel);
    ENTER_THREAD("Cipher_drvThrMain");
    const u32 frameRate = dsp::cameraFrameRate();
    CIPHER_STREAM_SLOT *slot = nullptr;
    while (Cipher_drvGetFullStreamData(chn.chan, &slot) == 0) {
        if (Cipher_drvEncryptBitsData(chn, *slot) != 0) {
            LOG_ERROR("Cipher_drvEncryptBitsData error!!"); // nothing of it leaves in clear
        } else {
            const MUX_IN_DATA_BUFF in = describeFrame(chn, *slot, frameRate);
            if (chn.rtpHandle != CIPHER_NO_PACKER)
                deliverRtp(chn, *slot, in);
            if (chn.psHandle != CIPHER_NO_PACKER)
                deliverPs(chn, in);
        }
        Cipher_drvPutEmptyStreamData(chn.chan, slot);
    }
    return nullptr;
}
