// What the consumers of all cameras have on loan: equal numbers before and after a piece of work
// show that everything came back.
#pragma once

#include "vproc/dup_drv.h"

template <typename Count>
u32 sumOfDistribution(Count count)
{
    u32 sum = 0;
    for (u32 i = 0; i < DUP_MAX_OBJ; i++)
        if (const DUP_MOD_PRM *mod = dsp::dupObject(i).pstModPrm)
            sum += count(*mod);
    return sum;
}

inline u32 lentChannels()
{
    return sumOfDistribution([](const DUP_MOD_PRM &mod) { return mod.ChanBeUsedNum; });
}

inline u32 lentPictures()
{
    return sumOfDistribution([](const DUP_MOD_PRM &mod) {
        u32 sum = 0;
        for (const DUP_HAL_CHN &chn : mod.hal.prm->chn)
            sum += chn.usedMask != 0;
        return sum;
    });
}
