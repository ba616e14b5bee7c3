#include "audio/files/audio_broadcast.h"

#include "audio/files/file_player.h"
#include "audio/files/realtime_broadcast.h"
#include "audio/play/play_end.h"
#include "platform/log.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "audio_broadcast");

namespace {

struct FileBroadcast {
    std::mutex lock;     // guards the words, and what the player says
    u32 bcFileID;        // 0 after a stop: until then the next file needs its priority
    u32 interruptFileID; // the rest of its pieces is refused
    u32 bcPriority;
    dsp::FilePlayer player;
};
FileBroadcast broadcasts[AUDIO_CHN_MAX];

void *Audio_drvBroadcastThrMain(void *arg)
{
    ENTER_THREAD("Audio_drvBroadcastThrMain");
    broadcasts[reinterpret_cast<u32>(arg)].player.run();
    return nullptr;
}

constexpr dsp::FilePlayerKind broadcastFiles = {Audio_drvBroadcastThrMain, "AudBroadCast",
                                                "Audio_Broadcast", &AUDIO_DNLINE_CHN::dumpBroadcast,
                                                0};

i32 Audio_drvBroadCastLocalInit(u32 chan)
{
    FileBroadcast &broadcast = broadcasts[chan];
    return broadcast.player.create(chan, broadcastFiles, broadcast.lock) ? 0 : -1;
}

void tellInterrupted(u32 chan, u32 fileID)
{
    LOG_ERROR("Chan(%d), This audio file has been interrupted <file ID: %d>!!!", chan, fileID);
}

i32 Audio_drvSetBroadcastParam(u32 chan, AUDIO_BROADCAST_PRM *prm)
{
    const dsp::FilePiece piece = {prm->audioBuf,
                                  prm->audioDataLen,
                                  prm->enAudFileType,
                                  {prm->sampleRate, prm->chanNum},
                                  prm->isFinalData == 1};
    if (!dsp::checkPiece(chan, piece))
        return -1;
    FileBroadcast &broadcast = broadcasts[chan];
    AUDIO_SWITCH &bcActive = g_stAudioDrvStatus.dnLine[chan].bcActive;

    std::unique_lock guard(broadcast.lock);
    if (prm->fileID == 0 || prm->fileID == broadcast.interruptFileID) {
        guard.unlock();
        tellInterrupted(chan, prm->fileID);
        return -1;
    }
    const u32 lastFile = broadcast.bcFileID, lastPriority = broadcast.bcPriority;
    const bool isOther = lastFile != 0 && prm->fileID != lastFile;
    if (isOther && prm->priority < lastPriority) {
        guard.unlock();
        LOG_ERROR("Chan(%d), Braodcast type priority is low, old(%d) > new(%d) !!!", chan,
                  lastPriority, prm->priority);
        return -1;
    }
    const u32 interrupted =
        isOther && bcActive ? lastFile : 0; // not one that was played to its end
    if (isOther) {
        broadcast.interruptFileID = interrupted;
        broadcast.player.reset();
    }
    broadcast.bcFileID = prm->fileID;
    broadcast.bcPriority = prm->priority;
    bcActive = 1;
    dsp::FilePlayer::Node *node = broadcast.player.reserve();
    guard.unlock();

    if (interrupted)
        LOG_WARN("Chan(%d), Interrupt audio!!! interruptFileID %d, fileID %d", chan, interrupted,
                 prm->fileID);
    prm->result = node ? AUDIO_PIECE_QUEUED : AUDIO_PIECE_LIST_FULL;
    if (node && !broadcast.player.add(*node, piece)) {
        tellInterrupted(chan, prm->fileID);
        return -1;
    }
    if (node)
        LOG_INFO("Chan(%d),fileID(%d), enAudFileType(%d), sampleRate(%d), dataLen(%d), "
                 "chanNum(%d), isFinalData(%d).",
                 chan, prm->fileID, piece.enType, piece.format.sampleRate, piece.length,
                 piece.format.channels, piece.isFinal);
    return 0;
}

/** The next frame: 0. Behind the last one the host gets the event, in which it can start a file. */
i32 takeFrame(u32 chan, void **data)
{
    FileBroadcast &broadcast = broadcasts[chan];
    std::unique_lock guard(broadcast.lock);
    *data = broadcast.player.buffer.take();
    if (*data)
        return 0;
    if (!broadcast.player.buffer.takeEnd())
        return -1;
    const u32 fileID = broadcast.bcFileID;
    g_stAudioDrvStatus.dnLine[chan].bcActive = 0;
    guard.unlock();
    LOG_INFO("<chan: %d> Audio broadcast <fileID %d> play all over !!!", chan, fileID);
    if (dsp::tellPlayEnd(chan, fileID, 1, AUDIO_PLAY_SOURCE_BROADCAST) != 0)
        LOG_ERROR("Chan(%d), SystemPrm_cbFunProc execute failed!!!", chan);
    return -1;
}

/** Whether the channel plays broadcasts, as it does on some boards. */
bool isAccepted(u32 chan, const AUDIO_BROADCAST_PRM *prm)
{
    if (!dsp::hasAudioChannel(chan) || !prm) {
        LOG_ERROR("chan is over %d or pBuf is Null", chan);
        return false;
    }
    if (!dsp::hasBroadcast()) {
        LOG_ERROR("Chan(%d), device not support broadcast !!!", chan);
        return false;
    }
    return true;
}

void stopFile(u32 chan)
{
    FileBroadcast &broadcast = broadcasts[chan];
    std::lock_guard guard(broadcast.lock);
    g_stAudioDrvStatus.dnLine[chan].bcActive = 0;
    broadcast.bcFileID = broadcast.interruptFileID = broadcast.bcPriority = 0;
    broadcast.player.reset();
}

} // namespace

