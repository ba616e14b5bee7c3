// The regions of all channels, and the stamp paths behind them.
#include "encode/text/osd_hal.h"

#include <algorithm>
#include <utility>

#include "dsp/osd.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/media_memory.h"
#include "soc/video_encoder.h"

// Keeps a region for each line of a channel: a stamp of the encoder with its own path and buffer.
// OSD_halCreat comes before any region; OSD_halRgnCreate then opens the path, OSD_halLocateAdjust
// places the stamp, and OSD_halUpdateBmpToRgn gives it a picture and starts it if it is not
// running. Stopping keeps the region for another start, while destroying returns its buffer and
// stamp number. That a stamp is placed or started is noted only after the encoder has accepted it,
// so a failed step can be tried again.
LOG_SOURCE("DSP", "osd_hal");

namespace {

constexpr u32 bufferType = 2;
constexpr u32 bufferSize = 0x58000;
constexpr u32 placeWord = 255;

struct OSD_RGN_HANDLE {
    u32 isUsed;
    u32 owner;   // the type of region that took it
    u32 stampId; // of the encoder's output
};

// isCreated, isPlaced and isStarted are separate, because a stopped region still exists and keeps
// its place.
struct OSD_HAL_RGN {
    u32 isStarted;
    u32 isPlaced;
    u32 isCreated;
    u32 type;
    u32 stampId;
    u32 path;
    u32 phyAddr; // of the buffer that the encoder wants for the stamp
    void *virAddr;
    SOC_STAMP_PLACE place;
};

struct OSD_HAL_CHN {
    OSD_HAL_RGN regions[OSD_LINE_MAX];
    OSD_RGN_HANDLE handles[OSD_LINE_MAX];
};

struct {
    u32 chanCount;
    OSD_HAL_CHN *channels;
} g_stHalOsdInfo;

void InitRgnHandle(u32 chan)
{
    // Each channel has its own run of OSD_LINE_MAX stamp numbers, so channel 1 starts where those
    // of channel 0 end.
    for (u32 i = 0; i < OSD_LINE_MAX; i++)
        g_stHalOsdInfo.channels[chan].handles[i] = {0, 0,
                                                    SOC_FIRST_STAMP + OSD_LINE_MAX * chan + i};
}

/** The region of a line, or nullptr. */
OSD_HAL_RGN *findRegion(u32 chan, u32 line)
{
    // Before OSD_halCreat the count is 0, so the test fails for every channel and the null array
    // is not touched.
    if (chan < g_stHalOsdInfo.chanCount && line < OSD_LINE_MAX)
        return &g_stHalOsdInfo.channels[chan].regions[line];
    LOG_ERROR("chan %d,line %d err !!!", chan, line);
    return nullptr;
}

void putRgnHandle(u32 chan, u32 stampId)
{
    auto &handles = g_stHalOsdInfo.channels[chan].handles;
    auto handle = std::ranges::find(handles, stampId, &OSD_RGN_HANDLE::stampId);
    if (handle != std::end(handles))
        handle->isUsed = handle->owner = 0;
}

i32 setPicture(const OSD_HAL_RGN &region, const u16 *picture, u32 width, u32 height)
{
    SOC_STAMP_PICTURE record = {SOC_FORMAT_ARGB4444, width, height, picture, {}};
    i32 result = hd_videoenc_set(region.path, SOC_STAMP_PICTURE_PARAM, &record);
    if (result == 0)
        return 0;
    LOG_ERROR("hd_videoenc_set err :%d, path:%x, w:%d, h:%d !!!", result, region.path, width,
              height);
    return -1;
}

} // namespace

i32 OSD_halCreat(u32 count)
{
    // A repeated call keeps the first array, so the count must not be larger than it was then. It
    // also marks all handles as free, so no region may be in use.
    if (!g_stHalOsdInfo.channels)
        g_stHalOsdInfo.channels =
            static_cast<OSD_HAL_CHN *>(SAL_memAlloc(count * sizeof(OSD_HAL_CHN), "OsdInfoInit"));
    if (!g_stHalOsdInfo.channels)
        return -1;
    g_stHalOsdInfo.chanCount = count;
    for (u32 chan = 0; chan < count; chan++)
        InitRgnHandle(chan);
    return 0;
}

i32 GetFreeRgnHandle(u32 chan, u32 type, u32 *id)
{
    if (chan < g_stHalOsdInfo.chanCount)
        for (OSD_RGN_HANDLE &handle : g_stHalOsdInfo.channels[chan].handles)
            if (!handle.isUsed) {
                handle.isUsed = 1;
                handle.owner = type;
                *id = handle.stampId;
                return 0;
            }
    LOG_WARN("regionNum:%d", OSD_LINE_MAX);
    LOG_ERROR("have not region for enc chan[%d] !!!", chan);
    return -1;
}

i32 OSD_halRgnCreate(u32 chan, u32 port, u32 line, u32 type)
{
    OSD_HAL_RGN *region = findRegion(chan, line);
    if (!region)
        return -1;
    // The stamp number is taken first, then the buffer, then the path; a step that fails gives
    // back what was taken before it. Call this only for a region that does not exist, as the old
    // path and buffer would be overwritten.
    if (GetFreeRgnHandle(chan, type, &region->stampId) != 0) {
        LOG_ERROR("enc chan:%d get free region failed !!!", chan);
        return -1;
    }
    if (HAL_memAlloc("osd", &region->phyAddr, &region->virAddr, bufferSize, 0) != 0) {
        LOG_ERROR("HAL_memAlloc failed !!!");
        putRgnHandle(chan, region->stampId);
        return -1;
    }
    if (i32 result = hd_videoenc_open(port, region->stampId, &region->path))
        LOG_ERROR("hd_videoenc_open %x - %x err :%d !!!", port, region->stampId, result);
    // The path decides, not the result of the call, which is only logged; without a path the
    // buffer and the handle go back.
    if (!region->path) { // the next refresh tries again
        HAL_memFree(region->phyAddr, region->virAddr);
        putRgnHandle(chan, region->stampId);
        return -1;
    }
    SOC_STAMP_BUFFER buffer = {bufferType, bufferSize, region->phyAddr};
    if (i32 result = hd_videoenc_set(region->path, SOC_STAMP_BUFFER_PARAM, &buffer))
        LOG_ERROR("hd_videoenc_set %x err :%d !!!", region->path, result);
    region->type = type;
    region->isCreated = 1;
    return 0;
}

