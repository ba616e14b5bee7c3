#include "audio/files/file_player.h"

#include <algorithm>
#include <cstring>

#include "audio/play/frame_decoder.h"
#include "platform/heap.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "file_player");

namespace dsp {
namespace {

constexpr u32 pieceMax = 512 * 1024;
constexpr u32 bufferFrames = 120; // 4.8 seconds
constexpr u32 mp3Step = 4096;
constexpr u32 sampleRates[] = {48000, 44100, 32000, 22050, 16000, 8000};

} // namespace

bool checkPiece(u32 chan, const FilePiece &piece)
{
    if (!piece.data || piece.length == 0) {
        LOG_ERROR("Chan(%d), audioBuf: %p, audioDataLen: %d", chan, piece.data, piece.length);
        return false;
    }
    if (piece.length > pieceMax) {
        LOG_ERROR("Chan(%d), APP to audioBuf too large %d. Must be less then %d.", chan,
                  piece.length, pieceMax);
        return false;
    }
    if (piece.enType == AUDIO_ENC_TYPE_MP3)
        return true;
    if (piece.enType != 0) {
        LOG_ERROR("Chan(%d), Not support file type: %d!!!", chan, piece.enType);
        return false;
    }
    if (piece.format.channels != 1 && piece.format.channels != 2) {
        LOG_ERROR("Chan(%d), Channel num err: %d !!!", chan, piece.format.channels);
        return false;
    }
    if (!std::ranges::count(sampleRates, piece.format.sampleRate)) {
        LOG_ERROR("Chan(%d), Sample rate err: %d !!!", chan, piece.format.sampleRate);
        return false;
    }
    return true;
}

bool FilePlayer::create(u32 chan, const FilePlayerKind &kind, std::mutex &lock)
{
    chan_ = chan;
    kind_ = &kind;
    lock_ = &lock;
    dump_ = &(g_stAudioDrvStatus.dnLine[chan].*kind.dump);
    if (!pullQue_ && SAL_queCreate(&pullQue_, std::size(nodes_)) != 0) {
        LOG_ERROR("SAL_QueCreate pull failed !!!");
        return false;
    }
    if (!pushQue_ && SAL_queCreate(&pushQue_, std::size(nodes_)) != 0) {
        LOG_ERROR("SAL_QueCreate push failed !!!");
        return false;
    }
    for (Node &node : nodes_) {
        if (node.buffer) // it waits in its queue since a start that has failed later
            continue;
        node.buffer = static_cast<u8 *>(SAL_memAlloc(pieceMax, kind.memoryTag));
        if (!node.buffer) {
            LOG_ERROR("SAL_memAlloc err !");
            return false;
        }
        giveBack(node);
    }
    pthread_t thread;
    return buffer.create(lock, bufferFrames, kind.memoryTag) &&
           createDecoder(decoder_, kind.memoryTag, AUDIO_DEC_BROADCAST) &&
           SAL_thrCreate(&thread, kind.threadMain, middlePriority(), 0,
                         reinterpret_cast<void *>(chan)) == 0;
}

// --- Pieces --------------------------------------------------------------------------------------

void FilePlayer::giveBack(Node &node)
{
    if (SAL_quePut(pushQue_, reinterpret_cast<u32>(&node), SAL_NO_WAIT) != 0)
        LOG_ERROR("Chan(%d), SAL_quePut PushQue failed!!!", chan_);
}

FilePlayer::Node *FilePlayer::reserve()
{
    u32 address;
    if (SAL_queGet(pushQue_, &address, SAL_NO_WAIT) != 0)
        return nullptr;
    auto *node = reinterpret_cast<Node *>(address);
    node->session = buffer.session();
    return node;
}

bool FilePlayer::add(Node &node, const FilePiece &piece)
{
    static_cast<FilePiece &>(node) = piece;
    node.data = memcpy(node.buffer, piece.data, piece.length);

    std::lock_guard guard(*lock_);
    if (node.session != buffer.session()) {
        giveBack(node);
        return false;
    }
    SAL_quePut(pullQue_, reinterpret_cast<u32>(&node), SAL_NO_WAIT); // has room for all
    return true;
}

void FilePlayer::reset()
{
    buffer.reset();
    u32 address;
    while (SAL_queGet(pullQue_, &address, SAL_NO_WAIT) == 0)
        giveBack(*reinterpret_cast<Node *>(address));
}

void FilePlayer::saveFrame(const void *frame)
{
    if (!dump_->enable)
        return;
    dumpAudio(*dump_, frame, audioFrameBytes(AUDIO_DEVICE_RATE), "%s_AfterResample_chn%d.pcm",
              kind_->name, chan_);
    dump_->count++;
}

// --- The thread ----------------------------------------------------------------------------------

void FilePlayer::run()
{
    while (true) {
        u32 address;
        if (SAL_queGet(pullQue_, &address, SAL_WAIT_FOREVER) != 0)
            continue;
        auto &node = *reinterpret_cast<Node *>(address);
        play(node);
        giveBack(node);
    }
}

void FilePlayer::play(const Node &node)
{
    dumpAudio(*dump_, node.data, node.length, "%s_QueGetData_chn%d.stream", kind_->name, chan_);
    const bool isMp3 = node.enType == AUDIO_ENC_TYPE_MP3;
    const bool isWanted =
        isMp3 ? playMp3(node) : buffer.write(node.session, node.format, node.data, node.length);
    if (!isWanted)
        LOG_WARN("##########Chan(%d), Current %s play stop !!!##########", chan_, kind_->name);
    else if (node.isFinal)
        buffer.finish(node.session, kind_->silentFrames);
}

bool FilePlayer::playMp3(const Node &node)
{
    if (node.session != session_) // the last file was cut off
        Audio_HalMP3DecDeInit(&decoder_);
    session_ = node.session;

    auto *data = static_cast<const u8 *>(node.data);
    for (u32 offset = 0; offset < node.length || decoder_.hasMore; offset += decoder_.inLen) {
        decoder_.enType = node.enType;
        decoder_.inAddr = data + offset;
        decoder_.inLen = decoder_.hasMore ? 0 : std::min(mp3Step, node.length - offset);
        decoder_.lastData = node.isFinal && offset + decoder_.inLen == node.length;
        decoder_.outLen = 0;
        const i32 result = Audio_drvProcess(chan_, &decoder_);
        if (result == -1)
            LOG_ERROR("==== MP3 DEC failed <chan: %d>!!!! =====", chan_);
        if (result != 0)
            continue;
        dumpAudio(*dump_, decoder_.outAddr, decoder_.outLen, "%s_AfterDecode_chn%d.pcm",
                  kind_->name, chan_);
        const SoundFormat format = {decoder_.mp3SampleRate, decoder_.mp3Channels};
        if (!buffer.write(node.session, format, decoder_.outAddr, decoder_.outLen))
            return false;
    }
    if (node.isFinal)
        Audio_HalMP3DecDeInit(&decoder_);
    return true;
}

} // namespace dsp
