// The board driver's hardware record, and what the library derives from it: the board type and the
// sensors, displays and memory of the parameter block and the status record.
#pragma once

#include <cstddef>

#include "dsp/types.h"

struct CPLD_SENSOR {
    u8 bytes0[2];
    u8 rotation; // quarter turns
    u8 lensType;
    u8 reserved[8];
};
static_assert(sizeof(CPLD_SENSOR) == 12);

struct CPLD_DISPLAY {
    u8 sizeCode; // 0 is no display
    u8 rotation;
    u8 variant;
    u8 reserved[5];
};
static_assert(sizeof(CPLD_DISPLAY) == 8);

struct CPLD_HW_INFO {
    u32 word0;
    u32 checksum;
    u8 version[4];
    u8 date[4]; // year, month, day
    u32 word16;
    u32 pcb;
    u8 attributes[8];
    u8 memorySizeCode;
    u8 memoryChips;
    u8 reserved34[6];
    u8 audio[8];
    u32 sensorCount;
    CPLD_SENSOR sensors[4];
    CPLD_DISPLAY displays[2];
    u32 externalInterface;
    u8 reserved120[392];
};
static_assert(sizeof(CPLD_HW_INFO) == 512);
static_assert(offsetof(CPLD_HW_INFO, pcb) == 20);
static_assert(offsetof(CPLD_HW_INFO, memorySizeCode) == 32);
static_assert(offsetof(CPLD_HW_INFO, sensorCount) == 48);
static_assert(offsetof(CPLD_HW_INFO, displays) == 100);
static_assert(offsetof(CPLD_HW_INFO, externalInterface) == 116);

extern "C" {
/** Reads the record afresh; 0, or -1 (logged). */
i32 Cpld_getType(CPLD_HW_INFO *record);

/** Derives the board type and fills parameter block and status record. */
i32 Cpld_dspInit();
/** Writes the derived board type into the parameter block again, whatever the host put there. */
i32 Cpld_dspUpdate();
i32 Cpld_printType(const CPLD_HW_INFO *record);

i32 Cpld_tskGetWHFormat(u32 sizeCode, u32 *width, u32 *height);
u32 Cpld_transDdrVolume(u32 sizeCode); // MB
u32 Cpld_getDdrNum();                  // memory chips
u32 Cpld_getDdrVolume();               // MB
u32 Cpld_getViRotate(u32 sensor);      // quarter turns
u32 Cpld_getVoRotate(u32 display);
}
