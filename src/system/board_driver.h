// Requests and records of the board driver's nodes below /dev/DDM, for lights, cameras, panel and
// amplifier.
#pragma once

#include "dsp/types.h"

enum DDM_REQUEST : u32 {
    // /dev/DDM/pwmLight and /dev/DDM/pwmIR
    DDM_IOC_PWMLIGHT_SET_VAL = 0x40014700,
    DDM_IOC_PWMIR_SET_VAL = 0x40014E00,
    DDM_IOC_PWMIR_SET_FREQ = 0x40044E01,
    DDM_IOC_PWMIR_GET_FREQ = 0x80044E02,
    // /dev/DDM/vsync
    DDM_IOC_VSYNC_LIGHT_ON = 0x5602,
    DDM_IOC_VSYNC_LIGHT_OFF = 0x5603,
    DDM_IOC_VSYNC_LOW_TIME_SET = 0x40045600,
    DDM_IOC_VSYNC_DELAY_TIME_SET = 0x40045601,
    // /dev/DDM/backlight: the request carries the level itself
    DDM_IOC_BACKLIGHT_SET = 0x40014200,
    // /dev/DDM/misc: DDM_MISC
    DDM_IOC_MISC_USB_POWER = 0x40084D05,
    DDM_IOC_MISC_LCD_POWER = 0x40084D0C,
    DDM_IOC_MISC_LCD_STANDBY = 0x40084D0D,
    DDM_IOC_MISC_SENSOR_POWER = 0x40084D1A,
    DDM_MISCTYPEIO_GET_MOVE_DETECT_PIN = 0x40084D1C,
    // /dev/DDM/reset: DDM_RESET
    DDM_IOC_RESET_OFFON = 0x80085200,
    DDM_IOC_RESET_START = 0x40085201,
    // /dev/DDM/icr: u32, 1 night (the filter is open), 0 day
    DDM_IOC_ICR_SETSTATE = 0x40044901,
    DDM_IOC_ICR_GETSTATE = 0x80044900,
    // /dev/DDM/sound: DDM_SOUND
    DDM_IOC_SOUND_AMP_POWON = 0x401C5308,
    DDM_IOC_SOUND_AMP_POWOFF = 0x401C5307,
};

struct DDM_MISC {
    u8 index;
    u8 value;
    u8 reserved[6];
};
static_assert(sizeof(DDM_MISC) == 8);

struct DDM_RESET {
    u8 kind; // 3 sensors
    u8 reserved[3];
    u32 line;
};
static_assert(sizeof(DDM_RESET) == 8);

/** The amplifier takes no settings with its switch. */
struct DDM_SOUND {
    u8 reserved[28];
};
static_assert(sizeof(DDM_SOUND) == 28);
