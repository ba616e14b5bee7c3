// Features are numbers drawn from the identity, so that two faces are far apart.
#include "board/neural/face_model.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace board {
namespace {

constexpr char header[16] = "FACEMODEL";

constexpr u32 featureSize = sizeof(FaceModel::feature);
constexpr u32 poolFeatures = 80; // where they begin
constexpr u32 differenceOfStrangers = 21760;
constexpr u32 differenceOfMatch = differenceOfStrangers / 2;

/** The sum of the byte differences; goes on only as long as it is not above the limit. */
u32 difference(const u8 *first, const u8 *second, u32 limit)
{
    constexpr u32 step = 32;
    u32 sum = 0;
    for (u32 i = 0; i < featureSize && sum <= limit; i += step)
        for (u32 j = i; j < i + step; j++)
            sum += std::abs(first[j] - second[j]);
    return sum;
}

float similarity(u32 difference)
{
    return 1 - float(std::min(difference, differenceOfStrangers)) / differenceOfStrangers;
}

} // namespace

FaceModel modelOf(u16 identity)
{
    FaceModel model;
    memcpy(model.header, header, sizeof(header));
    u32 x = identity * 2654435761U;
    for (u8 &byte : model.feature) {
        x = x * 1664525 + 1013904223;
        byte = x >> 24;
    }
    model.feature[0] |= 1; // four zeros would be an empty slot of a pool
    return model;
}

bool isModel(const FaceModel &model)
{
    return memcmp(model.header, header, sizeof(header)) == 0;
}

float similarityOf(const FaceModel &first, const FaceModel &second)
{
    return similarity(difference(first.feature, second.feature, differenceOfStrangers));
}

FaceMatch searchPool(const FaceModel &model, const void *pool, u32 slots)
{
    const u8 *features = static_cast<const u8 *>(pool) + poolFeatures;
    FaceMatch best;
    u32 limit = differenceOfMatch;
    for (u32 slot = 0; slot < slots; slot++) {
        const u8 *feature = features + size_t(slot) * featureSize;
        u32 start;
        memcpy(&start, feature, sizeof(start));
        if (start == 0)
            continue;
        u32 sum = difference(model.feature, feature, limit);
        if (sum > limit)
            continue;
        best = {similarity(sum), slot};
        if (sum == 0)
            break;
        limit = sum - 1;
    }
    return best;
}

} // namespace board