i32 OSD_halCheckRgnState(u32 chan, u32 line, u32 type)
{
    const OSD_HAL_RGN *region = findRegion(chan, line);
    return region && region->isCreated && region->type == type ? 0 : -1;
}

bool dsp::isRegionShown(u32 chan, u32 line)
{
    const OSD_HAL_RGN *region = findRegion(chan, line);
    return region && region->isStarted;
}

i32 OSD_halLocateAdjust(u32 chan, u32 line, u32, u32 x, u32 y, u32 width, u32 height,
                        const u16 *picture)
{
    OSD_HAL_RGN *region = findRegion(chan, line);
    if (!region)
        return -1;
    // A line that has not moved is left alone, so a picture that changes in place has to go
    // through OSD_halUpdateBmpToRgn.
    if (region->isPlaced && region->place.x == x && region->place.y == y)
        return 0;
    if (setPicture(*region, picture, width, height) != 0)
        return -1;
    SOC_STAMP_PLACE place = {};
    place.word4 = placeWord;
    place.x = x;
    place.y = y;
    place.line = line;
    if (i32 result = hd_videoenc_set(region->path, SOC_STAMP_PLACE_PARAM, &place)) {
        LOG_ERROR("hd_videoenc_set %x err:%d !!!", region->path, result);
        return result;
    }
    // Noted only after success, so that a refused place is sent again by the next call.
    region->place = place;
    region->isPlaced = 1;
    return 0;
}

i32 OSD_halUpdateBmpToRgn(u32 chan, u32 line, const u16 *picture, u32 width, u32 height)
{
    OSD_HAL_RGN *region = findRegion(chan, line);
    if (!region || setPicture(*region, picture, width, height) != 0)
        return -1;
    // A running stamp needs only the new picture; starting is for the first picture after creation
    // or a stop.
    if (region->isStarted)
        return 0;
    if (i32 result = hd_videoenc_start(region->path)) {
        LOG_ERROR("hd_videoenc_start err :%d, path:%x !!!", result, region->path);
        return -1;
    }
    region->isStarted = 1;
    return 0;
}

i32 OSD_halRgnStop(u32 chan, u32 line)
{
    OSD_HAL_RGN *region = findRegion(chan, line);
    if (!region)
        return -1;
    // Osd_drvStop calls this for every line, also for those never started, which is no error.
    if (!region->isStarted)
        return 0;
    if (i32 result = hd_videoenc_stop(region->path)) {
        LOG_ERROR("hd_videoenc_stop err :%x, path:%d, chan:%d, line:%d !!!", result, region->path,
                  chan, line);
        return -1;
    }
    region->isStarted = 0;
    return 0;
}

i32 OSD_halRgnDestroy(u32 chan, u32 line)
{
    OSD_HAL_RGN *region = findRegion(chan, line);
    if (!region)
        return -1;
    // The path closes before the buffer is freed, since the encoder was given the buffer's
    // address.
    if (i32 result = hd_videoenc_close(region->path)) {
        LOG_ERROR("hd_videoenc_close err :%x, path:%d, chan:%d, line:%d !!!", result, region->path,
                  chan, line);
        return -1;
    }
    i32 result = HAL_memFree(region->phyAddr, region->virAddr);
    if (result != 0) {
        LOG_ERROR("HAL_memAlloc failed !!!");
        return result;
    }
    // The handle is found by the number in the region, so it goes back before the region is
    // cleared.
    putRgnHandle(chan, region->stampId);
    *region = {};
    return 0;
}

void dsp::removeRegion(u32 chan, u32 line)
{
    OSD_halRgnStop(chan, line);
    // A line that never had a region is passed over without an error.
    if (OSD_halCheckRgnState(chan, line, OSD_RGN_TEXT) == 0 && OSD_halRgnDestroy(chan, line) != 0)
        LOG_ERROR("OSD_halRgnDestroy chan %d, line: %d!!!", chan, line);
}

i32 OSD_halRgnDeAttach()
{
    return 0;
}

i32 OSD_halGetRefImg(SAL_FRAME_BUF *frame)
{
    // Height and stride give the size of the mapping and must be the same when
    // OSD_halReleaseRefImg is called.
    void *luma = HAL_memMmap(0, frame->phyAddr[0], frame->height * frame->stride[0]);
    if (!luma) {
        LOG_ERROR("memory map error !!");
        return -1;
    }
    frame->virAddr[0] = static_cast<u8 *>(luma);
    return 0;
}

i32 OSD_halReleaseRefImg(SAL_FRAME_BUF *frame)
{
    if (HAL_memUmap(frame->virAddr[0], frame->height * frame->stride[0]) != 0) {
        LOG_ERROR("memory map error !!");
        return -1;
    }
    // The null pointer tells RefreshCharColor that there is no luma to measure.
    frame->virAddr[0] = nullptr;
    return 0;
}
