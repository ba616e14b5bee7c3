// Fuses the pictures of both cameras: the thread that does it, and the ring from which encoder and
// display take the newest one.
#include "vproc/eif_drv.h"

#include <cstdio>

#include "platform/file.h"
#include "platform/log.h"
#include "vproc/frame_rate.h"
#include "vproc/frameout_drv.h"
#include "vproc/fusion/bvproj.h"
#include "vproc/fusion/eif_mod.h"

LOG_SOURCE("DSP_EIF", "eif_drv");

EIF_MOD_PRM gEifMod;

namespace {

constexpr u32 visible = 0;
constexpr u32 infrared = 1;
constexpr u32 pauseMs = 10;
constexpr u32 reportSeconds = 20;
constexpr u32 consumerBits = 32;

constexpr float nearestFace = 0.1;
constexpr float farthestFace = 5.0;

/** A camera's next picture on loan, from a channel or from the latest ones. */
class CameraPicture {
public:
    /** Without a channel the newest picture. */
    CameraPicture(u32 camera, DUP_CHAN_HANDLE *channel) : camera_(camera), channel_(channel)
    {
        if (!channel_)
            FrameOut_drvGetFrame(camera_, &latest_);
        else if (i32 result = DUP_askChanGetFrame(channel_, &own_); result == 0)
            latest_.frame = &own_;
        else if (result < 0)
            LOG_ERROR("DUP_askChanGetFrame failed. ret %d", result);
    }
    ~CameraPicture()
    {
        if (!latest_.frame)
            return;
        if (channel_ && DUP_askChanPutFrame(channel_, &own_) != 0)
            LOG_ERROR("DUP_askChanPutFrame Failed !!!");
        if (!channel_ && FrameOut_drvPutFrame(camera_, &latest_) != 0)
            LOG_WARN("FrameOut Put Frame Failed !!!");
    }
    CameraPicture(const CameraPicture &) = delete;
    CameraPicture &operator=(const CameraPicture &) = delete;

    const SAL_FRAME_BUF *frame() const { return latest_.frame; }

private:
    u32 camera_;
    DUP_CHAN_HANDLE *channel_;
    SAL_FRAME_BUF own_ = {};
    LATEST_FRAME_REF latest_ = {};
};

/** The visible picture, laid over the infrared one. */
class WarpedPicture {
public:
    WarpedPicture(VPE_HANDLE &vpe, const SAL_FRAME_BUF &source) : vpe_(vpe)
    {
        if (vpe_sendFrameToVpe(&vpe_, &source) != 0) {
            LOG_ERROR("vpe_sendFrameToVpe Failed ");
            return;
        }
        // Pictures that an earlier pass has not got come first.
        while (!isThere_ && vpe_getOutFrame(&vpe_, &frame_) == 0) {
            isThere_ = frame_.frameCount == source.frameCount;
            if (!isThere_)
                giveBack();
        }
    }
    ~WarpedPicture()
    {
        if (isThere_)
            giveBack();
    }
    WarpedPicture(const WarpedPicture &) = delete;
    WarpedPicture &operator=(const WarpedPicture &) = delete;

    const SAL_FRAME_BUF *frame() const { return isThere_ ? &frame_ : nullptr; }

private:
    void giveBack()
    {
        if (vpe_putOutFrame(&vpe_, &frame_) != 0) // it tries again before the next picture
            LOG_ERROR("vpe_putOutFrame Failed ");
    }

