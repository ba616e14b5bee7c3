// The pattern of the face tile: painting it, and finding it in luma.
#include "board/capture/face_tile.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace board {
namespace {

// Cells along each side of the tile. The pattern stores the five left columns; column 9 - c
// repeats column c.
constexpr u32 cells = 10;
constexpr u8 dark = 24;
constexpr u8 light = 216;

/** The left half; the right one mirrors it. '#' dark, '.' light, 'b' one bit, 1 light. */
constexpr char pattern[cells][cells / 2 + 1] = {
    "#####", "#bbbb", "#b.bb", "#.#..", "#b.bb", "#bbbb", "#bbbb", "#bbbb", "#bbbb", "#####",
};

// The 26 bits fill the 'b' cells of the pattern: 4 + 3 + 3 + 4 * 4. A change to the pattern must
// keep this sum, or painting and reading lose step.
constexpr u32 dataBits = 18;
constexpr u32 checkBits = 8;

/** CRC-8 over the data bits, highest first. */
u32 checkOf(u32 data)
{
    // The start value is not 0, so data of all zeros has a check that is not 0: a tile whose bit
    // cells are all dark is refused.
    u32 check = 0xA5;
    for (u32 bit = dataBits; bit-- > 0;) {
        // Where the top bit of the check differs from the next data bit, the polynomial 0x07 is
        // mixed in after the shift.
        bool isFeedback = ((check >> 7) ^ (data >> bit)) & 1;
        check = (check << 1 ^ (isFeedback ? 0x07 : 0)) & 0xFF;
    }
    return check;
}

bool isLight(u8 luma)
{
    return luma > 127;
}

/** Looks for tiles by their eyes, the row that no other picture has. */
class Finder {
public:
    explicit Finder(const Plane &luma) : luma_(luma) {}

    // Goes through the lines from the top and through each line from the left, which gives the
    // order that findFaces promises. The list is moved out at the end, so a Finder serves for one
    // search.
    std::vector<FoundFace> findAll()
    {
        for (u32 y = 0; y < luma_.height; y++) {
            findEdges(luma_.line(y));
            for (size_t i = 0; i + 5 < edges_.size(); i++)
                if (hasEyes(i) && !isInsideFound(edges_[i], y))
                    if (auto face = readTile(i, y))
                        found_.push_back(*face);
        }
        return std::move(found_);
    }

private:
    struct Grid {
        float left;
        float top;
        float cellWidth;
        float cellHeight;
    };

    /** Where runs of dark and light begin, and the end of the last one. */
    void findEdges(const u8 *line)
    {
        // The picture's two sides count as edges, too, so n changes of brightness give n + 1 runs
        // and n + 2 edges.
        edges_.assign(1, 0);
        for (u32 x = 1; x < luma_.width; x++)
            if (isLight(line[x]) != isLight(line[x - 1]))
                edges_.push_back(x);
        edges_.push_back(luma_.width);
        line_ = line;
    }

    /** Whether light, dark, light, dark, light begin here, long as 1 : 1 : 4 : 1 : 1. */
    bool hasEyes(size_t first) const
    {
        // Runs alternate, so it is enough to know that the first of the five is light. It reads
        // line_, so findEdges must have run for this line.
        if (!isLight(line_[edges_[first]]))
            return false;
        // The five runs cover 8 cells. A tile 80 pixels wide has light and dark runs of 8, 8, 32,
        // 8 and 8 pixels there: 64 / 8 = 8 pixels for a cell.
        float cell = (edges_[first + 5] - edges_[first]) / 8.0F;
        if (cell < smallestCell)
            return false;
        for (u32 i = 0; i < 5; i++) {
            // A run of one cell may be off by half a cell, but by at least one pixel, as small
            // tiles are rounded to whole pixels. The wide run between the eyes may be off by 1.5
            // cells.
            float length = edges_[first + i + 1] - edges_[first + i];
            bool isNose = i == 2;
            if (std::abs(length - (isNose ? 4 : 1) * cell) >
                (isNose ? 1.5F * cell : std::max(cell / 2, 1.0F)))
                return false;
        }
        return true;
    }

