// An example host application, in the order of the calls: starts the library, shows what it found
// on the board, receives events and streams for some seconds or until Ctrl-C, and ends.
//
//     host [seconds [folder for the streams]]
//
// It speaks on standard error; standard output is the library's console.
#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "display.h"
#include "dsp/capture.h"
#include "dsp/dsp.h"
#include "dsp/system.h"
#include "keywords.h"
#include "playback.h"
#include "snapshots.h"
#include "sound.h"
#include "speech.h"
#include "streams.h"
#include "text.h"
#include "visitors.h"
#include "watch.h"

namespace {

/** Called by the library's threads, on several at once. */
void onEvent(DSP_CB_INFO *info, void *data, u32 size)
{
    if (info->type == STREAM_ELEMENT_REC_IFRAME_INFO)
        fprintf(stderr, "camera %u: key frame of %u bytes recorded\n", info->channel,
                static_cast<REC_IF_INFO *>(data)->length);
    else if (info->type == STREAM_ELEMENT_JPEG_PIC)
        keepSnapshot(info->channel, *static_cast<JPEG_PIC_INFO *>(data));
    else if (info->type == STREAM_ELEMENT_AUDIO_PLAY_END)
        Sound::tellPlayEnd(*static_cast<AUDIO_PLAY_END_INFO *>(data));
    else if (info->type == STREAM_ELEMENT_TTS_DATA)
        keepSpeech(data, size);
    else if (info->type == STREAM_ELEMENT_FD_RESULT)
        showFaces(*static_cast<DFR_FD_RESULT *>(data));
    else if (info->type == STREAM_ELEMENT_FR_RESULT)
        greet(*static_cast<DFR_1VN_RESULT *>(data));
    else if (info->type == STREAM_ELEMENT_BM_RESULT)
        enrol(*static_cast<BM_RESULT *>(data));
    else if (info->type == STREAM_ELEMENT_SPEECH_RECOG)
        takeWord(*info);
    else if (!takeWatchEvent(*info, data))
        fprintf(stderr, "event 0x%08x of channel %u with %u bytes\n", info->type, info->channel,
                size);
}

void printBoard(const DSP_INIT_PARA &para)
{
    DSP_VERSION_INFO version = {};
    SendCmdToDsp(HOST_CMD_DSP_GET_VERSION, 0, 0, &version);
    fprintf(stderr, "library %u.%u, build %u of %s %s\n", version.majorVersion,
            version.minorVersion, version.buildNumber, version.buildDate, version.buildTime);
    fprintf(stderr, "board type %u, cameras: %u\n", para.boardType, para.uiViChn);
    for (u32 i = 0; i < para.dispDevCnt; i++)
        fprintf(stderr, "display %u: %u x %u\n", i, para.dispDevPrm[i].width,
                para.dispDevPrm[i].height);
}

/** Starts the visible and the infrared camera. Answers how many run. */
u32 startCameras(u32 count)
{
    u32 running = 0;
    while (running < count && SendCmdToDsp(HOST_CMD_CAPT_START, running, 0, nullptr) == 0)
        running++;
    if (running < count)
        fprintf(stderr, "camera %u does not start\n", running);
    // The image processor comes with the last camera: only now does it know the light.
    for (u32 chan = 0; chan < running; chan++) {
        CAPT_ISP_KEY_PRM isDay = {CAPT_ISP_KEY_IS_DAY, 0};
        if (SendCmdToDsp(HOST_CMD_GET_ISP_PARAM, chan, 0, &isDay) == 0)
            fprintf(stderr, "camera %u runs, it is %s\n", chan, isDay.value ? "day" : "night");
    }
    return running;
}

} // namespace

int main(int argc, char **argv)
{
    int seconds = argc > 1 ? atoi(argv[1]) : 10;

    // The library handles SIGINT itself once it runs. Blocked here, before its threads start, the
    // signal waits for sigtimedwait.
    sigset_t ctrlC;
    sigemptyset(&ctrlC);
    sigaddset(&ctrlC, SIGINT);
    sigprocmask(SIG_BLOCK, &ctrlC, nullptr);

    DSP_INIT_PARA *para = nullptr; // the library allocates it
    if (InitDspSys(&para, onEvent) != 0) {
        fprintf(stderr, "the library does not load\n");
        return 1;
    }
    std::string folder = argc > 2 ? argv[2] : "";
    Streams streams(*para, folder);
    Sound sound(*para, folder);
    bringFont(*para);
    askForWindows(*para);
    askForPlayback(*para);
    if (SendCmdToDsp(HOST_CMD_DSP_INIT, 0, 0, nullptr) != 0) {
        fprintf(stderr, "the board does not start\n");
        return 1;
    }
    printBoard(*para);
    u32 cameras = startCameras(std::min(para->uiViChn, 2U)); // a third one is the USB camera
    showTime();
    showCamera(*para);
    sound.startTalk(); // refused once a stream plays
    startPlayback(*para);
    for (u32 chan = 0; chan < cameras; chan++) {
        streams.start(chan);
        takeSnapshot(*para, chan, folder);
    }
    awaitVisitors(*para);
    startWatching(); // last, since a camera of some boards can't serve them all
    startListening();
    sound.ring();
    speak("Good morning. Please look into the camera.", folder);

    using Clock = std::chrono::steady_clock;
    auto start = Clock::now();
    timespec pause = {0, 100'000'000};
    while (Clock::now() < start + std::chrono::seconds(seconds) &&
           sigtimedwait(&ctrlC, nullptr, &pause) != SIGINT) {
        streams.drain();
        sound.drain();
        SoftDog_tskProc();
    }
    stopDisplay();
    for (u32 chan = 0; chan < cameras; chan++)
        streams.stop(chan);
    stopWatching();
    stopListening();
    stopPlayback();
    sound.stopTalk();
    streams.drain();
    streams.print(std::chrono::duration<double>(Clock::now() - start).count());
    printWatched();

    // The last call of all: it ends the process.
    SendCmdToDsp(HOST_CMD_DSP_DEINIT, 0, 0, nullptr);
    return 0;
}
