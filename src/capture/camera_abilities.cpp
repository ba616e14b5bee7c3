// The store of camera abilities: filled from the board type at start-up, afterwards only read.
#include "capture/camera_abilities.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <string>

#include "capture/camera_controls.h"
#include "capture/capt_geometry.h"
#include "capture/lights.h"
#include "capture/sensors/sensor_table.h"
#include "capture/vi_os02k10.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/status.h"
#include "platform/text.h"
#include "soc/isp.h"
#include "system/board_set.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "vi_common");

using dsp::BoardSet;

namespace {

struct VI_COMMON_CTRL {
    u32 chanNum;
    VI_ABILITY_INFO abilities[VI_CHN_MAX][VI_ABILITY_MAX];
};
VI_COMMON_CTRL g_stViCommonCtrl;

constexpr const char *numberString[VI_ABILITY_MAX] = {
    "VI_SENSOR_ID",
    "VI_MODE_TYPE",
    "VI_MAX_WIDTH",
    "VI_MAX_HEIGHT",
    "VI_MIRROR_TYPE",
    "VI_IS_SUPPORT_FSIN",
    "VI_IS_MASTER",
    "VI_ISP_TYPE",
    "VI_ISP_LINEAR_LOCAL_DIR",
    "VI_ISP_SHDR_LOCAL_DIR",
    "VI_ISP_HG_LOCAL_DIR",
    "VI_ISP_LINEAR_READ_DIR",
    "VI_ISP_SHDR_READ_DIR",
    "VI_ISP_HG_READ_DIR",
    "VI_AF_TYPE",
    "VI_IS_SUPPORT_SHDR",
    "VI_IS_SUPPORT_SMART_IR",
    "VI_IS_SUPPORT_SHUT_NODE",
    "VI_IS_SUPPORT_EIF",
    "VI_USE_ISP_DAY_NIGHT",
    "VI_ISP_DAY2NIGHT_GAIN",
    "VI_ISP_NIGHT2DAY_GAIN",
};

// --- What the boards carry ---------------------------------------------------------------------

/** Start values of every board, for each channel. */
struct AbilityDefault {
    VI_ABILITY id;
    u32 values[VI_CHN_MAX];
};
constexpr AbilityDefault abilityDefaults[] = {
    {VI_SENSOR_ID, {VI_SENSOR_OS02K10, VI_SENSOR_OS02K10, VI_SENSOR_OS02K10}},
    {VI_IS_MASTER, {1, 1, 1}},
    {VI_IS_SUPPORT_SHDR, {1, 0, 0}},
    {VI_MAX_WIDTH, {1920, 1920, 1920}},
    {VI_MAX_HEIGHT, {1080, 1080, 1080}},
    {VI_MODE_TYPE, {VI_MODE_VISIBLE, VI_MODE_INFRARED, VI_MODE_INFRARED}},
    {VI_ISP_TYPE, {VI_ISP_PRIVATE, VI_ISP_PRIVATE, VI_ISP_PRIVATE}},
    {VI_MIRROR_TYPE, {0, 0, 0}},
    {VI_IS_SUPPORT_FSIN, {0, 0, 0}},
    {VI_IS_SUPPORT_SHUT_NODE, {1, 0, 0}},
    {VI_IS_SUPPORT_EIF, {0, 0, 0}},
    {VI_USE_ISP_DAY_NIGHT, {1, 1, 1}},
    {VI_ISP_DAY2NIGHT_GAIN, {32, 32, 32}},
    {VI_ISP_NIGHT2DAY_GAIN, {10, 10, 10}},
    {VI_IS_SUPPORT_SMART_IR, {0, 0, 0}},
};

/** The two sensors of a board; only the visible one can have SHDR. */
struct Sensors {
    u32 visible;
    u32 infrared;
    u32 isMaster;
    u32 hasShdr;
};
constexpr Sensors os02k10Pair = {VI_SENSOR_OS02K10, VI_SENSOR_OS02K10, 1, 1};
constexpr Sensors os02d10Pair = {VI_SENSOR_OS02D10, VI_SENSOR_OS02D10, 1, 0};
constexpr Sensors os02h10Pair = {VI_SENSOR_OS02H10, VI_SENSOR_OS02H10, 1, 1};
constexpr Sensors mixedPair = {VI_SENSOR_OS02H10, VI_SENSOR_OS02K10, 1, 1};
constexpr Sensors imx307Slaves = {VI_SENSOR_IMX307, VI_SENSOR_IMX307, 0, 1};

/** The cameras of some boards, how they are wired, and what drives their infrared light. */
struct BoardCameras {
    BoardSet boards;
    Sensors sensors;
    u32 laneMode;
    dsp::InfraredLight light;
};
constexpr BoardCameras boardCameras[] = {
    {{101, 102}, os02d10Pair, 0, dsp::PWM},
    {{103, 104}, os02d10Pair, 2, dsp::PWM},
    {{40, 106, 108, 118, 119, 130}, imx307Slaves, 3, dsp::FRAME_SYNC},
    {{100}, os02h10Pair, 1, dsp::PWM_WITH_FREQUENCY},
    {{120}, os02h10Pair, 0, dsp::PWM},
    {{121, 122, 129, 131}, os02h10Pair, 4, dsp::PWM},
    {{125}, os02h10Pair, 5, dsp::PWM_WITH_FREQUENCY},
    {{126, 128}, os02h10Pair, 6, dsp::PWM},
    {{124}, mixedPair, 4, dsp::PWM_WITH_FREQUENCY},
};
constexpr BoardCameras otherCameras = {{}, os02k10Pair, 0, dsp::PWM};

// Built with these or with the pair above; the sensor driver knows which.
constexpr BoardCameras alternativeCameras = {{108}, os02h10Pair, 4, dsp::PWM_WITH_FREQUENCY};

/** Their visible camera has an ISP that is tuned for fusion, also where pictures are not fused. */
constexpr BoardSet fusionTuningBoards = {40, 100, 108, 119, 120, 125, 129, 130, 131};

const BoardCameras &findCameras()
{
    if (dsp::hasAlternativeSensors())
        return alternativeCameras;
    u32 boardType = SystemPrm_getDevBoardType();
    for (const BoardCameras &row : boardCameras)
        if (row.boards.contains(boardType))
            return row;
    return otherCameras;
}

// --- Tuning files ------------------------------------------------------------------------------

constexpr const char *startScript = "/home/zor/dsp/isp/isp_start.sh";
constexpr const char *readDirectory = "/home/config/7v_isp_config/";

i32 setPath(u32 chan, VI_ABILITY id, const std::string &path)
{
    char value[VI_PATH_SIZE] = {};
    dsp::copyText(value, path.c_str());
    return VI_COMMON_SetAbility(chan, id, value, sizeof(value), VI_DATA_STRING);
}

/** Stores where a tuning file is installed and where the ISP reads it; empty paths without one. */
i32 setTuningFile(u32 chan, VI_ABILITY localId, VI_ABILITY readId, const char *pathFormat)
{
    char path[VI_PATH_SIZE] = {};
    std::string readPath;
    if (pathFormat) {
        snprintf(path, sizeof(path), pathFormat, chan);
        readPath = std::string(readDirectory) + (strrchr(path, '/') + 1);
    }
    i32 result = setPath(chan, localId, path);
    return result | setPath(chan, readId, readPath);
}

// --- The steps of start-up ---------------------------------------------------------------------

i32 setNumber(u32 chan, VI_ABILITY id, u32 value)
{
    return VI_COMMON_SetAbility(chan, id, &value, sizeof(value), VI_DATA_INT);
}

i32 setBoardAbilities()
{
    for (const AbilityDefault &ability : abilityDefaults)
        for (u32 chan = 0; chan < VI_CHN_MAX; chan++)
            if (setNumber(chan, ability.id, ability.values[chan]) != 0)
                return -1;

    const Sensors &sensors = findCameras().sensors;
    setNumber(0, VI_SENSOR_ID, sensors.visible);
    setNumber(1, VI_SENSOR_ID, sensors.infrared);
    setNumber(0, VI_IS_MASTER, sensors.isMaster);
    setNumber(1, VI_IS_MASTER, sensors.isMaster);
    setNumber(0, VI_IS_SUPPORT_SHDR, sensors.hasShdr);
    if (dsp::hasUsbCamera())
        setNumber(2, VI_MODE_TYPE, VI_MODE_USB_CAMERA);
    if (fusionTuningBoards.contains(SystemPrm_getDevBoardType()))
        setNumber(0, VI_IS_SUPPORT_EIF, 1);
    if (dsp::mirrorsCapture())
        for (u32 chan : {0, 1})
            setNumber(chan, VI_MIRROR_TYPE, VI_MIRROR_BOTH);
    return 0;
}

/** Lets the infrared light run from the frame-sync input where light and sensor can do it. */
i32 VI_COMMON_FsinInit()
{
    bool hasLight = HAL_IsLightSupportFsin() == 1;
    u32 fps = dsp::cameraFrameRate();
    for (u32 chan = 0; chan < g_stViCommonCtrl.chanNum; chan++) {
        bool canSync = dsp::sensorOf(chan).leadsLight;
        bool isInfrared =
            dsp::viAbility(chan, VI_MODE_TYPE) == VI_MODE_INFRARED || !dsp::hasWhiteLight();
        bool isSynced = hasLight && canSync && isInfrared;
        setNumber(chan, VI_IS_SUPPORT_FSIN, isSynced);
        if (!isSynced)
            continue;
        LOG_WARN("------Device chan %d support fsin, frequency:%d------", chan, fps);
        if (HAL_setIrLightFreq(fps) != 0) {
            LOG_ERROR("HAL_setIrLightFreq err !");
            return -1;
        }
    }
    return 0;
}

/** Lets the device image prepare the directory from which the ISP reads its tuning files. */
void VI_COMMON_J3IspCfgDirInit()
{
    std::string command = startScript;
    auto addArgument = [&command](u32 value) { (command += ' ') += std::to_string(value); };
    addArgument(SystemPrm_getDevBoardType());
    for (u32 chan = 0; chan < VI_CHN_MAX; chan++) {
        bool isUsed = chan < g_stViCommonCtrl.chanNum;
        addArgument(isUsed ? dsp::viAbility(chan, VI_SENSOR_ID) : 0);
    }
    LOG_WARN("runIspScript:%s", command.c_str());
    if (access(startScript, F_OK) != 0) {
        LOG_ERROR("runIspScript:%s err! \nplease check %s", command.c_str(), startScript);
        return;
    }
    [[maybe_unused]] int ignored = system(command.c_str());
}

i32 VI_COMMON_AbilityCheck()
{
    i32 result = 0;
    for (u32 id = 0; id < VI_ABILITY_MAX; id++) {
        for (u32 chan = 0; chan < g_stViCommonCtrl.chanNum; chan++) {
            const VI_ABILITY_INFO &entry = g_stViCommonCtrl.abilities[chan][id];
            if (!entry.isSet) {
                LOG_WARN("chan %d ability id %d not set, please pay attention", chan, id);
            } else if (entry.dataSize == 0) {
                LOG_ERROR("chan %d ability id %d dataSize 0", chan, id);
                result = -1;
            } else if (!entry.name) {
                LOG_ERROR("chan %d ability id %d abilityName NULL, please check "
                          "VI_COMMON_GetAbilityName",
                          chan, id);
                result = -1;
            }
        }
    }
    return result;
}

} // namespace

