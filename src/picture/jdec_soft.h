// JPEG decoding without the SoC's decoder unit, for the picture decoder: any number of threads,
// each into its own buffer. Only a 4:2:0 picture gets by with a buffer of its own size.
#pragma once

#include "dsp/types.h"
#include "platform/frame.h"
#include "soc/jpeg_library.h"

extern "C" {
i32 Jdec_drvSoftJpgProc(const SAL_FRAME_BUF *pPic, SAL_FRAME_BUF *pOut);

/** Plans where the library writes in the output buffer, and clears that part of it. */
i32 Jdec_drvJpgBuf(QJAJPGD_IMAGE_INFO *pInfo, u8 *buf, u32 bufLen, QJAJPGD_OUTPUT *pOutRec,
                   void *pPlanes);
i32 Jdec_drvMallocMemTab(void *pBase[], const QJAJPGD_MEM_TAB pMemTab[], u32 count);
void Jdec_drvFreeMemTab(void *pBase[], const QJAJPGD_MEM_TAB pMemTab[], u32 count);
}

namespace dsp {

/**
 * The room that the output buffer needs for a JPEG, which is more than its NV12 for most. Headers
 * of small files can ask for gigabytes. 0 when the file is none.
 */
u64 jpegRoom(const SAL_FRAME_BUF &picture, u32 align = 2);

} // namespace dsp
