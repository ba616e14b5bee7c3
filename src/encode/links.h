// What the encoder tells audio: the sound of a stream comes and goes with its pictures, and is
// packed as they are. entry/links.cpp passes it on.
#pragma once

#include "dsp/encode.h"

namespace dsp {

void startStreamSound(u32 dev, u32 stream);
void stopStreamSound(u32 dev, u32 stream); // when it returns, no packet follows
i32 packStreamSound(u32 dev, u32 stream, const ENCODER_PARAM *prm);

} // namespace dsp
