// 2D codes as the simulated libraries read them and as the scene shows them.
#pragma once

#include <string>
#include <vector>

#include "dsp/types.h"

namespace board {

struct FoundCode {
    struct Point {
        i32 x;
        i32 y;
    };

    std::string text; // UTF-8
    Point corners[4]; // clockwise, from what is the upper left one when it is upright
    i32 angle;        // degrees clockwise

    Point middle() const
    {
        Point sum = {};
        for (const Point &corner : corners)
            sum = {sum.x + corner.x, sum.y + corner.y};
        return {sum.x / 4, sum.y / 4};
    }
};

/** The squares of a code with its quiet zone, row by row; true is dark. */
using CodeSquares = std::vector<std::vector<bool>>;

} // namespace board
