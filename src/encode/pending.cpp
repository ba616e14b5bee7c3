// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"

#include "dsp/osd.h"
#include "encode/fb_osd.h"

LOG_SOURCE("DSP", "pending");

// --- The debug overlay -------------------------------------------------------------------------

REFUSES(FbOsd_tskCreat)
REFUSES(FbOsd_tskSetAttribute, const FBOSD_ATTR *)
ACCEPTS(FbOsd_tskDelete)
void FbOsdGetCbFuncInfo(void *, u32)
{
}
void FbOsdGetFaceNumInfo(u32)
{
}
void FbOsdGetFacePosInfo(const NORM_RECT *)
{
}
