// The OS02K10 sensor's own features, all of them behind its registers.
#include "capture/vi_os02k10.h"

#include <array>
#include <span>

#include "capture/sensors/sensor_reg.h"
#include "capture/vi_isif.h"
#include "platform/log.h"

// Sets the sensor's mirror, frame sync and motion detector by writing its registers. For motion, a
// channel is first entered as the visible or the infrared one, then the scene's gain selects a
// model, and model and level together give the sensitivity that is written to one of the two
// sensors. Results are then read from the sensor that was chosen last. All of this meets in one
// global record without a lock, and VI_OS02K10_Init has to come first because it clears that
// record.
LOG_SOURCE("DSP", "vi_os02k10");

namespace {

enum Register : u32 {
    mirror = 0x3820,
    motionSensitivity = 0x4383,
    motionClear = 0x4385, // 1, then 0 into the next: ready for the next motion
    motionClearEnd = 0x4386,
    motionSeen = 0x4387,
    motionLow = 0x4396,
    motionHigh = 0x4397,
};

// For VI_MIRROR_BOTH the first mask is cleared and the second set, while the other bits stay: 0x13
// becomes 0x11, then 0x1D.
constexpr u32 mirrorOffBits = 0x02;
constexpr u32 mirrorOnBits = 0x0C;

struct RegisterValue {
    u32 address;
    u32 value;
};
// fsinClose writes the same nine addresses in the same order, so closing replaces each value that
// opening has set. An address added to one table belongs in the other too.
constexpr RegisterValue fsinOpen[] = {
    {0x3002, 0x02}, {0x3008, 0x00}, {0x3009, 0x02}, {0x383E, 0x81}, {0x3881, 0x05},
    {0x3882, 0x01}, {0x3883, 0x80}, {0x3835, 0x00}, {0x3836, 0x10},
};
constexpr RegisterValue fsinClose[] = {
    {0x3002, 0x00}, {0x3008, 0x00}, {0x3009, 0x06}, {0x383E, 0x00}, {0x3881, 0x02},
    {0x3882, 0x00}, {0x3883, 0x08}, {0x3835, 0x00}, {0x3836, 0x08},
};

/** Which sensor looks for motion, and in what light. */
enum MotionModel : u32 { MODEL_INFRARED, MODEL_DARK, MODEL_DAYLIGHT, MODEL_COUNT };

/** Register values by detection level: a small one is sensitive. */
using Sensitivities = std::array<u32, VI_OS02K10_MD_LEVELS>;
// The rows follow the order of MotionModel, the columns are the levels. Only daylight makes use of
// the level: level 0 gives 6, level 2 gives 12, level 4 gives 18. The other two rows hold one
// value throughout.
constexpr Sensitivities sensitivities[MODEL_COUNT] = {
    {3, 3, 3, 3, 3, 3, 3},
    {6, 6, 6, 6, 6, 6, 6},
    {6, 6, 12, 12, 18, 18, 18},
};

// A gain of 28 still counts as daylight, 29 no longer does.
constexpr u32 darkGain = 29; // from here on the visible sensor works in the dark

/** Written by the ISP's status thread, the motion thread and the host; each field whole. */
struct VI_OS02K10_CTRL {
    u32 model; // MotionModel
    u32 sensorCount;
    u32 visibleChan;
    u32 infraredChan;
    u32 detectionChan; // whose detector was set last: the results come from it
    struct {
        u32 level;
        u32 sensitivity; // as last written to the sensor
    } chn[VI_CHN_MAX];
};
// Zeroed at load, which would mean MODEL_INFRARED; VI_OS02K10_Init puts MODEL_DAYLIGHT there.
VI_OS02K10_CTRL g_stViOs02k10Ctrl;

// Stops at the first write that fails and returns its status. The registers before it keep their
// new values.
i32 writeRegisters(u32 chan, std::span<const RegisterValue> values)
{
    for (const RegisterValue &reg : values)
        if (i32 status = dsp::writeSensorReg(chan, reg.address, reg.value))
            return status;
    return 0;
}

} // namespace

