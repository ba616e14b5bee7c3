// Number types and the small records that host and library share.
#pragma once

#include <cstdint>

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i8 = std::int8_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;

/** A moment in UTC. */
struct DATE_TIME {
    u16 year; // full, such as 2026
    u16 month;
    u16 weekday; // 0 is Sunday
    u16 day;
    u16 hour;
    u16 minute;
    u16 second;
    u16 reserved; // always 0
};
static_assert(sizeof(DATE_TIME) == 16);

/** A rectangle in fractions of the picture's width and height, 0 to 1. */
struct NORM_RECT {
    float x; // left edge
    float y; // top edge
    float w;
    float h;
};
static_assert(sizeof(NORM_RECT) == 16);

/** A point of a face, in the same fractions. */
struct SAL_VideoPoint {
    float x;
    float y;
};
static_assert(sizeof(SAL_VideoPoint) == 8);
