// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "face/dfr_drv.h"
#include "face/dfr_hal.h"
#include "face/dfr_shell.h"

LOG_SOURCE("DSP", "pending");

// --- Debug commands for live faces ---------------------------------------------------------------

REFUSES(Dfr_drvProcProcess, char *)
void Dfr_drvHelpInfo()
{
}
void Dfr_drvBuffStatusTofile(FILE *)
{
}
