// The decode reader: cuts the host's stream into frames, and sends them at the stream's own speed
// to the speaker, the decoder or the encryption channel. Those of films wait until they are sorted.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <utility>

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
#include "playback/vdec_hal.h"
#include "playback/waiting_frames.h"
#include "system/capabilities.h"
#include "system/shared_ring.h"

LOG_SOURCE("DSP_VDEC", "vdec_tsk");

namespace {

constexpr u32 videoMarginMs = 3; // by which a live stream may catch up with each frame
constexpr u32 audioMarginMs = 10;
constexpr u32 soundPiece = 800; // of G.711: what the speaker's buffer takes at once
constexpr u32 soundPieceMs = 100;
constexpr u32 soundRetries = 2;      // of live streams
constexpr u32 filmSoundRetries = 50; // a film does not run away
constexpr u32 lostSoundLogged = 500; // bytes

/** What the thread keeps from turn to turn. */
struct DecodeReader {
    VDEC_DEMUX_OBJ &obj;
    DEC_PACE videoPace = {};
    DEC_PACE audioPace = {};
    u32 soundType = AUDIO_ENC_TYPE_G711U; // beside enciphered pictures
    dsp::WaitingFrames waiting = {};      // of a film
    u32 film = 0;                         // that is being played
    u32 readIdx = 0;                      // where the demultiplexer reads
    u32 shownIdx = 0;                     // where it does for the host
    u32 resets = 0;
    u32 emptyReads = 0;
    struct {
        bool pictures;
        bool sound;
    } told = {}; // what of the film can't be played

