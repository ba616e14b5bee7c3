#include "audio/stereo.h"

#include "platform/log.h"

LOG_SOURCE("DSP_VDEC", "audio_drv");

void Audio_drvDoub2Sign(const i16 *source, i16 *first, i16 *second, u32 n)
{
    if (!source || !first || !second) {
        LOG_ERROR("NULL CHECK ERROR");
        return;
    }
    for (u32 i = 0; i < n; i++) {
        first[i] = source[2 * i];
        second[i] = source[2 * i + 1];
    }
}
