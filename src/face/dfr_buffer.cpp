// How stages share the buffers of the face pipeline.
#include "face/dfr_buffer.h"

#include <cstdarg>
#include <cstdio>
#include <type_traits>

#include "platform/heap.h"

constinit DfrBuffer g_dfrBuffers[DFR_BUFFER_NUM] = {};

namespace {

constinit DFR_DRV driver = {};

// Threads outlive main.
static_assert(std::is_trivially_destructible_v<DfrBuffer>);
static_assert(std::is_trivially_destructible_v<DFR_DRV>);

template <typename Record>
u32 wordOf(Record *record)
{
    return reinterpret_cast<u32>(record);
}

/** Queues a word for a new user of the buffer. */
i32 queueFor(SAL_QUE *queue, DfrBuffer &buf, u32 word)
{
    {
        std::lock_guard guard(buf.lock);
        buf.users++;
    }
    if (SAL_quePut(queue, word, SAL_NO_WAIT) == 0)
        return 0;
    std::lock_guard guard(buf.lock);
    buf.users--;
    return -1;
}

void freeUnsent(DFR_MOMENT &moment)
{
    for (DFR_1VN_RESULT &result : moment.results) {
        if (result.facePicture.data)
            SAL_allocMemFree(result.facePicture.data);
        result.facePicture = {};
    }
}

} // namespace

DFR_DRV *Dfr_drvGetDrvInfo()
{
    return &driver;
}

namespace dsp {

DfrBuffer *takeFree()
{
    u32 word = 0;
    if (SAL_queGet(driver.pstEmptyQue, &word, SAL_NO_WAIT) != 0)
        return nullptr;
    auto &buf = *reinterpret_cast<DfrBuffer *>(word);
    buf.moment = {};
    buf.moment.start = SAL_getTimeOfJiffies();
    for (auto &time : buf.times)
        time = 0;
    {
        std::lock_guard guard(driver.lock);
        buf.prop = driver.pstCurInProp;
    }
    std::lock_guard guard(buf.lock);
    buf.users = 1;
    buf.deliveryNum = 0;
    for (auto &persons : buf.isPending)
        for (bool &isPending : persons)
            isPending = false;
    return &buf;
}

i32 passOn(SAL_QUE *queue, DfrBuffer &buf)
{
    return queueFor(queue, buf, wordOf(&buf));
}

i32 deliver(DfrBuffer &buf, u32 person)
{
    DFR_DELIVERY *delivery = nullptr;
    {
        std::lock_guard guard(buf.lock);
        if (buf.deliveryNum == DFR_DELIVERY_MAX)
            return -1;
        delivery = &buf.deliveries[buf.deliveryNum++];
        *delivery = {&buf, person};
    }
    return queueFor(driver.Cb1vNThQue, buf, wordOf(delivery));
}

DfrBuffer *awaitNext(SAL_QUE *queue)
{
    u32 word = 0;
    return SAL_queGet(queue, &word, SAL_WAIT_FOREVER) == 0 ? reinterpret_cast<DfrBuffer *>(word)
                                                           : nullptr;
}

DfrBuffer *awaitNewest(SAL_QUE *queue, const char *outdated)
{
    while (SAL_queGetCount(queue) > 1) {
        DfrBuffer *buf = awaitNext(queue); // nobody else takes from it
        if (!buf)
            return nullptr;
        setText(*buf, DFR_TEXT_HOLDER, "%s", outdated);
        release(*buf);
    }
    return awaitNext(queue);
}

void release(DfrBuffer &buf)
{
    {
        std::lock_guard guard(buf.lock);
        if (--buf.users > 0)
            return;
    }
    freeUnsent(buf.moment);
    SAL_quePut(driver.pstEmptyQue, wordOf(&buf), SAL_NO_WAIT);
}

u32 elapsed(const DfrBuffer &buf)
{
    return SAL_getTimeOfJiffies() - buf.moment.start;
}

void setText(DfrBuffer &buf, DFR_TEXT text, const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    {
        std::lock_guard guard(buf.lock);
        vsnprintf(buf.texts[text], DFR_TEXT_LEN, format, arguments);
    }
    va_end(arguments);
}

std::array<char, DFR_TEXT_LEN> getText(DfrBuffer &buf, DFR_TEXT text)
{
    std::lock_guard guard(buf.lock);
    return std::to_array(buf.texts[text]);
}

} // namespace dsp
