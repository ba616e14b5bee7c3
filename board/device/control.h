// What tests do with the device: look at the calls that the board received, let calls fail, change
// its records, nodes and files.
#pragma once

#include <string>
#include <vector>

#include "dsp/types.h"
#include "soc/hardware.h"

namespace board {

// --- Calls --------------------------------------------------------------------------------------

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

/**
 * Lets the next `count` calls of a function answer `result` and do nothing, after so many that
 * work. With "calloc", "posix_memalign" and "pthread_create" the library runs short of memory and
 * threads.
 */
void failNext(const std::string &function, u32 count = 1, i32 result = -1, u32 after = 0);

// --- Device -------------------------------------------------------------------------------------

/**
 * The records as the next request will read them: a test changes them before InitDspSys. Without
 * a change the device is a board of type 108.
 */
CPLD_HW_INFO &hardware();
SOC_FACTORY_RECORD &factoryRecord();

/** Makes the hardware record that of another board type: one of board/device/hardware.cpp. */
void chooseBoard(u32 boardType);

/** The type that the hardware record tells; of two with the same number the first. */
u32 boardType();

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

} // namespace board
