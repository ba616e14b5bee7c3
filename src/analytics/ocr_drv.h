// Reads the text in the middle of the cameras' pictures, once a second. No host command starts it.
#pragma once

#include "dsp/types.h"

enum OCR_SRC : u32 { OCR_SRC_VISIBLE, OCR_SRC_USB, OCR_SRC_MAX };

struct OCR_PARAM {
    u32 srcCam; // OCR_SRC
};

extern "C" {
i32 Ocr_tskInit();                                  // kept for its name
i32 Ocr_CmdStart(u32 cmd, const OCR_PARAM *param);  // kept for its name
i32 Ocr_CmdSetPrm(u32 cmd, const OCR_PARAM *param); // kept for its name
i32 Ocr_CmdStop(u32 cmd, const OCR_PARAM *param);   // kept for its name
i32 Ocr_CmdStartSaveYUV();                          // kept for its name
i32 Ocr_CmdStoptSaveYUV();                          // kept for its name

i32 Ocr_drvInit();
i32 Ocr_drvStart(const OCR_PARAM *param); // without a record: the visible camera
i32 Ocr_drvStop(const OCR_PARAM *param);
i32 Ocr_drvSetPrm(const OCR_PARAM *param); // nothing to set

i32 Ocr_drvProcProcess(char *text);   // kept for its name
void Ocr_drvHelpInfo();               // kept for its name
const char *Ocr_tskGetFuncitonList(); // kept for its name
}
