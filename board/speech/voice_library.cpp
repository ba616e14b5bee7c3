// The voiceprint library.
#include "soc/voice_library.h"

#include "board/device/calls.h"
#include "board/speech/voice_model.h"

using namespace board;

namespace {

constexpr i32 failure = 1;

const VoiceModel *findModel(const void *model, u32 length)
{
    const auto *found = static_cast<const VoiceModel *>(model);
    // The order matters: the header is read only once the pointer and the length have proved that
    // a whole model is there. The result points into the caller's memory.
    return found && length == SVRE_MODEL_SIZE && isModel(*found) ? found : nullptr;
}

} // namespace

i32 SVRE_GetVersion(SVRE_VERSION *version)
{
    // A value from noteCall is returned at once, before the arguments are looked at; the other
    // calls here do the same.
    if (auto ordered = noteCall(__func__))
        return *ordered;
    if (!version)
        return failure;
    *version = {1, 0, 0, 2024, 1, 1, {}};
    return 0;
}

i32 SVRE_CheckFeature(const void *model, u32 length)
{
    if (auto ordered = noteCall(__func__))
        return *ordered;
    return findModel(model, length) ? 0 : failure;
}

i32 SVRE_Compare1v1(const void *model, u32 length, const void *other, u32 otherLength,
                    float *similarity)
{
    if (auto ordered = noteCall(__func__))
        return *ordered;
    const VoiceModel *first = findModel(model, length);
    const VoiceModel *second = findModel(other, otherLength);
    // On failure the caller's similarity keeps its old value.
    if (!first || !second || !similarity)
        return failure;
    *similarity = similarityOf(*first, *second);
    return 0;
}
