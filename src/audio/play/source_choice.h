// Which of a channel's active sounds is heard: the most important one.
#pragma once

#include <span>

#include "audio/audio_status.h"
#include "audio/play/down_line.h"

extern "C" {
/** The next frame that the channel plays, as AUDIO_GET_DATA. */
i32 Audio_drvGetPlayData(u32 chan, void **data, u32 *len, u32 *sampleRate);
}

namespace dsp {

struct PlaySource {
    AUDIO_CUR_SOURCE number;
    AUDIO_MIX_SOURCE mixSource;
    const char *name;
    bool (*isActive)(const AUDIO_DNLINE_CHN &line);
    AUDIO_GET_DATA getData;
    i32 (*giveUp)(u32 chan); // drops what others drown; NULL: this sound waits
    bool isLive;             // others drown it also while they have no frame
};

/** All sources, the most important first. */
extern const std::span<const PlaySource> playSources;

/** Whether the channel has any sound to play, or waits for some. */
bool hasPlaySource(u32 chan);

/** Lets all sources but one or two go on unheard. `isHeard`: these have given a frame. */
void giveUpOthers(u32 chan, const PlaySource *first, const PlaySource *second, bool isHeard);

} // namespace dsp
