// The list of live heap blocks. Its nodes come from the system allocator, so they are never listed
// themselves.
#include "platform/heap_list.h"

#include <algorithm>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "platform/cleanup.h"
#include "platform/file.h"
#include "platform/log.h"
#include "platform/text.h"

// Records the heap's live blocks in a doubly linked list and checks their guard words against
// saved copies. SAL_memListAdd appends a node with copies of both guards; SAL_memListDel finds it
// by the block's raw address, unlinks and frees it. The checks read the blocks' own memory, so a
// block must leave the list before it is released. Adding, deleting and both checks take listLock;
// the remaining list functions do not, because they run inside it and the mutex is not recursive.
LOG_SOURCE("DSP", "sal_memList");

namespace {

constexpr u32 MiB = 1024 * 1024;

enum Pattern : u32 { ListOrder, BySize, ByName, PatternCount };

std::mutex listLock; // guards the list and its size
// Null while the list is empty. The first link's prev is null, which is how SAL_memListDelNode
// recognises it.
SAL_MEM_LINK *g_pstMemList;
// Grows by 48 for each node, whatever the size of the block: three listed blocks make 144.
u32 listSize; // bytes of the nodes

SAL_MEM_LIST_NODE *nodeOf(const SAL_MEM_LINK *link)
{
    // The link sits inside its node behind 16 bytes of name and two 12-byte guards, so a link at
    // 0x1028 belongs to the node at 0x1000.
    auto *address = reinterpret_cast<const char *>(link) - offsetof(SAL_MEM_LIST_NODE, link);
    return reinterpret_cast<SAL_MEM_LIST_NODE *>(const_cast<char *>(address));
}

/** A line of a check: into the report file, or without one into the log. */
__attribute__((format(printf, 3, 4))) void report(FILE *file, LogLevel level, const char *format,
                                                  ...)
{
    // Longer lines are cut to 127 characters.
    char text[128];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    if (file)
        fprintf(file, "%s\n", text);
    else
        LOG_AT(level, "%s", text);
}

/** The guard record as it stands in memory now. */
SAL_MEM_HEAD readHead(const void *address)
{
    SAL_MEM_HEAD head;
    memcpy(&head, address, sizeof(head));
    return head;
}

/** Tests, lists and adds up all blocks; the caller holds the lock. */
void check(u32 pattern, FILE *file)
{
    // Sorting relinks the list itself, so the new order remains for later checks, and blocks added
    // afterwards stand at the end.
    if (pattern == BySize)
        SAL_memListSortNode(SAL_memListSortSize);
    if (pattern == ByName)
        SAL_memListSortNode(SAL_memListSortName);

    u32 count = 0;
    u32 total = 0;
    // A starting value that differs from the first block's name closes an empty group: blocks A,
    // A, B give the totals Begin with 0, then A, then B.
    std::string name = "Begin";
    u32 nameTotal = 0;
    auto reportName = [&] {
        report(file, LOG_LEVEL_WARN, "[%8s] Total Used Memory : %d !!!", name.c_str(), nameTotal);
    };

    for (const SAL_MEM_LINK *link = g_pstMemList; link; link = link->next) {
        const SAL_MEM_LIST_NODE &node = *nodeOf(link);
        const u8 *raw = static_cast<const u8 *>(node.head.raw);
        // Found through the node's copy, so a spoilt guard in memory cannot misdirect the read. A
        // request of 10 bytes from SAL_memAlloc has allocSize 40, and its tail begins at raw + 28.
        SAL_MEM_HEAD tail = readHead(raw + node.head.allocSize - sizeof(SAL_MEM_HEAD));
        count++;
        // The magic word alone is compared; a spoilt head is reported and the block is still added
        // up.
        if (readHead(raw).magic != node.head.magic)
            report(file, LOG_LEVEL_WARN, "%s Memory Head is out of bounds ........", node.name);
        if (tail.magic != node.tail.magic) {
            report(file, LOG_LEVEL_WARN, "%s Memory End is out of bounds ........", node.name);
            // The size added below comes from the tail in memory, which can no longer be relied
            // on. The block stays in the count but not in the totals.
            continue;
        }
        if (pattern == ByName && name != node.name) {
            reportName();
            name = node.name;
            nameTotal = 0;
        }
        nameTotal += tail.allocSize;
        total += tail.allocSize;
        report(file, LOG_LEVEL_INFO, "[ptList:%p][%8s] Used Memory : %d !!!",
               static_cast<const void *>(link), node.name, tail.allocSize);
    }
    // The loop reports a name when the next one begins, so the last name is still open here.
    if (pattern == ByName)
        reportName();
    // The second number is the bytes of the nodes, not of the blocks. The total is rounded down:
    // less than 1 MiB shows as 0.
    report(file, LOG_LEVEL_WARN, "The list cnt is %d ,alloc mem is %d;dsp total mem is %d MB ",
           count, listSize, total / MiB);
}

} // namespace

// The unnamed size is not used; reported sizes are the allocSize of the guards, which includes the
// guards themselves.
i32 SAL_memListAdd(const SAL_MEM_HEAD *head, const SAL_MEM_HEAD *tail, u32, const char *name)
{
    if (!head || !tail || !name) {
        LOG_ERROR("SAL_memListAddNode ERROR");
        return -1;
    }
    // Zeroed memory gives the link null neighbours, which the append and the use as first link
    // both rely on.
    auto *node = static_cast<SAL_MEM_LIST_NODE *>(calloc(1, sizeof(SAL_MEM_LIST_NODE)));
    if (!node) {
        LOG_ERROR("alloc failed");
        return -1;
    }
    dsp::copyText(node->name, name);
    node->head = *head;
    node->tail = *tail;

    std::lock_guard guard(listLock);
    if (g_pstMemList)
        SAL_memListAddNode(&node->link, g_pstMemList);
    else
        SAL_memSetListHead(&node->link);
    listSize += sizeof(*node);
    return 0;
}

