// The face-algorithm library.
#include "soc/face_library.h"

#include <cstring>

#include "board/device/calls.h"
#include "board/neural/face_model.h"

using namespace board;

namespace {

constexpr i32 failure = 1;

} // namespace

i32 KOJ_GetVersion(KOJ_VERSION_T *version, u32 size)
{
    if (!version || size != sizeof(*version))
        return failure;
    if (auto refused = noteCall("KOJ_GetVersion"))
        return *refused;
    *version = {};
    version->version[0] = version->packageVersion[0] = 1;
    version->date[0] = 2024;
    version->date[1] = version->date[2] = 1;
    for (char *text : {version->package, version->systemInfo, version->accuracy,
                       version->encryption, version->buildTime, version->properties})
        strcpy(text, "board");
    return 0;
}

i32 KOJ_FACE_CheckFeature(const void *model, u32 length, u32 *result)
{
    if (!model || !result)
        return failure;
    if (auto refused = countCall("KOJ_FACE_CheckFeature"))
        return *refused;
    bool isValid = length >= sizeof(FaceModel) && isModel(*static_cast<const FaceModel *>(model));
    *result = isValid ? 0 : failure;
    return *result;
}

i32 KOJ_FACE_FeatCmp1v1(const SOC_FACE_PAIR *pair, u32 size, float *similarity)
{
    if (!pair || size != sizeof(*pair) || !pair->first || !pair->second || !similarity ||
        pair->length != sizeof(FaceModel))
        return failure;
    if (auto refused = countCall("KOJ_FACE_FeatCmp1v1"))
        return *refused;
    *similarity = similarityOf(*static_cast<const FaceModel *>(pair->first),
                               *static_cast<const FaceModel *>(pair->second));
    return 0;
}

i32 KOJ_FACE_DFR_Compare_Extern_Create(u32 framework, void *pool,
                                       const SOC_FACE_SEARCH_CREATE *create, void **handle)
{
    if (!framework || !pool || !create || !create->scratch || !handle)
        return failure;
    if (auto refused = noteCall("KOJ_FACE_DFR_Compare_Extern_Create", *create))
        return *refused;
    *handle = pool; // a search keeps nothing
    return 0;
}

i32 KOJ_FACE_DFR_Compare_Extern_1vN(void *handle, const SOC_FACE_SEARCH *search,
                                    SOC_FACE_MATCH *match)
{
    if (!handle || !search || !search->model || !search->pool || !match)
        return failure;
    if (auto refused = countCall("KOJ_FACE_DFR_Compare_Extern_1vN"))
        return *refused;
    FaceMatch found =
        searchPool(*static_cast<const FaceModel *>(search->model), search->pool, search->slots);
    *match = {};
    match->similarity = found.similarity;
    match->slot = found.slot;
    return 0;
}
