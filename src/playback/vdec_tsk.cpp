// Decode channels: their start-up, and the host's commands for them.
#include "playback/vdec_tsk.h"

#include <cstring>

#include "audio/stream_sound.h"
#include "dsp/cipher.h"
#include "pack/cipher_drv.h"
#include "platform/log.h"
#include "playback/demux/channel.h"
#include "playback/ring_readers.h"
#include "playback/vdec_drv.h"
#include "system/capabilities.h"
#include "system/init_para.h"
#include "system/shared_ring.h"
#include "system/task_id.h"

// Each channel can have two readers of a stream ring: one that feeds the decoder and one that
// re-packs between RTP and program stream. Start-up gives each reader a demuxer and a thread that
// rests. A host command then takes a Command, which locks the channel and parks both threads;
// under it the ring is bound, the positions are reset and the modes are set. When the Command
// ends, isDecoding and isRepacking decide which threads run on. The readers, their locks and the
// object count are shared through g_stVdecObjCommon, and commands for a reader need it to have
// been created first.
LOG_SOURCE("DSP_VDEC", "vdec_tsk");

// A tskId of 0 in demux or repack means that this reader has not been created; commands test it
// before they start the reader.
VDEC_OBJ_COMMON g_stVdecObjCommon;

namespace {

// These values index the abilities table in chooseMuxType, so both have to keep the same order: an
// MP4 file has 2 and needs DEM_MP4.
constexpr u32 muxTypeRtp = 0;
constexpr u32 muxTypePs = 1;
constexpr u32 muxTypeMp4 = 2;

bool isChannel(u32 chan)
{
    if (chan < VDEC_MAX_CHN)
        return true;
    LOG_ERROR("Vdec obj index(%u) error !!!", chan);
    return false;
}

// A channel may have a demuxer but no decoder. It still starts and stops, with the video steps
// left out and the sound handled as usual.
bool hasDecoder(u32 chan)
{
    return dsp::decodesVideo() && chan < VDEC_DRV_MAX_CHN;
}

/**
 * A command's hold on a channel: nothing is under way in it, and no other command. At the end the
 * threads go on, or rest, as the command has decided.
 */
class Command {
public:
    explicit Command(u32 chan)
        : demux(g_stVdecObjCommon.demux[chan]), repack(g_stVdecObjCommon.repack[chan]),
          lock_(g_stVdecObjCommon.commandLock[chan], std::defer_lock)
    {
        // The thread itself cannot wait: another command may be waiting for its turn to end.
        if (demux.thread.isCaller())
            static_cast<void>(lock_.try_lock());
        else
            lock_.lock();
        if (!lock_.owns_lock()) {
            LOG_ERROR("chan %u is busy with another command", chan);
            return;
        }
        // Read before the parking below, after which both threads would count as parked. The flags
        // keep the state found here until the command changes them, so one that fails early leaves
        // the threads as they were.
        isDecoding = demux.tskId != 0 && !demux.thread.isParked();
        isRepacking = repack.tskId != 0 && !repack.thread.isParked();
        demux.thread.park();
        repack.thread.park();
    }
    ~Command()
    {
        if (!lock_.owns_lock())
            return;
        // lock_ is destroyed after this body, so the threads are woken before another command can
        // get the channel and read their state.
        if (isDecoding)
            demux.thread.wake();
        if (isRepacking)
            repack.thread.wake();
    }
    Command(const Command &) = delete;
    Command &operator=(const Command &) = delete;

    bool isHeld() const { return lock_.owns_lock(); }

