// What tests do with the simulated board: look at the calls that it received, let calls fail, and
// set what its sensors, nodes and clocks show. Each family of units has a section of its own.
#pragma once

#include <string>
#include <vector>

#include "board/face_tile.h"
#include "board/hardware.h"
#include "dsp/types.h"

namespace board {

// --- Calls -------------------------------------------------------------------------------------

/** One call into the board with a copy of its record. Node requests are named "path request". */
struct Call {
    std::string function;
    std::vector<u8> argument;

    /** The argument's word at a byte offset. */
    u32 word(size_t offset = 0) const;
};

/** The newest calls, oldest first; frequent calls (clocks, frames) are only counted. */
std::vector<Call> calls();
std::vector<Call> calls(const std::string &function);
u32 callCount(const std::string &function);
void clearCalls();

/** Lets the next `count` calls of a function answer `result` and do nothing. */
void failNext(const std::string &function, u32 count = 1, i32 result = -1);

// --- Memory and clocks -------------------------------------------------------------------------

/** What is live in media memory: equal numbers before and after a piece of work show no leak. */
struct MemoryUse {
    u32 blocks;      // asked for by the library
    u32 unitBlocks;  // pictures and buffers of the simulated units
    u32 allocations; // named ones
    u32 mappings;

    bool operator==(const MemoryUse &) const = default;
};
MemoryUse memoryUse();

/** Puts both clocks and `times` forward; waits that this ends return at once. */
void advanceClock(u32 milliseconds);

/** Sets what `times` answers now; it goes on from there. */
void setTicks(u32 ticks);

// --- Device ------------------------------------------------------------------------------------

/**
 * The records as the next request will read them: a test changes them before InitDspSys. Without
 * a change the device is a board of type 108.
 */
CPLD_HW_INFO &hardware();
SOC_FACTORY_RECORD &factoryRecord();

/** Makes the hardware record that of another board type: 40, 100 to 132. */
void chooseBoard(u32 boardType);

/** Where a path of the device ("/home/config/dspdata/x") lies on this machine. */
std::string machinePath(const std::string &devicePath);

/** A device node that is gone does not open. */
void setNodeThere(const std::string &node, bool isThere);

/** How a node's request is called in records and failures: "/dev/DDM/icr 0x40044901". */
std::string nodeRequest(const std::string &node, u32 request);

/** The word that was last written with a request, as the light levels and the infrared cut. */
u32 lastWritten(const std::string &node, u32 request);

/** The level of the motion sensor's pin. */
void setMotionPin(u8 level);

/** The texts that were given to `system` and `popen`, oldest first. */
std::vector<std::string> shellCommands();

/** The lines that reached the log service: "4 |function|line|text". */
std::vector<std::string> logLines();

// --- Cameras ------------------------------------------------------------------------------------

enum class Signal {
    Present,
    LostUntilRestart, // comes back when the capture path is started again
    Lost,
};
void setSignal(u32 camera, Signal signal);

/** The gain at which the sensor works, 5 at the start: below 32 the picture counts as day. */
void setSensorGain(u32 camera, u32 gain);

/** What the tuning library says about fusion: 0 not wanted, 2 wanted. */
void setFusionStatus(u32 camera, u32 status);

// What all cameras see. Places count in pixels of the upright picture.
void setSquareMoving(bool isMoving);
void setFaces(std::vector<FaceTile> faces);
void setInfraredShift(u32 pixels); // how far the infrared camera sees it to the right
/** A picture in place of bars and square, without gaps between lines; an empty one ends it. */
void setScenePicture(std::vector<u8> nv12, u32 width, u32 height);

/** The time in milliseconds in a frame's top edge; from an upright picture of any size. */
u32 shownTime(const u8 *luma, u32 width, u32 height, u32 stride);

// --- Decoder -----------------------------------------------------------------------------------

/** Lets the decoder unit give its next pictures as 4:2:2 instead of NV12. */
void decodeAsYuv422(bool isWanted);

// --- Video processing --------------------------------------------------------------------------

/**
 * Lets a path make its next picture now, as a device does that works ahead: the next pull gives it,
 * whatever is set until then. False when there is none to make.
 */
bool makePictureAhead(u32 path);

// --- USB camera ----------------------------------------------------------------------------------

/** Plugs the camera in at /dev/video<number>, where it was or elsewhere; -1 pulls it out. */
void plugUsbCamera(i32 number);

/** No frame comes any more until the USB power has been off and on. */
void hangUsbCamera();

struct UsbCameraSettings {
    std::string card = "5M AF";
    u32 capabilities = 0x04000001;
    u32 mostBuffers = 32;
    bool takesUserMemory = true;
};
void setUsbCamera(const UsbCameraSettings &settings);

/** What the driver says about the next frame, in place of the truth. */
void answerNextUsbFrame(u32 index, u32 bytesUsed);

} // namespace board
