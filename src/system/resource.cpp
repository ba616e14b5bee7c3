// The table of path ids and what has been taken from it. Asked by every module that opens a unit.
#include "system/resource.h"

#include <iterator>
#include <mutex>

#include "platform/log.h"
#include "soc/processing.h"

LOG_SOURCE("DSP", "sys_resource");

namespace {

/** One kind of unit. The ids of its records lie a step apart and begin at the unit's base. */
struct Unit {
    const char *name;       // in lines about a request without record
    const char *deviceName; // in lines about a device
    const char *noneFree;   // the line when all are taken
    u32 base;
    u32 step; // of devices and inputs
    u32 outputStep;
    u32 records;
    u32 outputs; // of each record
};

constexpr u32 firstDevice = 0xFFFF;
constexpr u32 firstInput = 0x100;
constexpr u32 firstOutput = 1;

enum UnitIndex { CAPTURE, PROCESSING, DISPLAY, AUDIO_IN, AUDIO_OUT, ENCODER, DECODER, STAMP };

constexpr Unit units[] = {
    {"vcap", "vcap", "not get vcap dev", 0x20000000, 0x10000, 0x10000, 3, 4},
    {"vproc", "vproc", "not get vproc dev", 0x24000000, 0x10000, 0x10000, 10, 10},
    {"vout", "vout", "get vout dev fail", 0x21000000, 0x10000, 0x10000, 2, 1},
    {"ain", "aud", "get aud dev fail", 0x10000000, 0, 1, 2, 1}, // one device, listed twice
    {"aout", "a", "get aout dev fail", 0x11000000, 0x10000, 0x10000, 2, 1},
    {"venc", "venc", "get venc fail: all encoder paths are in use", 0x22000000, 0x100, 1, 8, 1},
    {"vdec", "vdec", "get vdec fail", 0x23000000, 0x100, 1, 5, 1},
    {"stamp", "stamp", "get stamp dev fail", 0, 0, 0, 0, 0},
};

constexpr u32 firstStamp = 0x81;
constexpr u32 stampCount = 16;

struct Taken {
    bool device;
    bool input;
    u32 outputs; // the first so many
};

std::mutex tableLock;
Taken table[std::size(units)][10];
u32 stampsTaken;

i32 takeDevice(UnitIndex index, RESOURCE_PRM &prm)
{
    const Unit &unit = units[index];
    for (u32 i = 0; i < unit.records; i++) {
        if (table[index][i].device)
            continue;
        table[index][i].device = true;
        prm.val1 = i;
        prm.dev = unit.base + firstDevice + i * unit.step;
        return 0;
    }
    LOG_ERROR("%s", unit.noneFree);
    return -1;
}

/** The device whose port is wanted; NULL when the unit has none of this index. */
Taken *findDevice(UnitIndex index, u32 device)
{
    if (device < units[index].records)
        return &table[index][device];
    LOG_ERROR("%s dev too large %d", units[index].deviceName, device);
    return nullptr;
}

i32 takeInput(UnitIndex index, RESOURCE_PRM &prm)
{
    const Unit &unit = units[index];
    Taken *taken = findDevice(index, prm.dev);
    if (!taken)
        return -1;
    if (!taken->device || taken->input) {
        LOG_ERROR("%s dev not used ,can not get in %d %d %d", unit.deviceName, prm.dev,
                  taken->device, taken->input);
        return -1;
    }
    taken->input = true;
    prm.val1 = unit.base + firstInput + prm.dev * unit.step;
    return 0;
}

i32 takeOutput(UnitIndex index, RESOURCE_PRM &prm)
{
    const Unit &unit = units[index];
    Taken *taken = findDevice(index, prm.dev);
    if (!taken)
        return -1;
    if (taken->outputs == unit.outputs) {
        if (index == PROCESSING)
            LOG_INFO("vproc not have out dev %d i %d", prm.dev, unit.outputs);
        else
            LOG_INFO("%s not have out dev %d", unit.deviceName, prm.dev);
        return -1;
    }
    prm.val1 = unit.base + firstOutput + prm.dev * unit.outputStep + taken->outputs++;
    return 0;
}

/** The input and the only output of a device that the caller has taken. */
i32 takeDevicePath(UnitIndex index, RESOURCE_PRM &prm)
{
    const Unit &unit = units[index];
    if (takeInput(index, prm) != 0)
        return -1;
    prm.val2 = unit.base + firstOutput + prm.dev * unit.outputStep;
    LOG_INFO("val1 %x val2 %x", prm.val1, prm.val2);
    return 0;
}

/** The first free path of a unit without devices. */
i32 takePath(UnitIndex index, RESOURCE_PRM &prm)
{
    const Unit &unit = units[index];
    for (u32 i = 0; i < unit.records; i++) {
        if (table[index][i].input)
            continue;
        table[index][i].input = true;
        prm.val1 = unit.base + firstInput + i * unit.step;
        prm.val2 = unit.base + firstOutput + i * unit.outputStep;
        return 0;
    }
    LOG_ERROR("%s", unit.noneFree);
    return -1;
}

i32 takeStamp(UnitIndex, RESOURCE_PRM &prm)
{
    if (stampsTaken == stampCount) {
        LOG_ERROR("get stamp dev fail i %d", stampCount);
        return -1;
    }
    prm.dev = firstStamp + stampsTaken++;
    return 0;
}

struct Kind {
    UnitIndex unit;
    i32 (*take)(UnitIndex index, RESOURCE_PRM &prm);
};

constexpr Kind kinds[] = {
    {}, // they count from 1
    {CAPTURE, takeDevice},
    {CAPTURE, takeInput},
    {CAPTURE, takeOutput},
    {PROCESSING, takeDevice},
    {PROCESSING, takeInput},
    {PROCESSING, takeOutput},
    {ENCODER, takePath},
    {DISPLAY, takeDevice},
    {DISPLAY, takeDevicePath},
    {STAMP, takeStamp},
    {AUDIO_IN, takeDevice},
    {AUDIO_IN, takeDevicePath},
    {AUDIO_OUT, takeDevice},
    {AUDIO_OUT, takeDevicePath},
    {DECODER, takePath},
};
static_assert(std::size(kinds) == RESOURCE_DECODER_PATH + 1);

} // namespace

