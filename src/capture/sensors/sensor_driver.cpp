// The pins of each board's sensor interface.
#include "capture/sensors/sensor_driver.h"

#include <algorithm>
#include <iterator>

#include "capture/camera_abilities.h"
#include "capture/sensors/sensor_table.h"
#include "platform/log.h"
#include "platform/text.h"

// Fills the record that tells the SoC which sensor driver a camera uses and how its pins and data
// lanes are wired. The choice depends on whether the camera is master or slave, on the board's
// lane mode and on the sensor's own properties. The pin tables are constant, so wiring for a new
// lane mode is a new row in the table.
LOG_SOURCE("DSP", "vi_isif");

namespace {

constexpr u32 sensorInterface = 5;
constexpr u32 slaveClockMode = 3; // the lane mode whose slave sensors take the master's clock

constexpr u32 pinWords = 4;
constexpr u32 laneCount = 8;
constexpr u32 noLane = 0xFFFFFFFF;

/** Pin and clock words of one camera, and the first of its two data lanes. */
struct SensorPins {
    u32 words[pinWords];
    u32 firstLane;
};

struct BoardPins {
    SensorPins camera[2];
};

constexpr BoardPins plainPins = {{{{0x20, 0x301, 0x1, 0}, 0}, {{0x20, 0xC02, 0x10, 0x14}, 2}}};
constexpr BoardPins slavePins = {{{{0xA0, 0x301, 0x1, 0}, 0}, {{0xA0, 0xC02, 0x10, 0x14}, 2}}};
constexpr BoardPins sharedClockPins = {
    {{{0x220, 0x301, 0x1, 0}, 0}, {{0x1020, 0xC02, 0x1, 0x14}, 2}}};

/** Of master sensors, by the board's lane mode. */
constexpr BoardPins masterPins[] = {
    plainPins,
    {{{{0x20, 0x301, 0x10, 0}, 0}, {{0x20, 0x3010, 0x100, 0x2}, 4}}},
    {{{{0x220, 0x301, 0x1, 0}, 0}, {{0x220, 0xC02, 0x10, 0x14}, 2}}},
    plainPins,
    sharedClockPins,
    {{{{0x220, 0xF01, 0x1, 0}, 0}, {{0x1020, 0xC02, 0x1, 0x14}, 2}}},
    {{{{0x20, 0xF01, 0x1, 0}, 0}, {{0x20, 0xC02, 0x1, 0x14}, 2}}},
};

// Slaves ignore the lane mode here. For masters a shared clock overrides row 1, and modes past the
// last row, such as 7, fall back to plainPins.
const BoardPins &findPins(const dsp::Sensor &sensor, bool isMaster, u32 laneMode)
{
    if (!isMaster)
        return sensor.slaveDriver ? slavePins : plainPins;
    if (laneMode == 1 && sensor.sharesClock)
        return sharedClockPins;
    return laneMode < std::size(masterPins) ? masterPins[laneMode] : plainPins;
}

} // namespace

bool dsp::describeSensor(u32 chan, SOC_CAPTURE_DRIVER *driver)
{
    const Sensor &sensor = sensorOf(chan);
    bool isMaster = viAbility(chan, VI_IS_MASTER) == 1;
    u32 laneMode = BoardTypeParse_SensorMipi();
    // Refuses before *driver is touched, so the caller's record stays as it was.
    if (!sensor.driver || chan >= std::size(plainPins.camera)) {
        LOG_ERROR("sensorID error");
        return false;
    }

    *driver = {};
    // A slave without a driver name of its own uses the master's.
    copyText(driver->name, !isMaster && sensor.slaveDriver ? sensor.slaveDriver : sensor.driver);
    LOG_INFO("=====================================pDriverName:%s", driver->name);
    driver->interfaceType = sensorInterface;
    if (!isMaster) {
        driver->slave[0] = 1;
        driver->slaveMode = laneMode == slaveClockMode ? slaveClockMode : 0;
    }

    const SensorPins &pins = findPins(sensor, isMaster, laneMode).camera[chan];
    // The copy ends just behind the four pin words, and the eight lane entries start there.
    u32 *lanes = std::ranges::copy(pins.words, driver->pins).out;
    std::fill_n(lanes, laneCount, noLane);
    // With firstLane 2, entries 2 and 3 become 0 and 1 while the other six keep noLane.
    lanes[pins.firstLane] = 0;
    lanes[pins.firstLane + 1] = 1;
    return true;
}
