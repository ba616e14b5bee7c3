// Talk that has piled up on its way to the speaker. Who speaks and who plays run at the same speed:
// what waits once, in a ring or in the output, would delay all that follows for good.
//
//     backlog.look(waiting);
//     while (takeFrame())
//         if (!backlog.dropsFrame())
//             return play();
#pragma once

#include "dsp/types.h"

namespace dsp {

class Backlog {
public:
    /**
     * Tells for how many milliseconds there is sound in front of what comes next. When that has
     * been too much for a second, it is dropped, but for what late packets turn out to need. Coded
     * talk comes in bursts: the least of that time counts.
     */
    void look(u32 waiting);
    /** Something else is heard, so many milliseconds more: what comes until then is dropped. */
    void giveUp(u32 ahead) { excess_ = ahead; }
    /** Whether the next frame is dropped. */
    bool dropsFrame();

private:
    // In milliseconds.
    u32 excess_ = 0;      // that is to be dropped
    u32 least_ = ~0U;     // of what was too much
    u32 goodTime_ = 0;    // when there was not too much
    u32 dropped_ = 0;     // by the last drop, until the speaker has missed it
    u32 reserve_ = 0;     // that late packets need: it may wait
    bool wasGood_ = true; // since the last drop: a host that always fills its ring loses no more
};

} // namespace dsp
