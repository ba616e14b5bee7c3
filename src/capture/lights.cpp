// The board driver's nodes for lights, panel, infrared cut, sensor reset and motion pin.
#include "capture/lights.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <mutex>

#include "capture/camera_abilities.h"
#include "capture/sensors/sensor_table.h"
#include "dsp/dsp.h"
#include "platform/cleanup.h"
#include "platform/log.h"
#include "system/board_driver.h"
#include "system/capabilities.h"
#include "system/init_para.h"

// Controls lights, panel, infrared cut, sensor reset and motion pin through ioctl requests to
// device nodes. Four nodes stay open after their first use, and the others are opened and closed
// within each call. For infrared light the board's mode decides the route: a strobe switched at
// the frame sync node, or a level written to the PWM node. The kept descriptors are the shared
// state; one lock guards their opening, but not the requests made on them.
LOG_SOURCE("DSP", "hal_light");

namespace {

using enum dsp::InfraredLight;

/** A node that stays open once it has opened. */
struct KeptNode {
    const char *path;
    std::atomic<int> fd = -1;
};
KeptNode whiteLight = {"/dev/DDM/pwmLight"};
KeptNode infraredPwm = {"/dev/DDM/pwmIR"};
KeptNode frameSync = {"/dev/DDM/vsync"};
KeptNode backlight = {"/dev/DDM/backlight"};
std::mutex nodeLock;

// The lock stops two threads from both opening a node and losing one descriptor. A failed open
// leaves fd negative, so the next call tries again.
int openKept(KeptNode &node)
{
    std::lock_guard guard(nodeLock);
    if (node.fd < 0)
        node.fd = open(node.path, O_RDWR);
    return node.fd;
}

i32 setWhiteLight(u32 value)
{
    int node = openKept(whiteLight);
    if (node < 0) {
        LOG_ERROR("open pwmLight fail ");
        return -1;
    }
    if (ioctl(node, DDM_IOC_PWMLIGHT_SET_VAL, &value) != 0) {
        LOG_ERROR("DDM_IOC_PWMLIGHT_SET_VAL err %d", errno);
        return -1;
    }
    return 0;
}

i32 setInfraredStrobe(bool on)
{
    int node = openKept(frameSync);
    if (node < 0) {
        LOG_ERROR("open /dev/DDM/vsync fail ");
        return -1;
    }
    if (ioctl(node, on ? DDM_IOC_VSYNC_LIGHT_ON : DDM_IOC_VSYNC_LIGHT_OFF) != 0) {
        LOG_ERROR("switch light %d err %d", on, errno);
        return -1;
    }
    return 0;
}

i32 setInfraredPwm(u32 value)
{
    LOG_WARN("open light and set value:%d", value);
    int node = openKept(infraredPwm);
    if (node < 0) {
        LOG_ERROR("open pwmIR fail ");
        return -1;
    }
    if (ioctl(node, DDM_IOC_PWMIR_SET_VAL, &value) != 0) {
        LOG_ERROR("DDM_IOC_PWMIR_SET_VAL err %d", errno);
        return -1;
    }
    return 0;
}

/** Where infrared light serves the visible camera, its sensor may set the level. */
u32 infraredLevel124(u32 chan, u32 value)
{
    // Stays 0 in the log when the frame rate was not consulted.
    u32 fps = 0;
    // A value of 0 is left alone, so that off remains off.
    if (chan == 0 && value != 0) {
        dsp::LightLevels levels = dsp::sensorOf(chan).infraredLevels;
        if (levels.at25 != 0) {
            fps = dsp::cameraFrameRate();
            // At 30 frames the sensor's at30 replaces the requested value, at any other rate at25
            // does. A sensor whose at25 is 0 leaves the request unchanged.
            value = fps == 30 ? levels.at30 : levels.at25;
        }
    }
    LOG_INFO("fps:%d, open light chan:%d set value:%d", fps, chan, value);
    return value;
}

} // namespace

i32 HAL_flashlight(u32 chan, u32 value)
{
    bool hasWhiteLight = dsp::hasWhiteLight();
    if (chan == 0 && hasWhiteLight)
        return setWhiteLight(value);
    // The strobe has no level: values 1 and 80 both just switch it on.
    if (BoardTypeParse_FsinIsSupport() == FRAME_SYNC)
        return setInfraredStrobe(value != 0);
    // With a white light on the board the infrared value is used as given; without one the
    // sensor's table may override it for channel 0.
    return setInfraredPwm(hasWhiteLight ? value : infraredLevel124(chan, value));
}

i32 HAL_setIrLightFreq(u32 fps)
{
    u32 mode = BoardTypeParse_FsinIsSupport();
    // Nothing to set counts as success: plain PWM has no frequency request, and the strobe timing
    // is changed for 30 frames only.
    if (mode == PWM || (mode == FRAME_SYNC && fps != 30))
        return 0;
    int node = openKept(mode == FRAME_SYNC ? frameSync : infraredPwm);
    if (node < 0) {
        LOG_ERROR("open failed: %d", errno);
        return -1;
    }
    if (mode == PWM_WITH_FREQUENCY) {
        if (ioctl(node, DDM_IOC_PWMIR_SET_FREQ, &fps) == 0)
            return 0;
        LOG_ERROR("DDM_IOC_PWMIR_SET_FREQ failed: %d", errno);
        return -1;
    }
    u32 lowTime = 6330;
    if (ioctl(node, DDM_IOC_VSYNC_LOW_TIME_SET, &lowTime) != 0) {
        LOG_ERROR("DDM_IOC_VSYNC_LOW_TIME_SET err %d", errno);
        return -1;
    }
    // A failure here leaves the low time already changed, as nothing restores it.
    u32 delay = 16000;
    if (ioctl(node, DDM_IOC_VSYNC_DELAY_TIME_SET, &delay) != 0) {
        LOG_ERROR("DDM_IOC_VSYNC_DELAY_TIME_SET err %d", errno);
        return -1;
    }
    return 0;
}

