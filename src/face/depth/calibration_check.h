// Helps to judge a calibration of the camera pair: writes it and what both cameras see to files.
#pragma once

#include <array>
#include <span>
#include <string>

#include "soc/stereo_library.h"

struct DfrBuffer;

extern "C" {
/** Pairs the faces of both pictures at the assumed distance. */
i32 Dfr_CablicProcess(FACE_PROJ_INPUT *in, FACE_PROJ_OUTPUT *out);
/** The same, but every pair counts that the library has looked at. */
i32 Dfr_CablicProcessFake(FACE_PROJ_INPUT *in, FACE_PROJ_OUTPUT *out); // kept for its name

i32 Dfr_MatchPath(); // makes the folders of the files, once
/** Both pictures in which faces are sought, each with the place of its first face. */
i32 Dfr_SaveDetectInfo(const DfrBuffer *buffer); // kept for its name
}

namespace dsp {

float assumedDistance(); // metres
FACE_PROJ_CONFIG loadedCalibration();

struct CalibrationRow {
    const char *name;     // in the log
    const char *fileName; // in the file
    std::span<const double> values;
};
std::array<CalibrationRow, 6> rowsOf(const DFR_CALIB_PARAM &calib);

/** Each number behind a separator. */
std::string joinNumbers(std::span<const double> values, char separator);

} // namespace dsp