    VDEC_DEMUX_OBJ &demux;
    VTRPKT_OBJ &repack;
    bool isDecoding = false;
    bool isRepacking = false;

private:
    std::unique_lock<std::mutex> lock_;
};

// --- Rings ---------------------------------------------------------------------------------------

SHARE_RING_INFO *findRing(u32 chan)
{
    DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    SHARE_RING_INFO *ring = para ? &para->decShareBuf[chan] : nullptr;
    return ring && ring->pVirtAddr && ring->bufLen != 0 ? ring : nullptr;
}

SHARE_RING_INFO *findDecodeRing(u32 chan)
{
    // Where host streams are enciphered, the decode reader gets its ring from the cipher module,
    // while the repack reader uses the host's. That is why emptyRing and startRepacking compare
    // the ring pointers before they treat both readers together.
    return dsp::enciphersHostStreams() ? Cipher_GetDecStruct(chan) : findRing(chan);
}

/** The host may have brought another ring since the last start. */
template <typename Reader>
bool bindRing(Reader &reader, SHARE_RING_INFO *ring)
{
    if (!ring) {
        LOG_ERROR("dec %d decshare buf is empty.", reader.chan);
        return false;
    }
    // The reader copies the length and the demuxer is told address and length, so a changed ring
    // takes effect only at the next bind. The read position is left as it was; callers reset the
    // reader afterwards.
    reader.ring = ring;
    reader.bufLen = ring->bufLen;
    DEM_BUF_PRM prm = {reader.demuxHandle, ring->pVirtAddr, ring->bufLen};
    return Dem_SetOrgBuf(&prm) == 0;
}

/** Lets a reader begin anew at a place in its ring. */
template <typename Reader>
i32 resetReader(Reader &reader, u32 readIdx)
{
    if (reader.tskId == 0)
        return 0;
    if (Dem_Reset(&reader.demuxHandle) != 0) {
        LOG_ERROR("DEM_RESET error.");
        return -1;
    }
    dsp::Dem_setReadIdx(reader.demuxHandle, readIdx);
    reader.resets++;
    // startRepacking adjusts the decode position against the repack position under this same lock.
    std::lock_guard guard(g_stVdecObjCommon.readIdxLock[reader.chan]);
    reader.readIdx = readIdx;
    return 0;
}

i32 resetDecoding(VDEC_DEMUX_OBJ &demux, u32 readIdx)
{
    // After a jump, pictures before the next key frame may refer to ones that were not decoded, so
    // they have to be passed over.
    demux.waitIFrame = 1;
    return resetReader(demux, readIdx);
}

/** Both readers begin again with an empty ring. */
i32 emptyRing(Command &command)
{
    SHARE_RING_INFO &ring = *command.demux.ring;
    // The command has parked both threads, so neither reader sees the ring between these steps.
    dsp::publish(ring.rIdx, 0);
    dsp::publish(ring.wIdx, 0);
    if (resetDecoding(command.demux, 0) != 0)
        return -1;
    // The repack reader is left alone when it has another ring or none. On the same ring it has to
    // follow, and it is bound again because address or length may have changed since its last
    // bind.
    if (command.repack.ring != &ring)
        return 0;
    return bindRing(command.repack, &ring) ? resetReader(command.repack, 0) : -1;
}

// --- Start-up ------------------------------------------------------------------------------------

i32 Vdec_tskDemuxInit(u32 ability, const SHARE_RING_INFO &ring, u32 chan, u32 who, u32 &handle)
{
    DEM_CHN_PRM wanted = {who, chan, ability, DEM_OUT_AUDIO | DEM_OUT_VIDEO};
    if (const i32 status = Dem_GetChan(&wanted, &handle)) {
        LOG_ERROR("get demux handle err ret %x demhdl %d", status, handle);
        return -1;
    }
    DEM_BUF_PRM prm = {handle, ring.pVirtAddr, ring.bufLen};
    i32 status = Dem_SetOrgBuf(&prm);
    if (status != 0)
        LOG_ERROR("demux set orgbuf error, ret %x", status);
    else if ((status = Dem_Create(&prm)) != 0)
        LOG_ERROR("create demux handle err ret %x", status);
    if (status == 0)
        return 0;
    Dem_Destory(&handle);
    return -1;
}

/** The parts that both readers have. The thread rests until a command wakes it. */
template <typename Reader>
i32 createReader(Reader &reader, u32 chan, SHARE_RING_INFO *ring, u32 who, SAL_THR_ENTRY entry)
{
    // The caller sets demuxAbility before this call and tskId after it succeeds. A failed attempt
    // thus leaves tskId at 0, and creation can be tried again.
    reader.chan = chan;
    if (!ring) {
        LOG_ERROR("dec %d decshare buf is null ", chan);
        return -1;
    }
    if (Vdec_tskDemuxInit(reader.demuxAbility, *ring, chan, who, reader.demuxHandle) != 0) {
        LOG_ERROR("Vdec_tskDemuxInit DEMUX_RTP error.");
        return -1;
    }
    reader.ring = ring;
    reader.bufLen = ring->bufLen;
    reader.readIdx = 0;
    // Parked before it starts, so that the thread does not read the ring before a command has
    // chosen mode and position.
    reader.thread.park();
    if (reader.thread.start(entry, &reader) == 0)
        return 0;
    Dem_Destory(&reader.demuxHandle);
    return -1;
}

i32 Vdec_tskDemuxCreate(u32 chan, CIPHER_DEC_START_PRM *cipherPrm)
{
    VDEC_DEMUX_OBJ &demux = g_stVdecObjCommon.demux[chan];
    demux.demuxAbility = DEM_RTP;
    // These bits are what chooseMuxType checks files against. A board with program streams but no
    // films gets DEM_RTP | DEM_PS, and refuses an MP4 file later.
    if (dsp::playsProgramStreams())
        demux.demuxAbility |= DEM_PS;
    if (dsp::playsFilms())
        demux.demuxAbility |= DEM_MP4;
    const bool isCipherBoard = dsp::enciphersHostStreams();
    if (isCipherBoard && !cipherPrm) {
        LOG_ERROR("Vdec prm is NULL  ");
        return -1;
    }
    return createReader(demux, chan, findDecodeRing(chan), DEM_READER_DECODE, Vdec_tskDemuxThread);
}

i32 Vdec_tskCreate(u32 chan)
{
    if (Vdec_drvCreate(chan) != 0) {
        LOG_ERROR("Vdec_drvCreate error.");
        return -1;
    }
    LOG_WARN("!!!Vdec(%u) create finished ", chan);
    return 0;
}

i32 Vdec_tskDelete(u32 chan)
{
    if (Vdec_drvDelete(chan) != 0)
        return -1;
    LOG_WARN("!!!Vdec(%u) delete finished ", chan);
    return 0;
}

i32 VtrPkt_tskModuleCreate(u32 chan)
{
    std::lock_guard guard(g_stVdecObjCommon.commandLock[chan]);
    VTRPKT_OBJ &repack = g_stVdecObjCommon.repack[chan];
    if (repack.tskId != 0) {
        LOG_WARN("decchan %d has been created", chan);
        return 0;
    }
    repack.demuxAbility = DEM_PS_TO_RTP | DEM_RTP_TO_PS;
    repack.outMode = DEM_PS_TO_RTP;
    if (createReader(repack, chan, findRing(chan), DEM_READER_REPACK, VtrPkt_tskDemuxThread) != 0)
        return -1;
    repack.tskId = System_commonMakeTskID(SYSTEM_MOD_ID_VDEC, chan);
    g_stVdecObjCommon.objCnt++;
    return 0;
}

// --- Start and stop ------------------------------------------------------------------------------

/** How the host's stream is packed; -1 when this board cannot read it. */
i32 chooseMuxType(const VDEC_DEMUX_OBJ &demux, const VDEC_DEC_PRM &prm)
{
    u32 muxType = muxTypePs;
    switch (prm.muxType) {
    case STREAM_PACK_RTP:
        muxType = muxTypeRtp;
        break;
    case STREAM_PACK_PS:
        break;
    case STREAM_PACK_MP4:
        muxType = muxTypeMp4;
        break;
    default:
        LOG_ERROR("pstDecPrm->muxType is default, pstDecPrm->muxType=%d", prm.muxType);
    }
    // Real-time streams are accepted without a look at the abilities; only files are checked
    // against them.
    if (prm.uiDecMode == VDEC_DEC_MODE_REAL_TIME)
        return static_cast<i32>(muxType);
    if (prm.uiDecMode != VDEC_DEC_MODE_FILE) {
        LOG_ERROR("uiDecMode err, uiDecMode =  %d !!!", prm.uiDecMode);
        return -1;
    }
    constexpr u32 abilities[] = {DEM_RTP, DEM_PS, DEM_MP4};
    if (demux.demuxAbility & abilities[muxType])
        return static_cast<i32>(muxType);
    LOG_ERROR("chan %u can't read files of type %d", demux.chan, muxType);
    return -1;
}

i32 Vdec_tskDemuxStart(VDEC_DEMUX_OBJ &demux, const VDEC_DEC_PRM &prm, u32 muxType)
{
    demux.ring->active = 1;
    if (demux.started) {
        LOG_WARN("Vdec has started !!!");
        return 0;
    }
    demux.uiDecMode = prm.uiDecMode;
    demux.muxType = muxType;
    LOG_INFO("Vdec Chn %d Start,MODE : %d (1: real time  2: file), %d(0:rtp 1:ps 2:mp4)!!!",
             demux.chan, prm.uiDecMode, muxType);
    if (!hasDecoder(demux.chan)) {
        LOG_INFO("device not support video dec，return %d!!!", 0);
    } else if (Vdec_drvStart(demux.chan) != 0) {
        LOG_ERROR("Vdec_tskStart error.");
        return -1;
    }
    // Set last, so a start whose decoder failed can be repeated in full. While it is set, further
    // starts leave mode and mux type as they are.
    demux.started = 1;
    return 0;
}

i32 Vdec_tskDemuxStop(Command &command)
{
    VDEC_DEMUX_OBJ &demux = command.demux;
    if (!demux.started)
        return 0;
    // Cleared before the decoder is stopped: even if that fails, the thread stays at rest when the
    // command ends.
    demux.started = 0;
    command.isDecoding = false;
    if (!hasDecoder(demux.chan)) {
        LOG_INFO("device not support video dec，return %d!!!", 0);
    } else if (Vdec_drvStop(demux.chan) != 0) {
        LOG_ERROR("Vdec_drvStop error.");
        return -1;
    }
    return 0;
}

bool isDecodeChannel(u32 chan)
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    const u32 count = para ? para->decChnCnt : 0;
    if (chan < count && chan < VDEC_MAX_CHN)
        return true;
    LOG_ERROR("chan %u is not support,decChanCnt = %d ", chan, count);
    return false;
}

