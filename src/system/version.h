// The library's version, as banner, version command and status tables show it.
#pragma once

#include "dsp/types.h"

namespace dsp {

constexpr const char *PLATFORM_NAME = "J3pro";
constexpr const char *COMMON_VERSION = "V1.7.1";
constexpr u32 MAJOR_VERSION = 2;
constexpr u32 MINOR_VERSION = 7;
constexpr u32 PATCH_VERSION = 36;
constexpr u32 BUILD_NUMBER = 530786;

extern const char *const BUILD_DATE; // such as 2026-01-31
extern const char *const BUILD_TIME; // such as 23:59:59

} // namespace dsp
