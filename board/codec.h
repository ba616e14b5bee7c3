// Picture and video coding of the simulated units. libavcodec does the work, in a library that is
// loaded with its first use.
#pragma once

namespace board {

class Codecs {
public:
    virtual ~Codecs() = default;
};

Codecs &codecs();

} // namespace board
