// The capture threads: microphone (0) and line input (1), as long as somebody listens to them.
#pragma once

extern "C" {
void *Audio_drvGetAudioThrMain(void *chan);
}
