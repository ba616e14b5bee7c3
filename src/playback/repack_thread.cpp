// The re-pack reader: sends the host's stream back in another container.
#include "platform/log.h"
#include "playback/demux/demux.h"
#include "playback/ring_readers.h"
#include "playback/vdec_drv.h"
#include "system/rings.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VDEC", "vdec_tsk");

namespace {

void sendData(const VTRPKT_OBJ &obj)
{
    u32 handle = obj.demuxHandle;
    DEM_BUF frame = {};
    frame.bufType = DEM_BUF_NONE;
    if (const i32 status = DemuxControl(DEM_OutData, &handle, &frame)) {
        LOG_ERROR("chan :%u STREAM_FRAME_TYPE_VIDEO frame error. s32Ret:0x%x", obj.chan, status);
        return;
    }
    if (frame.bufType != DEM_BUF_REPACKED)
        return;
    const NET_POOL_WRITE write = {frame.addr, frame.dataLen, 1};
    SystemPrm_writeToIpcPool(obj.chan, 0, &write);
}

/** One step through the ring; answers the pause after it. */
u32 readRing(VTRPKT_OBJ &obj, u32 &emptyReads)
{
    const u32 writeIdx = dsp::observe(obj.ring->wIdx);
    const bool isLogged = Vdec_drvOpenDecLog(obj.chan);
    if (isLogged)
        LOG_WARN("writeIdx:%u readIdx:%u ", writeIdx, obj.ring->rIdx);
    DEM_PROC_PRM in = {obj.demuxHandle, obj.outMode, writeIdx,
                       DemPrintChnInfoCheckFlag(obj.chan, DEM_READER_REPACK)};
    DEM_PROC_OUT out = {};
    const i32 status = DemuxControl(DEM_Process, &in, &out);
    const bool hasMoved = out.readIdx != obj.readIdx % obj.bufLen;
    Vdec_tskGetReadIdx(obj.chan, out.readIdx, DEM_READER_REPACK);

    if (status == DEM_ERR_NEED_DATA) {
        if (++emptyReads > dsp::emptyReadsLogged) {
            LOG_WARN("TrPkt chan[%d] Has No Data , call back, writeIdx = %d, readIdx = %d!!!",
                     obj.chan, writeIdx, out.readIdx);
            emptyReads = 0;
        }
        if (isLogged)
            LOG_WARN("TrPkt need more data, cur data len is %d", 0);
        return dsp::readPauseMs;
    }
    if (status == 0 && out.newFrm) {
        sendData(obj);
        return 0;
    }
    if (status == 0)
        LOG_ERROR("chan :%u, procOut.newFrm = %d, proc data error, s32Ret:0x%x", obj.chan,
                  out.newFrm, status);
    else
        LOG_ERROR("chan :%u  proc data error. s32Ret:0x%x", obj.chan, status);
    return hasMoved ? 0 : dsp::readPauseMs;
}

} // namespace

void *VtrPkt_tskDemuxThread(void *object)
{
    ENTER_THREAD("DSP_VtrPkt_tskDemuxThread");
    auto &obj = *static_cast<VTRPKT_OBJ *>(object);
    u32 emptyReads = 0;
    u32 pause = 0;
    while (obj.thread.turn(pause))
        pause = readRing(obj, emptyReads);
    return nullptr;
}
