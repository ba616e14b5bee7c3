// What the library holds in media memory: a list of pool blocks (by handle) and one of named
// allocations (by address), for the debug shell's leak reports.
#pragma once

#include "dsp/types.h"

struct HAL_MEM_NODE {
    char name[16];
    u32 key;
    u32 size;
    HAL_MEM_NODE *prev;
    HAL_MEM_NODE *next;
};
static_assert(sizeof(HAL_MEM_NODE) == 32);

extern "C" {
extern HAL_MEM_NODE *g_pstGetMemListHead; // pool blocks
extern HAL_MEM_NODE *g_pstMemListHead;    // named allocations

HAL_MEM_NODE *HAL_getMemBlkListHead();         // kept for its name
i32 HAL_memGetListAddNode(HAL_MEM_NODE *node); // kept for its name
i32 HAL_memGetListAdd(u32 key, u32 size, const char *name);
HAL_MEM_NODE *HAL_memGetListNodeSearch(HAL_MEM_NODE *head, u32 key); // kept for its name
i32 HAL_memGetListNodeDel(HAL_MEM_NODE *head, HAL_MEM_NODE *node);   // kept for its name
i32 HAL_memGetListDel(u32 key);
void HAL_memGetListPrint(HAL_MEM_NODE *head); // kept for its name
void HAL_memGetListCheck();
void HAL_memGetListCheckToFile();

HAL_MEM_NODE *HAL_getMemListHead();         // kept for its name
i32 HAL_memListAddNode(HAL_MEM_NODE *node); // kept for its name
i32 HAL_memListAdd(const u32 *key, u32 size, const char *name);
HAL_MEM_NODE *HAL_memListNodeSearch(HAL_MEM_NODE *head, u32 key); // kept for its name
i32 HAL_memListNodeDel(HAL_MEM_NODE *head, HAL_MEM_NODE *node);   // kept for its name
i32 HAL_memListDel(u32 key);
void HAL_memListPrint(HAL_MEM_NODE *head); // kept for its name
void HAL_memListCheck();
void HAL_memListCheckToFile();
}