// --- Re-packing ----------------------------------------------------------------------------------

struct Repacking {
    u32 srcType;
    u32 dstType;
    u32 outMode;
};

/** The reader begins where the host's stream stands, behind or level with the decode reader. */
i32 startRepacking(Command &command, u32 outMode)
{
    VTRPKT_OBJ &repack = command.repack;
    VDEC_DEMUX_OBJ &demux = command.demux;
    if (repack.active && repack.outMode == outMode) {
        LOG_WARN("chan %d is being re-packed already", repack.chan);
        return 0; // a new beginning would cost the stream up to its next key frame
    }
    if (!bindRing(repack, findRing(repack.chan)))
        return -1;
    const u32 readIdx = repack.ring->rIdx;
    if (resetReader(repack, readIdx) != 0)
        return -1;
    // The decode position is moved into the ring length that begins at the repack position, so a
    // plain comparison shows the repack reader behind or level. With a length of 1000, re-packing
    // at 700 and decoding at 200, the decode position becomes 1200: the same place, but 500 ahead.
    // With re-packing at 100 it stays 200. Positions in different rings cannot be compared and are
    // left alone.
    if (demux.ring == repack.ring) {
        std::lock_guard guard(g_stVdecObjCommon.readIdxLock[repack.chan]);
        demux.readIdx %= demux.bufLen;
        if (demux.readIdx < repack.readIdx)
            demux.readIdx += demux.bufLen;
    }
    repack.outMode = outMode;
    repack.active = 1;
    command.isRepacking = true;
    LOG_WARN("Start Trans Pack chan:%d SUCCESS!!!", repack.chan);
    return 0;
}

