// The library as a host application has it: parameter block, commands, events, pools.
//
//     TestHost host(108);                             // a board type
//     host.para.modleCnt = 1000;                      // what a host sets before the start
//     ASSERT_EQ(host.start(), 0);
//     ASSERT_EQ(host.startCameras(), 0);
//     EXPECT_EQ(host.send(HOST_CMD_CAPT_SET_MIRROR, 0, CAPT_MIRROR_PRM{0, 1}), 0);
//     auto face = host.waitFor(STREAM_ELEMENT_FD_RESULT);
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <span>
#include <type_traits>
#include <vector>

#include "dsp/dsp.h"

/** An event of the data callback with a copy of its payload. */
struct HostEvent {
    DSP_CB_INFO info;
    std::vector<u8> payload;

    template <typename Record>
    Record as() const
    {
        Record record = {};
        EXPECT_EQ(payload.size(), sizeof(record));
        std::copy_n(payload.begin(), std::min(payload.size(), sizeof(record)),
                    reinterpret_cast<u8 *>(&record));
        return record;
    }
};

class TestHost {
public:
    /**
     * Runs on the library's thread before the event is kept. What a payload only points to, as a
     * snapshot's JPEG, is gone afterwards: the hook may copy it into the event.
     */
    using EventHook = void (*)(HostEvent &event);

    /** Loads the library on the board that the test has described, or on one of type 108. */
    explicit TestHost(EventHook hook = nullptr);
    /** Loads the library on a board of this type. */
    explicit TestHost(u32 boardType, EventHook hook = nullptr);

    /** Starts everything that the board has. */
    i32 start();
    /** Starts the visible and the infrared camera. */
    i32 startCameras();

    static i32 send(u32 cmd, u32 chan = 0) { return SendCmdToDsp(cmd, chan, 0, nullptr); }

    /** Sends a command with its record, which the library may fill. */
    template <typename Record>
    static i32 send(u32 cmd, u32 chan, Record &&record)
    {
        using Plain = std::remove_cvref_t<Record>;
        static_assert(std::is_trivially_copyable_v<Plain> && !std::is_pointer_v<Plain> &&
                          !std::is_null_pointer_v<Plain>,
                      "the record itself, not its address");
        return SendCmdToDsp(cmd, chan, 0, const_cast<Plain *>(&record));
    }

    /** Waits for the next event of a type (DSP_CB_TYPE) and takes it. */
    static HostEvent waitFor(u32 type);
    /** Takes all events of a type that have come. */
    static std::vector<HostEvent> takeEvents(u32 type);

    /** Asks for a network and a record pool for each stream, before the start. */
    void addPools();
    // What has come to a stream's pools from a position on; nothing has wrapped yet.
    std::span<const u8> live(u32 chan, u32 stream, u32 from = 0) const;
    std::span<const u8> recorded(u32 chan, u32 stream, u32 from = 0) const;

    DSP_INIT_PARA &para;
};
