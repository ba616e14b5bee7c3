// Size, rotation and crop window of the pictures that each camera delivers, for every consumer of
// frames, and when the host has last changed what they show.
#pragma once

#include <cstddef>

#include "dsp/capture.h"
#include "platform/frame.h"

/** Kinds of cameras, equal to the ability VI_MODE_TYPE of a channel. */
enum CaptDevType : u32 {
    CAPT_DEV_VISIBLE,
    CAPT_DEV_INFRARED,
    CAPT_DEV_FIVE_MEGAPIXEL,
    CAPT_DEV_USB,
    CAPT_DEV_TYPES,
};

/** The crop window in pixels of the captured picture. */
struct CAPT_CROP_SCALE {
    u32 mode; // 0 no crop, 1 a rectangle or a centre offset
    u32 reserved1;
    u32 uiX;
    u32 uiY;
    u32 uiW;
    u32 uiH;
    u32 reserved6[8];
};
static_assert(sizeof(CAPT_CROP_SCALE) == 56);

struct VIDEO_MATRIX_INFO {
    u32 width; // as delivered, after the rotation
    u32 height;
    u32 rotation; // quarter turns
    u32 mirror;
    u32 captWidth; // as captured, before the rotation
    u32 captHeight;
    u32 dev_type;
    CAPT_CROP_SCALE crop;
};
static_assert(sizeof(VIDEO_MATRIX_INFO) == 84);
static_assert(offsetof(VIDEO_MATRIX_INFO, crop) == 28);

struct CAPT_RECT_SIZE {
    u32 width;
    u32 height;
};

extern "C" {
i32 Capt_drvGetSrcPicInfo(VIDEO_MATRIX_INFO *info); // the record of the dev_type set by the caller
i32 Capt_drvGetCropScaleInfo(CAPT_CROP_SCALE crops[2]);
i32 Capt_drvGetMaxRectInfo(CAPT_RECT_SIZE *rect);

i32 Capt_drvSetVideoRotate(u32 chan, u32 rotation);
i32 Capt_drvSetVideoOffset(u32 chan, const CAPT_CENTER_OFFSET *prm);
i32 Capt_drvSetVideoPrm(u32 chan, const CAPT_CROP_PRM *prm);
i32 Capt_drvCheckCropPrm(u32 width, u32 height, const CAPT_CROP_PRM *prm);
}

namespace dsp {

/** Puts every record to its start value. */
void initCaptureGeometry();

/** The record of one kind of camera; a failure is logged. */
bool readSource(VIDEO_MATRIX_INFO &source, u32 devType = CAPT_DEV_VISIBLE);

/** The size in which frame distribution has a camera's pictures: some boards turn them first. */
CAPT_RECT_SIZE deliveredSize(const VIDEO_MATRIX_INFO &source);

/**
 * Where a window in a picture of `size`, as far as it is inside, lies once that has made so many
 * quarter turns clockwise.
 */
SAL_CROP turnWindow(const SAL_CROP &window, const CAPT_RECT_SIZE &size, u32 turns);

/** The sensor lies on its side: its pictures are delivered upright. */
inline bool isTurnedUpright(const VIDEO_MATRIX_INFO &source)
{
    return source.rotation == 1 || source.rotation == 3;
}

/** Quarter turns that a picture of frame distribution still needs. */
u32 turnsToUpright(const VIDEO_MATRIX_INFO &source);

/** Held by whoever mirrors a camera's pictures or cuts another window out of them. */
class ViewChange {
public:
    ViewChange();
    ~ViewChange();
    ViewChange(const ViewChange &) = delete;
    ViewChange &operator=(const ViewChange &) = delete;
};

/**
 * Since when (hd_gettime_us) the cameras' pictures have shown what they show now. Later than any
 * picture while a change is under way.
 */
u64 viewSince();

} // namespace dsp