i32 VI_COMMON_Init()
{
    for (auto &abilities : g_stViCommonCtrl.abilities)
        for (VI_ABILITY_INFO &entry : abilities)
            if (entry.data) // since a start that has failed
                SAL_allocMemFree(entry.data);
    g_stViCommonCtrl = {};
    u32 deviceCount = SystemPrm_getDspInitPara()->uiViChn;
    if (deviceCount > VI_CHN_MAX) {
        LOG_ERROR("capture device count %d is too big, max %d", deviceCount, VI_CHN_MAX);
        return -1;
    }
    bool hasUsbCamera = deviceCount == 3 && dsp::hasUsbCamera();
    g_stViCommonCtrl.chanNum = hasUsbCamera ? 2 : deviceCount;

    if (setBoardAbilities() != 0)
        return -1;
    if (VI_COMMON_FsinInit() != 0) {
        LOG_ERROR("VI_COMMON_FsinInit err !");
        return -1;
    }
    if (VI_COMMON_IspCfgDirInit() != 0) {
        LOG_ERROR("VI_COMMON_IspCfgDirInit err !");
        return -1;
    }
    if (VI_COMMON_SensorInit() != 0) {
        LOG_ERROR("VI_COMMON_SensorInit err !");
        return -1;
    }
    if (VI_COMMON_AbilityCheck() != 0) {
        LOG_ERROR("VI_COMMON_AbilityCheck err !");
        return -1;
    }
    return 0;
}

