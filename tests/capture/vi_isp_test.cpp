// The image processors behind the cameras: what the tuning library is told, and when.
#include "board/capture/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "capture/vi_isp.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "capture/vi_isp_control.h"
#include "capture/vi_isp_status.h"
#include "platform/status.h"
#include "tests/capture/vi_support.h"
#include "tests/support/wait.h"

namespace {

constexpr VI_CHN_ATTR visible = {0, 1920, 1080, 25, VI_WDR_LINEAR};
constexpr VI_CHN_ATTR infrared = {1, 1920, 1080, 25, VI_WDR_LINEAR};

struct Key {
    u32 channel;
    u32 key;
    u32 value; // the first word

    bool operator==(const Key &) const = default;
};

std::ostream &operator<<(std::ostream &out, const Key &key)
{
    return out << "channel " << key.channel << " key " << key.key << " = " << key.value;
}

std::vector<Key> writtenKeys()
{
    std::vector<Key> keys;
    for (const board::Call &call : board::calls("ISP_SetKeyParam"))
        keys.push_back({call.word(4), call.word(0), call.word(8)});
    return keys;
}

VI_ISP_CHN_INFO infoOf(u32 chan)
{
    VI_ISP_CHN_INFO info;
    EXPECT_EQ(VI_ISP_GetIspChanInfo(&info, chan), 0);
    return info;
}

u32 valueOf(u32 chan, u32 key)
{
    u32 value = 0;
    EXPECT_EQ(VI_ISP_PrivateGetPrm(chan, key, &value), 0);
    return value;
}

class PrivateIsp : public testing::Test {
protected:
    void SetUp() override
    {
        useBoard(108, 2);
        ASSERT_EQ(VI_COMMON_Init(), 0);
        ASSERT_EQ(VI_ISP_Init(), 0);
    }

