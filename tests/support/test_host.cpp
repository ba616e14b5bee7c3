#include "tests/support/test_host.h"

#include <atomic>
#include <mutex>

#include "board/device/control.h"
#include "dsp/capture.h"
#include "dsp/system.h"
#include "tests/support/wait.h"

namespace {

std::atomic<TestHost::EventHook> eventHook;
std::mutex eventLock;
std::vector<HostEvent> &events = *new std::vector<HostEvent>; // the library's threads outlive main

void keepEvent(DSP_CB_INFO *info, void *data, u32 size)
{
    HostEvent event = {*info, {}};
    if (auto *bytes = static_cast<const u8 *>(data))
        event.payload.assign(bytes, bytes + size);
    if (TestHost::EventHook hook = eventHook)
        hook(event);
    std::lock_guard guard(eventLock);
    events.push_back(std::move(event));
}

DSP_INIT_PARA &load(TestHost::EventHook hook)
{
    eventHook = hook;
    DSP_INIT_PARA *para = nullptr;
    EXPECT_EQ(InitDspSys(&para, keepEvent), 0);
    return *para;
}

DSP_INIT_PARA &loadOn(u32 boardType, TestHost::EventHook hook)
{
    board::chooseBoard(boardType);
    return load(hook);
}

} // namespace

TestHost::TestHost(EventHook hook) : para(load(hook))
{
}

TestHost::TestHost(u32 boardType, EventHook hook) : para(loadOn(boardType, hook))
{
}

i32 TestHost::start()
{
    return send(HOST_CMD_DSP_INIT);
}

i32 TestHost::startCameras()
{
    i32 result = 0;
    for (u32 chan = 0; chan < std::min(para.uiViChn, 2U); chan++) // a third one is the USB camera
        result |= send(HOST_CMD_CAPT_START, chan);
    return result;
}

HostEvent TestHost::waitFor(u32 type)
{
    HostEvent event = {};
    EXPECT_TRUE(waitUntil([&] {
        std::lock_guard guard(eventLock);
        auto next = std::ranges::find(events, type, [](const HostEvent &e) { return e.info.type; });
        if (next == events.end())
            return false;
        event = std::move(*next);
        events.erase(next);
        return true;
    })) << "no event "
        << std::hex << type;
    return event;
}

std::vector<HostEvent> TestHost::takeEvents(u32 type)
{
    std::lock_guard guard(eventLock);
    auto isOther = [type](const HostEvent &event) { return event.info.type != type; };
    auto first = std::stable_partition(events.begin(), events.end(), isOther);
    std::vector<HostEvent> taken(first, events.end());
    events.erase(first, events.end());
    return taken;
}

void TestHost::addPools()
{
    constexpr u32 length = 8 * 1024 * 1024;
    for (u32 stream = 0; stream < DSP_STREAM_CNT; stream++)
        for (u32 chan = 0; chan < para.encChnCnt; chan++)
            para.netPool[stream][chan].TotalLen = para.recPool[stream][chan].TotalLen = length;
}

std::span<const u8> TestHost::live(u32 chan, u32 stream, u32 from) const
{
    const NET_POOL_INFO &pool = para.netPool[stream][chan];
    return std::span<const u8>(pool.vAddr, pool.wIdx).subspan(from);
}

std::span<const u8> TestHost::recorded(u32 chan, u32 stream, u32 from) const
{
    const REC_POOL_INFO &pool = para.recPool[stream][chan];
    return std::span<const u8>(pool.vAddr, pool.wOffset).subspan(from);
}