i32 stopRepacking(Command &command)
{
    // Stops whichever direction is active, since both host commands share this reader. Position 0
    // is only provisional, as the next start takes it from the ring.
    command.repack.active = 0;
    command.isRepacking = false;
    LOG_WARN("stop Trans Pack chan:%d SUCCESS!!!", command.repack.chan);
    return resetReader(command.repack, 0);
}

i32 controlRepacking(u32 chan, const TRANS_PACK_PRM *prm, const Repacking &wanted)
{
    if (!prm) {
        LOG_ERROR("pBuf is null");
        return -1;
    }
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("pDspInit is null");
        return -1;
    }
    if (chan >= para->ipcChnCnt || chan >= VDEC_MAX_CHN) {
        LOG_ERROR("Vdec Demux chan(%u) error, decChanCnt=%d, max_chan =%d ", chan, para->ipcChnCnt,
                  VDEC_MAX_CHN);
        return -1;
    }
    // Also checked when the command ends re-packing, so the host has to send matching types then
    // too.
    if (prm->srcType != wanted.srcType || prm->dstType != wanted.dstType) {
        LOG_ERROR("trPkt chan[%d] src type is err, type =%x ", chan, prm->srcType);
        return -1;
    }
    Command command(chan);
    if (!command.isHeld() || command.repack.tskId == 0) {
        LOG_ERROR("dec %d decshare buf is empty.", chan);
        return -1;
    }
    return prm->enable ? startRepacking(command, wanted.outMode) : stopRepacking(command);
}

} // namespace

