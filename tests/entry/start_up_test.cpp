// What DSP-init starts on each board, and the memory that it gives to the rings.
#include "board/device/control.h"
#include "entry/start_up.h"

#include <gtest/gtest.h>

#include "entry/shared_memory.h"
#include "platform/heap.h"
#include "system/task_id.h"
#include "tests/support/test_host.h"

namespace {

// Joins the first word of each failure text, since that word names the module. The result shows
// which rows apply to the board and in what order. A text without a space is taken whole, as find
// then gives npos, and a row with an empty text adds nothing.
std::string failuresOn(u32 board, std::span<const dsp::StartUpRow> rows)
{
    std::string texts;
    for (const dsp::StartUpRow &row : rows)
        if (row.boards.contains(board) && *row.failure)
            texts += std::string(row.failure).substr(0, std::string(row.failure).find(' ')) + " ";
    return texts;
}

} // namespace

TEST(StartUp, ModulesOfEachBoard)
{
    const std::string cameras = "Sys_tskInit Capt_tskInit DUP_tskInit Frame VENC_TskInit "
                                "Jpeg_tskInit Audio_tskInit ";
    const std::string common = cameras + "Disp OSD Cipher_tskInit Vdec_tskModuleInit ";
    const std::string all =
        "SensorMd_tskInit Smart_tskInit Dfr_tskInit Eif_tskInit ZorFlow_tskInit ";
    // Whole strings are compared, so the order of the words counts as much as the words. Boards
    // 124 and 107 name Dfr before Smart while the longer lists have Smart first, so
    // ANALYSIS_MODULES must hold at least one of the two in more than one row.
    const struct {
        std::vector<u32> boards;
        std::string media;
        std::string analysis;
    } cases[] = {
        {{40, 100, 103, 104, 106, 108, 118, 119, 125, 129, 130, 131}, common, all},
        {{121, 126}, common, "SensorMd_tskInit Dfr_tskInit "},
        {{122}, common, "SensorMd_tskInit "},
        {{128}, cameras + "Disp Cipher_tskInit Vdec_tskModuleInit ", all},
        {{124}, cameras + "Cipher_tskInit Vdec_tskModuleInit ", "Dfr_tskInit Smart_tskInit "},
        {{127}, "Sys_tskInit Audio_tskInit Disp Cipher_tskInit Vdec_tskModuleInit ", ""},
        {{123}, "Sys_tskInit VENC_TskInit Audio_tskInit Cipher_tskInit Vdec_tskModuleInit ", ""},
        {{107}, "Sys_tskInit Jpeg_tskInit Cipher_tskInit ", "Dfr_tskInit Smart_tskInit "},
    };
    for (const auto &c : cases) {
        for (u32 board : c.boards) {
            EXPECT_EQ(failuresOn(board, dsp::MEDIA_MODULES), c.media) << board;
            EXPECT_EQ(failuresOn(board, dsp::ANALYSIS_MODULES), c.analysis) << board;
        }
    }
    // Board 132 is in none of the cases above and still starts four media modules.
    EXPECT_EQ(failuresOn(132, dsp::MEDIA_MODULES),
              "Sys_tskInit Audio_tskInit Cipher_tskInit Vdec_tskModuleInit ");
}

TEST(StartUp, StopsAtTheFirstFailure)
{
    TestHost host;
    board::failNext("hd_common_init");
    EXPECT_EQ(host.start(), -1);
    // A count of zero proves that the start returned at the failed call and did not go on to the
    // next step.
    EXPECT_EQ(board::callCount("hd_common_mem_init"), 0U);
}