    // The row of eyes is several lines high, and each of them would find the same tile again.
    // Found places are fractions of the picture, so the pixel is converted first.
    bool isInsideFound(float x, float y) const
    {
        x /= luma_.width;
        y /= luma_.height;
        return std::ranges::any_of(found_, [&](const FoundFace &face) {
            const NORM_RECT &rect = face.rect;
            return x >= rect.x && x < rect.x + rect.w && y >= rect.y && y < rect.y + rect.h;
        });
    }

    /** Reads the tile whose row of eyes has its first light run here. */
    std::optional<FoundFace> readTile(size_t first, u32 y) const
    {
        u32 left = edges_[first];
        float cell = (edges_[first + 5] - left) / 8.0F;
        // The middle column of the left eye. The cells above and below that eye are light, so the
        // dark run through it gives the height of one cell.
        u32 eye = (edges_[first + 1] + edges_[first + 2]) / 2;
        u32 top = y, bottom = y + 1;
        while (top > 0 && !isLight(luma_.line(top - 1)[eye]))
            top--;
        while (bottom < luma_.height && !isLight(luma_.line(bottom)[eye]))
            bottom++;
        // An eye much higher than wide belongs to something else. One pixel more is allowed for
        // rounding.
        if (bottom - top > 2 * cell + 1)
            return {};

        // Pictures are not scaled alike in both directions.
        for (float ratio : {1.0F, 0.96F, 1.04F, 0.92F, 1.08F, 0.88F, 1.12F}) {
            // The sampling has to hit the right cells as far as six rows below the eyes, so
            // several heights are tried, the likeliest first; fixed cells, symmetry and check bits
            // tell which one fits.
            float height = cell * ratio;
            Grid grid = {left - cell, (top + bottom) / 2.0F - 3.5F * height, cell, height};
            if (auto face = readCells(grid))
                return face;
        }
        return {};
    }

    std::optional<FoundFace> readCells(const Grid &grid) const
    {
        float right = grid.left + cells * grid.cellWidth;
        float bottom = grid.top + cells * grid.cellHeight;
        // The middles of the outermost cells must lie in the picture, since those are the points
        // read below. The tile's edge itself may stick out by less than half a cell.
        if (grid.left + grid.cellWidth / 2 < 0 || grid.top + grid.cellHeight / 2 < 0 ||
            right - grid.cellWidth / 2 >= luma_.width ||
            bottom - grid.cellHeight / 2 >= luma_.height)
            return {};
        u32 bits = 0;
        for (u32 row = 0; row < cells; row++) {
            const u8 *line = luma_.line(grid.top + (row + 0.5F) * grid.cellHeight);
            auto isCellLight = [&](u32 column) {
                return isLight(line[u32(grid.left + (column + 0.5F) * grid.cellWidth)]);
            };
            for (u32 column = 0; column < cells / 2; column++) {
                bool isOne = isCellLight(column);
                char kind = pattern[row][column];
                // Both halves must agree, and cells that are no bits must have their fixed
                // brightness. The first cell that fails ends the attempt.
                if (isOne != isCellLight(cells - 1 - column) ||
                    (kind != 'b' && isOne != (kind == '.')))
                    return {};
                if (kind == 'b')
                    bits = bits << 1 | isOne;
            }
        }
        u32 data = bits >> checkBits;
        // The last 8 bits read are the check. The data above them is 16 bits of identity, then
        // live, then mask, as paintFace packs them.
        if ((bits & 0xFF) != checkOf(data))
            return {};
        NORM_RECT rect = {grid.left / luma_.width, grid.top / luma_.height,
                          (right - grid.left) / luma_.width, (bottom - grid.top) / luma_.height};
        return FoundFace{rect, u16(data >> 2), (data & 2) != 0, (data & 1) != 0};
    }

    static constexpr float smallestCell = 1.5F;

