// Projects the infrared camera's pixels into the visible camera's picture, by the pinhole model.
#include "soc/binocular_projection.h"

#include <algorithm>
#include <array>

#include "board/device/calls.h"

namespace {

constexpr i32 done = 1;
constexpr i32 failed = 0;

using Point = std::array<double, 3>;

Point multiply(const double (&matrix)[9], const Point &p)
{
    Point result;
    for (u32 i = 0; i < 3; i++)
        result[i] = matrix[3 * i] * p[0] + matrix[3 * i + 1] * p[1] + matrix[3 * i + 2] * p[2];
    return result;
}

/** The point at a distance that a camera sees in a pixel. */
Point seenIn(const double (&k)[9], double u, double v, double distance)
{
    double y = (v - k[5]) / k[4];
    double x = (u - k[2] - k[1] * y) / k[0];
    return {x * distance, y * distance, distance};
}

} // namespace

i32 ZORBV_PROJ_GetConfig(u32 item, u32 *value, u32 size)
{
    constexpr u32 version[] = {1, 1, 20240101};
    if (auto ordered = board::noteCall("ZORBV_PROJ_GetConfig", item))
        return *ordered;
    if (item != SOC_PROJECTION_VERSION || size != sizeof(version))
        return failed;
    std::ranges::copy(version, value);
    return done;
}

i32 ZORBV_PROJ_Process(const BVPROJ_PROJ_INPUT *input, SOC_PROJECTION_MAP *map)
{
    if (auto ordered = board::noteCall("ZORBV_PROJ_Process", *input))
        return *ordered;
    constexpr u32 last = SOC_PROJECTION_SIDE - 1;
    for (u32 row = 0; row <= last; row++)
        for (u32 column = 0; column <= last; column++) {
            double u = double(column) * (input->width - 1) / last;
            double v = double(row) * (input->height - 1) / last;
            Point p = multiply(input->rotation, seenIn(input->leftK, u, v, input->distance));
            for (u32 i = 0; i < 3; i++)
                p[i] += input->shift[i];
            p = multiply(input->rightK, p);
            map->x[row][column] = p[0] / p[2];
            map->y[row][column] = p[1] / p[2];
        }
    return done;
}
