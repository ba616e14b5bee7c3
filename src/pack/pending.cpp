// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "pack/vca_venc.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Vca_vencMakeAlgPackInit)
ACCEPTS(Vca_vencMakeAlgPack, VENC_CHN *)
