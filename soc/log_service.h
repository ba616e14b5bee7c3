// The device's log service.
#pragma once

#include "dsp/types.h"

constexpr i32 LOG4J_RECORD = 4;
constexpr i32 LOG4J_CONTROL = 5;

extern "C" {
i32 log4j_msg_write_with_type(i32 kind, i32 type, const char *module, const char *format, ...)
    __attribute__((format(printf, 4, 5)));
i32 log4j_get_version(char *version, u32 versionSize, char *build, u32 buildSize);
}
