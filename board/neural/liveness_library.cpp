// The liveness library: a painted face says itself whether it is alive.
#include "soc/liveness_library.h"

#include <atomic>
#include <cstring>
#include <string>

#include "board/capture/face_tile.h"
#include "board/device/calls.h"
#include "board/neural/control.h"

namespace board {
namespace {

enum Verdict : i32 { NotLive, Live, Failure };

constexpr u32 firstText = 3; // of the keys
constexpr u32 lastText = FLD_KEY_MODEL_DIR;

std::atomic<i32> nightVerdict = Live;

i32 judge(const FLD_FACE &face)
{
    float width = face.width, height = face.height;
    const Plane luma = {const_cast<u8 *>(face.luma), face.width, face.height, face.width, 1};
    const auto &[x, y, w, h] = face.rect;
    auto found = findFaceAt(luma, {x / width, y / height, w / width, h / height});
    return !found ? Failure : found->isLive ? Live : NotLive;
}

} // namespace

void setNightLiveness(i32 verdict)
{
    nightVerdict = verdict;
}

} // namespace board

using namespace board;

i32 FLD_SetKeyParam(u32, u32 key, const void *value)
{
    if (!value || key > FLD_KEY_MAX)
        return Failure;
    auto *bytes = static_cast<const u8 *>(value);
    bool isText = key >= firstText && key <= lastText;
    size_t size = isText ? strlen(static_cast<const char *>(value)) : sizeof(i32);
    return noteItem("FLD_SetKeyParam", key, {bytes, size}).value_or(0);
}

i32 FLD_GetKeyParam(u32, u32 key, char *text)
{
    if (!text || (key != FLD_KEY_VERSION && key != FLD_KEY_BUILD_TIME))
        return Failure;
    if (auto refused = noteItem("FLD_GetKeyParam", key, {}))
        return *refused;
    strcpy(text, key == FLD_KEY_VERSION ? "1.0" : "board");
    return 0;
}

i32 FaceLD_Init(const char *first, const char *second)
{
    if (!first || !second)
        return Failure;
    std::string models = std::string(first) + " " + second;
    return noteCall("FaceLD_Init",
                    std::span(reinterpret_cast<const u8 *>(models.data()), models.size()))
        .value_or(0);
}

i32 FaceLD_DeInit()
{
    return noteCall("FaceLD_DeInit").value_or(0);
}

i32 FaceLD_EFZ(const FLD_ISP *isp, const FLD_FACE *face, i32 mode)
{
    struct {
        FLD_ISP isp[2];
        i32 mode;
    } conditions = {};
    if (isp)
        memcpy(conditions.isp, isp, sizeof(conditions.isp));
    conditions.mode = mode;
    if (auto refused = noteCall("FaceLD_EFZ", conditions))
        return *refused;
    if (!face)
        return nightVerdict;

    i32 verdict = Failure;
    for (u32 camera = 0; camera < 2; camera++) {
        if (!face[camera].luma)
            continue;
        verdict = judge(face[camera]);
        if (verdict != Live)
            break;
    }
    return verdict;
}
