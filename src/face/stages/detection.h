// Seeks the faces of each moment and tells them to the host, display and streams.
#pragma once

extern "C" {
void *Dfr_drvMainFdThread(void *);
void *Dfr_drvCallBackFdThread(void *);
}