    VPE_HANDLE &vpe_;
    SAL_FRAME_BUF frame_ = {};
    bool isThere_ = false;
};

void savePictures(EIF_MOD_PRM &mod, const SAL_FRAME_BUF &warped,
                  const SAL_FRAME_BUF &visiblePicture, const SAL_FRAME_BUF &infraredPicture,
                  const SAL_FRAME_BUF &fused)
{
    const struct {
        const char *name;
        const SAL_FRAME_BUF &frame;
    } dumps[] = {
        {"VPEIn", warped}, {"VisIn", visiblePicture}, {"IRIn", infraredPicture}, {"Out", fused}};
    for (const auto &[name, frame] : dumps) {
        char path[128];
        snprintf(path, sizeof(path), "%sEif_%s_yuv_%dx%d_%d.nv12", dsp::dataFolder, name,
                 frame.width, frame.height, mod.savedCount);
        if (HAL_saveOneFrame(&frame, path) != 0)
            LOG_ERROR("HAL_saveOneFrame error ");
    }
    mod.saveData = 0;
    mod.savedCount++;
}

/** Fuses the cameras' next pictures; false when there are none or a unit fails. */
bool fuseNext(EIF_MOD_PRM &mod)
{
    DUP_CHAN_HANDLE *encoderChannel = mod.encoderChannel;
    const CameraPicture live(visible, encoderChannel ? encoderChannel : mod.visibleChannel);
    // Streams take their time from the number of pictures: each one counts once.
    if (!live.frame() || live.frame()->frameCount == mod.lastVisible)
        return false;
    const WarpedPicture warped(mod.vpe, *live.frame());
    if (!warped.frame())
        return false;
    const CameraPicture dark(infrared, mod.infraredChannel);
    if (!dark.frame())
        return false;

    const u32 next = (mod.current + 1) % EIF_RING_SLOTS;
    EIF_RING_SLOT &slot = mod.ring[mod.current];
    slot.info.valid = 0;
    slot.info.consumers = 0;
    const bool isFused = Eif_drvProcess(&mod, warped.frame(), dark.frame(), &slot.frame) == 0;
    if (isFused) {
        mod.lastVisible = live.frame()->frameCount;
        slot.frame.pts = live.frame()->pts;
        slot.info.valid = 1;
    } else {
        LOG_ERROR("Eif process Failed !!!");
    }
    slot.frame.frameNum = next;
    mod.current = next;
    if (isFused && mod.saveData)
        savePictures(mod, *warped.frame(), *live.frame(), *dark.frame(), slot.frame);
    return isFused;
}

/** Once the encoder lends its channel, fusion needs none of its own. */
void dropSpareChannel(EIF_MOD_PRM &mod)
{
    if (mod.encoderChannel && mod.visibleChannel && DUP_askDeleteChan(mod.visibleChannel) == 0)
        mod.visibleChannel = nullptr;
}

} // namespace

void *Eif_drvDataProcThread(void *arg)
{
    auto &mod = *static_cast<EIF_MOD_PRM *>(arg);
    ENTER_THREAD("Eif_drvDataProcThread");
    dsp::FrameRate rate;
    while (mod.thread.turn(pauseMs)) {
        if (Eif_statusCheck(&mod) != 0)
            continue;
        if (auto fps = rate.due(reportSeconds))
            LOG_WARN("Video EIF Process Fps :[%d] !!!", *fps);
        if (fuseNext(mod))
            rate.count();
        dropSpareChannel(mod);
    }
    return nullptr;
}

i32 Eif_drvGetFrame(u32 consumer, LATEST_FRAME_REF *ref)
{
    if (!ref) {
        LOG_ERROR("Input Data Info is NULL !!!");
        return -1;
    }
    *ref = {};
    if (!gEifMod.runFlag) {
        LOG_INFO("Not Start !!!");
        return -1;
    }
    EIF_RING_SLOT &newest = gEifMod.ring[(gEifMod.current + EIF_RING_SLOTS - 1) % EIF_RING_SLOTS];
    const u32 bit = consumer < consumerBits ? 1U << consumer : 0;
    if (!newest.info.valid || !dsp::isCurrent(newest.frame) ||
        newest.info.consumers.fetch_or(bit) & bit)
        return -1;
    *ref = {&newest.frame, &newest.info};
    return 0;
}

i32 Eif_drvPutFrame(u32 consumer, const LATEST_FRAME_REF *ref)
{
    if (!ref) {
        LOG_ERROR("OutChn %d Input Data Info is NULL !!!", consumer);
        return -1;
    }
    return ref->info ? 0 : -1;
}

i32 Eif_drvVencSetDupHandle(DUP_CHAN_HANDLE *handle)
{
    if (!handle) {
        LOG_ERROR("handle is null. ");
        return -1;
    }
    gEifMod.encoderChannel = handle;
    return 0;
}

bool dsp::isFusing()
{
    return gEifMod.isFusing;
}

i32 Eif_drvIsStart()
{
    return dsp::isFusing() ? 0 : -1;
}

i32 Eif_drvSetBvDist(const float *distance)
{
    if (*distance < nearestFace || *distance >= farthestFace)
        return 0;
    i32 shift = 0;
    Bvproj_aiGetShiftByDist(distance, &shift);
    gEifMod.shift = shift;
    return 0;
}
