/*
 * Sets up the face engine for pictures and runs it on the one in frames[0]. Dfr_drvImageEngInit
 * registers Dfr_ImageBuildModuleMsg, and Dfr_ImageDFR then passes the buffer to the engine, whose
 * callback writes the answer into that same buffer. The two frames belong to all buffers together,
 * so they hold the work of one picture at a time.
 */
#include "face/pictures/picture_engine.h"

#include <cstring>
#include <iterator>

#include "face/dfr_start.h"
#include "platform/log.h"
#include "platform/media_memory.h"

LOG_SOURCE("DSP", "dfr_imageBm");

namespace {

/** The picture, and one for a helmet. All buffers use them in turn. */
SAL_FRAME_BUF frames[2];

i32 Dfr_ImageBuildModuleMsg(u32 kind, DfrEngBuffer *buffer, const DFR_ENG_RESULT *result)
{
    if (!buffer || !result) {
        LOG_ERROR("prm error ! %p, %d, %p", buffer, kind, result);
        return -1;
    }
    // Holds because Dfr_ImageDFR gives the engine a BmBufInfo as its buffer.
    auto &buf = static_cast<BmBufInfo &>(*buffer);
    switch (kind) {
    case DFR_ENG_FEAT:
        // A bad feature is only logged here. It is stored like a good one, so that the caller
        // finds its status.
        if (result->status != 0 || result->featureLen == 0)
            LOG_INFO("featlen %d not ok 0x%x!", result->featureLen, result->status);
        [[fallthrough]];
    case DFR_ENG_LMS:
        buf.answer = *result;
        return 0;
    case DFR_ENG_HELMET:
        // A tie counts as no helmet: 0.5 against 0.5 gives 0.
        buf.helmet = result->helmet > result->noHelmet;
        return 0;
    default:
        LOG_ERROR("cbType:%d error !", kind);
        return -1;
    }
}

} // namespace

i32 Dfr_drvImageEngInit()
{
    constexpr DFR_SIZE sizes[] = {{BM_FRAME_SIDE, BM_FRAME_SIDE}, {32, 32}};
    if (Dfr_drvCreateHal() != 0)
        return -1;
    for (u32 i = 0; i < std::size(frames); i++) {
        // Kept from an earlier call, as this runs for each picture that is read.
        if (frames[i].virAddr[0])
            continue;
        if (DfrHal_PhyAllocBuf(&frames[i], &sizes[i], DFR_ALLOC_MEDIA) != 0) {
            LOG_ERROR("DfrHal_PhyAllocBuf fail,idx = %d,w = %u h= %u!", i, sizes[i].width,
                      sizes[i].height);
            return -1;
        }
    }
    for (u32 procType : {DFR_PROC_PICTURE, DFR_PROC_PICTURE_HELMET})
        DfrHal_RegisterCallback(Dfr_ImageBuildModuleMsg, procType);
    return 0;
}

void dsp::lendEngineFrames(BmBufInfo &buf)
{
    buf.frames[0] = &frames[0];
    buf.frames[1] = &frames[1];
}

void dsp::copyPicture(const SAL_FRAME_BUF &from, SAL_FRAME_BUF &to)
{
    // Must come first, because the copy takes its length from the layout set here.
    HAL_salBuffUpdateStruct(&to, from.width, from.height, 4);
    memcpy(to.virAddr[0], from.virAddr[0], to.bufLen);
    HAL_memFlushCache(to.virAddr[0], to.bufLen);
}

i32 Dfr_ImageDFR(BmBufInfo *buf, u32 procMode)
{
    const SAL_FRAME_BUF &picture = *buf->frames[0];
    if (picture.width == 0 || picture.height == 0) {
        LOG_ERROR("dfr proc param null w = %d, h = %d", picture.width, picture.height);
        return -1;
    }
    buf->procMode = procMode;
    buf->answer = {};
    // Preset to a failure, so that a run without an answer isn't taken for a success.
    buf->answer.status = -1;
    const DfrHalProcPrm prm = {picture.width, picture.height, DFR_PROC_PICTURE, buf};
    if (i32 status = DfrHal_Process(&prm, DFR_HAL_TRY_FOREVER)) {
        LOG_ERROR("error: DfrHal_Process failed, return 0x%x", status);
        return -1;
    }
    return 0;
}
