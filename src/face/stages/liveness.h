// Judges whether the persons of a moment are alive, and how far away they are.
#pragma once

extern "C" {
void *Dfr_drvParallelThread(void *);
}
