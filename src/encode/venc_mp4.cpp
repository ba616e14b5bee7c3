// A recording's file and its place in the record pool hold the same bytes, sound among the
// pictures: the index, which ends both, counts them together. So one lock is held for packer, file
// and pool. The index goes in front of the file, which then takes long to move: a thread of its own
// does that, without the lock.
#include "encode/venc_mp4.h"

#include <cstdio>
#include <iterator>
#include <numeric>

#include "encode/venc_drv.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/worker.h"
#include "system/stream_pools.h"

LOG_SOURCE("DSP_FRAME_OUT", "venc_drv");

namespace {

constexpr u32 usualIndexSize = 0x200000;
constexpr u32 indexReserve = 0x400;
constexpr u32 largestFilm = 0x78000000; // files end at 2 GiB, and the index comes on top

// What an index takes at most.
constexpr u32 indexHead = 4096;
constexpr u32 indexPerFrame = 24;

struct FilePath {
    char text[64];
};

FilePath pathOf(u32 dev, u32 sub)
{
    FilePath path;
    snprintf(path.text, sizeof(path.text), "%svenc_stream_%d_%d.mp4", dsp::dataFolder, dev, sub);
    return path;
}

/** The stream's record pool; a host that wants only the file has none. */
REC_POOL_INFO *findRecPool(u32 dev, u32 sub)
{
    auto pools = dsp::findStreamPools(dev, sub);
    return pools && pools->rec->TotalLen ? pools->rec : nullptr;
}

/** Writes what the pool shall neither count nor index as a frame: sound and index. */
i32 writeToPool(u32 dev, u32 sub, const u8 *data, u32 length)
{
    REC_POOL_WRITE write = {};
    write.data = data;
    write.length = length;
    write.isVideo = 1;
    if (SystemPrm_writeRecPool(dev, sub, &write) != 0) {
        LOG_ERROR("writeRecPool ERROR !");
        return -1;
    }
    return 0;
}

/** Whether the stream's pictures are to be recorded: the first one can take a while. */
bool hasPictures(u32 dev, u32 sub)
{
    const VENC_CHN *chn = dsp::findVencChannel(dev, sub);
    return chn && chn->saveMp4;
}

void giveBack(MUX_OUT_INFO &index)
{
    SAL_allocMemFree(index.pBuf);
    index = {};
}

/** Asks for the index, a second time when the packer has told how large it is. */
i32 readIndex(u32 handle, MUX_OUT_INFO &index)
{
    i32 result = MUX_ERR_NO_MEM;
    u32 size = usualIndexSize;
    for (u32 tries = 0; tries < 2 && result == MUX_ERR_NO_MEM; tries++) {
        giveBack(index);
        index = {handle, static_cast<u8 *>(SAL_memAlloc(size, "mp4VidPack")), size, 0};
        result = dsp::endFilm(index); // without a buffer the film is given up
        size = index.outLen + indexReserve;
    }
    return result;
}

// --- The finished film -------------------------------------------------------------------------

/** Puts the index of the last recording in front of its file. One caller at a time. */
void completeFile(u32 dev, u32 sub)
{
    VENC_MP4_PACKER &packer = gstMuxMp4DrvCtrl[dev][sub];
    if (!packer.isCreated)
        return;
    MUX_OUT_INFO index;
    {
        dsp::MutexGuard guard(packer.lock);
        index = packer.index;
    }
    if (!index.pBuf)
        return;
    if (SAL_WriteMp4File(pathOf(dev, sub).text, index.pBuf, index.outLen) != 0)
        LOG_ERROR("video SAL_WriteMp4File ERROR !");
    else
        LOG_WARN("================Venc_drvBackOut MP4 index finish, index_size = %d !=============",
                 index.outLen);
    dsp::MutexGuard guard(packer.lock);
    giveBack(packer.index);
    packer.diskSpace = 0;
}

void completeFiles()
{
    for (u32 dev = 0; dev < VENC_DEV_MAX; dev++)
        for (u32 sub = 0; sub < DSP_STREAM_CNT; sub++)
            completeFile(dev, sub);
}

dsp::Worker completion;

void *Venc_mp4ThrMain(void *)
{
    ENTER_THREAD("Venc_mp4ThrMain");
    while (completion.turn(SAL_WAIT_FOREVER))
        completeFiles();
    return nullptr;
}

/** Ends the film with its index: in the pool at once, in the file when that has been moved. */
i32 finish(u32 dev, u32 sub, VENC_MP4_PACKER &packer)
{
    packer.parts = 0;
    if (packer.length == 0)
        return 0;
    packer.length = 0;
    if (i32 result = readIndex(packer.handle, packer.index)) {
        LOG_ERROR("MuxControl idx %d err %#x", MUX_OutInfo, result);
        giveBack(packer.index);
        packer.diskSpace = 0;
        return -1;
    }
    packer.diskSpace = packer.index.outLen;
    completion.wake();
    return findRecPool(dev, sub) ? writeToPool(dev, sub, packer.index.pBuf, packer.index.outLen)
                                 : 0;
}

// --- The disk ----------------------------------------------------------------------------------

u32 sizeOf(const MUX_IN_DATA_BUFF &in)
{
    return std::accumulate(std::begin(in.uiNaluLen), std::end(in.uiNaluLen),
                           in.uiVpsLen + in.uiSpsLen + in.uiPpsLen);
}

/** Whether the disk takes all that recordings still need: their indexes and this frame. */
bool hasSpace(u32 dev, u32 sub)
{
    u64 needed = 0;
    for (const auto &packers : gstMuxMp4DrvCtrl)
        for (const VENC_MP4_PACKER &packer : packers)
            needed += packer.diskSpace;
    return needed <= dsp::freeSpaceAt(pathOf(dev, sub).text);
}

} // namespace

