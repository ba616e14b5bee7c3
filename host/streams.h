// The host's side of the stream pools: takes what the encoders have written, before it is lost.
#pragma once

#include "dsp/dsp.h"

class Streams {
public:
    /** Asks for a ring for every stream of every camera; before HOST_CMD_DSP_INIT. */
    explicit Streams(DSP_INIT_PARA &para);

    /** Reads everything that is new. An example only counts it; a terminal sends and stores it. */
    void drain();

    void printRings() const;
    void printTotals() const;

private:
    struct Reader {
        u32 readIdx = 0;
        u64 liveBytes = 0;
        u64 recordBytes = 0;
    };

    void drainLive(NET_POOL_INFO &pool, Reader &reader);
    void drainRecording(REC_POOL_INFO &pool, Reader &reader);

    DSP_INIT_PARA &para_;
    Reader readers_[DSP_STREAM_CNT][DSP_MAX_CHN];
};
