// Every capability on every board.
#include "board/device/control.h"
#include "system/capabilities.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>

#include "capture/camera_abilities.h"
#include "platform/status.h"
#include "tests/support/test_host.h"

namespace {

constexpr u32 boardTypes[] = {0,   40,  100, 103, 104, 106, 107, 108, 118, 119, 121,
                              122, 123, 124, 125, 126, 127, 128, 129, 130, 131, 132};

enum Kind {
    YesIs0, // x answers 0, a dot -1
    YesIs1, // x answers 1, a dot 0
    Number, // one digit of base 36 each
};

i32 expected(Kind kind, char mark)
{
    if (kind == Number)
        return std::stoi(std::string(1, mark), nullptr, 36);
    return (mark == 'x' ? 1 : 0) - (kind == YesIs0 ? 1 : 0);
}

struct Row {
    const char *name;
    i32 (*ask)();
    Kind kind;
    const char *marks; // one for each board type, in their order
};

#define ASK(name) #name, [] { return i32(name()); }

// clang-format off
const Row rows[] = {
    {ASK(BoardTypeParse_IsSupport),           YesIs0, ".xxxxxxxxxxxxxxxxxxxxx"},
    {ASK(BoardTypeParse_CpldIsSupport),       YesIs0, ".xxxxx.xxxxxxxxxxxxxxx"},
    {ASK(BoardTypeParse_useFrameOut),         YesIs0, "..x......xxx..x...x.x."},
    {ASK(BoardTypeParse_useVencRoute),        YesIs0, "..x....x.xxx..x...xxx."},
    {ASK(BoardTypeParse_AudioInIsSupport),    YesIs0, "xxx.xx.xx.xxxxxxxxx.xx"},
    {ASK(BoardTypeParse_SensorPower),         YesIs0, ".xx..x.xxxxxxxxx.xxxx."},
    {ASK(BoardTypeParse_SensorReset),         YesIs0, ".xx....xxxxxxxxx.xxxx."},
    {ASK(BoardTypeParse_Scale),               YesIs0, "..........xx......x.x."},
    {ASK(BoardTypeParse_HDR),                 YesIs0, "x.........xxx...x....x"},
    {ASK(BoardTypeParse_WlUseRefPath),        YesIs0, "...xxx..x......x.x...."},
    {ASK(BoardTypeParse_IrUseRefPath),        YesIs0, ".xxxxx.xxx....xx.xxxx."},
    {ASK(BoardTypeParse_MdUsePhyPath),        YesIs0, ".xxxxxxxxxxx..xx.xxxx."},
    {ASK(SystemPrm_isDevSupportUsbCam),       YesIs0, ".x...................."},
    {ASK(BoardTypeParse_FaceLDModel_RK7),     YesIs0, ".xx..x.x.x........x.x."},
    {ASK(BoardTypeParse_FaceLDModel_R73),     YesIs0, "..............x......."},
    {ASK(BoardTypeParse_FaceLDModel_R52),     YesIs0, "...x.................."},
    {ASK(BoardTypeParse_FaceLDModel_R81),     YesIs0, "...............x.x...."},
    {ASK(BoardTypeParse_FaceLDModel_R96),     YesIs0, "...................x.."},
    {ASK(BoardTypeParse_FaceLDModel_R64),     YesIs0, "......................"},
    {ASK(BoardTypeParse_FaceLDModel_W29),     YesIs0, "......................"},
    {ASK(BoardTypeParse_FaceLDModel_W43),     YesIs0, "......................"},
    {ASK(BoardTypeParse_AudioReferDataType),  YesIs1, ".......xx.xx..xxxxx.xx"},
    {ASK(BoardTypeParse_AudioInAdjustType),   YesIs1, ".x...x................"},
    {ASK(BoardTypeParse_TwoRes),              YesIs1, "xxxxxxxxxxxxxxxxxxxxxx"},
    {ASK(BoardTypeParse_SrcResBm),            YesIs1, "xxx...xx.xxxx.x.x.xxxx"},
    {ASK(BoardTypeParse_FaceDetectOnly),      YesIs1, ".............x........"},
    {ASK(BoardTypeParse_checkMem),            YesIs1, "xxx...xx.x....x...xxxx"},
    {ASK(BoardTypeParse_checkFace),           YesIs1, ".xxxxxxxxx....xx.xxxx."},
    {ASK(BoardTypeParse_CheckIdr),            YesIs1, ".x...................."},
    {ASK(BoardTypeParse_getPlatformType),     YesIs1, "xxx...xx.xxxxxx.x.xxxx"},
    {ASK(BoardTypeParse_DevType),             YesIs1, "..xxxxxxxx..xxxxxx.x.."},
    {ASK(BoardTypeParse_aecRefLenLevel),      YesIs1, ".xx....x......x...x.x."},
    {ASK(BoardTypeParse_KwsSupport),          YesIs1, ".xx....x......x...x.x."},
    {ASK(BoardTypeParse_EifIsSupport),        YesIs1, "..x....x.x....x...xxx."},
    {ASK(BoardTypeParse_WdrSupport),          YesIs1, "xxx...xx.xxxxxx.x.xxxx"},
    {ASK(BoardTypeParse_DvprSupport),         YesIs1, ".......x.............."},
    {ASK(BoardTypeParse_DvprUseSecondPath),   YesIs1, ".......x.............."},
    {ASK(BoardTypeParse_AmerSupport),         YesIs1, ".......x.............."},
    {ASK(BoardTypeParse_NotSupportQoxLive),   YesIs1, "..............xx.x...."},
    {ASK(BoardTypeParse_SupportBroadcast),    YesIs1, ".......x..........x.x."},
    {ASK(SystemPrm_isDevSupportZorflow),      YesIs1, "..............x......."},
    {ASK(BoardTypeParse_ViMirror),            YesIs1, "......................"},
    {ASK(BoardTypeParse_FaceLDMode),          YesIs1, "......................"},
    {ASK(BoardTypeParse_KwsThr),              YesIs1, "......................"},
    {ASK(BoardTypeParse_LasrSupport),         YesIs1, "......................"},
    {ASK(BoardTypeParse_AudioInGain),         Number, "0220000a10364457719068"},
    {ASK(BoardTypeParse_AudioOutGain),        Number, "0100020103645578800809"},
    {ASK(BoardTypeParse_SensorMipi),          Number, "0312230333440456064340"},
    {ASK(BoardTypeParse_AudioOutAdjustType),  Number, "0100010110111121111010"},
    {ASK(BoardTypeParse_DispRotation),        Number, "3110010010000011011000"},
    {ASK(BoardTypeParse_DispSleepTime),       Number, "1ppgg11p1p1111p111ppp1"},
    {ASK(BoardTypeParse_FsinIsSupport),       Number, "0120010111000220000100"},
    {ASK(BoardTypeParse_MicType),             Number, "0200010210010021110002"},
};
// clang-format on

} // namespace

