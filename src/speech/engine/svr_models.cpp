#include "speech/engine/svr_models.h"

#include "platform/text.h"
#include "speech/audio_dvpr.h"
#include "speech/audio_lasr.h"
#include "system/capabilities.h"

#define MODEL_FOLDER "/home/zor/dsp/AI/dsp_svr/models/"

namespace {

constexpr const char *keywordModels[] = {
    MODEL_FOLDER "KWS/vad.bin",       MODEL_FOLDER "KWS/acoustic.bin", MODEL_FOLDER "KWS/fst.bin",
    MODEL_FOLDER "KWS/wake_word.bin", MODEL_FOLDER "KWS/silence.bin",
};
constexpr u32 wakeWordPath = 3, silencePath = 4;

constexpr const char *ownWakeWord = MODEL_FOLDER "KWS/wake_word_129.bin";

constexpr const char *sentenceModels[] = {
    MODEL_FOLDER "LASR/vad.bin",        MODEL_FOLDER "LASR/acoustic.bin",
    MODEL_FOLDER "LASR/vocabulary.bin", MODEL_FOLDER "LASR/language.bin",
    MODEL_FOLDER "LASR/hot_words.bin",  MODEL_FOLDER "LASR/silence.bin",
};
constexpr const char *intentModel = MODEL_FOLDER "ISF/intent.bin";

constexpr const char *voiceModels[] = {
    MODEL_FOLDER "VPR/kws_vad.net",
    MODEL_FOLDER "VPR/kws_little_model.bin",
    MODEL_FOLDER "VPR/fst_8digitals_kws_v2.bin",
    MODEL_FOLDER "VPR/attentive.pooling.bin",
    MODEL_FOLDER "VPR/cosine.score.bin",
    MODEL_FOLDER "VPR/embedding.bin",
};

constexpr u32 MB = 1024 * 1024;
constexpr u32 sentenceWork = 22 * MB;
constexpr u32 voiceWork = 26 * MB;
constexpr u32 keywordWork = 18 * MB;

template <size_t Count>
void setPaths(SOC_SPEECH_PATH (&paths)[Count], const char *const (&files)[Count])
{
    for (size_t i = 0; i < Count; i++)
        dsp::copyText(paths[i], files[i]);
}

} // namespace

SOC_SPEECH_MODELS dsp::speechModels()
{
    SOC_SPEECH_MODELS models = {};
    models.word0 = 2;
    models.hasKeywords = Audio_kwsCheckSupport();
    models.hasSentences = models.hasIntents = Audio_lasrCheckSupport();
    models.word11280 = 35;
    models.hasVoices = Audio_DvprCheckSupport();
    models.word13336 = 1;
    models.workSize = models.hasSentences ? sentenceWork
                      : models.hasVoices  ? voiceWork
                                          : keywordWork;
    if (models.hasKeywords)
        setPaths(models.keywords, keywordModels);
    if (models.hasSentences) {
        setPaths(models.sentences, sentenceModels);
        copyText(models.intents[0], intentModel);
    }
    if (models.hasVoices)
        setPaths(models.voices, voiceModels);
    if (models.hasKeywords || models.hasVoices) { // voices need these two as well
        copyText(models.keywords[wakeWordPath],
                 hasOwnWakeWord() ? ownWakeWord : keywordModels[wakeWordPath]);
        copyText(models.keywords[silencePath], keywordModels[silencePath]);
    }
    return models;
}
