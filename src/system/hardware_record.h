// The board driver's hardware record, and what the library derives from it: the board type and the
// sensors, displays and memory of the parameter block and the status record.
#pragma once

#include "dsp/types.h"
#include "soc/hardware.h"

extern "C" {
/** Reads the record afresh; 0, or -1 (logged). */
i32 Cpld_getType(CPLD_HW_INFO *record);

/** Derives the board type and fills parameter block and status record. */
i32 Cpld_dspInit();
/** Puts the derived board type into the parameter block again; -1 before InitDspSys. */
i32 Cpld_dspUpdate();
i32 Cpld_printType(const CPLD_HW_INFO *record);

i32 Cpld_tskGetWHFormat(u32 sizeCode, u32 *width, u32 *height);
u32 Cpld_transDdrVolume(u32 sizeCode); // MB
u32 Cpld_getDdrNum();                  // memory chips
u32 Cpld_getDdrVolume();               // MB
u32 Cpld_getViRotate(u32 sensor);      // quarter turns
u32 Cpld_getVoRotate(u32 display);
}

namespace dsp {

/** Where what is large lies: in the second memory chip if there is one. */
inline u32 largeDdr()
{
    return Cpld_getDdrNum() == 2 ? 1 : 0;
}

} // namespace dsp