TEST(Capabilities, EveryQuestionOnEveryBoard)
{
    DSP_INIT_PARA &para = TestHost().para;
    g_stDspStatus.viRotate[0] = 0;
    for (const Row &row : rows) {
        for (size_t i = 0; i < std::size(boardTypes); i++) {
            para.boardType = boardTypes[i];
            EXPECT_EQ(row.ask(), expected(row.kind, row.marks[i]))
                << row.name << " on board " << boardTypes[i];
        }
    }
}

TEST(Capabilities, MountingAndSensorDecideOnSomeBoards)
{
    DSP_INIT_PARA &para = TestHost().para;
    for (u32 boardType : boardTypes) {
        para.boardType = boardType;
        for (u8 rotation = 0; rotation < 4; rotation++) {
            g_stDspStatus.viRotate[0] = rotation;
            bool isTurned = (boardType == 108 || boardType == 130) && rotation % 2 == 1;
            EXPECT_EQ(BoardTypeParse_IsBindVprc(), boardType == 0 || isTurned) << boardType;
        }
    }

    std::ofstream(board::machinePath("/proc/sensor/info")) << "os02h10";
    para.boardType = 108;
    EXPECT_EQ(BoardTypeParse_SensorMipi(), 4U);
    EXPECT_EQ(BoardTypeParse_FsinIsSupport(), 2U);
    para.boardType = 106;
    EXPECT_EQ(BoardTypeParse_SensorMipi(), 3U);
    EXPECT_EQ(BoardTypeParse_FsinIsSupport(), 1U);
}

TEST(Capabilities, PresetFaceDistance)
{
    DSP_INIT_PARA &para = TestHost().para;
    const std::pair<u32, float> presets[] = {{108, 4.0F}, {103, 2.0F}, {121, 7.5F}};
    for (auto [boardType, metres] : presets) {
        para.boardType = boardType;
        float distance = 7.5F;
        EXPECT_EQ(BoardTypeParse_PreDistance(&distance), 0);
        EXPECT_EQ(distance, metres) << boardType;
    }
    EXPECT_EQ(BoardTypeParse_PreDistance(nullptr), -1);
}

TEST(Capabilities, PanelBehindABridge)
{
    board::chooseBoard(125);
    EXPECT_EQ(BoardTypeParse_DispBspStandby(), 1);
    board::hardware().attributes[2] = 26;
    EXPECT_EQ(BoardTypeParse_DispBspStandby(), 0);
    board::setNodeThere("/dev/DDM/pcp", false);
    EXPECT_EQ(BoardTypeParse_DispBspStandby(), -1);
}
