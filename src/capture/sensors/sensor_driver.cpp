// Sensor drivers and the pins of each board's sensor interface.
#include "capture/sensors/sensor_driver.h"

#include <algorithm>
#include <iterator>

#include "capture/camera_abilities.h"
#include "platform/log.h"
#include "platform/text.h"
#include "system/capabilities.h"

LOG_SOURCE("DSP", "vi_isif");

namespace {

struct SensorName {
    u32 sensor;
    const char *master;
    const char *slave;
};

constexpr SensorName sensorNames[] = {
    {VI_SENSOR_IMX307, "nvt_sen_imx307", "nvt_sen_imx307_slave"},
    {VI_SENSOR_OS02D10, "nvt_sen_os02d10", "nvt_sen_os02d10"},
    {VI_SENSOR_OS02K10, "nvt_sen_os02k10", "nvt_sen_os02k10"},
    {VI_SENSOR_OS02H10, "nvt_sen_os02h10", "nvt_sen_os02h10"},
    {VI_SENSOR_OS05A20, "nvt_sen_os05a20", "nvt_sen_os05a20"},
};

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

const BoardPins &findPins(u32 sensor, bool isMaster, u32 laneMode)
{
    if (!isMaster)
        return sensor == VI_SENSOR_IMX307 ? slavePins : plainPins;
    if (laneMode == 1 && sensor == VI_SENSOR_OS02H10)
        return sharedClockPins;
    return laneMode < std::size(masterPins) ? masterPins[laneMode] : plainPins;
}

} // namespace

bool dsp::describeSensor(u32 chan, SOC_CAPTURE_DRIVER *driver)
{
    u32 sensor = viAbility(chan, VI_SENSOR_ID);
    bool isMaster = viAbility(chan, VI_IS_MASTER) == 1;
    u32 laneMode = BoardTypeParse_SensorMipi();
    auto name = std::ranges::find(sensorNames, sensor, &SensorName::sensor);
    if (name == std::end(sensorNames) || chan >= std::size(plainPins.camera)) {
        LOG_ERROR("sensorID error");
        return false;
    }

    *driver = {};
    copyText(driver->name, isMaster ? name->master : name->slave);
    LOG_INFO("=====================================pDriverName:%s", driver->name);
    driver->interfaceType = sensorInterface;
    if (!isMaster) {
        driver->slave[0] = 1;
        driver->slaveMode = laneMode == slaveClockMode ? slaveClockMode : 0;
    }

    const SensorPins &pins = findPins(sensor, isMaster, laneMode).camera[chan];
    u32 *lanes = std::ranges::copy(pins.words, driver->pins).out;
    std::fill_n(lanes, laneCount, noLane);
    lanes[pins.firstLane] = 0;
    lanes[pins.firstLane + 1] = 1;
    return true;
}
