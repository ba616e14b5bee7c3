/*
 * Plays sound files that arrive piece by piece, with one FilePlayer per channel.
 * Audio_drvSetQueRingPlayParam() checks a piece, compares its rank with what has the speaker,
 * takes the speaker for a new file and puts the piece into the player's list. The player's thread
 * works on the list, and Audio_drvGetQueRingData() hands out the finished frames until the file's
 * end frees the speaker. Who has the speaker is kept in the channel's AUDIO_RING, whose lock the
 * player shares; logs and events wait until it is released.
 */
#include "audio/files/ring_list.h"

#include "audio/files/file_player.h"
#include "audio/play/audio_ring.h"
#include "audio/play/play_end.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "audio_ring");

namespace {

dsp::FilePlayer players[AUDIO_CHN_MAX];

void *Audio_drvRingThrMain(void *arg)
{
    ENTER_THREAD("Audio_drvRingThrMain");
    players[reinterpret_cast<u32>(arg)].run();
    return nullptr;
}

constexpr dsp::FilePlayerKind ringFiles = {Audio_drvRingThrMain, "AudLRing", "Audio_Ring",
                                           &AUDIO_DNLINE_CHN::dumpStream, 5};

void tellInterrupted(u32 chan, u32 fileID)
{
    LOG_WARN("Chan(%d), This audio file has been interrupted <file ID: %d>!!!", chan, fileID);
}

/** A new file plays: tells of what gave way to it. */
void tellTakeover(u32 chan, const AUDIO_PLAY_PRM &prm, const dsp::CutOffSound &cutOff)
{
    if (cutOff.isSpeech)
        LOG_WARN("Chan(%d), Interrupt last TTS Play! TTS playType:%#x priority:%d, Ring "
                 "playType:%#x priority:%d fileID:%d",
                 chan, cutOff.speech.playType, cutOff.speech.priority, prm.audioPlayType,
                 prm.priority, prm.fileID);
    if (cutOff.ring.playType != 0)
        LOG_WARN("Chan(%d), Interrupt ring play! last playType:%#x, priority:%d, fileID:%d, curent "
                 "playType:%#x, priority:%d, fileID:%d",
                 chan, cutOff.ring.playType, cutOff.ring.priority, cutOff.fileID, prm.audioPlayType,
                 prm.priority, prm.fileID);
    dsp::tellCutOff(chan, cutOff);
}

} // namespace

i32 Audio_drvRingQueInit(u32 chan)
{
    // The player gets the lock of AUDIO_RING, so one lock covers both the speaker's state and the
    // player's buffer.
    return players[chan].create(chan, ringFiles, g_stAudioDrvStatus.dnLine[chan].ring.lock) ? 0
                                                                                            : -1;
}

