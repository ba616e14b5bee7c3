// Results come several times a second: not all of them are shown. Faces and persons come from two
// threads of the library, but those of one kind never at once.
#include "visitors.h"

#include <atomic>
#include <cmath>
#include <cstdio>
#include <cstring>

namespace {

constexpr u32 residents = 1000;
constexpr float knownFrom = 0.8F; // similarity

FACE_POOL_ACCESS library;

std::atomic<bool> isLearning; // or has learnt

/** Sends the picture on which a stranger was first seen; his face comes with an event. */
void learn(const DFR_1VN_RESULT &stranger)
{
    BmRequest request = {};
    request.type = BM_REQUEST_PICTURE;
    request.length = stranger.visiblePicture.length;
    request.picture = stranger.visiblePicture.data;
    isLearning = true;
    if (SendCmdToDsp(HOST_CMD_DFR_BUILD_MODEL, 0, 0, &request) != 0)
        isLearning = false;
}

} // namespace

void awaitVisitors(DSP_INIT_PARA &para)
{
    para.modleCnt = residents;
    if (SendCmdToDsp(HOST_CMD_DFR_BASE_CNT, 0, 0, &library) != 0) {
        fprintf(stderr, "there is no face library\n");
        return;
    }
    DfrLdParam liveness = {}; // a photo opens no door
    liveness.eCtrlType = DFR_LD_OPEN;
    liveness.solidType = DFR_LD_LIBRARY;
    if (SendCmdToDsp(HOST_CMD_DFR_SET_FACE_LD_PARAM, 0, 0, &liveness) != 0)
        fprintf(stderr, "photos are taken for people\n");
    DfrFdStartParam start = {};
    start.runStatus = DFR_RUN_ALL;
    if (SendCmdToDsp(HOST_CMD_DFR_FACE_DETECT, 0, 0, &start) != 0)
        fprintf(stderr, "faces are not looked for\n");
}

void showFaces(const DFR_FD_RESULT &result)
{
    static NORM_RECT last;
    constexpr float step = 0.02F;
    const NORM_RECT &rect = result.faces[0].face.rect;
    if (result.faceNum == 0 || std::hypot(rect.x - last.x, rect.y - last.y) < step)
        return;
    last = rect;
    fprintf(stderr, "a face: %.0f %% from the left, %.0f %% from the top, %.0f %% wide\n",
            100 * rect.x, 100 * rect.y, 100 * rect.w);
}

void greet(const DFR_1VN_RESULT &person)
{
    static u32 greetings;
    constexpr u32 shownOnce = 10; // of so many
    if (person.topSimilarity >= knownFrom) {
        if (greetings++ % shownOnce == 0)
            fprintf(stderr, "the visitor of slot %u: similarity %.2f, %s\n", person.topId,
                    person.topSimilarity, person.liveness == DFR_LIVE ? "live" : "perhaps a photo");
    } else if (!isLearning && person.featureValid && person.liveness == DFR_LIVE) {
        learn(person);
    }
}

void enrol(const BM_RESULT &face)
{
    if (face.code != BM_OK) {
        fprintf(stderr, "a stranger: his picture is of no use, code 0x%x\n", face.code);
        isLearning = false; // the next one may be better
        return;
    }
    FACE_MODEL model;
    memcpy(&model, face.model, sizeof(model));
    const u32 slot = 0;
    FACE_POOL_MODEL_REQ request = {slot, 1, library.pool, &model, sizeof(model)};
    library.lock();
    const bool isAdded =
        SendCmdToDsp(HOST_CMD_DFR_ADD_FACE_POOL, 0, 0, &request) == 0 &&
        library.flush(library.pool, FACE_POOL_FEATURES + (slot + 1) * sizeof(model.feature)) == 0;
    library.unlock();
    fprintf(stderr, "a stranger: %s, with a picture of %u bytes\n",
            isAdded ? "enrolled" : "there is no room", face.picture.length);
}