i32 Vdec_tskModuleCreate(u32 chan, CIPHER_DEC_START_PRM *cipherPrm)
{
    if (chan >= VDEC_MAX_CHN) {
        LOG_ERROR("Vdec idx(%u) error ", chan);
        return -1;
    }
    std::lock_guard guard(g_stVdecObjCommon.commandLock[chan]);
    VDEC_DEMUX_OBJ &demux = g_stVdecObjCommon.demux[chan];
    if (demux.tskId != 0) {
        LOG_WARN("decchan %d has been created", chan);
        return 0;
    }
    demux.streamType = 2;
    demux.uiDecMode = VDEC_DEC_MODE_REAL_TIME;
    demux.waitIFrame = 1;
    if (Vdec_tskDemuxCreate(chan, cipherPrm) != 0) {
        LOG_ERROR("Dec Init error.vdecIdx(%u)", chan);
        return -1;
    }
    if (hasDecoder(chan) && Vdec_tskCreate(chan) != 0) {
        LOG_ERROR("Vdec_tskCreate.vdecIdx(%u)", chan);
        // The thread has to end before the demuxer it reads through is destroyed.
        demux.thread.stop();
        Dem_Destory(&demux.demuxHandle);
        return -1;
    }
    demux.tskId = System_commonMakeTskID(SYSTEM_MOD_ID_VDEC, chan);
    g_stVdecObjCommon.objCnt++;
    return 0;
}

i32 Vdec_tskModuleInit()
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("get pDspInitPara param error");
        return -1;
    }
    // A host that plays nothing brings no ring.
    for (u32 chan = 0; chan < std::min(para->decChnCnt, VDEC_MAX_CHN); chan++) {
        // Where host streams are enciphered, null parameters are refused for a new channel, so
        // there it must have been created before.
        if (findRing(chan) && Vdec_tskModuleCreate(chan, nullptr) != 0) {
            LOG_ERROR("vdec moduleCreate error");
            return -1;
        }
    }
    for (u32 chan = 0; chan < std::min(para->ipcChnCnt, VDEC_MAX_CHN); chan++) {
        if (findRing(chan) && VtrPkt_tskModuleCreate(chan) != 0) {
            LOG_ERROR("vdec moduleCreate error");
            return -1;
        }
    }
    LOG_INFO("====VDEC Created SUCCESS ====!!!");
    return 0;
}

i32 Vdec_tskModuleDelete(u32 tskId)
{
    const u32 chan = System_commonGetModChn(tskId);
    if (!isChannel(chan))
        return -1;
    Command command(chan);
    if (!command.isHeld() || command.demux.tskId != tskId || Vdec_tskDelete(chan) != 0)
        return -1;
    g_stVdecObjCommon.objCnt--;
    return 0;
}

i32 Vdec_tskHostDecStart(u32 chan, u32, void *param)
{
    const auto *prm = static_cast<VDEC_DEC_PRM *>(param);
    if (!prm) {
        LOG_ERROR("pBuf is NULL !");
        return -1;
    }
    if (!isDecodeChannel(chan))
        return -1;
    Command command(chan);
    VDEC_DEMUX_OBJ &demux = command.demux;
    if (!command.isHeld() || demux.tskId == 0)
        return -1;
    // A started channel keeps its mux type; the 0 only passes the check below, and
    // Vdec_tskDemuxStart does not use it. The other steps still run, so a second start begins
    // again with an empty ring.
    const i32 muxType = demux.started ? 0 : chooseMuxType(demux, *prm);
    if (muxType < 0 || !bindRing(demux, findDecodeRing(chan)))
        return -1;
    memset(demux.ring->pVirtAddr, 0, demux.bufLen);
    if (emptyRing(command) != 0) {
        LOG_ERROR("Vdec_tskDemuxreset error !");
        return -1;
    }
    if (Vdec_tskDemuxStart(demux, *prm, static_cast<u32>(muxType)) != 0) {
        LOG_ERROR("Vdec_tskDemuxStart error !");
        return -1;
    }
    if (Audio_drvDecPreviewStart(chan) != 0) {
        LOG_ERROR("Audio_drvDecPreviewStart error !");
        return -1;
    }
    // Set only here, after the steps above have worked. After an earlier failure the thread goes
    // back to what it did before the command.
    command.isDecoding = true;
    return 0;
}