i32 VI_COMMON_SetAbility(u32 chan, u32 id, const void *data, u32 size, u32 type)
{
    if (chan >= VI_CHN_MAX || id >= VI_ABILITY_MAX) {
        LOG_ERROR("set ability out range ch %d ability %d !", chan, id);
        return -1;
    }
    if (!data || size == 0) {
        LOG_ERROR("empty input");
        return -1;
    }
    const char *name = numberString[id];
    if (!name) {
        LOG_ERROR("please add abilityName for ability id %d", id);
        return -1;
    }
    if (type > VI_DATA_STRING)
        return -1;
    VI_ABILITY_INFO &entry = g_stViCommonCtrl.abilities[chan][id];
    VI_ABILITY_INFO changed = entry; // a refused value leaves the old one whole
    changed.dataType = type;
    if (VI_COMMON_Bind(data, size, name, &changed) != 0) {
        LOG_ERROR("VI_COMMON_Bind data err!");
        return -1;
    }
    changed.isSet = 1;
    entry = changed;
    return 0;
}

i32 VI_COMMON_Bind(const void *data, u32 size, const char *name, VI_ABILITY_INFO *entry)
{
    if (entry->data && entry->dataType != VI_DATA_INT) {
        LOG_ERROR("dateType err");
        return -1;
    }
    if (!entry->data || entry->dataSize != size) {
        if (entry->data)
            LOG_ERROR("dateSize err");
        void *block = SAL_memAlloc(std::max<u32>(size, sizeof(u32)), "viCommon");
        if (!block) {
            LOG_ERROR("not enough mem");
            return -1;
        }
        if (entry->data)
            SAL_allocMemFree(entry->data);
        entry->data = block;
    }
    memcpy(entry->data, data, size);
    entry->dataSize = size;
    entry->name = name;
    return 0;
}

