// What image fusion asks the folders above it; entry/links.cpp passes it on.
#pragma once

namespace dsp {

/** Whether a library tells photos from people, by the pictures of both cameras. */
bool isLivenessByLibrary();

} // namespace dsp