i32 Audio_drvBroadCastInit(u32 chan)
{
    if (Audio_drvBroadCastRealtimeInit(chan) != 0) { // which a second start finds running
        LOG_ERROR("Chan(%d), Audio_drvBroadCastRealtimeInit Fail !", chan);
        return -1;
    }
    if (Audio_drvBroadCastLocalInit(chan) != 0) {
        LOG_ERROR("Chan(%d), Audio_drvBroadCastLocalInit Fail !", chan);
        return -1;
    }
    return 0;
}

i32 Audio_drvStartBroadcast(u32 chan, AUDIO_BROADCAST_PRM *prm)
{
    if (!isAccepted(chan, prm))
        return -1;
    i32 result = -1;
    if (prm->broadcastType == AUDIO_BROADCAST_FILE)
        result = Audio_drvSetBroadcastParam(chan, prm);
    else if (prm->broadcastType == AUDIO_BROADCAST_REALTIME)
        result = Audio_drvSetRealtimeBroadcastParam(chan, prm);
    else
        LOG_ERROR("Chan(%d), Not support broadcast type !!!", chan);
    if (result != 0)
        LOG_ERROR("Chan(%d), Set audio broadcast param fail !!!", chan);
    return result;
}

i32 Audio_drvStopBroadcast(u32 chan, const AUDIO_BROADCAST_PRM *prm)
{
    if (!isAccepted(chan, prm))
        return -1;
    if (prm->broadcastType == AUDIO_BROADCAST_FILE) {
        stopFile(chan);
    } else if (prm->broadcastType == AUDIO_BROADCAST_REALTIME) {
        dsp::stopRealtimeBroadcast(chan);
    } else {
        LOG_ERROR("Chan(%d), Not support broadcast type :%d !!!", chan, prm->broadcastType);
        return -1;
    }
    LOG_WARN("StopBroadcast chan %d broadcastType:%d ", chan, prm->broadcastType);
    return 0;
}

i32 Audio_drvGetBroadcastData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    *len = dsp::audioFrameBytes(AUDIO_DEVICE_RATE);
    *sampleRate = AUDIO_DEVICE_RATE;
    if (takeFrame(chan, data) != 0)
        return -1;
    broadcasts[chan].player.saveFrame(*data);
    return 0;
}

i32 Audio_drvGiveUpBroadcastData(u32 chan)
{
    void *dropped;
    return takeFrame(chan, &dropped);
}
