// The status record.
#include "platform/status.h"

DSP_STATUS g_stDspStatus;
