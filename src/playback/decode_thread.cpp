// The decode reader: cuts the host's stream into frames, and sends them at the stream's own speed
// to the speaker, the decoder or the encryption channel.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "audio/stream_sound.h"
#include "dsp/codec.h"
#include "pack/adts.h"
#include "pack/cipher_drv.h"
#include "pack/packer.h"
#include "platform/file.h"
#include "platform/log.h"
#include "playback/demux/demux.h"
#include "playback/ring_readers.h"
#include "playback/vdec_drv.h"
#include "system/capabilities.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VDEC", "vdec_tsk");

namespace {

constexpr u32 videoMarginMs = 3; // by which a live stream may catch up with each frame
constexpr u32 audioMarginMs = 10;
constexpr u32 soundPiece = 800;      // what the speaker's buffer takes at once
constexpr u32 soundRetries = 2;      // of live streams
constexpr u32 filmSoundRetries = 50; // a film does not run away
constexpr u32 lostSoundLogged = 500; // bytes

/** What the thread keeps from turn to turn. */
struct DecodeReader {
    VDEC_DEMUX_OBJ &obj;
    DEC_PACE videoPace = {};
    DEC_PACE audioPace = {};
    u32 soundType = AUDIO_ENC_TYPE_G711U; // beside enciphered pictures
    u32 resets = 0;
    u32 emptyReads = 0;