    void create()
    {
        VI_ISP_LIST list = {2, {visible, infrared}};
        ASSERT_EQ(VI_ISP_PrivateCreate(&list), 0);
    }
};

TEST_F(PrivateIsp, GetsEachChannelsWholeSetInOrder)
{
    create();
    const std::vector<Key> expected = {
        {0, 150, 0},    {0, 80, 1},     {0, 82, 1},   {0, 35, 2},   {0, 144, 50}, {0, 84, 50},
        {0, 145, 50},   {0, 146, 1},    {0, 148, 50}, {0, 149, 50}, {0, 33, 50},  {0, 36, 10000},
        {0, 37, 10},    {0, 39, 100},   {0, 152, 6},  {0, 46, 4},   {0, 62, 1},   {0, 63, 50},
        {0, 36, 40000}, {0, 243, 0},    {0, 244, 60}, {0, 245, 1},  {0, 246, 50}, {0, 243, 1},
        {0, 87, 0},     {0, 192, 0},

        {1, 150, 0},    {1, 80, 0},     {1, 82, 3},   {1, 83, 512}, {1, 35, 2},   {1, 144, 50},
        {1, 84, 0},     {1, 145, 0},    {1, 146, 1},  {1, 148, 50}, {1, 149, 50}, {1, 33, 10},
        {1, 36, 10000}, {1, 37, 10},    {1, 39, 100}, {1, 152, 6},  {1, 46, 4},   {0, 62, 1},
        {0, 63, 50},    {0, 36, 40000}, // the exposure is managed for all at once
        {1, 243, 0},    {1, 244, 50},   {1, 245, 1},  {1, 246, 50}, {1, 243, 1},  {1, 87, 1},
        {1, 192, 0},
    };
    EXPECT_EQ(writtenKeys(), expected);

    const std::string installed = "ln -s /home/config/isp/imx307_nt/isp_imx307_";
    const std::string read = " /home/config/7v_isp_config/isp_imx307_";
    const std::vector<std::string> commands = {
        "/home/zor/dsp/isp/isp_start.sh 108 51 51 0",
        installed + "linear_0.cfg" + read + "linear_0.cfg",
        installed + "wdr_0.cfg" + read + "wdr_0.cfg",
        installed + "0_HG.cfg" + read + "0_HG.cfg",
        installed + "linear_1.cfg" + read + "linear_1.cfg",
    };
    EXPECT_EQ(board::shellCommands(), commands);

    // A second creation is no error and changes nothing.
    create();
    EXPECT_EQ(board::callCount("ISP_Create"), 1U);
}

TEST_F(PrivateIsp, StaysUncreatedWhenTheLibraryRefuses)
{
    board::failNext("ISP_Create");
    VI_ISP_LIST list = {2, {visible, infrared}};
    EXPECT_EQ(VI_ISP_PrivateCreate(&list), -1);
    EXPECT_EQ(VI_ISP_SetWDRMod(0, VI_WDR_SHDR), -1);
    EXPECT_EQ(VI_ISP_GetGain(0), -1);
    create();
    EXPECT_EQ(VI_ISP_GetGain(0), 5);
}

// Walks through dusk and dawn on the board's clock and notes each change of the longest exposure.
TEST_F(PrivateIsp, FollowsTheLightStepByStep)
{
    u32 off = 0; // day and night by the library's own rule
    VI_COMMON_SetAbility(0, VI_USE_ISP_DAY_NIGHT, &off, sizeof(off), VI_DATA_INT);
    ASSERT_EQ(VI_ISP_Init(), 0);
    create();
    ASSERT_EQ(VI_ISP_SetWDRMod(0, VI_WDR_SHDR), 0);
    EXPECT_EQ(valueOf(0, ISP_AE_SHUT_SLOWEST_I), 10000U);
    board::clearCalls();

    std::vector<u64> switches = {infoOf(0).lastSwitch};
    auto passUntil = [&](u32 gain, u32 exposure, u32 isDay) {
        board::setSensorGain(0, gain);
        return waitUntil([&] {
            board::advanceClock(50);
            VI_ISP_CHN_INFO info = infoOf(0);
            if (info.lastSwitch != switches.back())
                switches.push_back(info.lastSwitch);
            return info.averageGain == i32(gain) && info.longestExposure == exposure &&
                   valueOf(0, ISP_DAY_STATE_I) == isDay;
        });
    };
    auto staysAt = [&](u32 gain, u32 exposure, u32 isDay) {
        if (!passUntil(gain, exposure, isDay))
            return false;
        board::advanceClock(2000);
        u32 seen = board::callCount("ISP_GetKeyParam 42");
        EXPECT_TRUE(waitUntil([&] { return board::callCount("ISP_GetKeyParam 42") > seen + 2; }));
        return infoOf(0).longestExposure == exposure && valueOf(0, ISP_DAY_STATE_I) == isDay;
    };
    EXPECT_TRUE(staysAt(31, 10000, 1));
    EXPECT_TRUE(passUntil(32, 40000, 0));
    EXPECT_TRUE(staysAt(11, 40000, 0));
    EXPECT_TRUE(passUntil(10, 10000, 1));

    const std::vector<Key> expected = {
        {0, 243, 0}, {0, 36, 20000}, {0, 243, 1}, {0, 243, 0}, {0, 36, 40000}, {0, 243, 1},
        {0, 243, 0}, {0, 36, 20000}, {0, 243, 1}, {0, 243, 0}, {0, 36, 10000}, {0, 243, 1},
    };
    EXPECT_EQ(writtenKeys(), expected);
    ASSERT_EQ(switches.size(), 5U);
    for (size_t i = 1; i < switches.size(); i++)
        EXPECT_GE(switches[i] - switches[i - 1], 1000U);
}

TEST_F(PrivateIsp, WritesAndReadsSingleKeys)
{
    create();
    for (auto [value, sent] : {std::pair{0, 7}, {1, 7}, {5, 3}, {8, 0}, {9, 7}}) {
        EXPECT_EQ(VI_ISP_PrivateSetPrm(0, 46, value), 0);
        EXPECT_EQ(valueOf(0, 46), u32(sent)) << value;
    }

    // Levels that the host has chosen outlast a WDR switch.
    EXPECT_EQ(VI_ISP_PrivateSetPrm(0, ISP_SHARPNESS_I, 77), 0);
    EXPECT_EQ(VI_ISP_SetWDRMod(0, VI_WDR_SHDR), 0);
    EXPECT_EQ(VI_ISP_GetSharp(0), 77);

    EXPECT_EQ(VI_ISP_PrivateSetPrm(0, ISP_DAY_NIGHT_MODE_I, 0), 0);
    EXPECT_EQ(g_stDspStatus.isDay, 1U);
    EXPECT_EQ(VI_ISP_PrivateSetPrm(0, ISP_DAY_NIGHT_MODE_I, 1), 0);
    EXPECT_EQ(g_stDspStatus.isDay, 0U);

    // Keys with a long value, through the host's one word.
    for (u32 key : {ISP_AWB_GAINS_I, ISP_PROFILE_I, ISP_FACE_LUMA_I}) {
        EXPECT_EQ(VI_ISP_PrivateSetPrm(1, key, 123), 0);
        EXPECT_EQ(valueOf(1, key), 123U) << key;
    }
    u32 value;
    EXPECT_EQ(VI_ISP_PrivateSetPrm(VI_CHN_MAX, 33, 1), -1);
    EXPECT_EQ(VI_ISP_PrivateGetPrm(VI_CHN_MAX, 33, &value), -1);
    board::failNext("ISP_SetKeyParam 33", 1, 0x101);
    EXPECT_EQ(VI_ISP_PrivateSetPrm(0, 33, 1), -1);
    board::failNext("ISP_SetKeyParam 33", 1, 0x100); // only the low byte is the status
    EXPECT_EQ(VI_ISP_PrivateSetPrm(0, 33, 1), 0);
}

TEST_F(PrivateIsp, ChangesItsSetForCodesAndBack)
{
    create();
    board::clearCalls();
    EXPECT_EQ(VI_ISP_SetPrmForQr(0, 1), 0);
    EXPECT_EQ(VI_ISP_SetPrmForQr(0, 0), 0);
    const std::vector<Key> expected = {{0, 144, 70}, {0, 33, 30}, {0, 152, 6},
                                       {0, 144, 50}, {0, 33, 50}, {0, 152, 6}};
    EXPECT_EQ(writtenKeys(), expected);
    auto profiles = board::calls("ISP_SetKeyParam");
    EXPECT_EQ(profiles[2].word(12), 42U);
    EXPECT_EQ(profiles[5].word(12), 25U);
}

TEST_F(PrivateIsp, SettlesTheExposureAfterASensorWoke)
{
    create();
    board::clearCalls();
    EXPECT_EQ(VI_ISP_SetAe(0, 0), 0);
    EXPECT_EQ(VI_ISP_SetAe(0, 1), 0);
    const std::vector<Key> expected = {{0, 243, 0}, {0, 32, 0},     {0, 32, 1},
                                       {0, 243, 1}, {0, 36, 10000}, {0, 36, 40000}};
    EXPECT_EQ(writtenKeys(), expected);
}

TEST_F(PrivateIsp, HearsOfFacesAndSmartInfrared)
{
    create();
    board::clearCalls();
    EXPECT_EQ(VI_ISP_SendFaceYuvLuma(1, 90), 0);
    EXPECT_EQ(VI_ISP_SendFaceYuvLuma(2, 90), -1);
    EXPECT_EQ(VI_ISP_PrivateSetPrm(1, ISP_SMART_IR_I, 1), 0);
    auto calls = board::calls("ISP_SetKeyParam");
    ASSERT_EQ(calls.size(), 2U);
    EXPECT_EQ(calls[0].word(8), 90U);
    EXPECT_EQ(calls[0].word(12), 5U);
    const std::vector<u8> smartIr = {0, 1, 100, 0, 0, 0, 0, 1, 1, 0, 0, 0, 0, 0, 0};
    EXPECT_EQ(std::vector(calls[1].argument.begin() + 8, calls[1].argument.end()), smartIr);
}

TEST_F(PrivateIsp, LeavesThePlatformsOwnProcessorToItsItems)
{
    VI_ISP_LIST list = {2, {visible, infrared}};
    ASSERT_EQ(VI_ISP_PlatformCreate(&list), 0);
    EXPECT_EQ(board::callCount("ISP_Create"), 0U);
    EXPECT_EQ(board::calls("vendor_isp_set_iq").size(), 2U);
    EXPECT_EQ(board::calls("vendor_isp_set_ae").size(), 8U);
    EXPECT_EQ(board::calls("vendor_isp_set_awb").size(), 3U);

    u32 value = 5;
    EXPECT_EQ(VI_ISP_PlatformGetPrm(1, 36, &value), 0);
    EXPECT_EQ(value, 5U); // unknown to it
    EXPECT_EQ(VI_ISP_PlatformSetPrm(1, ISP_SHARPNESS_I, 40), 0);
    EXPECT_EQ(board::calls("vendor_isp_set_iq").back().word(8), 80U);
    EXPECT_EQ(VI_ISP_PlatformGetPrm(1, ISP_SHARPNESS_I, &value), 0);
    EXPECT_EQ(value, 40U);
}

} // namespace
