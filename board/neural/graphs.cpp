// The graphs that the engine has.
#include "board/neural/code_graph.h"
#include "board/neural/face_graphs.h"
#include "board/neural/speech_graphs.h"
#include "board/neural/text_graph.h"
#include "soc/code_graph.h"
#include "soc/face_graphs.h"
#include "soc/speech_graphs.h"
#include "soc/text_graph.h"

namespace board {
namespace {

constexpr GraphRow rows[] = {
    {QRN_MODEL_FACE, SOC_GRAPH_LIVE, findLiveFaces},
    {QRN_MODEL_FACE, SOC_GRAPH_FEATURE, extractFeature},
    {QRN_MODEL_FACE, SOC_GRAPH_PICTURE, modelPicture},
    {QRN_MODEL_FACE, SOC_GRAPH_HELMET, lookForHelmet},
    {QRN_MODEL_FACE, SOC_GRAPH_SPARE, nullptr},
    {QRN_MODEL_FACE, SOC_GRAPH_TEXT, readText},
    {QRN_MODEL_CODE, SOC_GRAPH_CODE, readCodes},
    {QRN_MODEL_SPEECH, SOC_GRAPH_SPEECH, hearSpeech},
    {QRN_MODEL_SPEECH, SOC_GRAPH_RECORDING, hearSpeech},
};

} // namespace

const GraphRow *findGraphRow(u32 kind, u32 id)
{
    for (const GraphRow &row : rows)
        if (row.kind == kind && row.id == id)
            return &row;
    return nullptr;
}

} // namespace board
