#include "watch.h"

#include <atomic>
#include <cstdio>
#include <string>

#include "dsp/analytics.h"

namespace {

// Motion events come up to eight times a second: they are only counted.
std::atomic<unsigned> movedPictures;
std::atomic<unsigned> tamperEvents;
bool looksForCodes;
bool looksForMotion;
bool looksForTampering;

/** Whether a start went well; says so when the board refuses it. */
bool isStarted(i32 answer, const char *refusal)
{
    if (answer != 0)
        fprintf(stderr, "%s\n", refusal);
    return answer == 0;
}

/** A code is read once a second for as long as it is shown. */
void printNewCode(const CODE_RESULT &code)
{
    static std::string last; // all codes come from one thread
    std::string text(code.text, code.length);
    if (text == last)
        return;
    last = text;
    fprintf(stderr, "2D code: %s\n", text.c_str());
}

} // namespace

void startWatching()
{
    looksForCodes =
        isStarted(SendCmdToDsp(HOST_CMD_QR_START, 0, 0, nullptr), "2D codes are not read");
    looksForMotion =
        isStarted(SendCmdToDsp(HOST_CMD_MD_START, 0, 0, nullptr), "motion is not looked for");
    CD_CTRL_PARAM wholePicture = {.enable = 1, .level = 1, .reserved8 = 0, .region = {}};
    looksForTampering = isStarted(SendCmdToDsp(HOST_CMD_CD_CTRL, 0, 0, &wholePicture),
                                  "tampering is not looked for");
}

void stopWatching()
{
    CD_CTRL_PARAM off = {};
    if (looksForTampering)
        SendCmdToDsp(HOST_CMD_CD_CTRL, 0, 0, &off);
    if (looksForMotion)
        SendCmdToDsp(HOST_CMD_MD_STOP, 0, 0, nullptr);
    if (looksForCodes)
        SendCmdToDsp(HOST_CMD_QR_STOP, 0, 0, nullptr);
}

bool takeWatchEvent(const DSP_CB_INFO &info, const void *data)
{
    switch (info.type) {
    case STREAM_ELEMENT_CODE_RESULT:
        printNewCode(*static_cast<const CODE_RESULT *>(data));
        return true;
    case STREAM_ELEMENT_MD_RESULT:
        movedPictures++;
        return true;
    case STREAM_ELEMENT_CD_RESULT:
        tamperEvents++;
        return true;
    default:
        return false;
    }
}

void printWatched()
{
    if (looksForMotion)
        fprintf(stderr, "something moved in %u pictures\n", movedPictures.load());
    if (looksForTampering)
        fprintf(stderr, "%s\n",
                tamperEvents ? "somebody has covered or turned the camera"
                             : "nobody tampered with the camera");
}
