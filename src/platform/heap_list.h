// The list of all live heap blocks, kept in runs with memory checking, and the checks for leaks and
// overwritten guards that the debug shell asks for.
#pragma once

#include "dsp/types.h"
#include "platform/heap.h"

struct SAL_MEM_LINK {
    SAL_MEM_LINK *prev;
    SAL_MEM_LINK *next;
};

struct SAL_MEM_LIST_NODE {
    char name[16];
    SAL_MEM_HEAD head; // copies of the block's guard records
    SAL_MEM_HEAD tail;
    SAL_MEM_LINK link;
};
static_assert(sizeof(SAL_MEM_LIST_NODE) == 48);

/** Answers 0 when a and b have to change places. */
using SAL_MEM_LIST_COMPARE = i32 (*)(const SAL_MEM_LINK *a, const SAL_MEM_LINK *b);

extern "C" {
i32 SAL_memListAdd(const SAL_MEM_HEAD *head, const SAL_MEM_HEAD *tail, u32 size, const char *name);
i32 SAL_memListDel(const SAL_MEM_HEAD *head);
SAL_MEM_LIST_NODE *SAL_memListGetNode(const SAL_MEM_HEAD *head);

/** Pattern 0 keeps the list's order, 1 sorts it by size, 2 by name with totals of each name. */
i32 SAL_memListCheck(u32 pattern);
i32 SAL_memListCheckToFile(u32 pattern);

// The list itself; callers hold its lock.
i32 SAL_memListAddNode(SAL_MEM_LINK *newLink, SAL_MEM_LINK *headLink);
i32 SAL_memListDelNode(SAL_MEM_LINK *delLink, SAL_MEM_LINK *headLink);
SAL_MEM_LINK *SAL_memListSortNode(SAL_MEM_LIST_COMPARE compare);
i32 SAL_memListSortSize(const SAL_MEM_LINK *a, const SAL_MEM_LINK *b);
i32 SAL_memListSortName(const SAL_MEM_LINK *a, const SAL_MEM_LINK *b);
SAL_MEM_LINK *SAL_memList(); // kept for its name
void SAL_memSetListHead(SAL_MEM_LINK *link);
}
