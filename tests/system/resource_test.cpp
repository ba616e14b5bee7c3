// The SoC's path ids: each is handed out once.
#include "system/resource.h"

#include <gtest/gtest.h>

#include <mutex>
#include <set>
#include <thread>
#include <vector>

namespace {

// Takes the SoC's device, port and path ids until none is left and compares them with the expected
// numbers. ask() expects a grant and refused() returns the plain result; both pass the device
// number in the third field of the request. Where a port or path belongs to a device, the device
// has to be taken first, which fixes the order of the calls. Nothing is given back, so the tests
// use up separate kinds.
RESOURCE_PRM ask(u32 kind, u32 device = 0)
{
    RESOURCE_PRM prm = {0, 0, device};
    EXPECT_EQ(resourceGet(kind, &prm), 0) << "kind " << kind << " of device " << device;
    return prm;
}

// Meant for requests that should fail: a grant here would use up an id that a later check expects.
i32 refused(u32 kind, u32 device = 0)
{
    RESOURCE_PRM prm = {0, 0, device};
    return resourceGet(kind, &prm);
}

} // namespace

TEST(Resource, DevicesWithTheirPorts)
{
    const struct {
        u32 device; // kinds
        u32 input;
        u32 output;
        u32 devices;
        u32 outputs;
        u32 base;
    } units[] = {
        {RESOURCE_CAPTURE_DEVICE, RESOURCE_CAPTURE_INPUT, RESOURCE_CAPTURE_OUTPUT, 3, 4,
         0x20000000},
        {RESOURCE_PROCESSING_DEVICE, RESOURCE_PROCESSING_INPUT, RESOURCE_PROCESSING_OUTPUT, 10, 10,
         0x24000000},
    };
    for (const auto &unit : units) {
        EXPECT_EQ(refused(unit.input, 1), -1) << "nobody has taken the device";
        for (u32 i = 0; i < unit.devices; i++) {
            RESOURCE_PRM device = ask(unit.device);
            // Each device has a block of 0x10000 ids. Capture device 2 starts at 0x20020000, is
            // itself 0x2002FFFF, has its input at 0x20020100 and its outputs at 0x20020001 to
            // 0x20020004.
            u32 base = unit.base + (i << 16);
            EXPECT_EQ(device.val1, i);
            EXPECT_EQ(device.dev, base + 0xFFFF);
            EXPECT_EQ(ask(unit.input, i).val1, base + 0x100);
            EXPECT_EQ(refused(unit.input, i), -1) << "taken";
            for (u32 output = 1; output <= unit.outputs; output++)
                EXPECT_EQ(ask(unit.output, i).val1, base + output);
            EXPECT_EQ(refused(unit.output, i), -1) << "none left";
        }
        EXPECT_EQ(refused(unit.device), -1);
        // unit.devices is the first number past the last device.
        EXPECT_EQ(refused(unit.input, unit.devices), -1);
        EXPECT_EQ(refused(unit.output, unit.devices), -1);
    }
}

TEST(Resource, DevicesWithOnePath)
{
    const struct {
        u32 device; // kinds
        u32 path;
        // The two audio-in devices share one device id and one input and differ in the output, 1
        // and 2. The display and audio-out devices differ by 0x10000 in all three ids.
        u32 ids[2][3]; // of both devices: device, input, output
    } units[] = {
        {RESOURCE_DISPLAY_DEVICE,
         RESOURCE_DISPLAY_PATH,
         {{0x2100FFFF, 0x21000100, 0x21000001}, {0x2101FFFF, 0x21010100, 0x21010001}}},
        {RESOURCE_AUDIO_IN_DEVICE,
         RESOURCE_AUDIO_IN_PATH,
         {{0x1000FFFF, 0x10000100, 0x10000001}, {0x1000FFFF, 0x10000100, 0x10000002}}},
        {RESOURCE_AUDIO_OUT_DEVICE,
         RESOURCE_AUDIO_OUT_PATH,
         {{0x1100FFFF, 0x11000100, 0x11000001}, {0x1101FFFF, 0x11010100, 0x11010001}}},
    };
    for (const auto &unit : units) {
        EXPECT_EQ(refused(unit.path), -1);
        for (u32 i = 0; i < 2; i++) {
            EXPECT_EQ(ask(unit.device).dev, unit.ids[i][0]);
            RESOURCE_PRM path = ask(unit.path, i);
            EXPECT_EQ(path.val1, unit.ids[i][1]);
            EXPECT_EQ(path.val2, unit.ids[i][2]);
            EXPECT_EQ(refused(unit.path, i), -1);
        }
        EXPECT_EQ(refused(unit.device), -1);
        EXPECT_EQ(refused(unit.path, 2), -1);
    }
    // Stamps need no device and come back in dev, sixteen of them.
    for (u32 stamp = 129; stamp <= 144; stamp++)
        EXPECT_EQ(ask(RESOURCE_OSD_STAMP).dev, stamp);
    EXPECT_EQ(refused(RESOURCE_OSD_STAMP), -1);
    EXPECT_EQ(refused(0), -1);
    EXPECT_EQ(refused(16), -1);
    EXPECT_EQ(resourceGet(RESOURCE_ENCODER_PATH, nullptr), -1);
}

TEST(Resource, ThreadsNeverShareAPath)
{
    // Eight threads ask twice each, 16 requests per kind: the encoder grants 8 and refuses 8, the
    // decoder grants 5 and refuses 11.
    const struct {
        u32 kind;
        u32 paths;
        u32 firstInput;
        u32 firstOutput;
    } units[] = {{RESOURCE_ENCODER_PATH, 8, 0x22000100, 0x22000001},
                 {RESOURCE_DECODER_PATH, 5, 0x23000100, 0x23000001}};
    for (const auto &unit : units) {
        std::mutex lock;
        std::set<std::pair<u32, u32>> taken;
        u32 refusals = 0;
        std::vector<std::thread> threads;
        for (u32 i = 0; i < 8; i++) {
            threads.emplace_back([&] {
                for (u32 attempt = 0; attempt < 2; attempt++) {
                    RESOURCE_PRM prm = {};
                    i32 result = resourceGet(unit.kind, &prm);
                    // Taken after the request and not around it, so that the requests themselves
                    // can overlap.
                    std::lock_guard guard(lock);
                    if (result == 0)
                        taken.emplace(prm.val1, prm.val2);
                    else
                        refusals++;
                }
            });
        }
        for (std::thread &thread : threads)
            thread.join();
        EXPECT_EQ(refusals, 16 - unit.paths);
        std::set<std::pair<u32, u32>> all;
        for (u32 i = 0; i < unit.paths; i++)
            all.emplace(unit.firstInput + (i << 8), unit.firstOutput + i);
        // A path granted twice would merge into one entry of the set. As the refusals fix the
        // number of grants, the set would then be too small. The last encoder path is 0x22000800
        // with 0x22000008.
        EXPECT_EQ(taken, all);
    }
}
