// The kinds of sensors: one record for each, with all that the library does differently for it. A
// new one needs its number in VI_SENSOR, its record, and the boards that carry it in
// camera_abilities.cpp.
#pragma once

#include "dsp/types.h"

namespace dsp {

/** Levels of an infrared light for each frame rate. */
struct LightLevels {
    u32 at25;
    u32 at30;
};

/** A record leaves out what its sensor lacks. */
struct Sensor {
    u32 id = 0;                        // VI_SENSOR
    const char *name = nullptr;        // in the names of its functions, also in the log
    const char *driver = nullptr;      // of the SoC's capture unit
    const char *slaveDriver = nullptr; // with pins of its own, where the sensor is a slave
    bool sharesClock = false;          // in lane mode 1: both cameras have one clock

    // Installed tuning files; their names carry the channel.
    const char *linearTuning = nullptr;
    const char *shdrTuning = nullptr;
    const char *fusionTuning = nullptr;

    u32 gainLimit = 100;
    bool leadsLight = false; // an infrared light can follow its frames
    /** Of an infrared light that serves the visible camera, whatever the host asks for. */
    LightLevels infraredLevels = {0, 0};

    i32 (*setStandby)(u32 chan, u32 standby) = nullptr; // 1 for standby, else it wakes

    // Registers that each start of the capture path has to write anew.
    i32 (*resetDetector)(u32 chan) = nullptr;
    i32 (*setMirror)(u32 chan, u32 mirrorType) = nullptr;
    i32 (*openFrameSync)(u32 chan) = nullptr;

    // The motion detector on the sensor itself.
    i32 (*addDetector)(u32 chan) = nullptr;           // at start-up
    i32 (*updateDetector)(u32 averageGain) = nullptr; // the scene's light
    u32 detectorStatus = 0;                           // its register
};

/** The record of a VI_SENSOR; of an unknown number an empty one. */
const Sensor &findSensor(u32 id);

/** The record of the sensor that a channel has. */
const Sensor &sensorOf(u32 chan);

} // namespace dsp
