// Recognises the persons of a moment and tells each to the host.
#pragma once

extern "C" {
void *Dfr_drvBmThread(void *);
void *Dfr_drvCallBack1vNThread(void *);
}
