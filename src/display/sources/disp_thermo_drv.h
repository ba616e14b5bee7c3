// The thermal view: a thermal picture of the host beside the live one, on channel 0 of a device.
// disp_dup_drv merges each live picture into it.
#pragma once

#include "display/disp_dev.h"

extern "C" {
i32 Disp_drvSetThermoPrm(u32 voDev, const DISP_THERMO_PRM *prm);
/** Where the live picture lies on the device: nowhere in 0 x 0. -1 while the view is off. */
i32 Disp_drvThermoGetWlRect(u32 voDev, SAL_CROP *rect); // kept for its name
}

namespace dsp {

/** As dsp::fillFrame, left and right exchanged. */
void mirrorPicture(const SAL_FRAME_BUF &frame, const u8 *nv12, u32 width, u32 height);

} // namespace dsp