    bool isFile() const { return obj.uiDecMode == VDEC_DEC_MODE_FILE; }
};

u32 demuxTypeOf(const VDEC_DEMUX_OBJ &obj)
{
    constexpr u32 files[] = {DEM_RTP, DEM_PS, DEM_MP4};
    return obj.uiDecMode == VDEC_DEC_MODE_FILE ? files[obj.muxType] : u32{DEM_RTP};
}

/** Waits within a frame; false when the frame's stream is no more. */
bool waitWithFrame(DecodeReader &reader, u32 ms)
{
    return ms == 0 || (reader.obj.thread.turn(ms) && reader.obj.resets == reader.resets);
}

bool pace(DecodeReader &reader, DEC_PACE &pace, u32 timeMs, u32 margin)
{
    return waitWithFrame(reader, Vdec_tskAVFpsCtrl(&pace, timeMs, reader.isFile() ? 0 : margin));
}

// --- Encryption ----------------------------------------------------------------------------------

void copySet(u8 (&field)[CIPHER_SET_SIZE], u32 &length, const u8 *set, u32 setLength)
{
    memcpy(field, set, setLength);
    length = setLength;
}

/** Frames that don't fit, or get no slot, are dropped, and sound that receivers could not name. */
void encryptFrame(DecodeReader &reader, const DEM_BUF &frame)
{
    const u32 chan = reader.obj.chan;
    const bool isVideo = frame.bufType == DEM_BUF_VIDEO;
    const u32 soundType = isVideo ? reader.soundType : dsp::findSoundType(frame.encType);
    if (soundType == 0)
        return;
    reader.soundType = soundType;
    const bool isKey = isVideo && frame.frameType == DEM_FRAME_KEY;
    const u8 *data = isVideo ? frame.bodyAddr : frame.addr;
    const u32 length = isVideo ? frame.bodyLen : frame.dataLen;
    if (length > CIPHER_DATA_SIZE ||
        (isKey && (frame.spsLen > CIPHER_SET_SIZE || frame.ppsLen > CIPHER_SET_SIZE)))
        return;
    CIPHER_STREAM_SLOT *slot = nullptr;
    if (Cipher_drvGetEmptyStreamData(chan, &slot) != 0)
        return;
    slot->kind = frame.bufType;
    slot->audioType = soundType;
    slot->timeStamp = frame.timeMs;
    memcpy(slot->data, data, length);
    slot->dataLen = length;
    slot->spsLen = slot->ppsLen = 0;
    if (isKey) {
        copySet(slot->sps, slot->spsLen, frame.spsAddr, frame.spsLen);
        copySet(slot->pps, slot->ppsLen, frame.ppsAddr, frame.ppsLen);
    }
    if (Cipher_drvPutFullStreamData(chan, slot) != 0)
        LOG_ERROR("Cipher_drvPutFullStreamData put data error!");
}

// --- Sound ---------------------------------------------------------------------------------------

/** False when the rest of the packet is lost too. */
bool playSound(DecodeReader &reader, AUDIO_TB_DATA &record, u32 tries)
{
    const u32 chan = reader.obj.chan;
    for (u32 i = 0; i < tries && dsp::canWaitForRoom(record); i++)
        if (!waitWithFrame(reader, dsp::readPauseMs))
            return false;
    const i32 status = Audio_drvTBDataExchange(chan, &record);
    if (status != 2)
        return status == 0;
    if (Vdec_drvOpenDecLog(chan))
        LOG_WARN("newFrm:%u", record.len);
    if (record.len > lostSoundLogged)
        LOG_WARN("second send lost, AudLen:%d!!!!!!!!", record.len);
    return false;
}

/** False when the rest of the packet is lost too. */
bool takeSound(DecodeReader &reader, const DEM_BUF &frame)
{
    VDEC_DEMUX_OBJ &obj = reader.obj;
    obj.audFrmCnt++;
    const bool waitsForPicture =
        reader.isFile() && obj.waitIFrame && obj.streamType != DEC_STREAM_SOUND_ONLY;
    if (!obj.encrypt && waitsForPicture)
        return true;
    // Films can have a second of sound between two pictures, and senders send several frames of it
    // at once. Pictures set the pace, and the speaker takes the sound as it has room.
    const bool setsPace = !reader.videoPace.isRunning && !frame.isTimeGuessed;
    if (setsPace && !pace(reader, reader.audioPace, frame.timeMs, audioMarginMs))
        return false;
    if (obj.encrypt) {
        encryptFrame(reader, frame);
        return true;
    }
    if (Vdec_drvOpenDecLog(obj.chan))
        LOG_WARN("Channel:%u pAudData:%p AudLen:%d enType:%d", obj.chan,
                 static_cast<void *>(frame.addr), frame.dataLen, frame.encType);
    if (!obj.started || obj.streamType == DEC_STREAM_NO_SOUND)
        return false;

    // Sound that is played at a wrong rate would hold up a film for good.
    const bool canWait = reader.isFile() && !frame.isTimeGuessed;
    const u32 tries = canWait ? filmSoundRetries : soundRetries;
    // Only G.711 can be cut anywhere: films have it in chunks.
    const u32 soundType = dsp::findSoundType(frame.encType);
    const bool isG711 = soundType == AUDIO_ENC_TYPE_G711U || soundType == AUDIO_ENC_TYPE_G711A;
    const u32 largest = isG711 ? soundPiece : frame.dataLen;
    for (u32 at = 0; at < frame.dataLen; at += largest) {
        AUDIO_TB_DATA record = {obj.chan, frame.encType, frame.addr + at,
                                std::min(largest, frame.dataLen - at)};
        if (!playSound(reader, record, tries))
            return false;
    }
    return true;
}

/** A packet can have several frames of AAC, each of which tells its size and rate. */
void takeSounds(DecodeReader &reader, const DEM_BUF &packet)
{
    std::span<u8> rest(packet.addr, packet.dataLen);
    bool isTaken = true;
    for (u32 i = 0; isTaken && !rest.empty(); i++) {
        const u32 rate = dsp::adtsSampleRate(rest);
        DEM_BUF frame = packet;
        frame.addr = rest.data();
        frame.dataLen = static_cast<u32>(rest.size());
        if (dsp::findSoundType(packet.encType) == AUDIO_ENC_TYPE_AAC && rate != 0) {
            const u32 size = dsp::adtsFrameSize(rest.first<dsp::adtsHeaderSize>());
            frame.dataLen = std::clamp(size, dsp::adtsHeaderSize, frame.dataLen);
            frame.timeMs += i * dsp::aacFrameSamples * 1000 / rate;
        }
        isTaken = takeSound(reader, frame);
        rest = rest.subspan(frame.dataLen);
    }
}

// --- Pictures ------------------------------------------------------------------------------------

bool findDecoderType(u32 codec, u32 &type)
{
    switch (codec) {
    case PACK_STREAM_H264:
        type = VIDEO_ENC_TYPE_H264;
        return true;
    case PACK_STREAM_H265:
        type = VIDEO_ENC_TYPE_H265;
        return true;
    case PACK_STREAM_MJPEG:
        type = VIDEO_ENC_TYPE_MJPEG;
        return true;
    }
    LOG_WARN("only support STREAM_TYPE_VIDEO_H264/STREAM_TYPE_VIDEO_H265/STREAM_TYPE_VIDEO_MJPG, "
             "encType = 0x%x",
             codec);
    return false;
}

void takePicture(DecodeReader &reader, const DEM_BUF &frame)
{
    VDEC_DEMUX_OBJ &obj = reader.obj;
    obj.vidFrmCnt++;
    if (!pace(reader, reader.videoPace, frame.timeMs, videoMarginMs))
        return;
    if (obj.encrypt && frame.encType == PACK_STREAM_H264) {
        if (Cipher_drvIsAvaliable(obj.chan))
            encryptFrame(reader, frame);
        return;
    }
    u32 type = 0;
    if (!findDecoderType(frame.encType, type))
        return;
    if (obj.waitIFrame) {
        if (frame.frameType != DEM_FRAME_KEY && frame.frameType != DEM_FRAME_MJPEG)
            return;
        obj.waitIFrame = 0;
    }
    const bool hasDecoder = dsp::decodesVideo() && obj.chan < VDEC_DRV_MAX_CHN;
    if (!frame.hdrReady || !hasDecoder || !obj.started)
        return;
    if (Vdec_drvOpenDecLog(obj.chan))
        LOG_ERROR("w %d h %d [ 0x%x 0x%x 0x%x 0x%x 0x%x ]", frame.width, frame.height,
                  frame.addr[0], frame.addr[1], frame.addr[2], frame.addr[3], frame.addr[4]);
    SAL_FRAME_BUF picture = {};
    picture.width = frame.width;
    picture.height = frame.height;
    picture.virAddr[0] = frame.addr;
    picture.bufLen = frame.dataLen;
    picture.pts = frame.timeMs;
    picture.dataFormat = type;
    if (Vdec_drvProc(obj.chan, &picture) != 0) {
        obj.waitIFrame = 1;
        LOG_ERROR("Vdec_drvProc frame error");
    }
}

// --- The ring ------------------------------------------------------------------------------------

void saveStream(const VDEC_DEMUX_OBJ &obj, u32 end)
{
    char path[64];
    snprintf(path, sizeof(path), "%sRTP_PS_chn%d.rtp", dsp::dataFolder, obj.chan);
    LOG_INFO("saving %s...... ", path);
    const u8 *data = obj.ring->pVirtAddr;
    const u32 start = std::min(obj.ring->rIdx, obj.bufLen); // the host can change it
    const bool isWrapped = end < start;
    const u32 first = (isWrapped ? obj.bufLen : end) - start;
    if (SAL_WriteFile(path, data + start, first) != 0 ||
        (isWrapped && end != 0 && SAL_WriteFile(path, data, end) != 0))
        LOG_ERROR("dumpDataToFile err !!!");
}

void reportEmptyRead(DecodeReader &reader, u32 writeIdx, u32 readIdx)
{
    if (++reader.emptyReads > dsp::emptyReadsLogged) {
        LOG_WARN("Dec Has No Data , call back, writeIdx = %d, readIdx = %d!!!", writeIdx, readIdx);
        reader.emptyReads = 0;
    }
    if (Vdec_drvOpenDecLog(reader.obj.chan))
        LOG_WARN("demux need more data, cur data len is %d", 0);
}

void takeFrame(DecodeReader &reader)
{
    u32 handle = reader.obj.demuxHandle;
    DEM_BUF frame = {};
    frame.bufType = DEM_BUF_NONE;
    if (const i32 status = DemuxControl(DEM_OutData, &handle, &frame)) {
        LOG_WARN("chan :%u get out buf error. s32Ret: %d ", reader.obj.chan, status);
        return;
    }
    switch (frame.bufType) {
    case DEM_BUF_AUDIO:
        takeSounds(reader, frame);
        break;
    case DEM_BUF_VIDEO:
        takePicture(reader, frame);
        break;
    case DEM_BUF_PRIVATE:
        LOG_DEBUG("--------------------private frmType, do noting--------------");
        break;
    default:
        LOG_ERROR("-----------------------error frmType [%x] !!!", frame.bufType);
    }
}

/** One step through the ring; answers the pause after it. */
u32 readRing(DecodeReader &reader)
{
    VDEC_DEMUX_OBJ &obj = reader.obj;
    if (reader.resets != obj.resets) { // another stream
        reader.resets = obj.resets;
        reader.videoPace = reader.audioPace = {};
    }
    const u32 writeIdx = dsp::observe(obj.ring->wIdx);
    if (Vdec_drvOpenDecLog(obj.chan))
        LOG_WARN("writeIdx:%u readIdx:%u ", writeIdx, obj.ring->rIdx);
    DEM_PROC_PRM in = {obj.demuxHandle, demuxTypeOf(obj), writeIdx,
                       DemPrintChnInfoCheckFlag(obj.chan, DEM_READER_DECODE)};
    DEM_PROC_OUT out = {};
    const i32 status = DemuxControl(DEM_Process, &in, &out);
    if (status == 0 && DemSaveStreamCheckFlag(obj.chan))
        saveStream(obj, out.readIdx);
    const bool hasMoved = out.readIdx != obj.readIdx % obj.bufLen;
    Vdec_tskGetReadIdx(obj.chan, out.readIdx, DEM_READER_DECODE);

    if (status == DEM_ERR_NEED_DATA) {
        reportEmptyRead(reader, writeIdx, out.readIdx);
        return dsp::readPauseMs;
    }
    if (status == DEM_ERR_STREAM)
        LOG_INFO("unknow streamtype!!!");
    else if (status != 0)
        LOG_ERROR("chan :%u  proc data error. s32Ret:0x%x", obj.chan, status);
    else if (out.newFrm) {
        takeFrame(reader);
        return 0;
    }
    return hasMoved ? 0 : dsp::readPauseMs;
}

} // namespace

void *Vdec_tskDemuxThread(void *object)
{
    ENTER_THREAD("DSP_Vdec_tskDemuxThread");
    DecodeReader reader = {*static_cast<VDEC_DEMUX_OBJ *>(object)};
    u32 pause = 0;
    while (reader.obj.thread.turn(pause))
        pause = readRing(reader);
    return nullptr;
}
