// Turns the factory's calibration into the warp table. Called once at start-up on boards with
// fusion; the face pipeline asks for shifts.
#include "vproc/fusion/bvproj.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <iterator>
#include <span>

#include "platform/cleanup.h"
#include "platform/file.h"
#include "platform/log.h"
#include "system/capabilities.h"
#include "system/hardware_record.h"

// Reads the calibration of both cameras, or takes built-in values, has the ZORBV library compute a
// map of positions from it, and packs that map into a table of quarter-pixel coordinates.
// runSteps() keeps the order: the calibration fills projInput, the projection makes projMap of it,
// and the last step makes lut of that and sets hasLut, without which the table isn't handed out.
// Afterwards points are mapped through the table, and shifts follow from focalBaseline and the
// distance of the face. All this lives in globals without a lock, so start-up has to finish before
// others ask.
LOG_SOURCE("DSP", "bvproj");

namespace {

constexpr const char *factoryNode = "/dev/DDM/pcp";
constexpr u32 DDM_IOC_GET_FACTORY_PARA = 0x40085008;

struct DDM_FACTORY_PARA {
    void *buffer;
    u32 length;
};
// The driver gets address and length as two 32-bit words. That holds only where pointers have four
// bytes, so a 64-bit build stops here.
static_assert(sizeof(DDM_FACTORY_PARA) == 8);

constexpr u32 side = SOC_PROJECTION_SIDE;
constexpr double referenceDistance = 0.9;
constexpr double smallestMove = 0.2; // of a face that changes the shift
constexpr u32 longSide = 1920;
constexpr u32 shortSide = 1080;

constexpr BvprojCamCablic defaultCalibration = {
    .fLeftCamK = {1450.9714, 0, 1001.8174, 0, 1449.1117, 511.5597, 0, 0, 1},
    .fLeftCamD = {-0.253632, 0.059389, 0.000124, 0.000386},
    .fRightCamK = {1440.7537, 0, 1008.0881, 0, 1439.5157, 525.5334, 0, 0, 1},
    .fRightCamD = {-0.254127, 0.062982, 0.000315, 0.000585},
    .fExtrinsicR = {0.999996, -0.001154, -0.002488, 0.001142, 0.999987, -0.004935, 0.002493,
                    0.004932, 0.999985},
    .fExtrinsicT = {-0.000653, 0.027358, 0.001202},
    .fLeftCamP = {},
    .fRightCamP = {},
};

// All but the distance is written at start-up alone.
BVPROJ_PROJ_INPUT projInput;
SOC_PROJECTION_MAP projMap;
u32 lut[side][side];
bool hasLut;
float focalBaseline;
float curDistance = referenceDistance;

i32 runSteps()
{
    if (Bvproj_aiBvProjVersion() != 0) {
        LOG_ERROR("Bvproj Ai Bv Proj Get Version Failed !!!");
        return -1;
    }
    if (Bvproj_aiGetCamCablic() != 0) {
        LOG_ERROR("Bvproj Ai Get Cam Cablic Failed !!!");
        return -1;
    }
    if (Bvproj_aiBvProjProcess() != 0) {
        LOG_ERROR("Bvproj Ai Bv Proj Process Failed !!!");
        return -1;
    }
    if (Bvproj_aiBvProjSave2dlut() != 0) {
        LOG_ERROR("Bvproj Ai Bv Proj Save 2dlut.bin Failed !!!");
        return -1;
    }
    return 0;
}

/** A value that falls back behind the one before becomes its successor. */
void keepRising(double before, double &value, u32 largest)
{
    // With 100 before it, 98 becomes 101. At the picture's edge the clamp wins, so the last
    // entries can be equal; equal values are left alone.
    if (before > value)
        value = std::clamp<double>(before + 1, 0, largest);
}

/** A coordinate in quarter pixels. */
u32 encode(double value, u32 largest)
{
    if (value < 0)
        return 0;
    if (value > largest)
        return largest * 4;
    // The whole part counts four to the pixel and the fraction adds 0 to 3: 10.6 gives 10 * 4 + 2
    // = 42, which stands for 10.5.
    const u32 whole = value;
    u32 quarter = 0;
    Bvproj_aiGetExpValue(&quarter, value - whole);
    return whole * 4 + quarter;
}

/** Where a coordinate lies in the table's grid. */
struct GridPlace {
    u32 low;
    u32 high;
    u32 weight; // of the upper entry, in 65,536ths

