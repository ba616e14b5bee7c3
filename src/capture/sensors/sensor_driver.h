// How each sensor is driven and wired on each board: the driver's name and pins, for vi_isif.
#pragma once

#include "soc/capture.h"

namespace dsp {

/** Fills all but the SHDR map; false for a sensor or a channel without a driver. */
bool describeSensor(u32 chan, SOC_CAPTURE_DRIVER *driver);

} // namespace dsp
