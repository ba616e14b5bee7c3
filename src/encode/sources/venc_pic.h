// Pictures of the host in place of a camera's, or merged with it. Called by the host's commands.
#pragma once

#include "dsp/encode.h"
#include "encode/venc_drv.h"

extern "C" {
i32 Venc_drvSetInsertPic(VENC_CHN *chn, const VENC_USER_PIC *pic);
i32 Venc_drvInsertUserPic(u32 dev, u32 sub, VENC_CHN *chn, u32 type); // 1: the picture, else live

/** Starts a channel that stands for merged pictures. With the channel's end they are over. */
i32 Venc_drvFusionCreate(VENC_CHN *chn, const VENC_CHN_PRM *prm);
/**
 * `width`, `height` and `type` are the JPEG's, as Jdec_drvParse answers them; JPEG and picture fit
 * into the channel's buffers.
 */
i32 Venc_drvDecPicAndFusion(VENC_CHN *chn, const VENC_FUSION_PIC *pic, u32 width, u32 height,
                            u32 type);
}

namespace dsp {

/** What a channel shows next. From the host's pictures liveMode tells the way back. */
void chooseMode(VENC_CHN &chn, u32 mode);

/** A thread that gives the encoder the same picture at the stream's rate, while it is in `mode`. */
void feedPicture(VENC_CHN &chn, Worker &thread, VENC_DATA_MODE mode, void (*push)(VENC_CHN &chn));

} // namespace dsp
