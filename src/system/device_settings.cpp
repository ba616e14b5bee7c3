// The board's defaults for displays, decoding, audio and encoding. InitDspSys calls those of
// decoding and audio; the others are for hosts.
#include "system/device_settings.h"

#include "platform/log.h"
#include "system/board_set.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "device_class");

using dsp::BoardSet;

namespace {

struct Panel {
    BoardSet boards;
    u32 width;
    u32 height;
    u32 frameRate;
};

constexpr Panel panels[] = {
    {{40, 108, 119, 129, 130}, 600, 1024, 60},
    {{100, 106, 118, 126, 127}, 480, 272, 60},
    {{125, 128}, 1024, 600, 60},
    {{131}, 704, 576, 30},
};

} // namespace

i32 BoardTypeParse_InitDispPrm()
{
    DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    DISP_DEV_PRM &display = para->dispDevPrm[0];
    para->dispDevCnt = 1;
    display.present = 1;
    display.chnCnt = 1;
    display.eVoDev = 0;
    display.frameRate = 60;
    for (const Panel &panel : panels) {
        if (!panel.boards.contains(para->boardType))
            continue;
        display.width = panel.width;
        display.height = panel.height;
        display.frameRate = panel.frameRate;
        return 0;
    }
    if (para->boardType != 107)
        LOG_ERROR("you read cpld please init disp prm");
    return 0;
}

i32 BoardTypeParse_InitDecPrm()
{
    static constexpr BoardSet decoding = {40,  100, 106, 107, 108, 118, 121, 122,
                                          124, 125, 126, 127, 128, 129, 131};
    DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    para->decChnCnt = decoding.contains(para->boardType) ? 1 : 0;
    return 0;
}

i32 BoardTypeParse_InitAudPrm()
{
    SystemPrm_getDspInitPara()->audioAttr = {1, 1, 0, 1};
    return 0;
}

i32 BoardTypeParse_InitVencPrm()
{
    static constexpr BoardSet threeCameras = {40, 129};
    DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (threeCameras.contains(para->boardType))
        para->encChnCnt = 3;
    else
        para->encChnCnt = para->boardType == 107 ? 0 : 2;
    return 0;
}
