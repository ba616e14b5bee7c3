// Answers for what this folder does not have yet. A module that arrives deletes its lines here.
#include "system/pending.h"
#include "pack/cipher_drv.h"
#include "pack/cipher_tsk.h"

LOG_SOURCE("DSP", "pending");

ACCEPTS(Cipher_tskInit)
REFUSES(CmdProc_cipherCmdProc, u32, u32, void *)
ACCEPTS(Cipher_drvGetState, u32)
FINDS_NOTHING(Cipher_drvGetEmptyStreamData, u32, CIPHER_STREAM_SLOT **)
FINDS_NOTHING(Cipher_drvPutFullStreamData, u32, CIPHER_STREAM_SLOT *)
HAS_NO_SHELL(Cipher_drvProcProcess, Cipher_drvHelpInfo, Cipher_tskGetFuncitonList)