    GridPlace(u32 coordinate, u32 size)
    {
        // Stretches the picture's side to just under 2^30, which is 64 grid steps of 2^24 each.
        // For 960 of 1920 the place is 960 * 559,531 = 537,149,760, so low is 32 and weight 1089.
        // A coordinate beyond the picture is taken as its last pixel, which also keeps the product
        // within 32 bits.
        const u32 place = std::min(coordinate, size - 1) * ((1U << 30) / (size - 1));
        low = place >> 24;
        high = std::min(low + 1, side - 1);
        weight = place >> 8 & 0xFFFF;
    }

    // Rounds up: between 10 and 11 a weight of 1 already gives 11, while a weight of 0 gives
    // exactly 10.
    u32 mix(u32 a, u32 b) const { return ((65536 - weight) * a + weight * b + 65535) >> 16; }
};

} // namespace

bool dsp::fusesUpright(u32 rotation)
{
    return rotation & 1 || dsp::bindsCapture();
}

i32 Bvproj_aiBvProjInit()
{
    // Without fusion this counts as success, but hasLut stays false, so a request for the table
    // still fails.
    if (!dsp::fusesPictures())
        return 0;
    return runSteps();
}

i32 Bvproj_aiBvProjVersion()
{
    u32 version[3] = {};
    // The library reports success with 1, not 0, here as in ZORBV_PROJ_Process.
    if (ZORBV_PROJ_GetConfig(SOC_PROJECTION_VERSION, version, sizeof(version)) != 1) {
        LOG_ERROR("Bvproj Bv Proj Get Version Failed !!!");
        return -1;
    }
    LOG_WARN("\n  ****************************\n"
             "  ****** BvProj Version ******\n"
             "  * SVN Version :   %8d *\n"
             "  * Lib Version :   %8d *\n"
             "  * Build Date  :   %8d *\n"
             "  ****************************\n\n",
             version[0], version[1], version[2]);
    return 0;
}

i32 Bvproj_aiGetCamCablicFromDevice(BvprojCamCablic *cal)
{
    if (!cal) {
        LOG_ERROR("Input Prm is NULL !!!");
        return -1;
    }
    int fd = open(factoryNode, O_RDWR | O_SYNC);
    if (fd < 0) {
        LOG_ERROR("hwif_set_fact_special_param open %s failed!", factoryNode);
        return -1;
    }
    dsp::Cleanup closeNode([fd] { close(fd); });
    SOC_FACTORY_RECORD record = {};
    DDM_FACTORY_PARA request = {&record, sizeof(record)};
    if (ioctl(fd, DDM_IOC_GET_FACTORY_PARA, &request) < 0) {
        LOG_ERROR("DDM_IOC_GET_FACTORY_PARA failed:%d", errno);
        return -1;
    }
    // A record without the mark is treated like a failed read, and Bvproj_aiGetCamCablic() then
    // takes the built-in values.
    if (record.magic != SOC_FACTORY_MAGIC) {
        LOG_INFO("Bvproj Read Cablic Param FAILED, MagicNumber %x !!!", record.magic);
        return -1;
    }
    // The values are copied into the struct as one run of floats, so the order of its fields has
    // to match that of the record.
    static_assert(sizeof(record.values) == sizeof(*cal));
    float values[std::size(record.values)];
    bv_param_int2float_2DArray(record.values, values, std::size(values));
    memcpy(cal, values, sizeof(values));
    LOG_INFO("Bvproj Read Cablic Param OK !!!");
    return 0;
}

