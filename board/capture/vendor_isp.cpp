// The SoC's image processor: sensor registers and standby, and levels that are only kept.
#include <array>
#include <cstring>
#include <map>
#include <mutex>
#include <vector>

#include "board/capture/camera.h"
#include "board/device/calls.h"
#include "soc/isp.h"

namespace {

// Registers that do something; all others only keep their byte.
constexpr u16 sleepRegister = 0x3000;     // 1: asleep
// Both sleep registers count at once: the sensor runs only while this one is not 0 and
// sleepRegister is not 1.
constexpr u16 streamingRegister = 0x0100; // 0: asleep
// Writing 1 here zeroes motionRegisters, as Sensor::write() does it.
constexpr u16 motionClearRegister = 0x4385;
constexpr u16 motionRegisters[] = {0x4387, 0x4396, 0x4397};

constexpr u32 syncTimeout = 100; // milliseconds

// One byte for each of the 65536 addresses, so a u16 address needs no range check.
struct Sensor {
    std::array<u8, 0x10000> registers = {};
    bool isPutToSleep = false;

    // All registers start at 0, which here would mean asleep; the 1 lets a sensor start awake.
    Sensor() { registers[streamingRegister] = 1; }

    // Three switches are kept apart, and each alone can hold the sensor asleep. A wake-up item
    // clears isPutToSleep but does not wake a sensor whose streaming register is 0.
    bool isAwake() const
    {
        return !isPutToSleep && registers[sleepRegister] != 1 && registers[streamingRegister] != 0;
    }

    void write(u16 address, u8 value)
    {
        // The byte is stored before its effect, so the clear register itself reads back as 1
        // afterwards.
        registers[address] = value;
        if (address == motionClearRegister && value == 1)
            for (u16 motion : motionRegisters)
                registers[motion] = 0;
    }
};

// The lock guards both the sensors and the levels.
struct VendorIsp {
    std::mutex lock;
    Sensor sensors[board::cameraCount];
    std::map<std::pair<u32, u32>, std::vector<u8>> levels; // by item and channel
};

// Threads outlive main: the image processor is never destroyed.
VendorIsp &isp = *new VendorIsp;

/** Bytes of an item's record; every record starts with the channel. */
size_t commonSize(u32 item)
{
    // For items without a case only the channel is counted, so no more than four bytes of their
    // record are read.
    switch (item) {
    case ISPT_ITEM_SENSOR_REG:
        return sizeof(SOC_SENSOR_REG);
    case ISPT_ITEM_WAIT_VD:
        return sizeof(SOC_SENSOR_SYNC);
    default:
        return sizeof(u32);
    }
}

// Decides how many bytes set_iq copies in and get_iq copies out, so a new item with a larger
// record needs its case here.
size_t tuningSize(u32 item)
{
    switch (item) {
    case SOC_IQ_CFG_FILE: // the same number for exposure and white balance
        return sizeof(SOC_ISP_CFG_FILE);
    case SOC_AE_LONGEST_EXPOSURE:
        return sizeof(SOC_ISP_EXPOSURE);
    default:
        return sizeof(SOC_ISP_VALUE);
    }
}

std::span<const u8> bytes(const void *record, size_t size)
{
    return {static_cast<const u8 *>(record), size};
}

u32 channelOf(const void *record)
{
    return *static_cast<const u32 *>(record);
}

} // namespace

i32 vendor_isp_init()
{
    return board::noteCall("vendor_isp_init").value_or(0);
}

i32 vendor_isp_get_common(u32 item, void *record)
{
    // A value from noteItem() ends the call with that result, before the record is used any
    // further.
    if (auto refused =
            board::noteItem("vendor_isp_get_common", item, bytes(record, commonSize(item))))
        return *refused;
    u32 channel = channelOf(record);
    if (channel >= board::cameraCount)
        return -1;
    // Comes before the lock is taken, so that a wait for a frame does not hold up register access
    // from other threads.
    if (item == ISPT_ITEM_WAIT_VD)
        return board::waitForFrame(channel, board::frameNumber(channel), syncTimeout) ? 0 : -1;
    if (item != ISPT_ITEM_SENSOR_REG)
        return -1;
    auto *reg = static_cast<SOC_SENSOR_REG *>(record);
    std::lock_guard guard(isp.lock);
    // Only the low 16 bits of the address count: 0x13000 reads register 0x3000.
    reg->value = isp.sensors[channel].registers[u16(reg->address)];
    return 0;
}

i32 vendor_isp_set_common(u32 item, const void *record)
{
    if (auto refused =
            board::noteItem("vendor_isp_set_common", item, bytes(record, commonSize(item))))
        return *refused;
    u32 channel = channelOf(record);
    if (channel >= board::cameraCount)
        return -1;
    std::lock_guard guard(isp.lock);
    Sensor &sensor = isp.sensors[channel];
    // Must be read before the change below, as only the comparison afterwards tells whether the
    // sensor fell asleep or woke up.
    bool wasAwake = sensor.isAwake();
    if (item == ISPT_ITEM_SENSOR_REG) {
        auto *reg = static_cast<const SOC_SENSOR_REG *>(record);
        sensor.write(u16(reg->address), u8(reg->value));
    } else if (item == ISPT_ITEM_SENSOR_SLEEP || item == ISPT_ITEM_SENSOR_WAKEUP) {
        sensor.isPutToSleep = item == ISPT_ITEM_SENSOR_SLEEP;
    } else {
        return -1;
    }
    // Since the state has flipped, !wasAwake is the new one: writing 0 to 0x0100 on an awake
    // sensor passes false. The lock is still held and is not recursive, so wakeCamera() must not
    // come back into a call that takes it.
    if (sensor.isAwake() != wasAwake) // else every register would delay the next frame
        board::wakeCamera(channel, !wasAwake);
    return 0;
}

i32 vendor_isp_set_iq(u32 item, const void *record)
{
    auto value = bytes(record, tuningSize(item));
    if (auto refused = board::noteItem("vendor_isp_set_iq", item, value))
        return *refused;
    std::lock_guard guard(isp.lock);
    // Replaces the whole record that was kept for this item and channel.
    isp.levels[{item, channelOf(record)}].assign(value.begin(), value.end());
    return 0;
}

i32 vendor_isp_get_iq(u32 item, void *record)
{
    if (auto refused = board::noteItem("vendor_isp_get_iq", item, bytes(record, tuningSize(item))))
        return *refused;
    u32 channel = channelOf(record);
    std::lock_guard guard(isp.lock);
    // The lookup creates an empty entry for a level that was never set. It is filled with zeros
    // behind the channel number and stays, so later reads give the same record.
    std::vector<u8> &value = isp.levels[{item, channel}];
    if (value.empty()) {
        value.resize(tuningSize(item));
        memcpy(value.data(), &channel, sizeof(channel));
    }
    // The size equals tuningSize(item), because both set_iq and the default above use it.
    memcpy(record, value.data(), value.size());
    return 0;
}

i32 vendor_isp_set_ae(u32 item, const void *record)
{
    // Nothing is kept here: the item is only noted, and the result is 0 unless noteItem() gives
    // another.
    return board::noteItem("vendor_isp_set_ae", item, bytes(record, tuningSize(item))).value_or(0);
}

i32 vendor_isp_set_awb(u32 item, const void *record)
{
    return board::noteItem("vendor_isp_set_awb", item, bytes(record, tuningSize(item))).value_or(0);
}
