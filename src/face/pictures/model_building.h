// Learns the face of a picture that has been read, and tells the host.
#pragma once

#include "face/pictures/bm_buffer.h"

extern "C" i32 Dfr_ImageDfrProcess(BmBufInfo *buf);
