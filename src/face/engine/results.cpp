// The callback of the framework: finds the request behind an answer, has the buffer filled and
// tells the consumer.
#include "face/engine/results.h"

#include <algorithm>

#include "face/engine/graphs.h"
#include "face/library/face_pool.h"
#include "platform/log.h"
#include "platform/status.h"
#include "soc/code_graph.h"

LOG_SOURCE("DSP", "dfr_hal");

namespace {

using dsp::EngineAnswer;

constexpr u32 emptyPool = 64; // length of a flush without a model

// Which answer the debug table shows last.
constexpr u32 featureMark = 2538;
constexpr u32 helmetMark = 2648;

void markAnswer(DfrBuffer &buf, u32 mark)
{
    const u32 camera = dsp::sentCamera(buf);
    dsp::setText(buf, DFR_TEXT_BM, "Bmo%u_%u_%u", buf.frameId, camera, mark);
}

// --- Live faces ----------------------------------------------------------------------------------

/** The best match in each pool. */
void takeSearch(const EngineAnswer &answer)
{
    DFR_ENG_RESULT &result = answer.slot.result;
    answer.slot.buffer->engcb = DFR_STEP_COMPARE;
    const auto *search = answer.find<SOC_FACE_SEARCH_RESULT>(SOC_DATA_SEARCH);
    if (!search) {
        LOG_INFO("get compare data error nodeId %d", answer.node);
        return;
    }
    if (search->poolNum > std::size(result.similarity)) {
        LOG_WARN("compare_repos_num %d error", search->poolNum);
        return;
    }
    for (u32 i = 0; i < search->poolNum; i++) {
        const u32 length = dsp::flushedPoolLength(i);
        if (search->poolNum < 2 || length != emptyPool) {
            result.similarity[i] = search->pools[i].similarity;
            result.id[i] = search->pools[i].slot;
        }
        if (answer.isLogged()) {
            LOG_WARN("[CALLBACK(%d)]: i=%d lastPoolLen:%u 1vN sim:%f,id(%d) result(0x%x)",
                     answer.node, i, length, result.similarity[i], result.id[i], search->result);
            LOG_INFO("i %d topsim %f id %u", i, result.similarity[i], result.id[i]);
        }
    }
}

i32 takeFeature(const EngineAnswer &answer)
{
    DfrHalProcSlot &slot = answer.slot;
    auto &buf = static_cast<DfrBuffer &>(*slot.buffer);
    buf.engcb = DFR_STEP_FEATURE;
    markAnswer(buf, featureMark);
    u32 length = 0;
    if (const auto *feature = answer.find<SOC_FACE_FEATURE>(SOC_DATA_FEATURE)) {
        DFR_BM_PERSON &person = buf.moment.persons[slot.person];
        length = person.featureLen[slot.camera] =
            dsp::takeModel(*feature, person.feature[slot.camera]);
    } else if (answer.isLogged()) {
        LOG_INFO("get feat data error");
    }
    if (slot.request.isSearched)
        takeSearch(answer);
    // Only with a model somebody can be recognised, whatever the framework says.
    slot.result.status = length > 0 ? 0 : answer.status ? answer.status : -1;
    buf.moment.times[slot.person].bmEnd = dsp::elapsed(buf);
    slot.isReported = true;
    return DFR_ENG_FEAT;
}

i32 takeHelmet(const EngineAnswer &answer)
{
    DfrHalProcSlot &slot = answer.slot;
    if (slot.package.procType == DFR_PROC_HELMET)
        markAnswer(static_cast<DfrBuffer &>(*slot.buffer), helmetMark);
    slot.buffer->engcb = DFR_STEP_HELMET;
    slot.result.status = answer.status;
    if (const auto *helmet = answer.find<SOC_FACE_HELMET>(SOC_DATA_HELMET)) {
        slot.result.helmet = helmet->helmet;
        slot.result.noHelmet = helmet->noHelmet;
        LOG_DEBUG("[CALLBACK(%d,%lld)]: i=%d, conf_helmet %f, conf_no_helmet %f", answer.node,
                  slot.package.number, slot.package.procType, helmet->helmet, helmet->noHelmet);
    }
    return DFR_ENG_HELMET;
}

// --- Dispatch ------------------------------------------------------------------------------------

struct AnswerRow {
    u32 procType;
    u32 node;
    i32 (*take)(const EngineAnswer &answer);
};
constexpr AnswerRow answerTable[] = {
    {DFR_PROC_LIVE, SOC_NODE_EARLY, dsp::takeDetection},
    {DFR_PROC_LIVE, SOC_NODE_DETECTION, dsp::takeDetection},
    {DFR_PROC_LIVE, SOC_NODE_QUALITY, dsp::takeLandmarks},
    {DFR_PROC_FEATURE, SOC_NODE_FEATURE, takeFeature},
    {DFR_PROC_PICTURE, SOC_NODE_PICTURE, dsp::takePicture},
    {DFR_PROC_PICTURE, SOC_NODE_PICTURE_2, dsp::takePicture},
    {DFR_PROC_HELMET, SOC_NODE_HELMET, takeHelmet},
    {DFR_PROC_PICTURE_HELMET, SOC_NODE_HELMET, takeHelmet},
    {DFR_PROC_CODE, SOC_NODE_CODE, dsp::takeCodes},
};

/** Where DSP_STATUS counts the callbacks of a node, and those with an answer. */
struct CounterRow {
    u32 node;
    u32 DSP_STATUS::*called;
    u32 DSP_STATUS::*answered;
    u32 DSP_STATUS::*frameId;
};
constexpr CounterRow counterTable[] = {
    {SOC_NODE_DETECTION, &DSP_STATUS::qrncbki0, &DSP_STATUS::qrncbko0, nullptr},
    {SOC_NODE_QUALITY, &DSP_STATUS::qrncbki1, &DSP_STATUS::qrncbko1, &DSP_STATUS::qrnoidx0},
    {SOC_NODE_FEATURE, &DSP_STATUS::qrncbki2, &DSP_STATUS::qrncbko2, &DSP_STATUS::qrnoidx1},
};

void count(u32 node, const QRN_INPUT_PACKAGE *package)
{
    const auto *row = std::ranges::find(counterTable, node, &CounterRow::node);
    if (row == std::end(counterTable))
        return;
    g_stDspStatus.*row->called += 1;
    if (!package)
        return;
    g_stDspStatus.*row->answered += 1;
    if (row->frameId)
        g_stDspStatus.*row->frameId = package->number;
}

bool isPicture(u32 procType)
{
    return procType == DFR_PROC_PICTURE || procType == DFR_PROC_PICTURE_HELMET;
}

} // namespace

