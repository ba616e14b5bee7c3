// Forwarding of log lines to the device's log service, and the thread that asks it to sync.
#include "platform/log4j.h"

#include <cstdio>

#include "platform/clock.h"
#include "platform/log.h"
#include "platform/thread.h"
#include "soc/log_service.h"

LOG_SOURCE("DSP", "log4j");

std::atomic<u32> dsp::recordLevel = LOG_LEVEL_ERROR;

namespace {

constexpr u32 syncPeriodMs = 5000;

std::atomic<bool> isRunning;
std::atomic<u32> isSyncDue;

void sendControl(const char *text)
{
    log4j_msg_write_with_type(2, LOG4J_CONTROL, "DSP", "%s", text);
}

void *Log4j_thrMain(void *)
{
    ENTER_THREAD("Log4j_thrMain");
    while (true) {
        SAL_msleep(syncPeriodMs);
        // Cleared before it is sent: a line that arrives meanwhile is synced the next time.
        if (isSyncDue.exchange(0))
            sendControl("sync");
    }
}

} // namespace

i32 Log4j_recordLevel(u32 level)
{
    return level <= dsp::recordLevel ? 0 : -1;
}

i32 Log4j_updateSyncStatus(u32 flag)
{
    isSyncDue = flag;
    return 0;
}

u32 Log4j_getSyncStatus()
{
    return isSyncDue;
}

i32 Log4j_setRecordLevel(u32 level)
{
    if (level > LOG_LEVEL_DEBUG) {
        LOG_ERROR("Set Log4j level %d fail!", level);
        return -1;
    }
    if (dsp::recordLevel.exchange(level) == level)
        LOG_WARN("Set debug level %d success!", level);
    else
        LOG_INFO("Set debug level %d success!", level);
    return 0;
}

i32 Log4j_init()
{
    if (isRunning.exchange(true)) {
        LOG_WARN("log4j is running !");
        return 0;
    }
    char start[256];
    snprintf(start, sizeof(start), "%s %d %d %d", "dsp_init", 1048576, 16384, 1);
    sendControl(start);

    char version[64] = "";
    char build[64] = "";
    log4j_get_version(version, sizeof(version), build, sizeof(build));
    LOG_INFO("Log4j version : %s  build : %s ", version, build);

    pthread_t thread;
    if (SAL_thrCreate(&thread, Log4j_thrMain, dsp::middlePriority(), 0, nullptr) != 0) {
        isRunning = false;
        return -1;
    }
    dsp::recordLevel = LOG_LEVEL_ERROR;
    isSyncDue = 0;
    LOG_INFO("log4j init ok !!!");
    return 0;
}

void dsp::forwardLog(const char *function, int line, const char *text)
{
    log4j_msg_write_with_type(2, LOG4J_RECORD, "DSP", "|%s|%d|%s\n", function, line, text);
    Log4j_updateSyncStatus(1);
}