TEST(SharedMemory, GivesRingsToHostsThatBringNone)
{
    DSP_INIT_PARA &para = TestHost().para;
    u32 before = SAL_memTotalLen();
    // The 7 is a marker: if it is still there at the end, neither call has cleared a ring that
    // came with its own memory.
    u8 hostRing[100] = {7};
    para.encChnCnt = 2;
    para.decChnCnt = para.ipcChnCnt = para.broadcastChnCnt = 77; // the tables have four entries
    para.mainPackFlag = STREAM_PACK_RTP;
    para.subPackFlag = STREAM_PACK_PS;
    // One length below 2097152 and one above it: the first is raised to that minimum, the second
    // stays as it is.
    para.netPool[0][0].TotalLen = 1000000;
    para.netPool[1][1].TotalLen = 3000000;
    para.netPool[0][1].vAddr = hostRing;
    para.netPool[0][1].TotalLen = 100;
    para.netPool[0][1].wIdx = 5;
    para.recPool[0][0].TotalLen = 100;
    para.recPool[2][0].TotalLen = 100;
    para.decShareBuf[3].bufLen = 100;
    // This ring gets new memory, so the old write index must go back to 0. The index 5 above
    // belongs to a ring that the host brought and has to survive.
    para.decShareBuf[3].wIdx = 9;
    para.broadcastShareBuf[0].bufLen = 3000000;
    ASSERT_EQ(System_commonDspShareBuffInit(), 0);

    EXPECT_EQ(para.netPool[0][0].TotalLen, 2097152U);
    EXPECT_NE(para.netPool[0][0].vAddr, nullptr);
    EXPECT_EQ(para.netPool[1][1].TotalLen, 3000000U);
    EXPECT_EQ(para.netPool[0][1].vAddr, hostRing);
    EXPECT_EQ(para.netPool[0][1].TotalLen, 100U);
    EXPECT_EQ(para.netPool[0][1].wIdx, 5U);
    EXPECT_EQ(para.netPool[2][0].vAddr, nullptr) << "not wanted";
    EXPECT_EQ(para.recPool[0][0].vAddr, nullptr) << "main streams are not recorded";
    EXPECT_NE(para.recPool[2][0].vAddr, nullptr);
    EXPECT_EQ(para.decShareBuf[3].wIdx, 0U);
    // The 100 bytes asked for became 2097152. The index is the last of 65536 bytes beyond that
    // length, which must be allocated too.
    EXPECT_EQ(para.decShareBuf[3].pVirtAddr[2097152 + 65535], 0) << "room for the reader";
    EXPECT_EQ(para.broadcastShareBuf[0].bufLen, 3000000U);

    u32 inUse = SAL_memTotalLen();
    // Three rings get the minimum (netPool[0][0], recPool[2][0], decShareBuf[3]) and two get
    // 3000000 bytes, which makes at least 12291456.
    EXPECT_GE(inUse - before, 2097152U * 3 + 3000000 * 2);
    EXPECT_EQ(hostRing[0], 7);
    ASSERT_EQ(System_commonDspShareBuffInit(), 0);
    EXPECT_EQ(SAL_memTotalLen(), inUse) << "nothing is allocated twice";
}

TEST(SharedMemory, RefusesALengthThatWraps)
{
    DSP_INIT_PARA &para = TestHost().para;
    para.decChnCnt = 1;
    // A decoder ring needs 65536 bytes more than its length. In 32 bits that sum would wrap to
    // 65520, far too little for the ring.
    para.decShareBuf[0].bufLen = 0xFFFFFFF0;
    EXPECT_EQ(System_commonDspShareBuffInit(), -1);
    EXPECT_EQ(para.decShareBuf[0].pVirtAddr, nullptr);
}

TEST(TaskId, CarriesModuleChannelAndOutput)
{
    DSP_TSK_ID id = System_commonMakeTskOutID(System_commonMakeTskID(SYSTEM_MOD_ID_DUP, 1), 5);
    // 0xAB fills the top byte; below it follow one byte each for module 8, channel 1 and output 5.
    EXPECT_EQ(id, 0xAB080105);
    EXPECT_EQ(System_commonGetModID(id), 8U);
    EXPECT_EQ(System_commonGetModChn(id), 1U);
    EXPECT_EQ(System_commonGetModSubChn(id), 5U);
}
