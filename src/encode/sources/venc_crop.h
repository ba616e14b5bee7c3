// Which part of the camera's picture a stream shows: the host's region, or the cut that brings a
// landscape stream out of an upright picture. Called when a stream's source or size changes.
#pragma once

#include "dsp/encode.h"
#include "encode/venc_prm.h"

struct VENC_CHN;
struct VENC_ROUTE;

/** The host's region, in pixels of the delivered picture. */
struct VENC_CROP {
    u32 enable;
    u32 x;
    u32 y;
    u32 width;
    u32 height;
};

/** What a stream shows of its source's pictures. */
struct VENC_VIEW {
    u32 width; // of the source's pictures
    u32 height;
    VENC_CROP part; // in them
    u32 turn;       // how often the part is then turned, clockwise by 90 degrees
};

extern "C" {
/** 0 when the camera's picture has another size than the capture rectangle; sets the crop. */
i32 Venc_drvIsNeedCropFromSrc(VENC_CHN *chn);

/** Shown by the streams of a route; those that the encoder is bound to only keep it. */
i32 Venc_drvSetRegionFromSrc(VENC_CHN *chn, const VENC_ROI_RECT *roi);

/** Cuts the pictures of the channel's frame distribution. With applyFlag 0 it stands afterwards. */
i32 Venc_drvSetEncCrop(VENC_CHN *chn, const VENC_CHN_PRM *size, u32 applyFlag, u32 allowRotCrop);

/** Scales and cuts a route's pictures for one of its streams. */
i32 Venc_drvSetEncScalingAndCrop(VENC_ROUTE *route, VENC_CHN *chn);
}

namespace dsp {

/** For overlays: where the scene stands in a stream of the visible camera. */
bool findView(const VENC_CHN &chn, VENC_VIEW &view);

/** The part of the camera's upright picture that a stream shows. */
NORM_RECT findShownPart(const VENC_CHN &chn);

} // namespace dsp
