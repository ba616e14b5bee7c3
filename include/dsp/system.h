// System commands (group 0x8000): start, end, version, status dump.
#pragma once

#include "dsp/types.h"

/**
 * HOST_CMD_DSP_DEINIT, SIGINT and SIGALRM end the process with status 0. No event begins any more.
 * Those that the host still answers have a second: one that takes longer may run while `exit`
 * destroys the host's global objects. Films that are being recorded are completed first, which can
 * take minutes with a long one.
 *
 * HOST_CMD_DSP_INIT takes both signals, but not on boards 122, 123, 127 and 132. A host that uses
 * one itself, as with `alarm`, installs its handler afterwards. SIGTERM is the host's business.
 */
enum SYS_HOST_CMD : u32 {
    HOST_CMD_DSP_INIT = 0x80000001,          // once; after a failure the next goes on from there
    HOST_CMD_DSP_DEINIT = 0x80000002,        // ends the process once the face engines are released
    HOST_CMD_DSP_GET_VERSION = 0x80000006,   // DSP_VERSION_INFO, filled
    HOST_CMD_DSP_HANDLE_SIGNAL = 0x80000007, // for the host's crash handler: writes a status dump
};

struct DSP_VERSION_INFO {
    u32 majorVersion;
    u32 minorVersion;
    u32 buildNumber;
    char buildDate[32];
    char buildTime[32];
    char platform[32];
    char commonVersion[32];
};
static_assert(sizeof(DSP_VERSION_INFO) == 140);