i32 Audio_drvSetQueRingPlayParam(u32 chan, AUDIO_PLAY_PRM *prm)
{
    if (!dsp::hasAudioChannel(chan) || !prm) {
        LOG_ERROR("Chan(%d), pBuf is Null", chan);
        return -1;
    }
    // Play type 0 marks a free speaker, so no file may carry it.
    if (prm->audioPlayType == 0) {
        LOG_ERROR("Chan(%d), PlayType err: %d!!!", chan, prm->audioPlayType);
        return -1;
    }
    const dsp::FilePiece piece = {prm->audioBuf,
                                  prm->audioDataLen,
                                  prm->enType,
                                  {prm->sampleRate, prm->channelNum},
                                  prm->isFinalData == 1};
    // Checked before the lock is taken, so that a bad piece interrupts nothing.
    if (!dsp::checkPiece(chan, piece))
        return -1;
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    const AUDIO_RANK rank = {prm->audioPlayType, prm->priority};

    std::unique_lock guard(ring.lock);
    // Speech gives way to an equal rank; only a lower one is refused.
    if (const AUDIO_RANK speech = ring.ttsRank; ring.ttsActive == 1 && rank < speech) {
        guard.unlock();
        LOG_WARN("Chan(%d), The Ring priority is not enough to interrupt the current TTS. PlayRing "
                 "playType:%#x priority:%d fileID:%d, TTS playType:%#x priority:%d",
                 chan, rank.playType, rank.priority, prm->fileID, speech.playType, speech.priority);
        return -1;
    }
    // The host may go on sending a file that was cut off; its pieces end here until leaveSpeaker()
    // forgets the ID. As 0 stands for none, a file with the ID 0 is refused while nothing is
    // remembered.
    if (prm->fileID == ring.interruptFileID) {
        guard.unlock();
        tellInterrupted(chan, prm->fileID);
        return -1;
    }
    // A clip with the same ID does not count as this file, since ringQueMode is 0 for clips. Later
    // pieces of the running file skip the comparison of ranks and may change its rank.
    const bool isNewFile = !ring.ringQueMode || prm->fileID != ring.fileID;
    if (const AUDIO_RANK running = ring.rank; isNewFile && rank < running) {
        guard.unlock();
        LOG_WARN("CHAN_UNREADY! Chan %d, Curent displayType %#x priority %d, DSP displayType %#x "
                 "priority %d",
                 chan, rank.playType, rank.priority, running.playType, running.priority);
        return -1;
    }
    dsp::CutOffSound cutOff = {};
    if (isNewFile)
        cutOff = dsp::takeSpeaker(chan, rank, prm->fileID, true);
    ring.rank = rank;
    // Has to follow takeSpeaker(), which resets the player if a list was playing and would drop
    // this piece too.
    dsp::FilePlayer::Node *node = players[chan].reserve();
    guard.unlock();

    // A full list is not an error: the call answers 0, and `result` tells that the piece was not
    // taken.
    prm->result = node ? AUDIO_PIECE_QUEUED : AUDIO_PIECE_LIST_FULL;
    // Runs without the lock, so the file can be cut off meanwhile; false tells of that.
    const bool isWanted = !node || players[chan].add(*node, piece);
    if (node)
        LOG_INFO("Play:Chan=%d, fileID=%d, audioPlayType=%d, priority=%d, enType=%d, "
                 "sampleRate=%d, channelNum=%d, dataLen=%d, isFinalData=%d",
                 chan, prm->fileID, rank.playType, rank.priority, piece.enType,
                 piece.format.sampleRate, piece.format.channels, piece.length, piece.isFinal);
    else
        LOG_DEBUG("Chan(%d), Ring file list is full !!!", chan);
    tellTakeover(chan, *prm, cutOff);
    if (!isWanted)
        tellInterrupted(chan, prm->fileID);
    return isWanted ? 0 : -1;
}

i32 Audio_drvGetQueRingData(u32 chan, void **data, u32 *len, u32 *sampleRate)
{
    AUDIO_RING &ring = g_stAudioDrvStatus.dnLine[chan].ring;
    dsp::FilePlayer &player = players[chan];
    std::unique_lock guard(ring.lock);
    // A pause clears ringPlaying too, but leaves the buffer alone, so the file goes on where it
    // was.
    if (!ring.ringPlaying || !ring.ringQueMode) // it was stopped, or a clip has begun
        return -1;
    *data = player.buffer.take();
    *len = dsp::audioFrameBytes(AUDIO_DEVICE_RATE);
    *sampleRate = AUDIO_DEVICE_RATE;
    if (*data) {
        // The frame stays valid without the lock, because it is freed by the next take().
        guard.unlock();
        player.saveFrame(*data);
        return 0;
    }
    // An empty buffer alone does not end the file: more pieces may follow, so the speaker is kept.
    if (!player.buffer.takeEnd())
        return -1;
    // The speaker is free before the event, in which the host can start the next file.
    const u32 fileID = ring.fileID;
    dsp::leaveSpeaker(chan);
    guard.unlock();
    LOG_INFO("<chan: %d> Audio ring <fileID %d> play all over !!!", chan, fileID);
    // The 1 means played to its end; tellCutOff() sends 0 for a file that was interrupted.
    dsp::tellPlayEnd(chan, fileID, 1, AUDIO_PLAY_SOURCE_RING);
    return -1;
}

i32 Audio_drvClearRingPlayFlag(u32 chan)
{
    // Must not lock by itself: leaveSpeaker() calls this with the lock held, and a std::mutex
    // can't be taken twice.
    players[chan].reset();
    return 0;
}

i32 Audio_drvStopQueRingPlayAudio(u32 chan)
{
    // Leaves a clip playing, as stopRing() acts only if a list has the speaker.
    return dsp::stopRing(chan, true);
}
