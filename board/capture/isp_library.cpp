// The tuning library: keeps what each channel was set to, and answers what its sensor measures.
#include <array>
#include <cstring>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "board/capture/camera.h"
#include "board/device/calls.h"
#include "soc/isp.h"

namespace {

constexpr i32 refusal = 1; // callers look at the low 8 bits only
constexpr u32 workingBufferSize = 4096;
constexpr u32 nightGain = 32;

// The lock guards both other members. A value that was never set reads as zeros, since the map
// creates its entry that way.
struct Library {
    std::mutex lock;
    void *handle = nullptr;                                              // the caller's buffer
    std::map<std::pair<u32, u32>, std::array<u8, ISP_VALUE_MAX>> values; // by channel and key
};

// Threads outlive main: the library is never destroyed.
Library &library = *new Library;

// How many bytes are copied from or to the caller for a key; those not listed count as a u32. A
// new type needs a case here and must fit into ISP_VALUE_MAX.
size_t valueSize(u32 key)
{
    switch (key) {
    case ISP_AWB_GAINS_I:
        return sizeof(ISP_AWB_GAINS);
    case ISP_PROFILE_I:
        return sizeof(ISP_PROFILE);
    case ISP_SMART_IR_I:
        return sizeof(ISP_SMART_IR);
    case ISP_FACE_LUMA_I:
        return sizeof(ISP_FACE_LUMA);
    default:
        return sizeof(u32);
    }
}

/** What the library measures instead of remembering it. */
std::optional<u32> measuredValue(u32 channel, u32 key)
{
    switch (key) {
    case ISP_AE_GAIN_I:
        return board::sensorGain(channel);
    case ISP_DAY_STATE_I:
    case ISP_DAY_STATUS_I:
        // 1 by day and 0 by night: a gain of 5 gives 1, a gain of 32 gives 0.
        return board::sensorGain(channel) < nightGain;
    case ISP_HG_STATUS_I:
        return board::fusionStatus(channel);
    default:
        return {};
    }
}

bool isKnown(u32 channel, const void *handle)
{
    return channel < board::cameraCount && handle && handle == library.handle;
}

} // namespace

i32 ISP_GetVersion(ISP_VERSION *version)
{
    // Here and in the calls below, a result that board::noteCall hands back ends the call and
    // becomes its answer.
    if (auto refused = board::noteCall("ISP_GetVersion"))
        return *refused;
    *version = {.main = 1, .sub = 0, .revision = 0, .date = "2024-01-01", .build = 1};
    return 0;
}

i32 ISP_PreInit(u32, u32 sensorId)
{
    return board::noteCall("ISP_PreInit", sensorId).value_or(0);
}

i32 ISP_GetMemSize(ISP_CREATE_PARAM *create)
{
    if (auto refused = board::noteCall("ISP_GetMemSize"))
        return *refused;
    // The caller provides a buffer of at least this size before ISP_Create, which checks it.
    create->first->bufferSize = workingBufferSize;
    return 0;
}

i32 ISP_GetLVDSAttr(u32, ISP_LVDS_ATTR *attr, void *)
{
    return board::noteCall("ISP_GetLVDSAttr", *attr).value_or(0);
}

i32 ISP_Create(ISP_CREATE_PARAM *create, void **handle)
{
    if (auto refused = board::noteCall("ISP_Create", *create->first))
        return *refused;
    if (!create->first->buffer || create->first->bufferSize < workingBufferSize)
        return refusal;
    std::lock_guard guard(library.lock);
    // The address of the caller's buffer serves as the handle; nothing is written into the buffer.
    // Another ISP_Create with a different buffer makes the earlier handle unknown.
    library.handle = create->first->buffer;
    *handle = library.handle;
    return 0;
}

// Noted as {key, channel, value}.
i32 ISP_SetKeyParam(u32 channel, void *handle, u32 key, const void *value)
{
    std::array<u8, sizeof(channel) + ISP_VALUE_MAX> argument;
    size_t size = valueSize(key);
    memcpy(argument.data(), &channel, sizeof(channel));
    memcpy(argument.data() + sizeof(channel), value, size);
    // Noted before the handle is checked, so refused settings are noted as well. Just the filled
    // part is passed on: 4 bytes of channel and 4 of value for a plain u32, as the rest of the
    // array is not initialised.
    if (auto refused = board::noteItem("ISP_SetKeyParam", key,
                                       std::span(argument).first(sizeof(channel) + size)))
        return *refused;
    std::lock_guard guard(library.lock);
    if (!isKnown(channel, handle))
        return refusal;
    // Measured keys are stored, too, but ISP_GetKeyParam goes on answering them from the sensor.
    memcpy(library.values[{channel, key}].data(), value, size);
    return 0;
}

i32 ISP_GetKeyParam(u32 channel, void *handle, u32 key, void *value)
{
    // Each key is counted under a name of its own, such as "ISP_GetKeyParam 7" for key 7.
    if (auto refused = board::countCall(("ISP_GetKeyParam " + std::to_string(key)).c_str()))
        return *refused;
    std::lock_guard guard(library.lock);
    if (!isKnown(channel, handle))
        return refusal;
    // The measuring functions run with library.lock held, so they must not call back into this
    // library. A measured value takes precedence over a stored one and is 4 bytes long.
    if (std::optional<u32> measured = measuredValue(channel, key))
        memcpy(value, &*measured, sizeof(*measured));
    else
        memcpy(value, library.values[{channel, key}].data(), valueSize(key));
    return 0;
}
