// The two stereo libraries, for a pair of equal cameras that stand side by side: a thing moves
// between their pictures by focus x base / distance.
#include "soc/stereo_library.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>

#include "board/device/calls.h"

namespace board {
namespace {

constexpr i32 failure = 0;
constexpr u32 memorySize = 1024;
constexpr SOC_STEREO_VERSION version = {1, 1, 20240101, 0};

// --- What both libraries do alike; the caller's memory holds the configuration -------------------

i32 getMemSize(const char *function, SOC_STEREO_MEMORY *memory)
{
    if (auto refused = noteCall(function))
        return *refused;
    if (!memory)
        return failure;
    *memory = {};
    memory->size = memorySize;
    return SOC_STEREO_OK;
}

template <typename Config>
i32 create(const char *function, const SOC_STEREO_MEMORY *memory, void **handle)
{
    static_assert(sizeof(Config) <= memorySize);
    if (auto refused = noteCall(function))
        return *refused;
    if (!memory || !handle || !memory->base || u32(memory->base) % 16)
        return failure;
    *handle = new (memory->base) Config{};
    return SOC_STEREO_OK;
}

template <typename Config>
i32 setConfig(const char *function, void *handle, u32 key, const void *config, u32 size)
{
    if (!handle || key != SOC_STEREO_CONFIG || !config || size != sizeof(Config))
        return failure;
    if (auto refused = noteCall(function, *static_cast<const Config *>(config)))
        return *refused;
    memcpy(handle, config, size);
    return SOC_STEREO_OK;
}

template <typename State>
i32 getConfig(const char *function, const void *handle, u32 key, void *state, u32 size)
{
    if (auto refused = noteCall(function))
        return *refused;
    if (!handle || key != SOC_STEREO_CONFIG || !state || size != sizeof(State))
        return failure;
    auto &result = *static_cast<State *>(state);
    memcpy(&result.config, handle, sizeof(result.config));
    result.version = version;
    return SOC_STEREO_OK;
}

// --- Geometry ------------------------------------------------------------------------------------

/** How far a thing at this distance stands from the visible to the infrared picture. */
SAL_VideoPoint shiftAt(float distance, const DFR_CALIB_PARAM &calib, const FACE_PROJ_IMAGE &image)
{
    double perMetre = -calib.left_cam_k[0] / distance;
    return {float(perMetre * calib.extrinsic_T[0] / image.width),
            float(perMetre * calib.extrinsic_T[1] / image.height)};
}

FACE_PROJ_FACE moved(FACE_PROJ_FACE face, SAL_VideoPoint shift)
{
    face.rect.x += shift.x;
    face.rect.y += shift.y;
    for (SAL_VideoPoint &point : face.points)
        point = {point.x + shift.x, point.y + shift.y};
    return face;
}

bool isThere(const FACE_PROJ_FACE &face)
{
    const FACE_PROJ_FACE none = {};
    return memcmp(&face, &none, sizeof(face)) != 0;
}

/** The part of their joint area that two rectangles have in common. */
float overlap(const NORM_RECT &a, const NORM_RECT &b)
{
    float width = std::min(a.x + a.w, b.x + b.w) - std::max(a.x, b.x);
    float height = std::min(a.y + a.h, b.y + b.h) - std::max(a.y, b.y);
    if (width <= 0 || height <= 0)
        return 0;
    float common = width * height;
    return common / (a.w * a.h + b.w * b.h - common);
}

/** The middle between the eyes of a picture's only face, in pixels. */
SAL_VideoPoint eyes(const FACE_PROJ_IMAGE &image)
{
    const auto &points = image.faces[0].points;
    return {(points[0].x + points[1].x) / 2 * image.width,
            (points[0].y + points[1].y) / 2 * image.height};
}

i32 project(const FACE_PROJ_CONFIG &config, const FACE_PROJ_INPUT &in, FACE_PROJ_OUTPUT &out)
{
    out = {};
    const FACE_PROJ_FACE &infrared = in.left.faces[0], &visible = in.right.faces[0];
    const bool isInfrared = isThere(infrared);
    if (!isInfrared && !isThere(visible))
        return SOC_STEREO_OK;
    if (!(in.distances[0] > 0) || in.left.width == 0 || in.left.height == 0)
        return failure;

    SAL_VideoPoint shift = shiftAt(in.distances[0], config.calib, in.left);
    const FACE_PROJ_FACE face =
        isInfrared ? moved(infrared, {-shift.x, -shift.y}) : moved(visible, shift);
    out.x = face.rect.x;
    out.y = face.rect.y;
    std::ranges::copy(face.points, out.points);
    out.pairs = 1;
    if (isInfrared && isThere(visible)) {
        std::span others(in.right.faces, std::min<size_t>(in.right.faceNum, 10));
        out.pairs = std::ranges::any_of(others, [&](const FACE_PROJ_FACE &other) {
            return overlap(face.rect, other.rect) > config.score_threshold;
        });
    }
    return SOC_STEREO_OK;
}

i32 measure(const FACE_DEPTH_CONFIG &config, const FACE_DEPTH_INPUT &in, FACE_DEPTH_OUTPUT &out)
{
    SAL_VideoPoint infrared = eyes(in.left), visible = eyes(in.right);
    double apart = std::hypot(infrared.x - visible.x, infrared.y - visible.y);
    if (!(apart > 0))
        return failure;
    const DFR_CALIB_PARAM &calib = config.calib;
    out = {};
    out.distance =
        calib.left_cam_k[0] * std::hypot(calib.extrinsic_T[0], calib.extrinsic_T[1]) / apart;
    return SOC_STEREO_OK;
}

} // namespace
} // namespace board

