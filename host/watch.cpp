#include "watch.h"

#include <atomic>
#include <cstdio>
#include <string>

#include "dsp/analytics.h"

namespace {

// Motion events come up to eight times a second: they are only counted.
std::atomic<unsigned> movedPictures;
std::atomic<unsigned> tamperEvents;
bool looksForMotion;
bool looksForTampering;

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
    SendCmdToDsp(HOST_CMD_QR_START, 0, 0, nullptr);
    looksForMotion = SendCmdToDsp(HOST_CMD_MD_START, 0, 0, nullptr) == 0;
    CD_CTRL_PARAM wholePicture = {.enable = 1, .level = 1, .reserved8 = 0, .region = {}};
    looksForTampering = SendCmdToDsp(HOST_CMD_CD_CTRL, 0, 0, &wholePicture) == 0;
}

void stopWatching()
{
    CD_CTRL_PARAM off = {};
    SendCmdToDsp(HOST_CMD_CD_CTRL, 0, 0, &off);
    SendCmdToDsp(HOST_CMD_MD_STOP, 0, 0, nullptr);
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
