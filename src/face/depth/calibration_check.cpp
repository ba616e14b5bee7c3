/*
 * Writes what is needed to judge a calibration from outside: the loaded parameters once, and on
 * request both cameras' pictures with the place of the first face. Each way in first makes sure
 * that the folders exist. The parameters come as a copy from the matching module, so its lock
 * isn't held while files are written. Flags remember only success, so that a failed step is tried
 * again at the next call.
 */
#include "face/depth/calibration_check.h"

#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdio>

#include "face/dfr_buffer.h"
#include "face/dfr_match.h"
#include "platform/file.h"
#include "platform/log.h"

LOG_SOURCE("DSP", "dfr_match");

namespace {

// A macro and not a constant, because the paths below are joined from adjacent literals at compile
// time.
#define TEST_FOLDER "/home/config/testmatch"

// Parents stand before their children: mkdir makes one level only and would fail if the order were
// changed.
constexpr const char *folders[] = {
    TEST_FOLDER,
    TEST_FOLDER "/info",
    TEST_FOLDER "/info/left",
    TEST_FOLDER "/info/right",
    TEST_FOLDER "/pic",
    TEST_FOLDER "/pic/left",
    TEST_FOLDER "/pic/right",
};

struct CameraRow {
    DFR_FRAME frame;
    const char *side;
    const char *name;
};
// The position also selects the camera's entry in moment.faces, so the rows must keep that order.
// Visible is the right side and infrared the left.
constexpr CameraRow cameras[DFR_CAMERA_NUM] = {{VIS_BASE, "right", "vis"},
                                               {NIR_BASE, "left", "nir"}};

std::atomic<bool> hasFolders;
std::atomic<bool> isCalibrationSaved;
// Starts at 0 with each start of the program, so file names repeat after a restart.
std::atomic<u32> detectionCount;

i32 save(const char *path, const void *data, u32 length)
{
    if (SAL_WriteFileWb(path, data, length) == 0)
        return 0;
    LOG_ERROR("can not fopen file! %s ", path);
    return -1;
}

} // namespace

// The spans point into calib and copy nothing. It has to outlive the rows, so don't pass a
// temporary whose rows are used later.
std::array<dsp::CalibrationRow, 6> dsp::rowsOf(const DFR_CALIB_PARAM &calib)
{
    return {{
        {"left_cam_k", "left_cam_k", calib.left_cam_k},
        {"left_cam_d", "left_cam_D", calib.left_cam_d},
        {"right_cam_k", "right_cam_K", calib.right_cam_k},
        {"right_cam_d", "right_cam_D", calib.right_cam_d},
        {"extrinsic_R", "extrinsic_R", calib.extrinsic_R},
        {"extrinsic_t", "extrinsic_t", calib.extrinsic_T},
    }};
}

std::string dsp::joinNumbers(std::span<const double> values, char separator)
{
    std::string text;
    for (double value : values) {
        // Prints 1 and 0.5 with a space as " 1.000000 0.500000". A huge double would need over 300
        // digits; snprintf cuts it to 31 characters.
        char number[32]; // a host can send any
        snprintf(number, sizeof(number), "%c%f", separator, value);
        text += number;
    }
    return text;
}

i32 Dfr_MatchPath()
{
    if (hasFolders) {
        LOG_INFO("path already create!!!");
        return 0;
    }
    for (const char *folder : folders) {
        if (access(folder, F_OK) == 0)
            continue;
        // Only a missing folder is made here. Any other reason, such as a denied access, ends the
        // attempt with 1.
        if (errno != ENOENT) {
            LOG_ERROR("bad file path");
            return 1;
        }
        LOG_INFO("creat dir '%s' ", folder);
        if (mkdir(folder, 0775) != 0) {
            LOG_ERROR("Could not create directory '%s' ", folder);
            return 1;
        }
    }
    hasFolders = true;
    return 0;
}

i32 Dfr_CablicParamSave()
{
    if (isCalibrationSaved)
        return 0;
    Dfr_MatchPath();
    const FACE_PROJ_CONFIG config = dsp::loadedCalibration();
    std::string text;
    for (const dsp::CalibrationRow &row : dsp::rowsOf(config.calib))
        text = text + row.fileName + ":" + dsp::joinNumbers(row.values, '\t') + "\t\n";
    char last[64];
    snprintf(last, sizeof(last), "useDepthPre = \t%d, score_threshold=\t%f\n", config.useDepthPre,
             config.score_threshold);
    text += last;
    // Stays false if the write failed. The result is 0 even then, and the next status dump tries
    // again.
    isCalibrationSaved = save(TEST_FOLDER "/info/info.txt", text.data(), text.size()) == 0;
    return 0;
}

i32 Dfr_SaveDetectInfo(const DfrBuffer *buffer)
{
    if (!buffer) {
        LOG_TABLE("empty input !!!\n");
        return -1;
    }
    Dfr_MatchPath();
    // Taken once for both cameras, so that the four files of one call carry the same number.
    const u32 number = detectionCount++;
    for (u32 camera = 0; camera < DFR_CAMERA_NUM; camera++) {
        const auto &[index, side, name] = cameras[camera];
        const SAL_FRAME_BUF &frame = buffer->stBufPrms[index];
        const DfrFaceRec &face = buffer->moment.faces[camera].faces[0];
        const auto &[x, y, w, h] = face.rect;
        const auto &p = face.points;
        char text[1024];
        const int length =
            snprintf(text, sizeof(text),
                     "%d\t%f\t%d\t%d\t%f\t%f\t%f\t%f\t%f\t%f\t%f\t%f\t%f\t%f\t%f\t%f\t%f\t%f\n", 1,
                     dsp::assumedDistance(), frame.width, frame.height, x, y, w, h, p[0].x, p[0].y,
                     p[1].x, p[1].y, p[2].x, p[2].y, p[3].x, p[3].y, p[4].x, p[4].y);
        char path[128];
        snprintf(path, sizeof(path), "%s/%s/%s_%06d.txt", TEST_FOLDER "/info", side, name, number);
        if (save(path, text, length) != 0)
            return -1;
        snprintf(path, sizeof(path), "%s/%s/%s_%06d.yuv", TEST_FOLDER "/pic", side, name, number);
        // One and a half bytes per pixel, read in one piece from the first plane's address: 640 x
        // 480 gives 460800 bytes. The second plane has to follow the first directly.
        if (save(path, frame.virAddr[0], frame.width * frame.height * 3 / 2) != 0)
            return -1;
    }
    return 0;
}
