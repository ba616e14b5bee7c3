// The library of the light keyword spotter. Its settings are only noted: the caller judges scores.
#include "board/audio/instance.h"
#include "board/speech/spoken_code.h"
#include "soc/keyword_spotter.h"

namespace {

using namespace board;

constexpr u32 blockSize = 4096;
constexpr u32 blockAlignment = 128;
constexpr i32 noScore = -100;

/** Its files are only named. */
struct KeywordModel {
    const char *mark;
};

struct KeywordSpotter : AudioInstance<ZORSPEECH_KWS_PARAMETERS> {
    WordFinder finder;
};
static_assert(sizeof(KeywordSpotter) <= blockSize);

i32 tellBlock(const char *function, const void *parameters, ZOR_AUDIO_MEMORY *memory)
{
    if (auto ordered = noteCall(function))
        return *ordered;
    if (!parameters || !memory)
        return audioFailure;
    memory->size = blockSize;
    memory->alignment = blockAlignment;
    return ZOR_AUDIO_OK;
}

} // namespace

i32 ZORSPEECH_KWS_GetModelMemSize(const ZORSPEECH_KWS_MODELS *models, ZOR_AUDIO_MEMORY *memory)
{
    return tellBlock(__func__, models, memory);
}

i32 ZORSPEECH_KWS_GetMemSize(const ZORSPEECH_KWS_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory)
{
    return tellBlock(__func__, parameters, memory);
}

i32 ZORSPEECH_KWS_CreateModel(const ZORSPEECH_KWS_MODELS *models, ZOR_AUDIO_MEMORY *memory,
                              void **model)
{
    if (!models || !memory || !memory->base || !model)
        return audioFailure;
    if (auto ordered = noteCall(__func__, *models))
        return *ordered;
    *model = new (memory->base) KeywordModel{&libraryMark<KeywordModel>};
    return ZOR_AUDIO_OK;
}

i32 ZORSPEECH_KWS_Create(const ZORSPEECH_KWS_PARAMETERS *parameters, ZOR_AUDIO_MEMORY *memory,
                         void **handle)
{
    if (parameters && !findInstance<KeywordModel>(parameters->model))
        return audioFailure;
    return createInstance<KeywordSpotter>(__func__, parameters, memory, handle);
}

i32 ZORSPEECH_KWS_SetConfig(void *handle, i32 command, const void *values, i32 length)
{
    if (auto ordered = noteConfig(__func__, command, values, sizeof(ZORSPEECH_KWS_CONFIG)))
        return *ordered;
    const bool isRight = findInstance<KeywordSpotter>(handle) && values &&
                         command == ZORSPEECH_KWS_ALL_KEYS &&
                         length == sizeof(ZORSPEECH_KWS_CONFIG);
    return isRight ? ZOR_AUDIO_OK : audioFailure;
}

i32 ZORSPEECH_KWS_Process(void *handle, const void *in, i32 inBytes, void *out, i32 outBytes)
{
    return process<KeywordSpotter, ZORSPEECH_KWS_IN, ZORSPEECH_KWS_OUT>(
        __func__, handle, in, inBytes, out, outBytes,
        [](KeywordSpotter &spotter, const ZORSPEECH_KWS_IN &in, ZORSPEECH_KWS_OUT &out) {
            auto word = spotter.finder.hear({in.samples, in.count});
            out = {};
            out.id = word ? i32(word->id) : 0;
            out.score = word ? word->level : noScore;
        });
}
