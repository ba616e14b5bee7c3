// The distribution threads: code what a channel hears, and send it to all that listen.
#pragma once

extern "C" {
void *Audio_drvDupAudioThrMain(void *chan);
}