// Type 0 returns before the register is touched, so it leaves the mirror as it stands. A type
// other than 0 and VI_MIRROR_BOTH writes back the bits just read.
i32 VI_OS02K10_SetMirror(u32 chan, u32 mirrorType)
{
    if (mirrorType == 0)
        return 0;
    u32 bits = 0;
    // The register is read first because the write replaces the whole value, and bits outside the
    // two masks must survive.
    i32 status = dsp::readSensorReg(chan, mirror, &bits);
    if (status == 0) {
        if (mirrorType == VI_MIRROR_BOTH)
            bits = (bits & ~mirrorOffBits) | mirrorOnBits;
        status = dsp::writeSensorReg(chan, mirror, bits);
    }
    if (status != 0) {
        LOG_ERROR("ISPT_ITEM_SENSOR_REG set err %d", status);
        return -1;
    }
    return 0;
}

i32 VI_OS02K10_FsinOpen(u32 chan)
{
    if (i32 status = writeRegisters(chan, fsinOpen)) {
        LOG_ERROR("ISPT_ITEM_SENSOR_REG err with %d", status);
        return -1;
    }
    return 0;
}

i32 VI_OS02K10_FsinClose(u32 chan)
{
    if (i32 status = writeRegisters(chan, fsinClose)) {
        LOG_ERROR("ISPT_ITEM_SENSOR_REG err with %d", status);
        return -1;
    }
    return 0;
}

// --- Motion detection on the sensor ------------------------------------------------------------

i32 VI_OS02K10_Init()
{
    // This also drops levels and channels, so VI_OS02K10_MdSetLevel and VI_OS02K10_MdSetPrm have
    // an effect only after it.
    g_stViOs02k10Ctrl = {};
    g_stViOs02k10Ctrl.model = MODEL_DAYLIGHT;
    return 0;
}

// Notes the channel's role and the sensitivity of level 0, but writes no register;
// VI_OS02K10_MdReSetSen brings the noted value to the sensor. A channel of another mode is passed
// over with success.
i32 VI_OS02K10_MdSetPrm(u32 chan)
{
    switch (dsp::viAbility(chan, VI_MODE_TYPE)) {
    case VI_MODE_VISIBLE:
        g_stViOs02k10Ctrl.visibleChan = chan;
        g_stViOs02k10Ctrl.chn[chan].sensitivity = sensitivities[MODEL_DAYLIGHT][0];
        break;
    case VI_MODE_INFRARED:
        g_stViOs02k10Ctrl.infraredChan = chan;
        g_stViOs02k10Ctrl.chn[chan].sensitivity = sensitivities[MODEL_INFRARED][0];
        break;
    default:
        return 0;
    }
    // Call this once for each channel: every call counts, and from two on VI_OS02K10_MdUpdateModel
    // may choose the infrared sensor.
    g_stViOs02k10Ctrl.sensorCount++;
    return 0;
}

// With a gain of 40, the infrared sensor takes over if two sensors are entered and the infrared
// one has started; otherwise the visible one goes on with the values for the dark. Only the model
// changes here; VI_OS02K10_MdUpdateSen applies it.
i32 VI_OS02K10_MdUpdateModel(u32 averageGain)
{
    VI_OS02K10_CTRL &ctrl = g_stViOs02k10Ctrl;
    if (averageGain < darkGain)
        ctrl.model = MODEL_DAYLIGHT;
    else if (ctrl.sensorCount >= 2 && VI_ISIF_IsSensorStart(ctrl.infraredChan) == 1)
        ctrl.model = MODEL_INFRARED;
    else
        ctrl.model = MODEL_DARK;
    return 0;
}

i32 VI_OS02K10_MdUpdateSen()
{
    VI_OS02K10_CTRL &ctrl = g_stViOs02k10Ctrl;
    // Read once, because another thread may change the model meanwhile, and channel and
    // sensitivity must come from the same one.
    u32 model = ctrl.model;
    u32 chan = model == MODEL_INFRARED ? ctrl.infraredChan : ctrl.visibleChan;
    // Set before the write, so results come from this channel even if the write fails. The failure
    // is logged, and the next call tries again.
    ctrl.detectionChan = chan;
    VI_OS02K10_MdSetSen(chan, sensitivities[model][ctrl.chn[chan].level]);
    return 0;
}