i32 DfrHal_engCallback(u32 node, u32, void *output, u32, u32, u32)
{
    const auto *package = dsp::resultOf<QRN_INPUT_PACKAGE>(output, QRN_DATA_PACKAGE);
    count(node, package);
    if (!package) {
        LOG_ERROR("pMediaInfo is NULL ");
        return -1;
    }
    const u32 procType = package->procType;
    if (procType >= DFR_PROC_NUM) {
        LOG_ERROR("Callback procType %u error ", procType);
        return -1;
    }
    if (std::ranges::find(answerTable, procType, &AnswerRow::procType) == std::end(answerTable)) {
        LOG_ERROR("procType error ");
        return -1;
    }
    DfrHalProcSlot &slot = dsp::engineSlot(procType);
    if (!slot.buffer) {
        LOG_ERROR("Eng error, private data error ");
        return -1;
    }
    std::atomic<u32> &step = slot.buffer->engcb;
    step = DFR_STEP_ENTERED;
    const i32 status = QRN_Package_GetState_V2(output);
    if (status != 0)
        LOG_DEBUG("[CALLBACK(%d,%d)]:  engine error code = %x", node, slot.buffer->frameId, status);
    step = DFR_STEP_STATUS;

    const auto *row = std::ranges::find_if(answerTable, [&](const AnswerRow &row) {
        return row.procType == procType && row.node == node;
    });
    if (row == std::end(answerTable)) {
        LOG_WARN("Nodeid %u not support ", node);
        return -1;
    }
    const i32 kind = row->take({node, output, status, slot});
    if (kind < 0) {
        LOG_WARN("Nodeid %u not support ", node);
        return -1;
    }
    if (kind > 0 && slot.consumer) {
        step = isPicture(procType) ? DFR_STEP_PICTURE_CONSUMER : DFR_STEP_CONSUMER;
        slot.consumer(kind, slot.buffer, &slot.result);
    }
    step = DFR_STEP_DONE;
    return 0;
}

u32 dsp::takeModel(const SOC_FACE_FEATURE &feature, u8 (&model)[DFR_FEATURE_MAX])
{
    if (feature.length > sizeof(model))
        return 0;
    std::copy_n(feature.model, feature.length, model);
    return feature.length;
}
