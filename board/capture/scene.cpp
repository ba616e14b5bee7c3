// The painter of the simulated cameras' pictures.
#include "board/capture/scene.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "board/capture/control.h"
#include "board/capture/scene_code.h"
#include "board/device/scene_file.h"
#include "picture/colour_pixel.h"

namespace board {
namespace {

// With luma alone, a colour is grey.
struct Colour {
    u8 luma;
    u8 blue = dsp::neutralChroma;
    u8 red = dsp::neutralChroma;
};

constexpr Colour bars[] = {{180, 128, 128}, {162, 44, 142}, {131, 156, 44}, {112, 72, 58},
                           {84, 184, 198},  {65, 100, 212}, {35, 212, 114}, {16, 128, 128}};
constexpr Colour black = {16};
constexpr Colour squareColour = {235};
constexpr u32 squareSize = 96;
constexpr u32 squareStep = 8; // pixels for each frame

constexpr u32 timeBits = 32;
// The two lumas lie on either side of 127, the limit by which shownTime tells the bits apart.
constexpr Colour timeOne = {224};
constexpr Colour timeZero = {32};

// The lock guards all other members. An empty list of faces means no faces, whereas no list means
// those of the scene file; code makes the same difference between an empty one and none.
struct Scene {
    std::mutex lock;
    bool isMoving = true;
    bool isTimeShown = true;
    u32 infraredShift = 44;                     // a distance of 0.9 m in the factory's calibration
    std::optional<std::vector<FaceTile>> faces; // none: those of the scene file
    std::optional<PaintedCode> code;
    std::vector<u8> picture; // NV12 in place of bars and square
    u32 pictureWidth = 0;
    u32 pictureHeight = 0;
};

// Threads outlive main: the scene is never destroyed.
Scene &scene = *new Scene;

/** Paints upright regions into a camera's picture, which is turned back by the camera's turn. */
class Painter {
public:
    Painter(const Picture &picture, const CameraView &view) : picture_(picture), view_(view) {}

    // Size of the upright picture: an odd number of quarter turns swaps the sides.
    u32 width() const { return view_.turn & 1 ? picture_.height : picture_.width; }
    u32 height() const { return view_.turn & 1 ? picture_.width : picture_.height; }

    /** What leaves the picture at the right or at the bottom is cut off. */
    void fill(Region region, Colour colour) const
    {
        // The corner is limited first, so that the subtractions for width and height cannot wrap.
        // A corner beyond the picture, such as one that wrapped below 0, leaves an empty region.
        region.x = std::min(region.x, width());
        region.y = std::min(region.y, height());
        region.width = std::min(region.width, width() - region.x);
        region.height = std::min(region.height, height() - region.y);
        // Cutting must come before turning: toCamera subtracts the region from the upright size
        // and needs it to lie inside.
        region = toCamera(region);

        const Plane &luma = picture_.planes[0];
        for (u32 y = region.y; y < region.y + region.height; y++)
            memset(luma.line(y) + region.x, colour.luma, region.width);

        if (view_.isInfrared)
            colour = {colour.luma};
        const Plane &chroma = picture_.planes[1];
        // NV12 keeps blue before red in memory, which is the low byte first in a little-endian
        // u16.
        u16 pair = colour.blue | colour.red << 8;
        // One chroma pair covers 2 x 2 pixels and goes to the region that holds its first pixel.
        // Start and end are rounded alike, so neighbours neither overlap nor leave a gap: x = 3
        // with width 4 takes pairs 2 and 3.
        u32 left = (region.x + 1) / 2;
        u32 right = std::min((region.x + region.width + 1) / 2, chroma.width);
        u32 bottom = std::min((region.y + region.height + 1) / 2, chroma.height);
        for (u32 y = (region.y + 1) / 2; y < bottom; y++) {
            auto *line = reinterpret_cast<u16 *>(chroma.line(y));
            // At an odd right edge the limited end can lie before the start; std::max makes that
            // an empty range.
            std::fill(line + left, line + std::max(left, right), pair);
        }
    }