void bv_param_int2float_2DArray(const u32 *raw, float *out, u32 n)
{
    if (!raw || !out) {
        LOG_INFO("bv_param_int2float_2DArray input point NULL");
        return;
    }
    // The record holds millionths, raised by 2000 so that unsigned words can carry negative
    // values: 1,999,746,368 gives -0.253632. The sum is done in double, since a float near 2000
    // would lose the last digits.
    std::transform(raw, raw + n, out, [](u32 value) { return float(value * 0.000001 - 2000.0); });
}

i32 Bvproj_getDefaultCablicPrm(BvprojCamCablic *cal)
{
    if (!cal) {
        LOG_ERROR("Input Prm is NULL !!!");
        return -1;
    }
    *cal = defaultCalibration;
    return 0;
}

i32 Bvproj_aiGetCamCablic()
{
    BvprojCamCablic cal;
    if (Bvproj_aiGetCamCablicFromDevice(&cal) != 0) {
        for (u32 i = 0; i < 3; i++)
            LOG_WARN("Bvproj Read Cablic Param FAILED, Use Default PARAM !!!");
        Bvproj_getDefaultCablicPrm(&cal);
    }
    CPLD_HW_INFO hardware;
    if (Cpld_getType(&hardware) != 0) {
        LOG_ERROR("Cpld_getType fail!!!");
        return -1;
    }
    // Upright pictures are 1080 wide and 1920 high. The projection and the limits of the table
    // both follow this choice through projInput.
    const bool isUpright = dsp::fusesUpright(hardware.sensors[0].rotation);
    projInput.distance = referenceDistance;
    projInput.width = isUpright ? shortSide : longSide;
    projInput.height = isUpright ? longSide : shortSide;
    std::ranges::copy(cal.fLeftCamK, projInput.leftK);
    std::ranges::copy(cal.fLeftCamD, projInput.leftD);
    std::ranges::copy(cal.fRightCamK, projInput.rightK);
    std::ranges::copy(cal.fRightCamD, projInput.rightD);
    std::ranges::copy(cal.fExtrinsicR, projInput.rotation);
    std::ranges::copy(cal.fExtrinsicT, projInput.shift);
    // In a rectified stereo pair this entry is focal length times baseline. The built-in
    // calibration leaves it at 0, and with that each shift comes out as 0.
    focalBaseline = std::abs(cal.fRightCamP[3]);
    LOG_INFO("Bvproj Bv Proj Input param Init SUC !!!");
    return 0;
}

i32 Bvproj_aiBvProjProcess()
{
    if (ZORBV_PROJ_Process(&projInput, &projMap) != 1) {
        LOG_ERROR("Zor BV Proj Process Failed !!!");
        return -1;
    }
    LOG_INFO("Bvproj BV Proj Process SUC !!!");
    return 0;
}

i32 Bvproj_aiBvProjSave2dlut()
{
    const u32 right = projInput.width - 1;
    const u32 bottom = projInput.height - 1;
    // Keeps x from falling along a row and, below, y from falling down a column. Each entry is
    // compared with its already corrected neighbour, so one correction can carry on through those
    // after it. This has to come before the packing, which reads the corrected map.
    for (auto &row : projMap.x)
        for (u32 i = 1; i < side; i++)
            keepRising(row[i - 1], row[i], right);
    for (u32 row = 1; row < side; row++)
        for (u32 i = 0; i < side; i++)
            keepRising(projMap.y[row - 1][i], projMap.y[row][i], bottom);
    // An entry holds x in its low 16 bits and y in its high ones: x 10.5 and y 20 become 42 and
    // 80, together 80 * 65536 + 42 = 5,242,922.
    for (u32 row = 0; row < side; row++)
        for (u32 i = 0; i < side; i++)
            lut[row][i] = encode(projMap.x[row][i], right) | encode(projMap.y[row][i], bottom)
                                                                 << 16;
    hasLut = true;
    return 0;
}

void Bvproj_aiGetExpValue(u32 *out, double fraction)
{
    if (!out)
        return;
    *out = 0;
    // Tries the quarters in turn and stops at the first within an eighth: 0.3 gives 1. From 0.875
    // up the result stays 3 and doesn't carry into the next pixel.
    while (*out < 3 && std::abs(fraction - *out * 0.25) > 0.125)
        ++*out;
}