i32 SAL_memListDel(const SAL_MEM_HEAD *head)
{
    if (!head) {
        LOG_ERROR("pBufHead is NULL");
        return -1;
    }
    // Held from the search to the release, so that no other thread can unlink or free the node in
    // between.
    std::lock_guard guard(listLock);
    SAL_MEM_LIST_NODE *node = SAL_memListGetNode(head);
    if (!node) {
        LOG_ERROR("SAL_memListGetNode not find error ");
        return -1;
    }
    SAL_memListDelNode(&node->link, g_pstMemList);
    free(node);
    // sizeof does not evaluate its operand, so the freed node is not touched.
    listSize -= sizeof(*node);
    return 0;
}

SAL_MEM_LIST_NODE *SAL_memListGetNode(const SAL_MEM_HEAD *head)
{
    if (!head) {
        LOG_ERROR("pBufBase is NULL");
        return nullptr;
    }
    if (!g_pstMemList)
        LOG_WARN("Mem List is NULL");
    for (SAL_MEM_LINK *link = g_pstMemList; link; link = link->next)
        if (nodeOf(link)->head.raw == head->raw)
            return nodeOf(link);
    return nullptr;
}

i32 SAL_memListCheck(u32 pattern)
{
    // Without lists there is nothing to check, and the answer is success, even for an unknown
    // pattern.
    if (!dsp::keepsMemoryLists())
        return 0;
    if (pattern >= PatternCount) {
        LOG_ERROR("SAL memCheck Not Support checkPattern (0~2)");
        return -1;
    }
    std::lock_guard guard(listLock);
    check(pattern, nullptr);
    return 0;
}

i32 SAL_memListCheckToFile(u32 pattern)
{
    if (!dsp::keepsMemoryLists())
        return 0;
    std::string path = std::string(dsp::dataFolder) + "memList.txt";
    // Opening empties the previous report, even when the pattern is refused below.
    FILE *file = fopen(path.c_str(), "w");
    if (!file) {
        LOG_ERROR("open file %s failed !!!", path.c_str());
        return -1;
    }
    // Declared before the lock guard and so destroyed after it: the lock is given up before the
    // file is closed.
    dsp::Cleanup close([&] { fclose(file); });
    if (pattern >= PatternCount) {
        LOG_ERROR("SAL memCheck Not Support checkPattern (0~2)");
        return -1;
    }
    std::lock_guard guard(listLock);
    check(pattern, file);
    return 0;
}

i32 SAL_memListAddNode(SAL_MEM_LINK *newLink, SAL_MEM_LINK *headLink)
{
    if (!newLink) {
        LOG_ERROR("ptListNews is NULL");
        return -1;
    }
    if (!headLink) {
        LOG_ERROR("ptListHead is NULL");
        return -1;
    }
    SAL_MEM_LINK *last = headLink;
    while (last->next)
        last = last->next;
    // The new link's next is not set here and must already be null, or its followers would join
    // the list too.
    last->next = newLink;
    newLink->prev = last;
    return 0;
}

i32 SAL_memListDelNode(SAL_MEM_LINK *delLink, SAL_MEM_LINK *headLink)
{
    if (!delLink) {
        LOG_ERROR("ptDel is NULL");
        return -1;
    }
    if (!headLink) {
        LOG_ERROR("ptList is NULL");
        return -1;
    }
    // The link's neighbours are touched after it has been found in this list; a stranger changes
    // nothing and still gives 0.
    SAL_MEM_LINK *found = headLink;
    while (found && found != delLink)
        found = found->next;
    if (!found)
        return 0;
    if (found->next)
        found->next->prev = found->prev;
    if (found->prev)
        found->prev->next = found->next;
    else
        SAL_memSetListHead(found->next);
    return 0;
}

SAL_MEM_LINK *SAL_memListSortNode(SAL_MEM_LIST_COMPARE compare)
{
    std::vector<SAL_MEM_LINK *> links;
    for (SAL_MEM_LINK *link = g_pstMemList; link; link = link->next)
        links.push_back(link);
    // The comparison answers 0 for a wrong order, so a belongs before b when (b, a) would have to
    // change places. Equal entries give false both ways, as stable_sort requires, and keep their
    // order.
    std::stable_sort(links.begin(), links.end(), [&](const SAL_MEM_LINK *a, const SAL_MEM_LINK *b) {
        return compare(b, a) == 0;
    });
    SAL_MEM_LINK *previous = nullptr;
    for (SAL_MEM_LINK *link : links) {
        link->prev = previous;
        // Clears the old successor; the last link keeps this null, and the walks end there.
        link->next = nullptr;
        (previous ? previous->next : g_pstMemList) = link;
        previous = link;
    }
    return g_pstMemList;
}

i32 SAL_memListSortSize(const SAL_MEM_LINK *a, const SAL_MEM_LINK *b)
{
    // Puts the largest first: 40 before 100 answers 0 and is exchanged.
    return nodeOf(a)->head.allocSize < nodeOf(b)->head.allocSize ? 0 : -1;
}

i32 SAL_memListSortName(const SAL_MEM_LINK *a, const SAL_MEM_LINK *b)
{
    // Ascending, which brings equal names together; the totals by name in check depend on that.
    return strcmp(nodeOf(a)->name, nodeOf(b)->name) > 0 ? 0 : -1;
}

SAL_MEM_LINK *SAL_memList()
{
    return g_pstMemList;
}

void SAL_memSetListHead(SAL_MEM_LINK *link)
{
    // Leaves the link's prev alone: callers pass null or a link whose prev is already null.
    g_pstMemList = link;
}
