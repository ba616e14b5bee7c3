// The shared record of the host interface.
#include "system/control.h"

#include "platform/heap.h"

SYSTEM_CTRL *dsp::systemControl()
{
    static SYSTEM_CTRL *const control = allocRecord<SYSTEM_CTRL>("System");
    return control;
}