i32 Bvproj_get2dlutData(u32 *buffer, u32 count)
{
    if (count < BVPROJ_LUT_SIZE) {
        LOG_ERROR("BvProj Input Size<%u> less Than %d !!!", count, BVPROJ_LUT_SIZE);
        return -1;
    }
    if (!buffer) {
        LOG_ERROR("BvProj Input Buffer is NULL !!!");
        return -1;
    }
    if (!hasLut) { // one of zeros would paint everything in one colour
        LOG_ERROR("BvProj has no 2dlut !!!");
        return -1;
    }
    memcpy(buffer, lut, sizeof(lut));
    return 0;
}

i32 Bvproj_save2dlut(const char *path, const void *buffer, u32 length)
{
    return SAL_WriteFileWb(path, buffer, length);
}

i32 Bvproj_aiGetShiftByDist(const float *distance, i32 *shift)
{
    // Smaller moves keep the old distance, so that the picture doesn't jitter with each
    // measurement: from 0.9, a face at 1.0 changes nothing and one at 1.2 does. The shift is
    // relative to 0.9 and loses its fraction: a focalBaseline of 90 and a distance of 1.5 give 60
    // - 100 = -40.
    if (std::abs(double(*distance) - double(curDistance)) >= smallestMove)
        curDistance = *distance;
    *shift = double(focalBaseline / curDistance) - focalBaseline / referenceDistance;
    return 0;
}

i32 Bvproj_aiInvserse(const u32 *points, u32 count, u32 *out)
{
    if (count > 2) {
        LOG_ERROR("Error input_cnt: %d", count);
        return -1;
    }
    // The points are one x, or x and y. A missing one counts as 0 for the place in the grid and
    // gets no result.
    const GridPlace x(count > 0 ? points[0] : 0, longSide);
    const GridPlace y(count > 1 ? points[1] : 0, shortSide);
    for (u32 i = 0; i < count; i++) {
        // Picks the half of an entry that belongs to the result: the low one for x, the high one
        // for y.
        auto at = [&](u32 row, u32 column) { return lut[row][column] >> 16 * i & 0xFFFF; };
        const u32 above = x.mix(at(y.low, x.low), at(y.low, x.high));
        const u32 below = x.mix(at(y.high, x.low), at(y.high, x.high));
        // Mixes along both rows first, then between them; the division turns quarters into whole
        // pixels, so 42 gives 10.
        out[i] = y.mix(above, below) / 4;
    }
    return 0;
}

i32 Bvproj_printCablicPrm(const BvprojCamCablic *cal)
{
    if (!cal)
        return -1;
    for (u32 i = 0; i < 9; i++) {
        LOG_ERROR("i %d j %d", i / 3, i % 3);
        LOG_ERROR("stTempParam.fLeftCamK[%d]   = %f;", i, cal->fLeftCamK[i]);
        LOG_ERROR("stTempParam.fRightCamK[%d]  = %f;", i, cal->fRightCamK[i]);
        LOG_ERROR("stTempParam.fExtrinsicR[%d] = %f;", i, cal->fExtrinsicR[i]);
        // One loop serves arrays of different lengths: nine values for the matrices, eight for the
        // distortion and three for the translation.
        if (i < 8) {
            LOG_ERROR("stTempParam.fLeftCamD[%d]   = %f;", i, cal->fLeftCamD[i]);
            LOG_ERROR("stTempParam.fRightCamD[%d]  = %f;", i, cal->fRightCamD[i]);
        }
        if (i < 3)
            LOG_ERROR("stTempParam.fExtrinsicT[%d]  = %f;", i, cal->fExtrinsicT[i]);
    }
    return 0;
}

// Reverses the four bytes whatever the machine's own order: 0x12345678 becomes 0x78563412.
u32 CHANGE2LITTLE(u32 x)
{
    return __builtin_bswap32(x);
}
