// Scenes for motion and tampering: pictures whose every part a test knows.
#pragma once

#include <vector>

#include "board/capture/control.h"
#include "board/device/control.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

/** A picture of one brightness, painted by the test, in place of the whole scene. */
class Scene {
public:
    /** Of the upright picture; its size only says how finely the test paints. */
    Scene(u32 width, u32 height, u8 luma = 16)
        : nv12_(width * height * 3 / 2, 128), width_(width), height_(height)
    {
        paint(0, 0, width, height, luma);
    }

    Scene &paint(u32 left, u32 top, u32 width, u32 height, u8 luma)
    {
        for (u32 y = top; y < top + height; y++)
            std::fill_n(nv12_.begin() + y * width_ + left, width, luma);
        return *this;
    }

    void show() const { board::setScenePicture(nv12_, width_, height_); }

private:
    std::vector<u8> nv12_;
    u32 width_;
    u32 height_;
};

/** Waits until a library has looked at so many further pictures. */
inline void awaitPictures(const char *function, u32 count = 3)
{
    u32 seen = board::callCount(function);
    EXPECT_TRUE(waitUntil([&] { return board::callCount(function) >= seen + count; }));
}
