// The end of the process: by a signal, by the host's command, or because the pipeline can't be
// made.
#include "face/dfr_shut_down.h"

#include <semaphore.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "analytics/ocr_hal.h"
#include "encode/venc_mp4.h"
#include "face/dfr_buffer.h"
#include "face/dfr_hal.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "soc/liveness_library.h"
#include "speech/svr_hal.h"
#include "system/callback.h"
#include "system/vendor.h"

LOG_SOURCE("DSP", "dfr_drv");

namespace {

enum ShutDown : u32 { NotYet, UnderWay, Failed };

std::atomic<u32> shutDown = NotYet;

sem_t signalled;
std::atomic<i32> lastSignal;

/** Ends the engines, then the process with this status. */
void shutDownWith(i32 sig, int status)
{
    u32 expected = NotYet;
    if (!shutDown.compare_exchange_strong(expected, UnderWay)) {
        // A host's `main` would return, and end the process a second time. The other end waits for
        // an event in its turn.
        if (!dsp::isInEvent())
            shutDown.wait(UnderWay);
        return;
    }
    dsp::closeEvents();

    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    drv.runStatus = DFR_RUN_STOPPED;
    LOG_INFO("runStatus %d", drv.runStatus.load());

    dsp::endRecordings();
    // Each goes whatever became of the one before.
    FaceLD_DeInit();
    Svr_DeinitEng();
    DfrHal_DeinitEng();
    OcrHal_DeinitEng();
    LOG_INFO("sssssssssssssssssssssssssssss");
    LOG_INFO("process finished");
    LOG_INFO("caught signal %d", sig);
    LOG_INFO("sssssssssssssssssssssssssssss");

    if (i32 result = VENDOR_Videoproc_Uninit()) {
        printf("VENDOR_Videoproc_Uninit fail ret=0x%x\n", result);
    } else if (i32 result = VENDOR_Uninit()) {
        printf("VENDOR_Uninit fail ret=0x%x\n", result);
    } else {
        SAL_logResetdirect();
        exit(status);
    }
    shutDown = Failed;
    shutDown.notify_all();
}

void keepSignal(int sig)
{
    const int error = errno;
    lastSignal = sig;
    sem_post(&signalled);
    errno = error;
}

void *Dfr_drvSignalThread(void *)
{
    ENTER_THREAD("Dfr_drvSignalThread");
    for (;;)
        if (sem_wait(&signalled) == 0)
            Dfr_drvMessage(lastSignal);
}

} // namespace

i32 dsp::listenToSignals()
{
    static pthread_t thread;
    if (thread)
        return 0;
    sem_init(&signalled, 0, 0);
    if (SAL_thrCreate(&thread, Dfr_drvSignalThread, middlePriority(), 0, nullptr) != 0)
        return -1;
    struct sigaction action = {};
    action.sa_handler = keepSignal;
    sigemptyset(&action.sa_mask);
    for (int sig : {SIGINT, SIGALRM})
        sigaction(sig, &action, nullptr);
    return 0;
}

void Dfr_drvMessage(i32 sig)
{
    shutDownWith(sig, EXIT_SUCCESS);
}

void dsp::endInFailure()
{
    shutDownWith(0, EXIT_FAILURE);
    shutDown.wait(UnderWay); // in another thread, which has taken the memory away
    LOG_ERROR("no memory for faces");
    abort();
}
