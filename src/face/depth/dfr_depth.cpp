/*
 * Estimates how far away a face is from its places in the infrared and the visible picture. The
 * library is created first, then gets picture size and calibration, and only then measures. The
 * handle and its configuration are shared under one lock, while size and calibration flag are
 * atomics that can be read without it. Until a calibration is loaded, each valid request succeeds
 * with a fixed large distance.
 */
#include "face/dfr_depth.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "platform/heap.h"
#include "platform/log.h"
#include "soc/stereo_library.h"

LOG_SOURCE("DSP", "dfr_depth");

namespace {

// Given out together with success, so a caller that compares distances sees a very distant face
// and not an error.
constexpr float unknownDistance = 1000;

struct Depth {
    std::mutex lock; // of the library and its configuration
    void *handle;    // some boards have none
    FACE_DEPTH_CONFIG config;
    std::atomic<bool> isCalibrated;

    std::atomic<u32> width;
    std::atomic<u32> height;
};

constinit Depth depth = {};

/** With the lock. */
i32 loadConfig()
{
    // Hands over the whole configuration each time, so calibration and installation values reach
    // the library together even if only one part has changed.
    const i32 hr = ZORFACE_DEPTH_SetConfig(depth.handle, SOC_STEREO_CONFIG, &depth.config,
                                           sizeof(depth.config));
    if (hr != SOC_STEREO_OK) {
        LOG_ERROR("depth set config fail!, hr = %x", hr);
        return -1;
    }
    return 0;
}

FACE_PROJ_IMAGE imageOf(const NORM_RECT &rect, const SAL_VideoPoint *points)
{
    FACE_PROJ_IMAGE image = {};
    image.width = depth.width;
    image.height = depth.height;
    image.faceNum = 1;
    image.faces[0].rect = rect;
    // Copies as many points as the library's array holds; the caller's array must have at least
    // that many.
    std::copy_n(points, std::size(image.faces[0].points), image.faces[0].points);
    return image;
}

} // namespace

i32 Dfr_DepthCreate()
{
    SOC_STEREO_MEMORY memory = {};
    if (i32 hr = ZORFACE_DEPTH_GetMemSize(&memory); hr != SOC_STEREO_OK) {
        LOG_ERROR("ZORFACE_DEPTH_GetMemSize hr 0x%x", hr);
        return -1;
    }
    // The library states its need and works in memory it is given. After a successful creation the
    // block stays in use with the handle and must not be freed.
    memory.base = SAL_memAlign(memory.size, 16, "dfrDepth");
    if (!memory.base) {
        LOG_ERROR("SAL_memAlign hr %p", memory.base);
        return -1;
    }
    std::lock_guard guard(depth.lock);
    i32 hr = ZORFACE_DEPTH_Create(&memory, &depth.handle);
    if (hr != SOC_STEREO_OK) {
        LOG_ERROR("ZORFACE_RECT_PROJ_Create hr 0x%x", hr);
        SAL_allocMemFree(memory.base);
        return -1;
    }
    LOG_INFO("facematch handle %p hr %d memsize %d", depth.handle, hr, memory.size);

    FACE_DEPTH_STATE state = {};
    hr = ZORFACE_DEPTH_GetConfig(depth.handle, SOC_STEREO_CONFIG, &state, sizeof(state));
    // Only the version is lost here: state was cleared, so the log shows zeros and measuring still
    // works.
    if (hr != SOC_STEREO_OK)
        LOG_WARN("cablic get config fail!, hr = %x", hr);
    depth.isCalibrated = false;
    LOG_INFO("depth param svnversion %d libversion %d compile date %d", state.version.svn,
             state.version.library, state.version.compileDate);
    return 0;
}

i32 Dfr_DepthParam(const DFR_CALIB_PARAM *calib)
{
    if (!calib) {
        LOG_ERROR("depthPrm %p", calib);
        return -1;
    }
    std::lock_guard guard(depth.lock);
    if (!depth.handle) {
        LOG_ERROR("no camera pair to calibrate");
        return -1;
    }
    // Also resets the installation values to these defaults. Dfr_DepthInstParam therefore has to
    // come after this call, or its values are lost.
    depth.config = {
        *calib, {.yaw = 0, .pitch = 0, .cam2edge = 0, .widthChannel = 1.0, .criticalWidth = 0.01}};
    if (loadConfig() != 0)
        return -1;
    // Set only after the library has accepted the values, because from here on Dfr_DepthProc asks
    // it.
    depth.isCalibrated = true;
    return 0;
}

i32 Dfr_DepthInstParam(const FACE_DEPTH_INST_PARAM *inst)
{
    if (!inst) {
        LOG_ERROR("instPrm %p", inst);
        return -1;
    }
    std::lock_guard guard(depth.lock);
    // Replaces the installation part alone; the calibration loaded before stays as it is.
    depth.config.inst = *inst;
    if (loadConfig() != 0)
        return -1;
    LOG_INFO("yaw %lf pitch %lf cam2edge %lf widthChannel %lf criticalWidth %lf", inst->yaw,
             inst->pitch, inst->cam2edge, inst->widthChannel, inst->criticalWidth);
    return 0;
}

i32 Dfr_DepthResolution(u32 width, u32 height)
{
    // Applies from the next measurement on. Both pictures are described with this one size.
    depth.width = width;
    depth.height = height;
    return 0;
}

i32 Dfr_DepthProc(const NORM_RECT *infraredRect, const SAL_VideoPoint *infraredPoints,
                  const NORM_RECT *visibleRect, const SAL_VideoPoint *visiblePoints,
                  float *distance)
{
    if (!infraredRect || !infraredPoints || !visibleRect || !visiblePoints || !distance) {
        LOG_ERROR("%p %p %p %p %p", infraredRect, infraredPoints, visibleRect, visiblePoints,
                  distance);
        return -1;
    }
    if (!depth.isCalibrated) {
        *distance = unknownDistance;
        return 0;
    }
    // Infrared comes first and visible second. The input is built before the lock is taken, so the
    // lock covers just the library call.
    const FACE_DEPTH_INPUT in = {imageOf(*infraredRect, infraredPoints),
                                 imageOf(*visibleRect, visiblePoints)};
    FACE_DEPTH_OUTPUT out = {};
    std::lock_guard guard(depth.lock);
    const i32 hr = ZORFACE_DEPTH_Process(depth.handle, &in, sizeof(in), &out, sizeof(out));
    if (hr != SOC_STEREO_OK) {
        // On failure the caller's distance keeps its old value.
        LOG_ERROR("hr 0x%x", hr);
        return -1;
    }
    *distance = out.distance;
    return 0;
}
