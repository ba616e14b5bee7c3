// Iris recognition was never fitted to a board; its functions stay for hosts that link to them.
#include "dsp/types.h"

extern "C" {
i32 Iris_drvGetFrVersion()
{
    return -1;
}

i32 Iris_tskDetect()
{
    return -1;
}

i32 Iris_drvImgBuild()
{
    return -1;
}

i32 Iris_drvCompare()
{
    return -1;
}

i32 Iris_drvDataBaseCnt()
{
    return -1;
}

i32 Iris_tskInit()
{
    return 0;
}

i32 Iris_tskCmdProc()
{
    return 0;
}

const char *Iris_tskGetFuncitonList()
{
    return nullptr;
}

i32 CmdProc_irisCmdProc()
{
    return 0;
}

void Iris_drvHelpInfo()
{
}

void Iris_drvProcProcess()
{
}
}
