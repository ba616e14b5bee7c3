// The host's side of the streams: starts them, and takes what the library has written into the
// pools before it is lost.
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "dsp/dsp.h"

class Streams {
public:
    /**
     * Asks for the rings of a main and a sub stream for each camera, before HOST_CMD_DSP_INIT. With
     * a folder the streams are kept there: recordings of the main streams, the sub streams as sent.
     */
    Streams(DSP_INIT_PARA &para, const std::string &folder);

    void start(u32 chan);
    void stop(u32 chan);

    /** Reads everything that is new. A terminal would send the live streams over the network. */
    void drain();

    void print(double seconds) const;

private:
    static constexpr u32 streamCount = 2;

    struct Reader {
        u32 readIdx = 0; // in the live ring
        u32 frames = 0;
        u64 bytes = 0;
        std::string path;
        FILE *file = nullptr;
    };

    DSP_INIT_PARA &para_;
    std::string folder_;
    Reader readers_[DSP_MAX_CHN][streamCount];
};