i32 resourceGet(u32 kind, RESOURCE_PRM *prm)
{
    if (kind == 0 || kind >= std::size(kinds))
        return -1;
    const Kind &wanted = kinds[kind];
    if (!prm) {
        LOG_ERROR("get_%s value null %p", units[wanted.unit].name, static_cast<void *>(prm));
        return -1;
    }
    std::lock_guard guard(tableLock);
    return wanted.take(wanted.unit, *prm);
}

i32 dsp::takeProcessingDevice(const ProcessingIds &ids)
{
    if (!ids.device) {
        RESOURCE_PRM device = {};
        if (resourceGet(RESOURCE_PROCESSING_DEVICE, &device) != 0) {
            LOG_ERROR("resourceGet VPROC_DEV error !");
            return -1;
        }
        ids.index = device.val1;
        ids.device = device.dev;
    }
    auto takePort = [&](u32 kind, u32 &port) {
        RESOURCE_PRM taken = {.val1 = port, .val2 = 0, .dev = ids.index};
        if (!port && resourceGet(kind, &taken) != 0)
            return false;
        port = taken.val1;
        return true;
    };
    if (!takePort(RESOURCE_PROCESSING_INPUT, ids.input)) {
        LOG_ERROR("resourceGet dev %d VPROC_DEV_IN error !", ids.index);
        return -1;
    }
    for (u32 &output : ids.outputs)
        if (!takePort(RESOURCE_PROCESSING_OUTPUT, output)) {
            LOG_ERROR("resourceGet VPROC_DEV_OUT error !");
            return -1;
        }
    return 0;
}

i32 dsp::openProcessingPath(u32 in, u32 out, u32 &path)
{
    i32 result = hd_videoproc_open(in, out, &path);
    return result == SOC_PROCESSING_IS_OPEN ? 0 : result;
}