i32 Vdec_tskHostDecStop(u32 chan, u32, void *)
{
    LOG_INFO("=================vdec  tsk Stop chan:%u===================", chan);
    if (!isDecodeChannel(chan))
        return -1;
    Command command(chan);
    if (!command.isHeld())
        return -1;
    if (command.demux.tskId == 0)
        return 0; // without a ring nothing was ever played
    // A channel that is not started passes this too, so a repeated stop still empties the ring and
    // stops the sound.
    if (Vdec_tskDemuxStop(command) != 0) {
        LOG_ERROR("Vdec_tskDemuxStop error !");
        return -1;
    }
    if (emptyRing(command) != 0) {
        LOG_ERROR("Vdec_tskDemuxreset error !");
        return -1;
    }
    if (Audio_drvDecPreviewStop(chan) != 0) {
        LOG_ERROR("Audio_drvDecPreviewStop error !");
        return -1;
    }
    LOG_INFO("================= vdec Stop chan:%u SUC ===================", chan);
    return 0;
}

i32 Vdec_tskHostDecTransPack(u32 chan, u32, void *param)
{
    return controlRepacking(chan, static_cast<TRANS_PACK_PRM *>(param),
                            {0, STREAM_PACK_PS, DEM_RTP_TO_PS});
}

// Drives the same reader as Vdec_tskHostDecTransPack: enabling one while the other is active
// changes the direction and begins anew at the ring's read index.
i32 Vdec_tskHostDecTransToEnc(u32 chan, u32, void *param)
{
    return controlRepacking(chan, static_cast<TRANS_PACK_PRM *>(param),
                            {1, STREAM_PACK_RTP, DEM_PS_TO_RTP});
}

i32 Vdec_tskHostDecStreamType(u32 chan, u32, void *param)
{
    const DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("get pDspInitPara param error");
        return -1;
    }
    if (!param || !isChannel(chan))
        return -1;
    if (para->decChnCnt == 0)
        return 0;
    VDEC_DEMUX_OBJ &demux = g_stVdecObjCommon.demux[chan];
    demux.streamType = *static_cast<u32 *>(param);
    // A stream with sound alone brings no key frame that could end the wait.
    if (demux.streamType == DEC_STREAM_SOUND_ONLY)
        demux.waitIFrame = 0;
    return 0;
}

// --- For encryption ------------------------------------------------------------------------------

i32 Vdec_tskEncryptCtrl(u32 chan, u32 on)
{
    if (chan >= VDEC_MAX_CHN) {
        LOG_ERROR("Vdec idx(%u) error ", chan);
        return -1;
    }
    g_stVdecObjCommon.demux[chan].encrypt = on != 0;
    return 0;
}

// Runs or rests the demux thread without touching the decoder, the sound or the started flag.
// Reading begins at the ring's own rIdx and the ring is not emptied, so what the host has already
// written there is read, unlike after Vdec_tskHostDecStart.
i32 Vdec_tskDemuxCtrl(u32 chan, u32 run)
{
    if (!isChannel(chan))
        return -1;
    Command command(chan);
    VDEC_DEMUX_OBJ &demux = command.demux;
    if (!command.isHeld() || demux.tskId == 0)
        return -1;
    // Each start brings the stream in a ring that begins anew.
    if (run && (!bindRing(demux, findDecodeRing(chan)) || resetDecoding(demux, demux.ring->rIdx)))
        return -1;
    command.isDecoding = run != 0;
    return 0;
}

// Moves the decode reader to 0 and leaves the ring's own indices alone; the thread goes on
// afterwards if it ran before. Called from the demux thread itself, this fails instead of waiting
// when another command holds the channel.
i32 Vdec_tskDemuxreset(u32 chan)
{
    if (!isChannel(chan))
        return -1;
    Command command(chan);
    return command.isHeld() ? resetDecoding(command.demux, 0) : -1;
}
