// Gathers the faces and motion that the analysis packets of a stream tell. Called by the packer of
// these packets.
#include <algorithm>
#include <cstdio>
#include <cstring>

#include "analytics/md_drv.h"
#include "face/dfr_drv.h"
#include "pack/analysis_result.h"
#include "platform/log.h"
#include "platform/text.h"

LOG_SOURCE("DSP", "vca_privInfo_conver");

namespace {

constexpr u32 cameraCount = 2;
constexpr u32 faceColour = 0xFFF74F;
constexpr u32 markedFaceColour = 0xFF0000;
constexpr u32 motionColour = 0x00FF00;

PRIV_FACE_ENTRY describeFace(const NORM_RECT &rect, const DFR_FACE_DETAIL &detail)
{
    PRIV_FACE_ENTRY face = {};
    face.kind = PRIV_KIND_FACE;
    face.color = detail.colorFlag ? markedFaceColour : faceColour;
    face.rect = rect;
    snprintf(face.text, sizeof(face.text),
             "pitch:%.1f yaw:%.1f;roll:%.1f eyedis:%.1f;luma:%d similar:%.1f;ret:%s;",
             static_cast<double>(detail.pitch), static_cast<double>(detail.yaw),
             static_cast<double>(detail.roll), static_cast<double>(detail.eyedis), detail.luma,
             static_cast<double>(detail.similar), detail.retFlag ? "Fail" : "Ok");
    return face;
}

} // namespace

i32 Priv_HalGetPrivOut(u32 chan, PRIV_PROCESS_OUT *out)
{
    if (!out) {
        LOG_ERROR("pstOut is NULL");
        return -1;
    }
    if (chan >= cameraCount) {
        LOG_ERROR("chn(%u) is large(%u)!", chan, cameraCount);
        return -1;
    }
    DFR_FACE_PRM faces = {}; // what the face module does not know reads as 0
    if (Dfr_askGetFacePrm(&faces) < 0)
        return -1;
    out->faceNum = 0;
    for (u32 i = 0; i < std::min(faces.faceNum, DFR_FACE_PRM_MAX); i++) {
        const NORM_RECT &rect = faces.rects[i];
        if (rect.w > 0 && rect.h > 0) // else it is too small for the host
            out->face[out->faceNum++] = describeFace(rect, faces.details[i]);
    }

    MD_RET_PRM motion = {};
    ZorMd_drvGetMdRetPrm(&motion);
    out->mdNum = std::min(motion.count, PRIV_MD_MAX);
    std::copy_n(motion.rects, out->mdNum, out->mdRect);
    out->mdKind = PRIV_KIND_MOTION;
    out->mdColor = motionColour;
    memcpy(out->mdHead, motion.values, sizeof(out->mdHead));
    dsp::copyText(out->mdType, motion.type);
    return 0;
}
