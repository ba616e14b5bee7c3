// Keeps the two lists of media memory in use. Entries come and go on every thread.
#include "platform/media_list.h"

#include <cstdio>
#include <mutex>
#include <vector>

#include "platform/clock.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "platform/text.h"

HAL_MEM_NODE *g_pstGetMemListHead;
HAL_MEM_NODE *g_pstMemListHead;

namespace {

/** Of both lists. */
std::mutex lock;

struct MediaList {
    dsp::LogSource logSource;
    HAL_MEM_NODE *&head;
    const char *reportFile;
    const char *nodeTag; // of its nodes in the heap
    // Texts of refusals.
    const char *missingName;
    const char *emptyList; // nullptr: the search has its own
    const char *missingKey;
    const char *failedUnlink;

    i32 append(HAL_MEM_NODE *node) const;
    i32 add(u32 key, u32 size, const char *name) const;

    // The caller holds the lock.
    HAL_MEM_NODE *find(HAL_MEM_NODE *first, u32 key) const;
    i32 unlinkAndFree(HAL_MEM_NODE *node) const;
    i32 remove(u32 key) const;

    void reportToConsole() const;
    void reportToFile() const;

private:
    /** A line for each node and one for all; nobody waits for their output. */
    void report(FILE *file) const;
    /** A line of a report: into the file, or without one into the log. */
    void write(FILE *file, u32 level, const char *line) const;
};

const MediaList blocks = {
    .logSource = {"DSP", "hal_getMemList"},
    .head = g_pstGetMemListHead,
    .reportFile = "/home/config/dspdata/getMemList.txt",
    .nodeTag = "HAL_memGetListAdd",
    .missingName = "name is NULL!!!",
    .emptyList = nullptr,
    .missingKey = "HAL_memGetListNodeSearch fail,node not exist!",
    .failedUnlink = "HAL_memGetListNodeDel fail!",
};
const MediaList allocations = {
    .logSource = {"DSP", "hal_memList"},
    .head = g_pstMemListHead,
    .reportFile = "/home/config/dspdata/halMemList.txt",
    .nodeTag = "HAL_memListAdd",
    .missingName = "HAL_memListAddNode ERROR",
    .emptyList = "memListHead is NULL!!",
    .missingKey = "HAL_memListNodeSearch fail,node not exist!",
    .failedUnlink = "HAL_memListNodeDel fail!",
};

struct ListedNode : HAL_MEM_NODE {
    const HAL_MEM_NODE *address;
};

/** The head is read under the lock, too. */
std::vector<ListedNode> copyOf(HAL_MEM_NODE *const &head)
{
    std::lock_guard guard(lock);
    std::vector<ListedNode> nodes;
    for (const HAL_MEM_NODE *node = head; node; node = node->next)
        nodes.push_back({*node, node});
    return nodes;
}

i32 MediaList::append(HAL_MEM_NODE *node) const
{
    std::lock_guard guard(lock);
    HAL_MEM_NODE **link = &head;
    node->prev = nullptr;
    node->next = nullptr;
    while (*link) {
        node->prev = *link;
        link = &(*link)->next;
    }
    *link = node;
    return 0;
}

i32 MediaList::add(u32 key, u32 size, const char *name) const
{
    if (!name) {
        LOG_ERROR("%s", missingName);
        return -1;
    }
    auto *node = dsp::allocRecord<HAL_MEM_NODE>(nodeTag);
    if (!node) {
        LOG_ERROR("alloc failed");
        return -1;
    }
    dsp::copyText(node->name, name);
    node->key = key;
    node->size = size;
    return append(node);
}

HAL_MEM_NODE *MediaList::find(HAL_MEM_NODE *first, u32 key) const
{
    if (key == 0) {
        LOG_ERROR("virAddrHead = NULL!");
        return nullptr;
    }
    if (!first) {
        LOG_WARN("Mem List is NULL");
        return nullptr;
    }
    HAL_MEM_NODE *node = first;
    while (node && node->key != key)
        node = node->next;
    if (!node)
        LOG_WARN("searched no ListNode!");
    return node;
}

i32 MediaList::unlinkAndFree(HAL_MEM_NODE *node) const
{
    if (!node) {
        LOG_ERROR("find no ListNode!");
        return -1;
    }
    (node->prev ? node->prev->next : head) = node->next;
    if (node->next)
        node->next->prev = node->prev;
    return SAL_allocMemFree(node);
}

i32 MediaList::remove(u32 key) const
{
    if (!head && emptyList) {
        LOG_ERROR("%s", emptyList);
        return -1;
    }
    HAL_MEM_NODE *node = find(head, key);
    if (!node) {
        LOG_ERROR("%s", missingKey);
        return -1;
    }
    if (unlinkAndFree(node) != 0) {
        LOG_ERROR("%s", failedUnlink);
        return -1;
    }
    return 0;
}

void MediaList::report(FILE *file) const
{
    constexpr u32 pause = 5; // milliseconds, so that a slow console keeps up
    const std::vector<ListedNode> nodes = copyOf(head);
    char line[64];
    u64 total = 0;
    for (const ListedNode &node : nodes) {
        snprintf(line, sizeof(line), "[%8s] Used Memory : %d !!!", node.name, node.size);
        write(file, LOG_LEVEL_INFO, line);
        SAL_msleep(pause);
        total += node.size;
    }
    snprintf(line, sizeof(line), "The list cnt is %zu total mem is %d k ", nodes.size(),
             static_cast<u32>(total / 1024));
    write(file, LOG_LEVEL_WARN, line);
}

void MediaList::write(FILE *file, u32 level, const char *line) const
{
    if (file)
        fprintf(file, "%s\n", line);
    else
        LOG_AT(level, "%s", line);
}

void MediaList::reportToConsole() const
{
    if (dsp::keepsMemoryLists())
        report(nullptr);
}

void MediaList::reportToFile() const
{
    if (!dsp::keepsMemoryLists())
        return;
    FILE *file = fopen(reportFile, "wb+");
    if (!file) {
        LOG_ERROR("open file %s failed !!!", reportFile);
        return;
    }
    report(file);
    fclose(file);
}

} // namespace

