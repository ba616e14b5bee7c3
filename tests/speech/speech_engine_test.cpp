// The speech engine's start, settings, memory and end.
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "board/device/control.h"
#include "board/memory/control.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "soc/speech_graphs.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_lasr.h"
#include "speech/engine/svr_memory.h"
#include "speech/svr_hal.h"
#include "tests/support/log.h"
#include "tests/support/test_host.h"

namespace {

/** The models with which a graph was made. */
std::vector<SOC_SPEECH_MODELS> loadedModels()
{
    std::vector<SOC_SPEECH_MODELS> loaded;
    for (const board::Call &call : board::calls("QRN_LoadModel_V2")) {
        SOC_SPEECH_MODELS models = {};
        EXPECT_EQ(call.argument.size(), sizeof(u32) + sizeof(models));
        memcpy(&models, &call.argument[sizeof(u32)], sizeof(models));
        loaded.push_back(models);
    }
    return loaded;
}

} // namespace

TEST(SpeechEngine, LoadsWhatTheBoardHears)
{
    TestHost host(129); // words alone
    Audio_kwsSetSupport();
    const u32 heap = SAL_memTotalLen();
    ASSERT_EQ(Svr_EngineInit(), 0);
    ASSERT_EQ(Svr_EngineInit(), 0);
    EXPECT_EQ(SAL_memTotalLen(), heap);
    const auto loaded = loadedModels();
    ASSERT_EQ(loaded.size(), 1u);
    EXPECT_EQ(loaded[0].hasKeywords, 1u);
    EXPECT_EQ(loaded[0].hasVoices, 0u);
    EXPECT_EQ(loaded[0].workSize, 18u << 20);
    EXPECT_TRUE(strstr(loaded[0].keywords[3], "129")) << "it has a wake word of its own";
    EXPECT_EQ(Svr_GetHandle2()->handle, 0u);
}

TEST(SpeechEngine, HasASecondGraphForRecordings)
{
    TestHost host(108);
    Audio_DvprSetSupport();
    ASSERT_EQ(Svr_EngineInit(), 0);
    const auto loaded = loadedModels();
    ASSERT_EQ(loaded.size(), 2u);
    for (const SOC_SPEECH_MODELS &models : loaded) {
        EXPECT_EQ(models.workSize, 26u << 20);
        EXPECT_STREQ(models.keywords[0], "");
        EXPECT_STRNE(models.keywords[3], "") << "voices need the wake word too";
        EXPECT_FALSE(strstr(models.keywords[3], "129"));
    }
    EXPECT_NE(Svr_GetHandle2()->handle, 0u);

    EXPECT_EQ(Svr_DeinitEng(), 0);
    EXPECT_EQ(Svr_GetHandle()->handle, 0u);
    EXPECT_EQ(Svr_DeinitEng(), 0);
    EXPECT_NE(Svr_EngineInit(), 0) << "its end is that of the process";
}

TEST(SpeechEngine, KeepsASpokenPasswordOutOfTheLog)
{
    TestHost host(108);
    const QRN_MODEL_BLOCK *graph = Svr_GetHandle();
    EXPECT_EQ(Svr_EngineSetKeyWord(graph, SVRE_CFG_VPR_KEYWORD, "90210768"), -1); // no engine yet
    ASSERT_EQ(Svr_EngineInit(), 0);
    Log4j_setRecordLevel(LOG_LEVEL_DEBUG);
    ASSERT_EQ(Svr_EngineSetKeyWord(graph, SVRE_CFG_VPR_KEYWORD, "90210768"), 0);
    EXPECT_EQ(test::logged("[*][*][*][*][*][*][*][*]"), 2u);
    EXPECT_EQ(test::logged("[9]"), 0u);
    i32 digits[8] = {};
    const QRN_CONFIG_PARAM setting = {
        SOC_NODE_SPEECH_ENGINE, SVRE_CFG_VPR_KEYWORD, digits, sizeof(digits), {}};
    ASSERT_EQ(QRN_GetConfig_V2(graph->handle, &setting, sizeof(setting)), 0);
    EXPECT_EQ(std::vector<i32>(digits, digits + 8), (std::vector<i32>{9, 0, 2, 1, 0, 7, 6, 8}));
}

