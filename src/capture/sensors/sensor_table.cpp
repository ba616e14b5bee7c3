// The records of all sensors.
#include "capture/sensors/sensor_table.h"

#include <algorithm>
#include <iterator>

#include "capture/camera_abilities.h"
#include "capture/sensors/sensor_standby.h"
#include "capture/vi_os02k10.h"

namespace {

// Fusion has one set of files for all sensors.
constexpr const char *fusionFiles = "/home/config/isp/imx307_nt/isp_imx307_%d_HG.cfg";

// One record for each supported sensor. A field that a record leaves out keeps the default from
// Sensor: a null function pointer or file name, false, zero, or 100 for gainLimit, so callers must
// check the optional pointers before use. OS05A20 for example has no setStandby. The designators
// have to stand in the order in which Sensor declares its fields, or the table doesn't compile.
constexpr dsp::Sensor sensors[] = {
    {
        .id = VI_SENSOR_IMX307,
        .name = "IMX307",
        .driver = "nvt_sen_imx307",
        .slaveDriver = "nvt_sen_imx307_slave",
        .linearTuning = "/home/config/isp/imx307_nt/isp_imx307_linear_%d.cfg",
        .shdrTuning = "/home/config/isp/imx307_nt/isp_imx307_wdr_%d.cfg",
        .fusionTuning = fusionFiles,
        .leadsLight = true,
        .setStandby = VI_IMX307_SetStandby,
    },
    {
        .id = VI_SENSOR_OS02D10,
        .name = "OS02D10",
        .driver = "nvt_sen_os02d10",
        .linearTuning = "/home/zor/dsp/isp/os02d10_nt/isp_os02d10_%d.cfg",
        .shdrTuning = "/home/zor/dsp/isp/os02d10_nt/isp_os02d10_%d_HDR.cfg",
        .setStandby = VI_OS02D10_SetStandby,
    },
    {
        .id = VI_SENSOR_OS02K10,
        .name = "OS02K10",
        .driver = "nvt_sen_os02k10",
        .linearTuning = "/home/config/isp/os02k10_nt/isp_os02k10_%d.cfg",
        .shdrTuning = "/home/config/isp/os02k10_nt/isp_os02k10_%d_HDR.cfg",
        .gainLimit = 85,
        .setStandby = VI_OS02K10_SetStandby,
        .resetDetector = VI_OS02K10_MdReSetSen,
        .setMirror = VI_OS02K10_SetMirror,
        .openFrameSync = VI_OS02K10_FsinOpen,
        .addDetector = VI_OS02K10_MdSetPrm,
        .updateDetector = VI_OS02K10_MdUpdateModel,
        .detectorStatus = 0x4380,
    },
    {
        .id = VI_SENSOR_OS02H10,
        .name = "OS02H10",
        .driver = "nvt_sen_os02h10",
        .sharesClock = true,
        .linearTuning = "/home/config/isp/os02h10_nt/isp_os02h10_linear_%d.cfg",
        .shdrTuning = "/home/config/isp/os02h10_nt/isp_os02h10_wdr_%d.cfg",
        .fusionTuning = fusionFiles,
        .leadsLight = true,
        .infraredLevels = {.at25 = 78, .at30 = 95},
        .setStandby = VI_OS02H10_SetStandby,
    },
    {
        .id = VI_SENSOR_OS05A20,
        .name = "OS05A20",
        .driver = "nvt_sen_os05a20",
        .linearTuning = "/home/config/isp/os05a20_nt/isp_os05a20_%d.cfg",
        .shdrTuning = "/home/config/isp/os05a20_nt/isp_os05a20_%d_HDR.cfg",
    },
};
// Stands in for a number that the table lacks: id 0, null names and functions, gainLimit 100.
constexpr dsp::Sensor unknownSensor;

} // namespace

// Callers get a reference to a constant that lives as long as the program, so they may keep it and
// need no check for null.
const dsp::Sensor &dsp::findSensor(u32 id)
{
    // Compares each record's id in table order and stops at the first match, so a second record
    // with the same id would never be found.
    auto sensor = std::ranges::find(sensors, id, &Sensor::id);
    return sensor != std::end(sensors) ? *sensor : unknownSensor;
}

// Looks the channel's sensor up anew on each call, first in the abilities and then in the table.
const dsp::Sensor &dsp::sensorOf(u32 chan)
{
    return findSensor(viAbility(chan, VI_SENSOR_ID));
}
