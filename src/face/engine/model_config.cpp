#include "face/engine/model_config.h"

#include "face/dfr_hal.h"
#include "face/library/face_pool.h"
#include "platform/text.h"
#include "system/capabilities.h"

#define MODEL_FOLDER "/home/zor/dsp/AI/cnn/DFR_FD/"

char g_engineBinFile[10][1024] = {
    MODEL_FOLDER "detection.bin",           MODEL_FOLDER "tracking.bin",
    MODEL_FOLDER "detection_quality.bin",   MODEL_FOLDER "landmarks.bin",
    MODEL_FOLDER "recognition_quality.bin", MODEL_FOLDER "liveness.bin",
    MODEL_FOLDER "attributes.bin",          MODEL_FOLDER "feature.bin",
    MODEL_FOLDER "comparison.bin",          MODEL_FOLDER "classification.bin",
};

namespace {

constexpr const char *codeModels[] = {
    MODEL_FOLDER "code_detection.bin",     MODEL_FOLDER "code_extra.bin",
    MODEL_FOLDER "code_location.bin",      MODEL_FOLDER "code_recognition_1.bin",
    MODEL_FOLDER "code_recognition_2.bin",
};

constexpr u32 MB = 1024 * 1024;
constexpr u32 faceWork = 40 * MB;
constexpr u32 smallFaceWork = 2 * MB;
constexpr u32 codeWork = 5 * MB;

constexpr u32 longestSide = 1920;

} // namespace

DFR_ENGINE_MODEL_CFG dsp::faceModelConfig(u32 width, u32 height)
{
    const bool isDetectOnly = dsp::onlyDetectsFaces();
    const u32 on = !isDetectOnly;

    DFR_ENGINE_MODEL_CFG config = {};
    config.workSize = dsp::hasSmallFaceMemory() ? smallFaceWork : faceWork;
    config.platform = dsp::isLargerPlatform() ? 2 : 3;
    config.word12 = 1;
    config.width = width ? width : longestSide;
    config.height = height ? height : longestSide;
    config.word280 = 10;
    config.trackingOn = on;
    config.trackingWidth = 960;
    config.trackingHeight = dsp::recognisesInFullSize() ? 960 : 540;
    config.qualityOn = on;
    config.qualityWidth = 960;
    config.qualityHeight = 540;
    config.landmarksOn = on;
    config.recognitionQualityOn = on;
    config.livenessMode = isDetectOnly ? 0x1000 : 0x1002;
    config.livenessWidth = config.livenessHeight = longestSide;
    config.attributesOn = on;
    config.featureOn = on;
    config.comparisonOn = on;
    config.word2388 = 1;
    config.modelSize = sizeof(FACE_MODEL);
    config.headerSize = sizeof(FACE_MODEL::header);
    config.capacity = DfrHal_ModelCapacity();
    config.word2404 = 1;
    constexpr u32 words2688[] = {0, 10, 1, 12, 500, 500};
    std::copy(std::begin(words2688), std::end(words2688), config.words2688);

    char *const paths[] = {
        config.detection,          config.tracking,       config.quality,    config.landmarks,
        config.recognitionQuality, config.liveness,       config.attributes, config.feature,
        config.comparison,         config.classification,
    };
    static_assert(std::size(paths) == std::size(g_engineBinFile));
    for (u32 i = 0; i < std::size(paths); i++)
        copyText(paths[i], SOC_MODEL_PATH_MAX, g_engineBinFile[i]);
    return config;
}

DFR_IDR_MODEL_CFG dsp::codeModelConfig()
{
    DFR_IDR_MODEL_CFG config = {};
    config.word0 = config.word4 = 1;
    config.word8 = 64;
    config.width = config.height = 4000;
    config.word20 = 2;
    config.workSize = codeWork;
    for (u32 i = 0; i < std::size(codeModels); i++)
        copyText(config.paths[i], codeModels[i]);
    return config;
}
