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

/** What tells the two lists apart; their lines carry the name of the function that was called. */
struct MediaList {
    dsp::LogSource source;
    HAL_MEM_NODE *&head;
    const char *missingKey;
    const char *failedUnlink;
    const char *reportFile;
};

const MediaList blocks = {{"DSP", "hal_getMemList"},
                          g_pstGetMemListHead,
                          "HAL_memGetListNodeSearch fail,node not exist!",
                          "HAL_memGetListNodeDel fail!",
                          "/home/config/dspdata/getMemList.txt"};
const MediaList allocations = {{"DSP", "hal_memList"},
                               g_pstMemListHead,
                               "HAL_memListNodeSearch fail,node not exist!",
                               "HAL_memListNodeDel fail!",
                               "/home/config/dspdata/halMemList.txt"};

constexpr u32 reportPause = 5; // milliseconds, so that a slow console keeps up

/** Of both lists; taken by the exported functions, and by append. */
std::mutex lock;

void writeError(const MediaList &list, const char *function, const char *text)
{
    dsp::writeLog(list.source, LOG_LEVEL_ERROR, function, __LINE__, "%s", text);
}

void writeWarning(const MediaList &list, const char *function, const char *text)
{
    dsp::writeLog(list.source, LOG_LEVEL_WARN, function, __LINE__, "%s", text);
}

i32 append(const MediaList &list, HAL_MEM_NODE *node)
{
    std::lock_guard guard(lock);
    HAL_MEM_NODE **link = &list.head;
    node->prev = nullptr;
    node->next = nullptr;
    while (*link) {
        node->prev = *link;
        link = &(*link)->next;
    }
    *link = node;
    return 0;
}

i32 add(const MediaList &list, u32 key, u32 size, const char *name, const char *function)
{
    auto *node = dsp::allocRecord<HAL_MEM_NODE>(function);
    if (!node) {
        writeError(list, function, "alloc failed");
        return -1;
    }
    dsp::copyText(node->name, name);
    node->key = key;
    node->size = size;
    return append(list, node);
}

HAL_MEM_NODE *find(const MediaList &list, HAL_MEM_NODE *head, u32 key, const char *function)
{
    if (key == 0) {
        writeError(list, function, "virAddrHead = NULL!");
        return nullptr;
    }
    if (!head) {
        writeWarning(list, function, "Mem List is NULL");
        return nullptr;
    }
    HAL_MEM_NODE *node = head;
    while (node && node->key != key)
        node = node->next;
    if (!node)
        writeWarning(list, function, "searched no ListNode!");
    return node;
}

i32 unlinkAndFree(const MediaList &list, HAL_MEM_NODE *node)
{
    (node->prev ? node->prev->next : list.head) = node->next;
    if (node->next)
        node->next->prev = node->prev;
    return SAL_allocMemFree(node);
}

i32 remove(const MediaList &list, u32 key, const char *function)
{
    HAL_MEM_NODE *node = find(list, list.head, key, function);
    if (!node) {
        writeError(list, function, list.missingKey);
        return -1;
    }
    if (unlinkAndFree(list, node) != 0) {
        writeError(list, function, list.failedUnlink);
        return -1;
    }
    return 0;
}

struct ListedNode : HAL_MEM_NODE {
    const HAL_MEM_NODE *address;
};

std::vector<ListedNode> copyOf(const HAL_MEM_NODE *head)
{
    std::vector<ListedNode> nodes;
    for (; head; head = head->next)
        nodes.push_back({*head, head});
    return nodes;
}

/** Gives each node and then the totals to the writers; nobody waits for their output. */
template <typename WriteNode, typename WriteTotal>
void report(const MediaList &list, WriteNode writeNode, WriteTotal writeTotal)
{
    std::unique_lock guard(lock);
    std::vector<ListedNode> nodes = copyOf(list.head);
    guard.unlock();
    u64 total = 0;
    for (const ListedNode &node : nodes) {
        writeNode(node);
        SAL_msleep(reportPause);
        total += node.size;
    }
    writeTotal(static_cast<u32>(nodes.size()), static_cast<u32>(total / 1024));
}

void reportToConsole(const MediaList &list, const char *function)
{
    if (!dsp::keepsMemoryLists())
        return;
    report(
        list,
        [&](const HAL_MEM_NODE &node) {
            dsp::writeLog(list.source, LOG_LEVEL_INFO, function, __LINE__,
                          "[%8s] Used Memory : %d !!!", node.name, node.size);
        },
        [&](u32 count, u32 total) {
            dsp::writeLog(list.source, LOG_LEVEL_WARN, function, __LINE__,
                          "The list cnt is %d total mem is %d k ", count, total);
        });
}

