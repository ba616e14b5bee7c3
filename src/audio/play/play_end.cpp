#include "audio/play/play_end.h"

#include "system/callback.h"

i32 dsp::tellPlayEnd(u32 chan, u32 fileID, u32 playEnd, AUDIO_PLAY_SOURCE source)
{
    DSP_CB_INFO info = {};
    info.channel = chan;
    info.type = STREAM_ELEMENT_AUDIO_PLAY_END;
    AUDIO_PLAY_END_INFO end = {};
    end.fileID = fileID;
    end.playEnd = playEnd;
    end.playSource = source;
    return SystemPrm_cbFunProc(&info, &end, sizeof(end));
}
