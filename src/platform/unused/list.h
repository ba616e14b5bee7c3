// Circular list whose links lie in the entries themselves. The caller guards it.
#pragma once

#include "dsp/types.h"

struct SAL_LIST {
    SAL_LIST *next;
    SAL_LIST *prev;
};

extern "C" {
void SAL_listHeadInit(SAL_LIST *head);
void SAL_listAdd(SAL_LIST *entry, SAL_LIST *head);     // at the front
void SAL_listAddTail(SAL_LIST *entry, SAL_LIST *head); // at the end
void SAL_listDel(SAL_LIST *entry);
i32 SAL_listEmpty(const SAL_LIST *head);
}
