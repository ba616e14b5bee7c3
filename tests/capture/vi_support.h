// A parameter block and the camera abilities of a chosen board, for tests of single layers.
#pragma once

#include "capture/camera_abilities.h"
#include "system/init_para.h"

/** Makes the parameter block that of a board with so many capture devices. */
inline DSP_INIT_PARA &useBoard(u32 boardType, u32 deviceCount)
{
    static DSP_INIT_PARA *block;
    SystemPrm_initDspPara(&block, nullptr);
    block->boardType = boardType;
    block->uiViChn = deviceCount;
    return *block;
}
