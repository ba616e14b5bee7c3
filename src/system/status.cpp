// The status record.
#include "system/status.h"

DSP_STATUS g_stDspStatus;
