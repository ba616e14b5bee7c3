#include "speech/engine/svr_callback.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <span>

#include "platform/log.h"
#include "soc/neural.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_lasr.h"
#include "speech/engine/engine_dump.h"
#include "system/callback.h"

LOG_SOURCE("DSP", "svr_callback");

namespace {

constexpr i32 wakeWord = 0, firstCommand = 1, lastCommand = 16;
constexpr i32 faintestCommand = -27;

void takeWakeWord(const SOC_WORD_RESULT &word)
{
    if (word.kws_id != wakeWord || !Audio_LasrStartTicks())
        return;
    Audio_LasrCallBack(SPEECH_EVENT_WAKE);
    LOG_WARN("kws_id: %2d, score: %3d", word.kws_id, word.score);
}

void takeCommand(const SOC_WORD_RESULT &word, SOC_SPEECH_REQUEST &request)
{
    const auto [id, score] = word;
    if (score < faintestCommand || id < firstCommand || id > lastCommand || !Audio_LasrStopTicks())
        return;
    Audio_LasrCallBack(SPEECH_EVENT_COMMAND + id - firstCommand);
    request.restart = 1; // with the rest of this package the engine begins anew
    LOG_WARN("kws_id: %2d, score: %3d", id, score);
    dsp::dumpResult("Audio_KWS_Callback.txt", "kws_id: %2d, score: %3d\n", id, score);
}

/** Hosts do not hear of sentences yet. */
void takeSentence(const SOC_SPEECH_RESULT &result)
{
    const SOC_SENTENCE_RESULT &sentence = result.sentence;
    printf("\tnSts: %2x, eOutType: %2d, speech_sil: %d, speech_end: %d", result.nSts,
           result.eOutType, sentence.speech_sil, sentence.speech_end);
    printf("\tlasr_out: %s\n", sentence.lasr_out);
    if (!sentence.hasIntent)
        return;
    Audio_LasrStopTicks();
    printf("\tisf nSts: %2x, intent: %d, true_num_slots: %d\n", result.nSts, sentence.intent,
           sentence.true_num_slots);
    dsp::dumpResult("Audio_LASR_Callback.txt", "Lasr_out: %s \n", sentence.lasr_out);
    const u32 slotNum = std::clamp<i32>(sentence.true_num_slots, 0, std::size(sentence.slots));
    for (const auto &[type, text] : std::span(sentence.slots, slotNum)) {
        printf("\tslot_types: %d, slots: %s\n", type, text);
        dsp::dumpResult("Audio_LASR_Callback.txt", "tslot_types: %d, slots: %s\n", type, text);
    }
}

} // namespace

i32 QRN_OutDataCallback_svr(u32 node, u32, void *output, u32, u32, u32)
{
    if (!output) {
        LOG_ERROR("pstOutput ERROR");
        return -1;
    }
    auto *package =
        static_cast<QRN_INPUT_PACKAGE *>(QRN_GetDataPtrFromPkg_V2(output, QRN_DATA_PACKAGE));
    if (!package) {
        LOG_ERROR("QRN_GetDataPtrFromPkg err!!!");
        return -1;
    }
    if (!package->request) {
        LOG_ERROR("in_data err!!!");
        return -1;
    }
    if (i32 state = QRN_Package_GetState_V2(output)) {
        LOG_ERROR("QRN_Package_GetState err!!! 0x%x", state);
        return -1;
    }
    const auto *result = static_cast<SOC_SPEECH_RESULT *>(QRN_GetDataPtrFromPkg_V2(
        output, node == SOC_NODE_SPEECH ? SOC_DATA_SPEECH : SOC_DATA_RECORDING));
    if (!result) {
        LOG_ERROR("QRN_GetDataPtrFromPkg err!!!");
        return -1;
    }
    switch (result->eOutType) {
    case SOC_SPEECH_WAKE_WORD:
        takeWakeWord(result->word);
        break;
    case SOC_SPEECH_COMMAND:
        takeCommand(result->word, *static_cast<SOC_SPEECH_REQUEST *>(package->request));
        break;
    case SOC_SPEECH_SENTENCE:
        takeSentence(*result);
        break;
    case SOC_SPEECH_VOICEPRINT:
        dsp::takeVoiceResult(node, result->voice);
        break;
    }
    return 0;
}

i32 Audio_LasrCallBack(u32 event)
{
    constexpr u32 codeOffset = 0x30000; // from an event to its code; all commands have one
    u32 payload[43] = {std::min<u32>(event, SPEECH_EVENT_COMMAND) + codeOffset};
    LOG_WARN("Audio_LasrCallBack 0x%x", payload[0]);
    DSP_CB_INFO info = {};
    info.subCode = event;
    info.type = STREAM_ELEMENT_SPEECH_RECOG;
    return SystemPrm_cbFunProc(&info, payload, sizeof(payload));
}
