// What the board driver's nodes hold: the hardware record and the factory record of /dev/DDM/pcp.
#pragma once

#include <cstddef>

#include "dsp/types.h"

/** The hardware record: which parts are fitted and how they are mounted. */
struct CPLD_HW_INFO {
    struct Sensor {
        u8 bytes0[2];
        u8 rotation; // 0 to 3
        u8 lensType;
        u8 bytes4[8];
    };
    struct Display {
        u8 size; // size code, 0 without a display
        u8 rotation;
        u8 variant;
        u8 bytes3[5];
    };

    u32 word0;
    u32 checksum;
    u8 version[3];
    u8 byte11;
    u8 date[3]; // year, month, day
    u8 byte15;
    u32 word16;
    u32 pcbNumber;
    u8 attributes[3];
    u8 byte27;
    u32 word28;
    u8 memorySize; // size code
    u8 memoryChips;
    u8 bytes34[6];
    u8 audio[3];
    u8 bytes43[5];
    u32 sensorCount;
    Sensor sensors[4];
    Display displays[2];
    u32 externalInterfaces;
    u8 bytes120[392];
};
static_assert(sizeof(CPLD_HW_INFO) == 512);
static_assert(offsetof(CPLD_HW_INFO, pcbNumber) == 20);
static_assert(offsetof(CPLD_HW_INFO, memorySize) == 32);
static_assert(offsetof(CPLD_HW_INFO, sensorCount) == 48);
static_assert(offsetof(CPLD_HW_INFO, displays) == 100);
static_assert(offsetof(CPLD_HW_INFO, externalInterfaces) == 116);

/** The factory record: the calibration of the infrared (left) and the visible camera. */
struct SOC_FACTORY_RECORD {
    u32 magic; // SOC_FACTORY_MAGIC
    u32 reserved4[7];
    u32 values[70]; // (value + 2000) * 1,000,000: K and D of both, R, T, P of both
    u8 reserved312[688];
};
static_assert(sizeof(SOC_FACTORY_RECORD) == 1000);

constexpr u32 SOC_FACTORY_MAGIC = 0x514A5453;
