// The versions of the face library, for log and host.
#pragma once

#include "dsp/face.h"

extern "C" i32 DfrHal_Version(); // logs them
