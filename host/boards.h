// What a host knows of the boards that it is made for: no command tells it.
#pragma once

#include <initializer_list>

#include "dsp/dsp.h"

/** Sensors that lie on their side give pictures that are higher than wide. */
inline bool hasHighPictures(const DSP_INIT_PARA &para)
{
    for (u32 board : {100, 108, 119, 130})
        if (para.boardType == board)
            return true;
    return false;
}

/** Panels that hang on their side: people see their width as height. */
inline bool hasTurnedPanel(const DSP_INIT_PARA &para)
{
    for (u32 board : {40, 100, 106, 118, 125, 126, 128, 129})
        if (para.boardType == board)
            return true;
    return false;
}

/** No snapshot there is larger than 432 x 768. */
inline bool takesSmallSnapshots(const DSP_INIT_PARA &para)
{
    return para.boardType == 124;
}

/** The others only play the sound of streams. */
inline bool showsStreams(const DSP_INIT_PARA &para)
{
    for (u32 board : {108, 129, 131})
        if (para.boardType == board)
            return true;
    return false;
}
