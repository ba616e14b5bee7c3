/*
 * Turns the text of a 2D code into flat rectangles of one luma each, which the scene's painter can
 * fill quickly. The codec library draws the squares, a lookup turns and scales them for each
 * pixel, and each line is split into runs that are joined with equal runs above. The caller keeps
 * the result, so this work is not needed for every picture.
 */
#include "board/capture/scene_code.h"

#include <cmath>
#include <numbers>

#include "board/device/scene_file.h"
#include "board/video/codec.h"

namespace board {
namespace {

constexpr u8 dark = 24;
constexpr u8 light = 216;
constexpr i32 nothing = -1;

constexpr u32 fileCodeSide = 380;

/** Tells which luma each place of the scene has, seen from the middle of a turned code. */
class TurnedCode {
public:
    // scale_ is in squares per pixel and is computed from squares_, which must therefore stay
    // declared before it.
    explicit TurnedCode(const SceneCode &code)
        : squares_(codecs().drawCode(code.text)), scale_(squares_.size() / double(code.side)),
          across_(cos(code.degrees * std::numbers::pi / 180)),
          down_(sin(code.degrees * std::numbers::pi / 180))
    {
    }

    i32 lumaAt(double x, double y) const
    {
        double count = squares_.size();
        // Turns the place back by the code's angle, which runs clockwise as y points down. At 90
        // degrees a place straight below the middle lands in the right half of the code.
        double column = (x * across_ + y * down_) * scale_ + count / 2;
        double row = (y * across_ - x * down_) * scale_ + count / 2;
        if (column < 0 || row < 0 || column >= count || row >= count)
            return nothing;
        return squares_[size_t(row)][size_t(column)] ? dark : light;
    }

private:
    CodeSquares squares_;
    double scale_;
    double across_;
    double down_;
};

/** Whether a patch continues the one above it: then that one grows. */
bool grows(PaintedCode &patches, const CodePatch &next)
{
    // Searched from the newest, as the line above was added or extended last. A match missed by
    // stopping early costs one more patch but leaves the picture the same.
    for (auto patch = patches.rbegin(); patch != patches.rend(); ++patch) {
        const Region &above = patch->region;
        if (above.x == next.region.x && above.y + above.height == next.region.y &&
            above.width == next.region.width && patch->luma == next.luma) {
            patch->region.height++;
            return true;
        }
        if (above.y + above.height < next.region.y)
            return false;
    }
    return false;
}

} // namespace

PaintedCode paintCode(const SceneCode &code)
{
    TurnedCode turned(code);
    i32 reach = code.side * 0.75; // more than half of the diagonal
    PaintedCode patches;
    // Lines above the scene are skipped, and start does the same at the left, so the unsigned sums
    // for the patch cannot fall below 0.
    for (i32 y = std::max(-reach, -i32(code.y)); y <= reach; y++) {
        i32 start = std::max(-reach, -i32(code.x));
        i32 luma = nothing;
        for (i32 x = start; x <= reach + 1; x++) {
            // One step beyond the reach counts as nothing, which closes the last run of the line.
            i32 next = x > reach ? nothing : turned.lumaAt(x + 0.5, y + 0.5);
            if (next == luma)
                continue;
            CodePatch patch = {{code.x + start, code.y + y, u32(x - start), 1}, u8(luma)};
            if (luma != nothing && !grows(patches, patch))
                patches.push_back(patch);
            start = x;
            luma = next;
        }
    }
    return patches;
}

PaintedCode paintFileCode(u32 sceneWidth, u32 sceneHeight)
{
    const std::string &text = sceneFile().code;
    // No text gives no patches, which the scene shows as no code.
    if (text.empty())
        return {};
    // In a scene of 1920 x 1080 the middle is at 960, 507.
    return paintCode({text, sceneWidth / 2, sceneHeight * 47 / 100, fileCodeSide});
}

} // namespace board
