// Frames of a film that have been read and wait for their turn: sound and its pictures can lie far
// apart. Used by the decode reader.
#pragma once

#include <deque>
#include <vector>

#include "playback/demux/demux.h"

namespace dsp {

struct WaitingFrame {
    DEM_BUF frame;
    std::vector<u8> data; // to which the frame points
    u32 readIdx;          // where it was read in the ring
    u64 number;           // how many were read before it
    u32 film;             // films can follow each other in the ring
    bool isFirst;         // of its kind in the film
};

/** Sorted by time, as far as they are pictures here and sound there. */
class WaitingFrames {
public:
    bool isEmpty() const { return frames_.empty(); }
    bool hasRoom(u32 length) const;
    /** Copies a frame that was read at `readIdx`. */
    void add(const DEM_BUF &frame, u32 readIdx);

    /** Whether what is still to be read comes later than the first one, or it can't wait for it. */
    bool isFirstDue() const;
    WaitingFrame takeFirst();

    /** Where the one was read that has waited longest. */
    u32 readIdx() const;

private:
    struct Medium {
        u32 timeMs; // of its last frame
        u32 film;
        bool hasBegun; // in this film
        u32 count;     // that wait
    };

    std::deque<WaitingFrame> frames_;
    Medium pictures_ = {};
    Medium sounds_ = {};
    u32 film_ = 0; // as its demultiplexer calls it
    u32 size_ = 0; // in bytes, with the records
    u64 count_ = 0;
};

} // namespace dsp