void reportToFile(const MediaList &list, const char *function)
{
    if (!dsp::keepsMemoryLists())
        return;
    FILE *file = fopen(list.reportFile, "wb+");
    if (!file) {
        dsp::writeLog(list.source, LOG_LEVEL_ERROR, function, __LINE__, "open file %s failed !!!",
                      list.reportFile);
        return;
    }
    report(
        list,
        [&](const HAL_MEM_NODE &node) {
            fprintf(file, "[%8s] Used Memory : %d !!!\n", node.name, node.size);
        },
        [&](u32 count, u32 total) {
            fprintf(file, "The list cnt is %d total mem is %d k \n", count, total);
        });
    fclose(file);
}

} // namespace

HAL_MEM_NODE *HAL_getMemBlkListHead()
{
    return g_pstGetMemListHead;
}

i32 HAL_memGetListAddNode(HAL_MEM_NODE *node)
{
    return append(blocks, node);
}

i32 HAL_memGetListAdd(u32 key, u32 size, const char *name)
{
    if (!name) {
        writeError(blocks, __func__, "name is NULL!!!");
        return -1;
    }
    return add(blocks, key, size, name, __func__);
}

HAL_MEM_NODE *HAL_memGetListNodeSearch(HAL_MEM_NODE *head, u32 key)
{
    std::lock_guard guard(lock);
    return find(blocks, head, key, __func__);
}

i32 HAL_memGetListNodeDel(HAL_MEM_NODE *, HAL_MEM_NODE *node)
{
    std::lock_guard guard(lock);
    return unlinkAndFree(blocks, node);
}

i32 HAL_memGetListDel(u32 key)
{
    std::lock_guard guard(lock);
    return remove(blocks, key, __func__);
}

void HAL_memGetListPrint(const HAL_MEM_NODE *head)
{
    std::unique_lock guard(lock);
    std::vector<ListedNode> nodes = copyOf(head);
    guard.unlock();
    for (const ListedNode &node : nodes)
        printf("ptCur = %p, ptCur->memFd=%d, ptCur->BufLen= %d\n", node.address, node.key,
               node.size);
    printf("NodeCount = %zu\n", nodes.size());
}

void HAL_memGetListCheck()
{
    reportToConsole(blocks, __func__);
}

void HAL_memGetListCheckToFile()
{
    reportToFile(blocks, __func__);
}

HAL_MEM_NODE *HAL_getMemListHead()
{
    return g_pstMemListHead;
}

i32 HAL_memListAddNode(HAL_MEM_NODE *node)
{
    return append(allocations, node);
}

i32 HAL_memListAdd(const u32 *key, u32 size, const char *name)
{
    if (!key || !name) {
        writeError(allocations, __func__, "HAL_memListAddNode ERROR");
        return -1;
    }
    return add(allocations, *key, size, name, __func__);
}

HAL_MEM_NODE *HAL_memListNodeSearch(HAL_MEM_NODE *head, u32 key)
{
    std::lock_guard guard(lock);
    return find(allocations, head, key, __func__);
}

i32 HAL_memListNodeDel(HAL_MEM_NODE *, HAL_MEM_NODE *node)
{
    if (!node) {
        writeError(allocations, __func__, "find no ListNode!");
        return -1;
    }
    std::lock_guard guard(lock);
    return unlinkAndFree(allocations, node);
}

i32 HAL_memListDel(u32 key)
{
    std::lock_guard guard(lock);
    if (!g_pstMemListHead) {
        writeError(allocations, __func__, "memListHead is NULL!!");
        return -1;
    }
    return remove(allocations, key, __func__);
}

void HAL_memListPrint(const HAL_MEM_NODE *head)
{
    std::unique_lock guard(lock);
    std::vector<ListedNode> nodes = copyOf(head);
    guard.unlock();
    for (const ListedNode &node : nodes)
        printf("ptCur = %p, ptCur->vir_addr=%p, ptCur->BufLen= %d\n", node.address,
               reinterpret_cast<void *>(node.key), node.size);
    printf("NodeCount = %zu\n", nodes.size());
}

void HAL_memListCheck()
{
    reportToConsole(allocations, __func__);
}

void HAL_memListCheckToFile()
{
    reportToFile(allocations, __func__);
}