    /** Where an upright region lies in the camera's picture. */
    Region toCamera(const Region &region) const
    {
        // Take a camera picture of 1920 x 1080 with turn 1, upright 1080 x 1920. The region {0, 0,
        // 100, 50} has 980 pixels to its right and becomes {0, 980, 50, 100}, the lower left
        // corner of the camera's picture.
        u32 fromRight = width() - region.x - region.width;
        u32 fromBottom = height() - region.y - region.height;
        switch (view_.turn & 3) {
        case 1:
            return {region.y, fromRight, region.height, region.width};
        case 2:
            return {fromRight, fromBottom, region.width, region.height};
        case 3:
            return {fromBottom, region.x, region.height, region.width};
        default:
            return region;
        }
    }

private:
    const Picture &picture_;
    const CameraView &view_;
};

// Indexed by the view's turn: the turn that undoes it, so that one quarter forward needs three
// more.
constexpr u32 turnsBack[] = {0, SOC_TURN_270, SOC_TURN_180, SOC_TURN_90};

/** A test's own picture, stretched over the scene. */
void paintPicture(const Painter &painter, const Picture &picture, const CameraView &view, u32 shift)
{
    // Points into the scene's own bytes, so scene.lock must be held until the drawing is done. The
    // bytes must hold a whole NV12 picture of the given size.
    Picture own = pictureOver(scene.picture.data(), scene.pictureWidth, scene.pictureHeight);
    PictureMap map(own.width, own.height);
    map.scale(painter.width(), painter.height());
    // Moving the picture to the right pushes its last columns out, so they are cut off before the
    // turn, while sizes still count upright. The shift must not exceed the upright width, or the
    // subtraction wraps.
    map.crop({0, 0, painter.width() - shift, painter.height()});
    map.turn(turnsBack[view.turn & 3]);
    Region place = painter.toCamera({shift, 0, painter.width() - shift, painter.height()});
    map.draw(own, picture, place.x, place.y);
    painter.fill({0, 0, shift, painter.height()}, black);
    // The test's picture brings its own colours, which an infrared camera does not show.
    if (view.isInfrared)
        for (u32 y = 0; y < picture.planes[1].height; y++)
            memset(picture.planes[1].line(y), dsp::neutralChroma, picture.width);
}

void paintBars(const Painter &painter, u64 frame, u32 shift)
{
    constexpr u32 count = std::size(bars);
    for (u32 i = 0; i < count; i++) {
        // The first bar starts at 0 whatever the shift, so no gap opens at the left. With width
        // 1920 and shift 44 it covers 0 to 284, the second 284 to 524, and the last is cut at
        // 1920.
        u32 left = i == 0 ? 0 : i * painter.width() / count + shift;
        u32 right = (i + 1) * painter.width() / count + shift;
        painter.fill({left, 0, right - left, painter.height()}, bars[i]);
    }
    // The square starts again at the left after width / 8 frames, which is 240 for a width of
    // 1920.
    u32 step = scene.isMoving ? frame * squareStep % painter.width() : 0;
    u32 top = painter.height() * 5 / 6 - squareSize / 2;
    painter.fill({step + shift, top, squareSize, squareSize}, squareColour);
}

/** The frame's time in milliseconds, one square for each bit; the same place for every camera. */
void paintTime(const Painter &painter, u32 milliseconds)
{
    // The highest bit comes first. With width 1920 each bit is a square of 60 pixels.
    for (u32 i = 0; i < timeBits; i++) {
        u32 left = i * painter.width() / timeBits;
        u32 right = (i + 1) * painter.width() / timeBits;
        bool isOne = milliseconds >> (timeBits - 1 - i) & 1;
        painter.fill({left, 0, right - left, right - left}, isOne ? timeOne : timeZero);
    }
}

} // namespace

// Later layers cover earlier ones: background, faces, code, and the time last, so that it stays
// readable. The lock is held throughout, so settings change between pictures and not within one.
void paintScene(const Picture &picture, u64 frame, u64 timeUs, const CameraView &view)
{
    Painter painter(picture, view);
    std::lock_guard guard(scene.lock);
    u32 shift = view.isInfrared ? scene.infraredShift : 0;
    if (scene.picture.empty())
        paintBars(painter, frame, shift);
    else
        paintPicture(painter, picture, view, shift);
    // Each face is copied, so the shift does not change the stored setting.
    for (FaceTile face : scene.faces ? *scene.faces : sceneFile().faces) {
        face.x += shift;
        paintFace(face, [&](const Region &region, u8 luma) { painter.fill(region, {luma}); });
    }
    // The file's code is worked out for the upright size of the first picture painted and then
    // kept. An empty result is kept as well, so the work is not repeated.
    if (!scene.code)
        scene.code = paintFileCode(painter.width(), painter.height());
    for (const auto &[region, luma] : *scene.code)
        painter.fill({region.x + shift, region.y, region.width, region.height}, {luma});
    // Milliseconds are cut to 32 bits, so the time shown starts again at 0 after about 49.7 days.
    if (scene.isTimeShown)
        paintTime(painter, timeUs / 1000);
}

void setSquareMoving(bool isMoving)
{
    std::lock_guard guard(scene.lock);
    scene.isMoving = isMoving;
}

void setTimeShown(bool isShown)
{
    std::lock_guard guard(scene.lock);
    scene.isTimeShown = isShown;
}

void setCode(std::optional<SceneCode> code)
{
    // Drawn before the lock is taken, so cameras can go on painting meanwhile. No code is stored
    // as an empty one, which also keeps paintScene from turning to the scene file's.
    PaintedCode painted = code ? paintCode(*code) : PaintedCode();
    std::lock_guard guard(scene.lock);
    scene.code = std::move(painted);
}

void setInfraredShift(u32 pixels)
{
    std::lock_guard guard(scene.lock);
    scene.infraredShift = pixels;
}

void setFaces(std::vector<FaceTile> faces)
{
    std::lock_guard guard(scene.lock);
    scene.faces = std::move(faces);
}

void setScenePicture(std::vector<u8> nv12, u32 width, u32 height)
{
    // Bytes and size change under one lock: paintPicture must not see new bytes with the old size.
    std::lock_guard guard(scene.lock);
    scene.picture = std::move(nv12);
    scene.pictureWidth = width;
    scene.pictureHeight = height;
}

u32 shownTime(const u8 *luma, u32 width, u32 height, u32 stride)
{
    // In the middle of the cells of an upright picture, whether it is wide or high.
    const u8 *line = luma + size_t(height / 114) * stride;
    u32 milliseconds = 0;
    for (u32 i = 0; i < timeBits; i++)
        milliseconds = milliseconds << 1 | (line[(2 * i + 1) * width / (2 * timeBits)] > 127);
    return milliseconds;
}

} // namespace board