    bool isFile() const { return obj.uiDecMode == VDEC_DEC_MODE_FILE; }
};

u32 demuxTypeOf(const VDEC_DEMUX_OBJ &obj)
{
    constexpr u32 files[] = {DEM_RTP, DEM_PS, DEM_MP4};
    return obj.uiDecMode == VDEC_DEC_MODE_FILE ? files[obj.muxType] : u32{DEM_RTP};
}

/** Sound and pictures of a film have one clock; with RTP each has its own. */
bool isSorted(const DecodeReader &reader)
{
    return demuxTypeOf(reader.obj) != DEM_RTP;
}

/** Waits within a frame; false when the frame's stream is no more. */
bool waitWithFrame(DecodeReader &reader, u32 ms)
{
    return ms == 0 || (reader.obj.thread.turn(ms) && reader.obj.resets == reader.resets);
}

/**
 * Whether a frame of an MP4 film lies before its beginning: a picture that the decoder needs by
 * then, since it gives the first one only with later ones, or sound that is not to be heard.
 */
bool isBeforeFilm(const DecodeReader &reader, const DEM_BUF &frame)
{
    return demuxTypeOf(reader.obj) == DEM_MP4 && static_cast<i32>(frame.timeMs) < 0;
}

/** Waits until a frame is due, or `lead` milliseconds less. */
bool pace(DecodeReader &reader, DEC_PACE &pace, const DEM_BUF &frame, u32 margin, u32 lead = 0)
{
    const bool isMp4 = demuxTypeOf(reader.obj) == DEM_MP4;
    const u32 timeMs = isBeforeFilm(reader, frame) ? 0 : frame.timeMs;
    DEC_PACE &other = &pace == &reader.videoPace ? reader.audioPace : reader.videoPace;
    const u32 wait = Vdec_tskAVFpsCtrl(&pace, timeMs, reader.isFile() ? 0 : margin,
                                       isMp4 ? dsp::longestSlideMs : dsp::longestFilmIntervalMs,
                                       isSorted(reader) ? &other : nullptr);
    return waitWithFrame(reader, wait - std::min(wait, lead));
}

/** Says once for each film what of it can't be played. */
void tellFault(bool &isTold, const char *fault)
{
    if (!std::exchange(isTold, true))
        LOG_WARN("stream can't be played as a whole: %s", fault);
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
    if (!obj.encrypt && (waitsForPicture || isBeforeFilm(reader, frame)))
        return true;
    // RTP can bring several frames of sound at once: pictures set the pace, and the speaker takes
    // the sound as it has room. Sorted sound comes early enough for the speaker.
    const bool hasPace = isSorted(reader) || !reader.videoPace.isRunning;
    const u32 lead = isSorted(reader) ? dsp::soundLeadMs : 0;
    if (hasPace && !frame.isTimeGuessed &&
        !pace(reader, reader.audioPace, frame, audioMarginMs, lead))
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
    AUDIO_TB_DATA record = {obj.chan, frame.encType, frame.addr, frame.dataLen};
    if (const char *fault = dsp::findSoundFault(record)) {
        tellFault(reader.told.sound, fault);
        return false;
    }
    return playSound(reader, record, canWait ? filmSoundRetries : soundRetries);
}

/**
 * Calls `take` for each piece of a packet, until it answers false. AAC has frames, which tell their
 * size and rate. G.711 can be cut anywhere, and films have long chunks of it.
 */
template <typename Take>
void cutSound(const DEM_BUF &packet, Take take)
{
    const u32 type = dsp::findSoundType(packet.encType);
    const bool isG711 = type == AUDIO_ENC_TYPE_G711U || type == AUDIO_ENC_TYPE_G711A;
    std::span<u8> rest(packet.addr, packet.dataLen);
    bool isTaken = true;
    for (u32 i = 0; isTaken && !rest.empty(); i++) {
        DEM_BUF piece = packet;
        piece.addr = rest.data();
        piece.dataLen = static_cast<u32>(rest.size());
        const u32 rate = type == AUDIO_ENC_TYPE_AAC ? dsp::adtsSampleRate(rest) : 0;
        if (rate != 0) {
            const u32 size = dsp::adtsFrameSize(rest.first<dsp::adtsHeaderSize>());
            piece.dataLen = std::clamp(size, dsp::adtsHeaderSize, piece.dataLen);
            piece.timeMs += i * dsp::aacFrameSamples * 1000 / rate;
        } else if (isG711) {
            piece.dataLen = std::min(soundPiece, piece.dataLen);
            piece.timeMs += i * soundPieceMs;
        }
        isTaken = take(piece);
        rest = rest.subspan(piece.dataLen);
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
    if (!pace(reader, reader.videoPace, frame, videoMarginMs))
        return;
    if (obj.encrypt && frame.encType == PACK_STREAM_H264) {
        if (Cipher_drvIsAvaliable(obj.chan))
            encryptFrame(reader, frame);
        return;
    }
    u32 type = 0;
    if (!findDecoderType(frame.encType, type))
        return;
    const bool isFirst = obj.waitIFrame;
    if (isFirst && frame.frameType != DEM_FRAME_KEY && frame.frameType != DEM_FRAME_MJPEG)
        return;
    obj.waitIFrame = 0;
    const bool hasDecoder = dsp::decodesVideo() && obj.chan < VDEC_DRV_MAX_CHN;
    if (!hasDecoder || !obj.started)
        return;
    if (!frame.hdrReady) {
        tellFault(reader.told.pictures, "its pictures have no parameter sets of 8 bits and 4:2:0");
        return;
    }
    if (Vdec_drvOpenDecLog(obj.chan))
        LOG_WARN("w %d h %d [ 0x%x 0x%x 0x%x 0x%x 0x%x ]", frame.width, frame.height, frame.addr[0],
                 frame.addr[1], frame.addr[2], frame.addr[3], frame.addr[4]);
    SAL_FRAME_BUF picture = {};
    picture.width = frame.width;
    picture.height = frame.height;
    picture.virAddr[0] = frame.addr;
    picture.bufLen = frame.dataLen;
    picture.pts = frame.isHidden ? VDEC_HIDDEN_PTS : frame.timeMs;
    picture.dataFormat = type;
    const char *fault =
        isFirst ? dsp::findPictureFault(picture, {frame.bodyAddr, frame.bodyLen}) : nullptr;
    if (fault) {
        tellFault(reader.told.pictures, fault);
        obj.waitIFrame = 1;
        return;
    }
    if (Vdec_drvProc(obj.chan, &picture) != 0) {
        obj.waitIFrame = 1;
        LOG_ERROR("Vdec_drvProc frame error");
    }
    // It takes a while until the decoder has begun, and has what lies before the film: sound could
    // never make up for it.
    if ((isFirst && isSorted(reader)) || isBeforeFilm(reader, frame)) {
        reader.videoPace = {};
        pace(reader, reader.videoPace, frame, 0);
        reader.audioPace = reader.videoPace;
    }
}

// --- The ring ------------------------------------------------------------------------------------

void saveStream(const VDEC_DEMUX_OBJ &obj, u32 start, u32 end)
{
    char path[64];
    snprintf(path, sizeof(path), "%sRTP_PS_chn%d.rtp", dsp::dataFolder, obj.chan);
    LOG_INFO("saving %s...... ", path);
    const u8 *data = obj.ring->pVirtAddr;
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

/**
 * To the host, frames that wait have not been read. Its ring is empty when a film is over, and not
 * before: a whole fragment can wait. But the place never goes back, since the host may have written
 * there.
 */
void showReadIdx(DecodeReader &reader, bool isPlaying)
{
    const u32 length = reader.obj.bufLen;
    const auto unreadFrom = [&](u32 place) { return (reader.readIdx + length - place) % length; };
    u32 unread = reader.waiting.isEmpty() ? 0 : unreadFrom(reader.waiting.readIdx());
    if (isPlaying)
        unread = std::max(unread, DEM_UNREAD_MIN);
    unread = std::min(unread, unreadFrom(reader.shownIdx));
    reader.shownIdx = (reader.readIdx + length - unread) % length;
    Vdec_tskGetReadIdx(reader.obj.chan, reader.shownIdx, DEM_READER_DECODE);
}

/** How long what has been played of a film still lasts. */
u32 timeLeft(const DecodeReader &reader)
{
    return std::max(dsp::timeLeft(reader.videoPace), dsp::timeLeft(reader.audioPace));
}

/** Takes a frame out, then plays it: an event within can bring a stop. False when one has come. */
bool playFirst(DecodeReader &reader)
{
    const dsp::WaitingFrame first = reader.waiting.takeFirst();
    const bool isNextFilm = first.film > reader.film;
    // The speaker still plays the one before: all sound of the next one would be late by that.
    if (isNextFilm && !waitWithFrame(reader, timeLeft(reader)))
        return false;
    showReadIdx(reader, true);
    if (isNextFilm) { // it begins with a key frame
        reader.film = first.film;
        reader.told = {};
        reader.obj.waitIFrame = 1;
    }
    if (first.frame.bufType == DEM_BUF_VIDEO)
        takePicture(reader, first.frame);
    else
        takeSound(reader, first.frame);
    return reader.obj.resets == reader.resets;
}

/** False when a stop has come while there was no room. */
bool letWait(DecodeReader &reader, const DEM_BUF &frame)
{
    while (!reader.waiting.hasRoom(frame.dataLen))
        if (!playFirst(reader))
            return false;
    reader.waiting.add(frame, reader.readIdx);
    return true;
}

void takeFrame(DecodeReader &reader)
{
    DEM_BUF frame = {};
    if (const i32 status = Dem_OutData(&reader.obj.demuxHandle, &frame)) {
        LOG_WARN("chan :%u get out buf error. s32Ret: %d ", reader.obj.chan, status);
        return;
    }
    switch (frame.bufType) {
    case DEM_BUF_AUDIO:
        cutSound(frame, [&](const DEM_BUF &piece) {
            return isSorted(reader) ? letWait(reader, piece) : takeSound(reader, piece);
        });
        break;
    case DEM_BUF_VIDEO:
        if (isSorted(reader))
            letWait(reader, frame);
        else
            takePicture(reader, frame);
        break;
    case DEM_BUF_PRIVATE:
        LOG_DEBUG("--------------------private frmType, do noting--------------");
        break;
    default:
        LOG_ERROR("-----------------------error frmType [%x] !!!", frame.bufType);
    }
}

/** Reads up to the next frame. Answers the pause after it: 0 when there may be more. */
u32 readRing(DecodeReader &reader)
{
    const VDEC_DEMUX_OBJ &obj = reader.obj;
    const u32 writeIdx = dsp::observe(obj.ring->wIdx);
    if (Vdec_drvOpenDecLog(obj.chan))
        LOG_WARN("writeIdx:%u readIdx:%u ", writeIdx, obj.ring->rIdx);
    DEM_PROC_PRM in = {obj.demuxHandle, demuxTypeOf(obj), writeIdx,
                       DemPrintChnInfoCheckFlag(obj.chan, DEM_READER_DECODE)};
    DEM_PROC_OUT out = {};
    const i32 status = Dem_Process(&in, &out);
    if (status == 0 && DemSaveStreamCheckFlag(obj.chan))
        saveStream(obj, reader.readIdx, out.readIdx);
    const bool hasMoved = out.readIdx != reader.readIdx;
    const bool hasFrame = status == 0 && out.newFrm;
    if (hasFrame && isSorted(reader)) {
        takeFrame(reader); // the host goes on seeing its place
        reader.readIdx = out.readIdx;
        return 0;
    }
    reader.readIdx = out.readIdx;
    const bool isPlaying = hasFrame || !reader.waiting.isEmpty() || timeLeft(reader) != 0;
    showReadIdx(reader, reader.isFile() && isPlaying);

    if (status == DEM_ERR_NEED_DATA) {
        if (reader.waiting.isEmpty())
            reportEmptyRead(reader, writeIdx, out.readIdx);
        return dsp::readPauseMs;
    }
    if (status == DEM_ERR_STREAM)
        LOG_INFO("unknow streamtype!!!");
    else if (status != 0)
        LOG_ERROR("chan :%u  proc data error. s32Ret:0x%x", obj.chan, status);
    else if (hasFrame) {
        takeFrame(reader);
        return 0;
    }
    return hasMoved ? 0 : dsp::readPauseMs;
}

/** Reads a frame, or plays the first one that waits. Answers the pause after it. */
u32 takeStep(DecodeReader &reader)
{
    const VDEC_DEMUX_OBJ &obj = reader.obj;
    if (reader.resets != obj.resets) { // another stream
        reader.resets = obj.resets;
        reader.told = {};
        reader.videoPace = reader.audioPace = {};
        reader.waiting = {};
        reader.film = 0;
        reader.readIdx = reader.shownIdx = obj.readIdx % obj.bufLen;
    }
    if (!reader.waiting.isFirstDue()) {
        const u32 pause = readRing(reader);
        if (pause == 0 || reader.waiting.isEmpty())
            return pause;
    }
    playFirst(reader);
    return 0;
}

} // namespace

void *Vdec_tskDemuxThread(void *object)
{
    ENTER_THREAD("DSP_Vdec_tskDemuxThread");
    DecodeReader reader = {*static_cast<VDEC_DEMUX_OBJ *>(object)};
    u32 pause = 0;
    while (reader.obj.thread.turn(pause))
        pause = takeStep(reader);
    return nullptr;
}
