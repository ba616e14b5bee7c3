// What the library takes from the hardware record.
#include "board/device/control.h"
#include "system/hardware_record.h"

#include <gtest/gtest.h>

#include "platform/status.h"
#include "tests/support/test_host.h"

// Writes a hardware record into the test board, starts a host and checks what the library made of
// the record, in the parameter block and in the answers of the Cpld functions. The record has to
// be complete before the TestHost is made, because the checks look at what that start filled in.
// The last test calls Cpld_dspInit directly, to meet a record that can't be read.
TEST(HardwareRecord, PcbNumberDecidesTheBoardType)
{
    // Three numbers need a second field. 4867 is 119 with display variant 0 and 130 with variant
    // 1, while 61549 and 61553 depend on the sensors: 61553 gives 126 with one and 127 with none.
    // 61538 has no type and gives 0.
    const struct {
        u32 pcbNumber;
        u32 sensorCount;
        u8 displayVariant;
        u32 boardType;
    } cases[] = {
        {61446, 2, 0, 40},   {61506, 2, 0, 100}, {61452, 1, 0, 103}, {61403, 1, 0, 104},
        {61512, 2, 0, 106},  {61429, 0, 0, 107}, {61537, 2, 0, 108}, {61524, 2, 0, 118},
        {4867, 2, 0, 119},   {4867, 2, 1, 130},  {61475, 1, 0, 121}, {61468, 1, 0, 122},
        {61549, 0, 0, 123},  {61549, 1, 0, 124}, {61487, 2, 0, 125}, {61553, 1, 0, 126},
        {61553, 0, 0, 127},  {61491, 2, 0, 128}, {61417, 2, 0, 129}, {61431, 2, 0, 131},
        {327687, 0, 0, 132}, {61538, 2, 0, 0},
    };
    for (const auto &c : cases) {
        board::hardware().pcbNumber = c.pcbNumber;
        board::hardware().sensorCount = c.sensorCount;
        board::hardware().displays[0].variant = c.displayVariant;
        EXPECT_EQ(TestHost().para.boardType, c.boardType) << c.pcbNumber;
    }
}

TEST(HardwareRecord, FillsTheParameterBlock)
{
    board::chooseBoard(108);
    CPLD_HW_INFO &record = board::hardware();
    // The second value comes back as the camera's rotation and the third as its lens type.
    record.sensors[0] = {{}, 1, 5, {}};
    record.sensors[1] = {{}, 3, 6, {}};
    record.displays[0] = {7, 2, 0, {}};
    record.displays[1] = {6, 1, 0, {}};
    record.memorySize = 9;
    record.memoryChips = 2;
    const DSP_INIT_PARA &para = TestHost().para;

    EXPECT_EQ(para.uiViChn, 2U);
    EXPECT_EQ(para.encChnCnt, 2U);
    EXPECT_EQ(para.decChnCnt, 1U);
    EXPECT_EQ(para.viChnPrm[1].resolution, 0x101BU);
    EXPECT_EQ(Cpld_getViRotate(1), 3U);
    // Index 4 lies past the four cameras the library takes at most.
    EXPECT_EQ(Cpld_getViRotate(4), 0U);
    EXPECT_EQ(g_stDspStatus.lensType[1], 6);
    EXPECT_EQ(para.dispDevCnt, 2U);
    EXPECT_EQ(para.dispDevPrm[0].width, 1024U);
    EXPECT_EQ(para.dispDevPrm[1].width, 600U);
    EXPECT_EQ(para.dispDevPrm[1].height, 1024U);
    EXPECT_EQ(para.dispDevPrm[1].frameRate, 60U);
    EXPECT_EQ(Cpld_getVoRotate(1), 1U);
    EXPECT_EQ(para.audioAttr.chnCnt, 1U);
    EXPECT_EQ(para.audioAttr.workMode, 0U);
    EXPECT_EQ(Cpld_getDdrNum(), 2U);
    EXPECT_EQ(Cpld_getDdrVolume(), 2048U);
}

TEST(HardwareRecord, BoardsWithRulesOfTheirOwn)
{
    const struct {
        u32 boardType;
        u32 cameras;
        u32 displays;
        u32 chips; // as far as the library knows
    } cases[] = {{40, 3, 1, 2}, {121, 1, 0, 2}, {124, 1, 0, 2}, {107, 0, 0, 1}};
    // The record claims two sensors and two chips for each board, so a different answer comes from
    // the type: 40 has three cameras, and 107 has none and counts one chip.
    for (const auto &c : cases) {
        board::chooseBoard(c.boardType);
        board::hardware().sensorCount = 2;
        board::hardware().memoryChips = 2;
        const DSP_INIT_PARA &para = TestHost().para;
        EXPECT_EQ(para.boardType, c.boardType);
        EXPECT_EQ(para.uiViChn, c.cameras) << c.boardType;
        EXPECT_EQ(para.encChnCnt, c.cameras) << c.boardType;
        EXPECT_EQ(para.dispDevCnt, c.displays) << c.boardType;
        EXPECT_EQ(Cpld_getDdrNum(), c.chips) << c.boardType;
    }
}

TEST(HardwareRecord, OddValues)
{
    board::chooseBoard(108);
    board::hardware().sensorCount = 0x7FFFFFFF;
    // A first value of 0 means no display, and the next one moves up: displays[1] becomes device
    // 0, with width 1024 and rotation 3.
    board::hardware().displays[0] = {0, 2, 0, {}};
    board::hardware().displays[1] = {7, 3, 0, {}};
    const DSP_INIT_PARA &para = TestHost().para;
    EXPECT_EQ(para.uiViChn, 4U);
    EXPECT_EQ(para.dispDevCnt, 1U);
    EXPECT_EQ(para.dispDevPrm[0].width, 1024U);
    EXPECT_EQ(Cpld_getVoRotate(0), 3U);

    EXPECT_EQ(Cpld_transDdrVolume(0), 0U);
    EXPECT_EQ(Cpld_transDdrVolume(11), 8192U);
    // Code 12 gets less than code 11, so the volume doesn't simply grow with the code.
    EXPECT_EQ(Cpld_transDdrVolume(12), 512U);
}

TEST(HardwareRecord, UnreadableRecordIsAFailure)
{
    // First the node is there but its request fails, then the node itself is missing.
    board::failNext(board::nodeRequest("/dev/DDM/pcp", 0xC200500D));
    EXPECT_EQ(Cpld_dspInit(), -1);
    EXPECT_EQ(g_stDspStatus.boardType, 0U);
    board::setNodeThere("/dev/DDM/pcp", false);
    EXPECT_EQ(Cpld_dspInit(), -1);
}