i32 VI_OS02K10_MdSetSen(u32 chan, u32 sensitivity)
{
    u32 &current = g_stViOs02k10Ctrl.chn[chan].sensitivity;
    // Spares a register write when nothing has changed, which lets the caller repeat the update as
    // often as it likes.
    if (sensitivity == current)
        return 0;
    i32 status = dsp::writeSensorReg(chan, motionSensitivity, sensitivity);
    if (status != 0) {
        LOG_ERROR("vendor_isp_set_common err %d", status);
        return -1;
    }
    LOG_INFO("sensor md set chan %d sen %#x", chan, sensitivity);
    // Noted only after a successful write; otherwise the comparison above would suppress the next
    // attempt.
    current = sensitivity;
    return 0;
}

// Writes the noted sensitivity without comparing it, since a sensor that has started anew may no
// longer hold the value that the record says it has.
i32 VI_OS02K10_MdReSetSen(u32 chan)
{
    u32 sensitivity = g_stViOs02k10Ctrl.chn[chan].sensitivity;
    i32 status = dsp::writeSensorReg(chan, motionSensitivity, sensitivity);
    if (status != 0) {
        LOG_ERROR("vendor_isp_set_common err %d", status);
        return -1;
    }
    LOG_WARN("sensor md set chan %d sen %#x", chan, sensitivity);
    return 0;
}

i32 VI_OS02K10_ResetSensorReg(u32 chan)
{
    if (VI_OS02K10_MdReSetSen(chan) != 0) {
        LOG_ERROR("VI_OS02K10_MdReSetSen err !");
        return -1;
    }
    return 0;
}

i32 VI_OS02K10_MdSetLevel(u32 device, u32 level)
{
    constexpr u32 maxLevel = VI_OS02K10_MD_LEVELS - 1;
    if (device >= VI_CHN_MAX) {
        LOG_ERROR("MD dev %d is error !", device);
        return -1;
    }
    // The level later indexes a row of sensitivities, so a larger one is lowered to the last
    // column. The sensor gets the new value with the next VI_OS02K10_MdUpdateSen.
    if (level > maxLevel) {
        LOG_WARN("set level %d, use max %d", level, maxLevel);
        level = maxLevel;
    }
    g_stViOs02k10Ctrl.chn[device].level = level;
    LOG_INFO("set MD dev %d, level = %d", device, level);
    return 0;
}

// Waits for two frames, then asks the sensor chosen last. Without motion it returns 0 with a zero
// result and leaves `chan` unwritten, so the caller has to look at the result first.
i32 VI_OS02K10_MdGetResult(u32 *result, u32 *chan)
{
    if (!result || !chan) {
        LOG_ERROR("empty input");
        return -1;
    }
    *result = 0;
    // One copy for the whole call: VI_OS02K10_MdUpdateSen may switch sensors during the wait, and
    // all registers must be read from the same one.
    u32 detectionChan = g_stViOs02k10Ctrl.detectionChan;
    for (u32 frame = 0; frame < 2; frame++) { // a result belongs to a pair of frames
        SOC_SENSOR_SYNC sync = {detectionChan, {}};
        // A failed wait is only logged, and the registers are read all the same.
        if (i32 status = vendor_isp_get_common(ISPT_ITEM_WAIT_VD, &sync))
            LOG_ERROR("ISPT_ITEM_WAIT_VD get err %d", status);
    }

    u32 seen = 0;
    if (i32 status = dsp::readSensorReg(detectionChan, motionSeen, &seen)) {
        LOG_ERROR("ISPT_ITEM_SENSOR_REG get err %d", status);
        return -1;
    }
    if (seen == 0)
        return 0;
    *chan = detectionChan;
    // Two registers of one byte each make up the result: low 0x34 and high 0x12 give 0x1234.
    u32 low = 0;
    u32 high = 0;
    i32 status = dsp::readSensorReg(detectionChan, motionLow, &low);
    if (status == 0)
        status = dsp::readSensorReg(detectionChan, motionHigh, &high);
    if (status != 0) {
        LOG_ERROR("ISPT_ITEM_SENSOR_REG get err %d", status);
        return -1;
    }
    *result = (low & 0xFF) | (high & 0xFF) << 8;

    // Comes after the result has been read, since it readies the detector for the next motion. If
    // it fails, the result already in hand is still returned as a success.
    constexpr RegisterValue ready[] = {{motionClear, 1}, {motionClearEnd, 0}};
    if (i32 status = writeRegisters(detectionChan, ready))
        LOG_ERROR("ISPT_ITEM_SENSOR_REG set err %d", status);
    return 0;
}
