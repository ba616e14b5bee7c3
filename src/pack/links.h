// What encryption asks playback, where a stream of the host is enciphered: its demultiplexer brings
// the frames. entry/links.cpp passes it on.
#pragma once

#include "dsp/cipher.h"

namespace dsp {

i32 openHostStream(u32 chan, CIPHER_DEC_START_PRM *prm);
i32 encipherHostStream(u32 chan, u32 on); // its frames go to the encryption channel of this number
i32 runHostStream(u32 chan, u32 run);
i32 resetHostStream(u32 chan);

} // namespace dsp