i32 VI_COMMON_GetAbility(u32 chan, u32 id, void *buf, u32 *len)
{
    if (chan >= VI_CHN_MAX || id >= VI_ABILITY_MAX) {
        LOG_ERROR("set ability out range!");
        return -1;
    }
    if (!buf || !len) {
        LOG_ERROR("empty input");
        return -1;
    }
    const VI_ABILITY_INFO &entry = g_stViCommonCtrl.abilities[chan][id];
    if (!entry.isSet) {
        LOG_ERROR("chan %d ability id %d not set", chan, id);
        return -1;
    }
    memcpy(buf, entry.data, entry.dataSize);
    *len = entry.dataSize;
    return 0;
}

u32 VI_COMMON_GetChanMaxNum()
{
    return g_stViCommonCtrl.chanNum;
}

i32 VI_COMMON_PrintAbility()
{
    i32 result = 0;
    for (u32 id = 0; id < VI_ABILITY_MAX; id++) {
        for (u32 chan = 0; chan < g_stViCommonCtrl.chanNum; chan++) {
            const VI_ABILITY_INFO &entry = g_stViCommonCtrl.abilities[chan][id];
            if (!entry.isSet)
                continue;
            switch (entry.dataType) {
            case VI_DATA_INT:
                LOG_INFO("chan %d ability %s : %d", chan, entry.name,
                         *static_cast<i32 *>(entry.data));
                break;
            case VI_DATA_FLOAT:
                LOG_INFO("chan %d ability %s : %f", chan, entry.name,
                         *static_cast<float *>(entry.data));
                break;
            case VI_DATA_BYTES:
                LOG_INFO("chan %d ability %s : dataSize %d", chan, entry.name, entry.dataSize);
                break;
            case VI_DATA_STRING:
                LOG_INFO("chan %d ability %s : %.*s", chan, entry.name, int(entry.dataSize),
                         static_cast<char *>(entry.data));
                break;
            default:
                LOG_ERROR("err data type !!!");
                result = -1;
            }
        }
    }
    return result;
}

