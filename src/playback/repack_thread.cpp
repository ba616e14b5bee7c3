// The re-pack reader: sends the host's stream back in another container.
#include <algorithm>
#include <span>

#include "platform/log.h"
#include "playback/demux/demux.h"
#include "playback/ring_readers.h"
#include "playback/vdec_drv.h"
#include "system/init_para.h"
#include "system/rings.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VDEC", "vdec_tsk");

namespace {

constexpr u32 lostPacketsLogged = 100; // a line for so many

/** What the thread keeps from turn to turn. */
struct RepackReader {
    VTRPKT_OBJ &obj;
    u32 emptyReads = 0;
    u32 lostPackets = 0;
};

/** The first packet of the data. Program streams have none: they are cut as they come. */
std::span<u8> firstPacket(const VTRPKT_OBJ &obj, std::span<u8> data)
{
    constexpr u32 prefixSize = 4; // with the length in its second half
    if (obj.outMode != DEM_PS_TO_RTP || data.size() < prefixSize)
        return data;
    // The length is little-endian: 0x10 followed by 0x05 is 0x0510, or 1296 bytes, counted from
    // the start of the prefix.
    const u32 length = data[2] | data[3] << 8;
    // The lower bound makes the rest shrink with each packet, so the loop in sendData ends even at
    // a length of 0. The upper one keeps a damaged length inside the data.
    return data.first(std::clamp<size_t>(length, prefixSize, data.size()));
}

/** Waits until the host has read enough; false when the packet's stream is no more. */
bool sendPacket(RepackReader &reader, std::span<u8> packet)
{
    VTRPKT_OBJ &obj = reader.obj;
    SHARE_RING_INFO &ring = SystemPrm_getDspInitPara()->ipcShareBuf[obj.chan];
    const u32 length = static_cast<u32>(packet.size());
    // A different count after a pause means that the stream was reset meanwhile, and this packet
    // belongs to the old one.
    const u32 resets = obj.resets;
    // A packet as long as the ring or longer would wait forever, so it goes straight to the write,
    // whose refusal is logged.
    while (length < ring.bufLen && dsp::roomInRing(ring) < length) {
        // Waiting on would stall the decode reader, so the packet is dropped. The answer is still
        // true, and sendData goes on with the next one.
        if (dsp::holdsUpPictures(obj.chan)) {
            // The count is compared before it is raised: the 1st, 101st and 201st lost packets get
            // a line.
            if (reader.lostPackets++ % lostPacketsLogged == 0)
                LOG_WARN("TrPkt chan[%d] host reads too slowly, %u packets are lost", obj.chan,
                         reader.lostPackets);
            return true;
        }
        if (!obj.thread.turn(dsp::readPauseMs) || obj.resets != resets)
            return false;
    }
    const NET_POOL_WRITE write = {packet.data(), length, 1};
    if (SystemPrm_writeToIpcPool(obj.chan, 0, &write) != 0)
        LOG_ERROR("TrPkt chan[%d] packet of %u bytes does not fit into the host's ring", obj.chan,
                  length);
    return true;
}

// Fetches what the demuxer has put together and sends it packet by packet, until nothing is left
// or sendPacket says that the stream has ended.
void sendData(RepackReader &reader)
{
    const VTRPKT_OBJ &obj = reader.obj;
    DEM_BUF frame = {};
    if (const i32 status = Dem_OutData(&obj.demuxHandle, &frame)) {
        LOG_ERROR("chan :%u STREAM_FRAME_TYPE_VIDEO frame error. s32Ret:0x%x", obj.chan, status);
        return;
    }
    if (frame.bufType != DEM_BUF_REPACKED)
        return;
    std::span<u8> rest(frame.addr, frame.dataLen);
    for (bool isSent = true; isSent && !rest.empty();) {
        const std::span<u8> packet = firstPacket(obj, rest);
        isSent = sendPacket(reader, packet);
        rest = rest.subspan(packet.size());
    }
}

/** One step through the ring; answers the pause after it. */
u32 readRing(RepackReader &reader)
{
    VTRPKT_OBJ &obj = reader.obj;
    const u32 writeIdx = dsp::observe(obj.ring->wIdx);
    const bool isLogged = Vdec_drvOpenDecLog(obj.chan);
    if (isLogged)
        LOG_WARN("writeIdx:%u readIdx:%u ", writeIdx, obj.ring->rIdx);
    DEM_PROC_PRM in = {obj.demuxHandle, obj.outMode, writeIdx,
                       DemPrintChnInfoCheckFlag(obj.chan, DEM_READER_REPACK)};
    DEM_PROC_OUT out = {};
    const i32 status = Dem_Process(&in, &out);
    // The stored index can be a lap ahead, hence the remainder: in a ring of 1000 bytes, 1200 is
    // place 200. This must come before the next call, which overwrites obj.readIdx.
    const bool hasMoved = out.readIdx != obj.readIdx % obj.bufLen;
    // The place is passed on after errors too, so that the host gets back the room of data that
    // was skipped.
    Vdec_tskGetReadIdx(obj.chan, out.readIdx, DEM_READER_REPACK);

    if (status == DEM_ERR_NEED_DATA) {
        if (++reader.emptyReads > dsp::emptyReadsLogged) {
            LOG_WARN("TrPkt chan[%d] Has No Data , call back, writeIdx = %d, readIdx = %d!!!",
                     obj.chan, writeIdx, out.readIdx);
            reader.emptyReads = 0;
        }
        if (isLogged)
            LOG_WARN("TrPkt need more data, cur data len is %d", 0);
        return dsp::readPauseMs;
    }
    if (status == 0 && out.newFrm) {
        sendData(reader);
        return 0;
    }
    if (status == 0)
        LOG_ERROR("chan :%u, procOut.newFrm = %d, proc data error, s32Ret:0x%x", obj.chan,
                  out.newFrm, status);
    else
        LOG_ERROR("chan :%u  proc data error. s32Ret:0x%x", obj.chan, status);
    // After an error the thread goes on at once if the demuxer got past the bad data. If it did
    // not, the pause keeps it from spinning on the same place.
    return hasMoved ? 0 : dsp::readPauseMs;
}

} // namespace

void *VtrPkt_tskDemuxThread(void *object)
{
    ENTER_THREAD("DSP_VtrPkt_tskDemuxThread");
    RepackReader reader = {*static_cast<VTRPKT_OBJ *>(object)};
    u32 pause = 0;
    while (reader.obj.thread.turn(pause))
        pause = readRing(reader);
    return nullptr;
}