TEST(SpeechEngine, PassesSettingsOn)
{
    TestHost host(108);
    ASSERT_EQ(Svr_EngineInit(), 0);
    const QRN_MODEL_BLOCK *graph = Svr_GetHandle();
    const auto settingSize = [] {
        return board::calls("QRN_SetConfig_V2").back().argument.size() - sizeof(u32);
    };
    EXPECT_EQ(Svr_EngineCfg(nullptr, SOC_SPEECH_ENROL_NUM, 3, SOC_NODE_SPEECH_ENGINE), -1);
    EXPECT_EQ(Svr_EngineCfg(graph, SOC_SPEECH_ENROL_NUM, 3, SOC_NODE_SPEECH_ENGINE), 0);
    EXPECT_EQ(settingSize(), sizeof(i32));
    EXPECT_EQ(Svr_EngineCfg(graph, 0x1002, 3, SOC_NODE_SPEECH_ENGINE), 0);
    EXPECT_EQ(settingSize(), 0u) << "that key has no value";

    EXPECT_EQ(Svr_halSetQrnLog(2, 1, 1, 3), 0);
    EXPECT_EQ(Svr_halSetQrnLog(2, 1, 5, 0), -1);
    EXPECT_EQ(Svr_halSetQrnLog(2, 1, 1, 4), -1);
    EXPECT_EQ(board::callCount("QRN_System_SetConfig_V2"), 1u);

    u32 isUnfit = 0;
    const u8 model[SVRE_MODEL_SIZE] = {};
    EXPECT_EQ(Svr_CheckModel(model, 0, &isUnfit), -1);
    EXPECT_EQ(Svr_CheckModel(model, sizeof(model), &isUnfit), 0);
    EXPECT_EQ(isUnfit, 1u);
}

TEST(SpeechMemory, ServesTheFrameworkFromOneBlock)
{
    TestHost host(108);
    const board::MemoryUse before = board::memoryUse();
    SVR_MEM_MANAGER manager = {};
    manager.featureOffset = 4096;
    EXPECT_EQ(NT_SVR_InitMem(8000, 0, nullptr), -1);
    board::failNext("calloc"); // for the lock
    EXPECT_EQ(NT_SVR_InitMem(8000, 0, &manager), -1);
    EXPECT_EQ(board::memoryUse(), before);
    ASSERT_EQ(NT_SVR_InitMem(8000, 0, &manager), 0);
    EXPECT_EQ(svr_getPa() + svr_getOffset(), svr_getVa());

    const auto allocate = [](u32 space, u64 size, SOC_MEMORY_BUFFER &buffer) {
        const SOC_MEMORY_TABLE table = {space, 0, size};
        return svr_MemPoolSystemMallocCallback(nullptr, &table, &buffer);
    };
    SOC_MEMORY_BUFFER first = {}, second = {}, whole = {};
    EXPECT_EQ(allocate(0, 100, first), 0);
    EXPECT_EQ(allocate(0, 3904, second), 0);
    EXPECT_EQ(first.virAddr, second.virAddr);
    EXPECT_EQ(allocate(0, 3905, second), -1) << "past the end";
    EXPECT_EQ(allocate(7, 8000, whole), 0);
    EXPECT_EQ(whole.phyAddr, svr_getPa());
    EXPECT_EQ(allocate(1, 10, whole), NT_MEM_WRONG_SPACE);
    EXPECT_EQ(svr_MemPoolSystemFreeCallback(nullptr, nullptr, &whole), 0);

    EXPECT_EQ(NT_SVR_UninitMem(), 0);
    EXPECT_EQ(NT_SVR_UninitMem(), 0);
    EXPECT_EQ(board::memoryUse(), before);
}