i32 HAL_getIrLightFreq(u32 *fps)
{
    if (!fps) {
        LOG_ERROR("empty input");
        return -1;
    }
    u32 mode = BoardTypeParse_FsinIsSupport();
    // The strobe's answer is this constant, not a reading from the node. In PWM mode *fps is not
    // written although 0 is returned, so the caller should preset it.
    if (mode == FRAME_SYNC)
        *fps = 25;
    if (mode != PWM_WITH_FREQUENCY)
        return 0;
    int node = openKept(infraredPwm);
    if (node < 0) {
        LOG_ERROR("open failed: %d", errno);
        return -1;
    }
    if (ioctl(node, DDM_IOC_PWMIR_GET_FREQ, fps) != 0) {
        LOG_ERROR("DDM_IOC_PWMIR_GET_FREQ failed: %d", errno);
        return -1;
    }
    return 0;
}

u32 HAL_IsLightSupportFsin()
{
    u32 mode = BoardTypeParse_FsinIsSupport();
    LOG_INFO("infrared light mode %d", mode);
    // True for PWM_WITH_FREQUENCY as well as for FRAME_SYNC.
    return mode != PWM;
}

i32 HAL_backLight(u32 level)
{
    // The unopened backlight node doubles as the mark of a first call: the panel's power and
    // standby requests run until that node has opened, then no more.
    if (backlight.fd < 0) {
        int misc = open("/dev/DDM/misc", O_RDWR);
        if (misc < 0) {
            printf("open %s failed !\n", "/dev/DDM/misc");
            return -1;
        }
        DDM_MISC record = {0, 1, {}};
        // Results of the panel requests are printed only; a failure does not keep the backlight
        // from being set.
        printf("DDM_IOC_MISC_LCD_POWER:%d\n", ioctl(misc, DDM_IOC_MISC_LCD_POWER, &record));
        record.value = 0;
        printf("DDM_IOC_MISC_LCD_STANDBY:%d\n", ioctl(misc, DDM_IOC_MISC_LCD_STANDBY, &record));
        close(misc);
    }
    int node = openKept(backlight);
    if (node < 0) {
        printf("open backlight error\n");
        return -1;
    }
    // The level itself is the argument here, whereas the PWM requests pass an address.
    if (ioctl(node, DDM_IOC_BACKLIGHT_SET, level) != 0) {
        perror("backlight");
        printf("ioctl error\n");
        return -1;
    }
    return 0;
}

i32 HAL_MdGetPinValue(u32 *value)
{
    if (!value) {
        LOG_ERROR("!!!");
        return -1;
    }
    int node = open("/dev/DDM/misc", O_RDWR);
    if (node < 0)
        return -1;
    // Closes the node on the failing and the successful return alike.
    dsp::Cleanup closeNode([&] { close(node); });
    DDM_MISC record = {};
    if (ioctl(node, DDM_MISCTYPEIO_GET_MOVE_DETECT_PIN, &record) != 0) {
        printf("DDM_MISCTYPEIO_GET_MOVE_DETECT_PIN failed: %d\n", errno);
        return -1;
    }
    *value = record.value;
    return 0;
}

i32 HAL_sensorReset(u32 sensor)
{
    int node = open("/dev/DDM/reset", O_RDWR);
    if (node < 0) {
        LOG_ERROR("open DDM_IOC_RESET_START error !!!!!!!!!");
        return -1;
    }
    dsp::Cleanup closeNode([&] { close(node); });
    // Sensor 0 selects 1, and every other number selects 2.
    DDM_RESET record = {3, {}, sensor == 0 ? 1U : 2U};
    if (ioctl(node, DDM_IOC_RESET_START, &record) != 0) {
        LOG_ERROR("ioctl DDM_IOC_RESET_START error !!!!!!!!!");
        return -1;
    }
    LOG_INFO("reset sensor %d", sensor);
    return 0;
}

i32 HAL_SwitchIcr(u32 state)
{
    int node = open("/dev/DDM/icr", O_RDWR);
    if (node < 0) {
        printf("open failed: %d", errno);
        return -1;
    }
    u32 current = 0;
    // The old state serves the printout only, so a failed read does not prevent the switch.
    if (ioctl(node, DDM_IOC_ICR_GETSTATE, &current) != 0)
        printf("DDM_IOC_ICR_GETSTATE failed: %d\n", errno);
    else
        printf(current == 1 ? "current icr val 1, night\n" : "current icr val 0, day\n");
    printf("set icr val %d, switch to %s\n", state, state == 1 ? "night" : "day");
    if (ioctl(node, DDM_IOC_ICR_SETSTATE, &state) != 0) {
        printf("DDM_IOC_ICR_SETSTATE failed: %d\n", errno);
        close(node);
        return -1;
    }
    // The result of close becomes the answer, so -1 can also follow a switch that succeeded.
    return close(node);
}
