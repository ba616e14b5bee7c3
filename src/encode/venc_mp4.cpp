// Packs frames as MP4 into the record pool and a file, and closes both with the index.
#include "encode/venc_mp4.h"

#include <cstdio>

#include "encode/venc_drv.h"
#include "platform/cleanup.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "system/stream_pools.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

constexpr u32 usualIndexSize = 0x200000;
constexpr u32 indexReserve = 0x400;

VENC_MP4_PACKER &packerOf(const VENC_CHN &chn)
{
    return gstMuxMp4DrvCtrl[chn.DevChan][chn.SubChan];
}

/** Asks for the index, a second time when the packer has told how large it is. */
i32 readIndex(const VENC_CHN &chn, MUX_OUT_INFO &index)
{
    i32 result = MUX_ERR_NO_MEM;
    u32 size = usualIndexSize;
    for (u32 tries = 0; tries < 2 && result == MUX_ERR_NO_MEM; tries++) {
        if (index.pBuf)
            SAL_allocMemFree(index.pBuf);
        index = {chn.packers.mp4Handle, static_cast<u8 *>(SAL_memAlloc(size, "mp4VidPack")), size,
                 0};
        if (!index.pBuf)
            return -1;
        result = MuxControl(MUX_OutInfo, &index, nullptr);
        size = index.outLen + indexReserve;
    }
    return result;
}

} // namespace

i32 dsp::packMp4(VENC_CHN &chn, MUX_IN_DATA_BUFF &in)
{
    if (!chn.saveMp4)
        return 0;
    MutexGuard guard(packerOf(chn).lock);
    if (!chn.packers.isMp4Started && !in.bKeyFrame)
        return 0;
    chn.packers.isMp4Started = 1;
    in.uiChan = chn.packers.mp4Handle;
    in.uiOutLen = 0;
    if (i32 result = MuxControl(MUX_Process, &in, nullptr)) {
        LOG_ERROR("MuxControl idx %d err %#x", MUX_Process, result);
        return -1;
    }
    if (in.uiOutLen == 0)
        return 0;
    savePacked(chn, "mp4", in);
    return recordPacked(chn, in);
}

i32 Venc_drvBackOut(VENC_CHN *chn, u32 finish)
{
    if (!chn || !chn->packers.mp4Flag)
        return 0;
    VENC_MP4_PACKER &packer = packerOf(*chn);
    dsp::MutexGuard guard(packer.lock);
    if (chn->saveMp4)
        chn->isMp4Recording = 1;
    if (finish)
        chn->saveMp4 = 0;
    if (chn->saveMp4 || !chn->isMp4Recording || !chn->packers.isMp4Started)
        return 0;

    packer.isClosed = 1;
    MUX_OUT_INFO index = {};
    dsp::Cleanup freeIndex([&] {
        if (index.pBuf)
            SAL_allocMemFree(index.pBuf);
    });
    if (i32 result = readIndex(*chn, index)) {
        chn->isMp4Recording = 0;
        chn->packers.isMp4Started = 0;
        LOG_ERROR("MuxControl idx %d err %#x", MUX_OutInfo, result);
        return -1;
    }
    char path[64];
    snprintf(path, sizeof(path), "%svenc_stream_%d_%d.mp4", dsp::dataFolder, chn->DevChan,
             chn->SubChan);
    if (SAL_WriteMp4File(path, index.pBuf, index.outLen) != 0) {
        LOG_ERROR("video SAL_WriteMp4File ERROR !");
        return -1;
    }
    LOG_WARN("================Venc_drvBackOut MP4 index finish, index_size = %d !=============",
             index.outLen);
    chn->isMp4Recording = 0;
    chn->packers.isMp4Started = 0;

    REC_POOL_WRITE write = {};
    write.data = index.pBuf;
    write.length = index.outLen;
    write.isVideo = 1;
    if (SystemPrm_writeRecPool(chn->DevChan, chn->SubChan, &write) != 0) {
        LOG_ERROR("writeRecPool ERROR !");
        return -1;
    }
    return 0;
}