using namespace board;

i32 ZORFACE_RECT_PROJ_GetMemSize(SOC_STEREO_MEMORY *memory)
{
    return getMemSize("ZORFACE_RECT_PROJ_GetMemSize", memory);
}

i32 ZORFACE_RECT_PROJ_Create(SOC_STEREO_MEMORY *memory, void **handle)
{
    return create<FACE_PROJ_CONFIG>("ZORFACE_RECT_PROJ_Create", memory, handle);
}

i32 ZORFACE_RECT_PROJ_SetConfig(void *handle, u32 key, const void *config, u32 size)
{
    return setConfig<FACE_PROJ_CONFIG>("ZORFACE_RECT_PROJ_SetConfig", handle, key, config, size);
}

i32 ZORFACE_RECT_PROJ_GetConfig(void *handle, u32 key, void *state, u32 size)
{
    return getConfig<FACE_PROJ_STATE>("ZORFACE_RECT_PROJ_GetConfig", handle, key, state, size);
}

i32 ZORFACE_RECT_PROJ_Process(void *handle, const FACE_PROJ_INPUT *in, u32 inSize,
                              FACE_PROJ_OUTPUT *out, u32 outSize)
{
    if (auto refused = countCall("ZORFACE_RECT_PROJ_Process"))
        return *refused;
    if (!handle || !in || inSize != sizeof(*in) || !out || outSize != sizeof(*out))
        return failure;
    return project(*static_cast<FACE_PROJ_CONFIG *>(handle), *in, *out);
}

i32 ZORFACE_DEPTH_GetMemSize(SOC_STEREO_MEMORY *memory)
{
    return getMemSize("ZORFACE_DEPTH_GetMemSize", memory);
}

i32 ZORFACE_DEPTH_Create(SOC_STEREO_MEMORY *memory, void **handle)
{
    return create<FACE_DEPTH_CONFIG>("ZORFACE_DEPTH_Create", memory, handle);
}

i32 ZORFACE_DEPTH_SetConfig(void *handle, u32 key, const void *config, u32 size)
{
    return setConfig<FACE_DEPTH_CONFIG>("ZORFACE_DEPTH_SetConfig", handle, key, config, size);
}

i32 ZORFACE_DEPTH_GetConfig(void *handle, u32 key, void *state, u32 size)
{
    return getConfig<FACE_DEPTH_STATE>("ZORFACE_DEPTH_GetConfig", handle, key, state, size);
}

i32 ZORFACE_DEPTH_Process(void *handle, const FACE_DEPTH_INPUT *in, u32 inSize,
                          FACE_DEPTH_OUTPUT *out, u32 outSize)
{
    if (auto refused = countCall("ZORFACE_DEPTH_Process"))
        return *refused;
    if (!handle || !in || inSize != sizeof(*in) || !out || outSize != sizeof(*out))
        return failure;
    return measure(*static_cast<FACE_DEPTH_CONFIG *>(handle), *in, *out);
}
