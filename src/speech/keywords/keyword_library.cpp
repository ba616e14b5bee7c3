// The closed keyword-spotting library with its model.
#include "speech/keywords/keyword_library.h"

#include "platform/log.h"

LOG_SOURCE("DSP", "audio_kws");

namespace {

constexpr ZORSPEECH_KWS_MODELS models = {4,
                                         {{1, "/home/zor/dsp/AI/audio/vad.bin", {}},
                                          {0, "/home/zor/dsp/AI/audio/kws.bin", {}},
                                          {2, "/home/zor/dsp/AI/audio/fst.bin", {}},
                                          {3, "/home/zor/dsp/AI/audio/wuw.bin", {}}}};

/** The blocks begin at multiples of 128 bytes, whatever alignment the library tells. */
template <auto getMemSize, typename Parameters>
i32 tellMemory(const Parameters *parameters, ZOR_AUDIO_MEMORY *memory)
{
    constexpr u32 alignment = 128;
    const i32 answer = getMemSize(parameters, memory);
    memory->alignment = alignment;
    return answer;
}

/** 0, the library's answer to the step that it refused, or -1 without memory. */
i32 checkStart(const dsp::LibraryResult &result, const char *sizeText)
{
    switch (result.failed) {
    case dsp::LibraryResult::DONE:
        return 0;
    case dsp::LibraryResult::SIZE:
        LOG_ERROR("%s res: %x", sizeText, result.answer);
        break;
    case dsp::LibraryResult::MEMORY:
        LOG_ERROR("SAL_memAlign error.");
        return -1;
    default:
        LOG_ERROR("Create Model is Wrong! res: %x", result.answer);
    }
    return result.answer;
}

} // namespace

i32 dsp::KeywordLibrary::start(const ZORSPEECH_KWS_CONFIG &config)
{
    if (!model_.handle) {
        const LibraryResult result =
            openInstance(model_, "AudKws", models,
                         tellMemory<ZORSPEECH_KWS_GetModelMemSize, ZORSPEECH_KWS_MODELS>,
                         ZORSPEECH_KWS_CreateModel);
        if (i32 failure = checkStart(result, "Get Model Memory Size is Wrong!"))
            return failure;
        LOG_INFO("------- kws model_mem_tab.size:%d --------", result.size);
    }
    if (!spotter_.handle) {
        const ZORSPEECH_KWS_PARAMETERS parameters = {1,  16000,        16, KEYWORD_SAMPLES,
                                                     {}, model_.handle};
        const LibraryResult result = openInstance(
            spotter_, "AudKws", parameters,
            tellMemory<ZORSPEECH_KWS_GetMemSize, ZORSPEECH_KWS_PARAMETERS>, ZORSPEECH_KWS_Create);
        if (i32 failure = checkStart(result, "Get Memory is Wrong!"))
            return failure;
        LOG_INFO("---- kws proc_mem_tab.size: %d ------", result.size);
    }
    if (i32 failure = configure(config))
        return failure;
    LOG_INFO("----- kws init finished !!!-----");
    return 0;
}

i32 dsp::KeywordLibrary::configure(const ZORSPEECH_KWS_CONFIG &config)
{
    if (!spotter_.handle) // it gets its settings with the start
        return 0;
    const i32 answer =
        ZORSPEECH_KWS_SetConfig(spotter_.handle, ZORSPEECH_KWS_ALL_KEYS, &config, sizeof(config));
    if (answer == ZOR_AUDIO_OK)
        return 0;
    LOG_ERROR("Set Configure is Wrong! res: %x", answer);
    return answer;
}

i32 dsp::KeywordLibrary::process(std::span<const i16, KEYWORD_SAMPLES> samples,
                                 ZORSPEECH_KWS_OUT &heard)
{
    const ZORSPEECH_KWS_IN in = {samples.data(), KEYWORD_SAMPLES, 0, {}};
    return ZORSPEECH_KWS_Process(spotter_.handle, &in, sizeof(in), &heard, sizeof(heard));
}
