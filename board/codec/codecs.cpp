// The codecs of the simulated units over libavcodec.
#include "board/codec.h"

namespace {

class AvCodecs : public board::Codecs {};

} // namespace

extern "C" board::Codecs *makeCodecs()
{
    return new AvCodecs;
}