    // Refers to the caller's plane, which must outlive the search.
    const Plane &luma_;
    const u8 *line_ = nullptr;
    std::vector<u32> edges_;
    std::vector<FoundFace> found_;
};

} // namespace

void paintFace(const FaceTile &face, const std::function<void(const Region &, u8 luma)> &fill)
{
    // Identity 5, live and without a mask gives 5 << 2 | 1 << 1 = 22. The helmet is not among the
    // bits, so findFaces cannot report it.
    u32 data = face.identity << 2 | face.isLive << 1 | face.hasMask;
    u32 bits = data << checkBits | checkOf(data);
    u32 bit = dataBits + checkBits;
    // Multiplying before dividing spreads the remainder, so neighbouring cells meet without gaps.
    // With size 85 the edges are 0, 8, 17, 25 and so on up to 85.
    auto edge = [&](u32 cell) { return cell * face.size / cells; };

    for (u32 row = 0; row < cells; row++) {
        for (u32 column = 0; column < cells / 2; column++) {
            char kind = pattern[row][column];
            // Bits are used up from the highest, row by row, in the order in which readCells
            // collects them.
            bool isLight = kind == 'b' ? bits >> --bit & 1 : kind == '.';
            for (u32 x : {column, cells - 1 - column})
                fill({face.x + edge(x), face.y + edge(row), edge(x + 1) - edge(x),
                      edge(row + 1) - edge(row)},
                     isLight ? light : dark);
        }
    }
    if (face.hasHelmet) {
        u32 band = face.size / 4;
        fill({face.x, face.y - band, face.size, band}, dark);
        fill({face.x, face.y - 2 * band, face.size, band}, light);
    }
}

void paintFace(const FaceTile &face, const Plane &luma)
{
    paintFace(face, [&](const Region &region, u8 value) {
        for (u32 y = region.y; y < region.y + region.height; y++)
            memset(luma.line(y) + region.x, value, region.width);
    });
}

std::vector<FoundFace> findFaces(const Plane &luma)
{
    return Finder(luma).findAll();
}

std::optional<FoundFace> findFaceAt(const Plane &luma, const NORM_RECT &place)
{
    // The place may come from anywhere: what is no number ends at the picture's edge, too.
    auto pixel = [](float part, u32 size) -> u32 {
        // With NaN the comparison in std::min fails and its first argument, 1, comes back. The
        // order of the arguments matters here.
        return std::max(0.0F, std::min(1.0F, part)) * size;
    };
    // The search window has the place's middle and twice its width and height, cut at the
    // picture's edges. For x = 0.5 and w = 0.25 in 800 pixels it goes from 300 to 700.
    u32 left = pixel(place.x - place.w / 2, luma.width);
    u32 top = pixel(place.y - place.h / 2, luma.height);
    // A negative width or height would put the end before the start and make the unsigned size
    // below wrap; so the window is empty instead, and nothing is found in it.
    u32 right = std::max(left, pixel(place.x + place.w * 1.5F, luma.width));
    u32 bottom = std::max(top, pixel(place.y + place.h * 1.5F, luma.height));
    Plane around = {luma.line(top) + left, right - left, bottom - top, luma.stride, 1};

    std::optional<FoundFace> nearest;
    float shortest = 0;
    for (FoundFace &face : findFaces(around)) {
        NORM_RECT &rect = face.rect;
        // From fractions of the window to fractions of the whole picture, in which the place is
        // given.
        rect = {(left + rect.x * around.width) / luma.width,
                (top + rect.y * around.height) / luma.height, rect.w * around.width / luma.width,
                rect.h * around.height / luma.height};
        // Distance between the two middles, in fractions of the picture and not in pixels. Of two
        // tiles equally near, the one found first stays.
        float distance = std::hypot(rect.x + rect.w / 2 - place.x - place.w / 2,
                                    rect.y + rect.h / 2 - place.y - place.h / 2);
        if (!nearest || distance < shortest) {
            nearest = face;
            shortest = distance;
        }
    }
    return nearest;
}

} // namespace board
