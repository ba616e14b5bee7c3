#include "analytics/ocr_drv.h"

i32 Ocr_tskInit()
{
    return Ocr_drvInit();
}

i32 Ocr_CmdStart(u32, const OCR_PARAM *param)
{
    return Ocr_drvStart(param);
}

i32 Ocr_CmdSetPrm(u32, const OCR_PARAM *param)
{
    return Ocr_drvSetPrm(param);
}

i32 Ocr_CmdStop(u32, const OCR_PARAM *param)
{
    Ocr_drvStop(param); // a source that there is not has stopped, too
    return 0;
}

// Pictures are saved by the debug command alone.

i32 Ocr_CmdStartSaveYUV()
{
    return 0;
}

i32 Ocr_CmdStoptSaveYUV()
{
    return 0;
}

const char *Ocr_tskGetFuncitonList()
{
    return " ocr info save log ";
}
