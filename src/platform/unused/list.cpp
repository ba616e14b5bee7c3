// Circular list whose links lie in the entries themselves.
#include "platform/unused/list.h"

namespace {

void link(SAL_LIST *previous, SAL_LIST *entry, SAL_LIST *next)
{
    entry->prev = previous;
    entry->next = next;
    previous->next = entry;
    next->prev = entry;
}

} // namespace

void SAL_listHeadInit(SAL_LIST *head)
{
    head->next = head;
    head->prev = head;
}

void SAL_listAdd(SAL_LIST *entry, SAL_LIST *head)
{
    link(head, entry, head->next);
}

void SAL_listAddTail(SAL_LIST *entry, SAL_LIST *head)
{
    link(head->prev, entry, head);
}

void SAL_listDel(SAL_LIST *entry)
{
    entry->next->prev = entry->prev;
    entry->prev->next = entry->next;
    // No valid addresses: a later use of the removed entry faults at once.
    entry->next = reinterpret_cast<SAL_LIST *>(0x00100100);
    entry->prev = reinterpret_cast<SAL_LIST *>(0x00200200);
}

i32 SAL_listEmpty(const SAL_LIST *head)
{
    return head->next == head;
}
