// An NV12 frame in media memory with marks that survive the graphics engine: small blocks of one
// colour on a flat ground.
#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "platform/frame.h"
#include "platform/text.h"

struct Colour {
    u8 y;
    u8 u;
    u8 v;

    bool operator==(const Colour &) const = default;
};

inline void PrintTo(const Colour &colour, std::ostream *out)
{
    *out << "{" << +colour.y << ", " << +colour.u << ", " << +colour.v << "}";
}

class TestFrame {
public:
    TestFrame(u32 width, u32 height, Colour ground)
    {
        buf.width = width;
        buf.height = height;
        dsp::copyText(buf.name, "test");
        EXPECT_EQ(HAL_getVideotFrameBuff(&buf), 0);
        paint(0, 0, width, height, ground);
    }
    ~TestFrame() { EXPECT_EQ(HAL_putVideotFrameBuff(&buf), 0); }
    TestFrame(const TestFrame &) = delete;
    TestFrame &operator=(const TestFrame &) = delete;

    /** Even numbers only. */
    void paint(u32 left, u32 top, u32 width, u32 height, Colour colour)
    {
        for (u32 y = top; y < top + height; y++) {
            memset(buf.virAddr[0] + y * buf.stride[0] + left, colour.y, width);
            u8 *pairs = buf.virAddr[1] + y / 2 * buf.stride[1];
            for (u32 x = left; x < left + width; x += 2) {
                pairs[x] = colour.u;
                pairs[x + 1] = colour.v;
            }
        }
    }

    Colour at(u32 x, u32 y) const
    {
        const u8 *pair = buf.virAddr[1] + y / 2 * buf.stride[1] + x / 2 * 2;
        return {buf.virAddr[0][y * buf.stride[0] + x], pair[0], pair[1]};
    }

    SAL_FRAME_BUF buf = {};
};
