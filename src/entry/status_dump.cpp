// Appends the tables of all modules and the SoC's own reports to files on the device. Called by a
// host command.
#include "entry/status_dump.h"

#include <cstdio>
#include <cstdlib>

#include "entry/shell_modules.h"
#include "platform/clock.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "proc_drv");

namespace {

constexpr const char *socReports[] = {
    "cat /proc/hdal/comm/info > /home/config/dspdata/nt_dump.txt",
    "cat /proc/hdal/vout/info >> /home/config/dspdata/nt_dump.txt",
    "cat /proc/hdal/vdec/info >> /home/config/dspdata/nt_dump.txt",
    "cat /proc/hdal/vcap/info >> /home/config/dspdata/nt_dump.txt",
    "cat /proc/hdal/venc/info >> /home/config/dspdata/nt_dump.txt",
    "cat /proc/hdal/vprc/info >> /home/config/dspdata/nt_dump.txt",
};

} // namespace

i32 Proc_handleSignal()
{
    LOG_INFO("call ok !");
    FILE *file = fopen("/home/config/dspdata/dspstatus", "a+");
    if (!file) {
        printf("fopen fail\n");
        return -1;
    }
    DATE_TIME now;
    SAL_getDateTime(&now);
    fprintf(file, "\n[ Segmentation fault ] TIME : %4d/%02d%02d/%02d%02d%02d \n", now.year,
            now.month, now.day, now.hour, now.minute, now.second);
    for (const char *report : socReports)
        if (system(report) != 0)
            LOG_WARN("%s failed", report);

    const dsp::ShellModule *last = nullptr;
    for (const dsp::ShellModule *module : dsp::STATUS_ORDER) {
        if (module == last)
            SAL_msleep(50); // until the next view of the same
        module->writeStatus(file);
        last = module;
    }
    fclose(file);
    return 0;
}