i32 dsp::beginMp4(u32 dev, u32 sub, VENC_MP4_PART part)
{
    VENC_MP4_PACKER &packer = gstMuxMp4DrvCtrl[dev][sub];
    if (!packer.isCreated) {
        LOG_ERROR("===== mp4 Handle err ======");
        return -1;
    }
    if (completion.start(Venc_mp4ThrMain, nullptr, {.priority = middlePriority() - 1}) != 0)
        return -1;
    MutexGuard guard(packer.lock);
    packer.parts |= part;
    return 0;
}

i32 dsp::appendMp4(u32 dev, u32 sub, MUX_IN_DATA_BUFF &in)
{
    const bool waitsForPicture = !in.bVideo && hasPictures(dev, sub);
    VENC_MP4_PACKER &packer = gstMuxMp4DrvCtrl[dev][sub];
    MutexGuard guard(packer.lock);
    const REC_POOL_INFO *pool = findRecPool(dev, sub);
    if (!(packer.parts & (in.bVideo ? VENC_MP4_PICTURES : VENC_MP4_SOUND)))
        return -1;
    if (!in.bVideo && pool && pool->StreamType == REC_STREAM_VIDEO_ONLY)
        return -1;
    if (packer.index.pBuf) // the file is still the last film's
        return MUX_ERR_NEED_DATA;
    if (packer.length == 0 && waitsForPicture)
        return MUX_ERR_NEED_DATA;

    const u32 indexSpace = (packer.length ? packer.diskSpace.load() : indexHead) + indexPerFrame;
    packer.diskSpace = indexSpace + sizeOf(in);
    if (packer.length && !hasSpace(dev, sub)) {
        LOG_WARN("the disk is full, the recording ends");
        finish(dev, sub, packer);
        return -1;
    }
    in.uiChan = packer.handle;
    in.uiOutLen = 0;
    if (i32 result = dsp::packFrame(in)) {
        if (result != MUX_ERR_NEED_DATA)
            LOG_ERROR("MuxControl idx %d err %#x", MUX_Process, result);
        packer.diskSpace = packer.length ? indexSpace : 0;
        return result;
    }
    auto *write = packer.length ? SAL_WriteFile : SAL_WriteFileWb;
    const bool isSaved = write(pathOf(dev, sub).text, in.pOutBuf, in.uiOutLen) == 0;
    packer.length += in.uiOutLen;
    packer.diskSpace = indexSpace;
    i32 result = 0;
    if (pool)
        result =
            in.bVideo ? recordPacked(dev, sub, in) : writeToPool(dev, sub, in.pOutBuf, in.uiOutLen);
    if (!isSaved || packer.length > largestFilm)
        finish(dev, sub, packer);
    return result;
}

i32 dsp::closeMp4(u32 dev, u32 sub, VENC_MP4_PART part)
{
    VENC_MP4_PACKER &packer = gstMuxMp4DrvCtrl[dev][sub];
    MutexGuard guard(packer.lock);
    if (!(packer.parts & part))
        return 0;
    packer.parts &= ~part;
    const bool goesOn = part == VENC_MP4_SOUND && packer.parts;
    return goesOn ? 0 : finish(dev, sub, packer);
}

void dsp::endRecordings()
{
    for (u32 dev = 0; dev < VENC_DEV_MAX; dev++)
        for (u32 sub = 0; sub < DSP_STREAM_CNT; sub++)
            if (VENC_MP4_PACKER &packer = gstMuxMp4DrvCtrl[dev][sub]; packer.isCreated) {
                MutexGuard guard(packer.lock);
                finish(dev, sub, packer);
            }
    completion.stop(); // behind the file that it moves
    completeFiles();
}

void dsp::packMp4(VENC_CHN &chn, MUX_IN_DATA_BUFF &in)
{
    if (!chn.saveMp4)
        return;
    if (!chn.isMp4Recording)
        beginMp4(chn.DevChan, chn.SubChan, VENC_MP4_PICTURES);
    chn.isMp4Recording = 1;
    const i32 result = appendMp4(chn.DevChan, chn.SubChan, in);
    if (result != 0 && result != MUX_ERR_NEED_DATA) { // as when a picture has another size
        Venc_drvBackOut(&chn, 1);
        chn.isMp4Recording = 0;
    }
}

i32 Venc_drvBackOut(VENC_CHN *chn, u32 finish)
{
    if (!chn || !chn->packers.mp4Flag)
        return 0;
    // The shell may switch it on again at any moment: that is the next recording's.
    if (finish)
        chn->saveMp4 = 0;
    else if (chn->saveMp4)
        return 0;
    else
        chn->isMp4Recording = 0;
    return dsp::closeMp4(chn->DevChan, chn->SubChan, VENC_MP4_PICTURES);
}