HAL_MEM_NODE *HAL_getMemBlkListHead()
{
    return g_pstGetMemListHead;
}

i32 HAL_memGetListAddNode(HAL_MEM_NODE *node)
{
    return blocks.append(node);
}

i32 HAL_memGetListAdd(u32 key, u32 size, const char *name)
{
    return blocks.add(key, size, name);
}

HAL_MEM_NODE *HAL_memGetListNodeSearch(HAL_MEM_NODE *head, u32 key)
{
    std::lock_guard guard(lock);
    return blocks.find(head, key);
}

i32 HAL_memGetListNodeDel(HAL_MEM_NODE *, HAL_MEM_NODE *node)
{
    std::lock_guard guard(lock);
    return blocks.unlinkAndFree(node);
}

i32 HAL_memGetListDel(u32 key)
{
    std::lock_guard guard(lock);
    return blocks.remove(key);
}

void HAL_memGetListPrint(HAL_MEM_NODE *head)
{
    const std::vector<ListedNode> nodes = copyOf(head);
    for (const ListedNode &node : nodes)
        printf("ptCur = %p, ptCur->memFd=%d, ptCur->BufLen= %d\n", node.address, node.key,
               node.size);
    printf("NodeCount = %zu\n", nodes.size());
}

void HAL_memGetListCheck()
{
    blocks.reportToConsole();
}

void HAL_memGetListCheckToFile()
{
    blocks.reportToFile();
}

HAL_MEM_NODE *HAL_getMemListHead()
{
    return g_pstMemListHead;
}

i32 HAL_memListAddNode(HAL_MEM_NODE *node)
{
    return allocations.append(node);
}

i32 HAL_memListAdd(const u32 *key, u32 size, const char *name)
{
    return key ? allocations.add(*key, size, name) : allocations.add(0, size, nullptr);
}

HAL_MEM_NODE *HAL_memListNodeSearch(HAL_MEM_NODE *head, u32 key)
{
    std::lock_guard guard(lock);
    return allocations.find(head, key);
}

i32 HAL_memListNodeDel(HAL_MEM_NODE *, HAL_MEM_NODE *node)
{
    std::lock_guard guard(lock);
    return allocations.unlinkAndFree(node);
}

i32 HAL_memListDel(u32 key)
{
    std::lock_guard guard(lock);
    return allocations.remove(key);
}

void HAL_memListPrint(HAL_MEM_NODE *head)
{
    const std::vector<ListedNode> nodes = copyOf(head);
    for (const ListedNode &node : nodes)
        printf("ptCur = %p, ptCur->vir_addr=%p, ptCur->BufLen= %d\n", node.address,
               reinterpret_cast<void *>(node.key), node.size);
    printf("NodeCount = %zu\n", nodes.size());
}

void HAL_memListCheck()
{
    allocations.reportToConsole();
}

void HAL_memListCheckToFile()
{
    allocations.reportToFile();
}
