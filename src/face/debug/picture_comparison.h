// Shows how much the pictures in /home/config/compare/ resemble /home/config/base.jpg.
#pragma once

#include "dsp/types.h"

extern "C" i32 Dfr_drvJpgCompare();
