// Makes each character white where the picture behind it is dark, else black.
#pragma once

#include "encode/jpeg_drv.h"
#include "encode/text/osd_ctrl.h"

extern "C" {
/** The size of the pictures that a channel's text goes into. */
i32 OSD_drvGetSrcRes(u32 osdChan, JPEG_SIZE *size);

/**
 * Lays a line out for its picture, and chooses the colours. `frame` shows what the camera sees: for
 * a snapshot it is the picture itself. When its luma is not mapped, the colours stay.
 */
i32 RefreshCharColor(u32 osdChan, const SAL_FRAME_BUF *frame, OSD_LINE_INFO *line);
}
