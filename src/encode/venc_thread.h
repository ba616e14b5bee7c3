// The thread of a created encoder channel: takes each coded frame to the packers and gives it back.
#pragma once

extern "C" {
void *Venc_drvThrMain(void *chn); // VENC_CHN
}
