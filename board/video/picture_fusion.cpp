// The picture fusion library: the mean of both cameras' luma.
#include "soc/picture_fusion.h"

#include "board/device/calls.h"

// Writes the mean of two luma pictures, rounded down, in the size of the decoded one. For each
// pixel it takes the live pixel under its centre: with live_width 8 and width 4, x = 1 gives 3 * 8
// / 8 = 3. The geometry is only noted and does not move the pictures.
i32 image_fusion(float kx, float ky, float z0, float delta_x, float delta_y, float f1, float dx,
                 float dy, float dz, float pixel, const u8 *live, i32 live_width, i32 live_height,
                 const u8 *decoded, i32 width, i32 height, u8 *out)
{
    const float geometry[] = {kx, ky, z0, delta_x, delta_y, f1, dx, dy, dz, pixel};
    if (auto ordered = board::noteCall("image_fusion", geometry))
        return *ordered;
    for (i32 y = 0; y < height; y++) {
        // The division comes before the last factor, so that the offset is a whole number of live
        // lines.
        const u8 *row = live + (2 * y + 1) * live_height / (2 * height) * live_width;
        for (i32 x = 0; x < width; x++)
            *out++ = (*decoded++ + row[(2 * x + 1) * live_width / (2 * width)]) / 2;
    }
    return 0;
}
