// What the host gets to know about a person, as far as engine and pictures say it.
#pragma once

#include "face/dfr_hal.h"

extern "C" {
/** The best match of a person in the library; the second candidate wins a tie. */
i32 Dfr_drvTransSim(const DFR_ENG_RESULT *result, u32 compareMode, DFR_1VN_RESULT *record);

/** Completes a person's record before it goes to the host. */
i32 Dfr_drv1VNTransInfo(DfrBuffer *buf, u32 person);
}
