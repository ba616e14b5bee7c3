// What tests do with the decoder.
#pragma once

namespace board {

/** Lets the decoder unit give its next pictures as 4:2:2 instead of NV12. */
void decodeAsYuv422(bool isWanted);

} // namespace board