i32 VI_COMMON_GetSensorType()
{
    static constexpr char os02h10[] = "os02h10"; // with its end: "os02h10x" is another sensor
    FILE *file = fopen("/proc/sensor/info", "r");
    if (!file) {
        LOG_ERROR("open /proc/sensor/info error");
        return 0;
    }
    char text[101] = {};
    size_t length = fread(text, 1, sizeof(text) - 1, file);
    fclose(file);
    if (length == 0) {
        LOG_ERROR("read /proc/sensor/info error");
        return 0;
    }
    if (memcmp(text, os02h10, sizeof(os02h10)) != 0)
        return 0;
    LOG_INFO("%s", text);
    return 1;
}

i32 VI_COMMON_IspCfgDirInit()
{
    VI_COMMON_J3IspCfgDirInit();
    i32 result = 0;
    for (u32 chan = 0; chan < g_stViCommonCtrl.chanNum; chan++) {
        const dsp::Sensor &sensor = dsp::sensorOf(chan);
        result |= setTuningFile(chan, VI_ISP_LINEAR_LOCAL_DIR, VI_ISP_LINEAR_READ_DIR,
                                sensor.linearTuning);
        result |=
            setTuningFile(chan, VI_ISP_SHDR_LOCAL_DIR, VI_ISP_SHDR_READ_DIR, sensor.shdrTuning);
        if (sensor.fusionTuning && dsp::viAbility(chan, VI_IS_SUPPORT_EIF) == 1)
            result |=
                setTuningFile(chan, VI_ISP_HG_LOCAL_DIR, VI_ISP_HG_READ_DIR, sensor.fusionTuning);
    }
    return result;
}

i32 VI_COMMON_SensorInit()
{
    VI_OS02K10_Init();
    for (u32 chan = 0; chan < g_stViCommonCtrl.chanNum; chan++)
        if (auto addDetector = dsp::sensorOf(chan).addDetector)
            addDetector(chan);
    return 0;
}

u32 BoardTypeParse_SensorMipi()
{
    return findCameras().laneMode;
}

u32 BoardTypeParse_FsinIsSupport()
{
    return findCameras().light;
}

i32 BoardTypeParse_SetViPrm()
{
    LOG_SOURCE("DSP", "device_class"); // as the log calls every BoardTypeParse_ function
    static constexpr BoardSet turned = {100, 108, 119, 130};
    CPLD_HW_INFO record;
    if (Cpld_getType(&record) != 0) {
        LOG_ERROR("Cpld_getType fail!!!");
        return -1;
    }
    u32 boardType = SystemPrm_getDevBoardType();
    u32 rotation = turned.contains(boardType) ? 1 : 0;
    if (boardType == 125)
        rotation = record.sensors[0].rotation;
    Capt_drvSetVideoRotate(0, rotation);
    return 0;
}

i32 BoardTypeParse_SetAfType()
{
    static constexpr BoardSet oneLens = {121, 122, 124};
    // A lens of type 0 becomes -1, which the ISP refuses.
    Capt_drvIspSetPrm(0, ISP_AF_TYPE_I, g_stDspStatus.lensType[0] - 1);
    if (!oneLens.contains(SystemPrm_getDevBoardType()))
        Capt_drvIspSetPrm(1, ISP_AF_TYPE_I, g_stDspStatus.lensType[1] - 1);
    return 0;
}

namespace dsp {

bool hasAlternativeSensors()
{
    return alternativeCameras.boards.contains(SystemPrm_getDevBoardType()) &&
           VI_COMMON_GetSensorType() == 1;
}

u32 viAbility(u32 chan, VI_ABILITY id, u32 fallback)
{
    u32 value;
    u32 length;
    return VI_COMMON_GetAbility(chan, id, &value, &length) == 0 ? value : fallback;
}

} // namespace dsp
