// Reads the hardware record and fills in what follows from it. Called by InitDspSys; other modules
// read single fields afresh.
#include "system/hardware_record.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "platform/log.h"
#include "platform/status.h"
#include "system/capabilities.h"
#include "system/device_settings.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "cpld_parse");

namespace {

constexpr const char *recordNode = "/dev/DDM/pcp";
constexpr u32 DDM_IOC_PCP_READ_HARDWRE_INFO = 0xC200500D;

/** Some boards are sold as two types: one of them lacks a part. */
struct PcbRow {
    u32 pcbNumber;
    u32 boardType;
    enum { One, WithSensors, WithDisplayVariant } kind = One;
    u32 otherBoardType = 0;
};

constexpr PcbRow pcbRows[] = {
    {61446, 40},
    {61506, 100},
    {61452, 103},
    {61403, 104},
    {61512, 106},
    {61429, 107},
    {61537, 108},
    {61524, 118},
    {4867, 130, PcbRow::WithDisplayVariant, 119},
    {61475, 121},
    {61468, 122},
    {61549, 124, PcbRow::WithSensors, 123},
    {61487, 125},
    {61553, 126, PcbRow::WithSensors, 127},
    {61491, 128},
    {61417, 129},
    {61431, 131},
    {327687, 132},
};

u32 findBoardType(const CPLD_HW_INFO &record)
{
    for (const PcbRow &row : pcbRows) {
        if (row.pcbNumber != record.pcbNumber)
            continue;
        bool lacksPart =
            (row.kind == PcbRow::WithSensors && record.sensorCount == 0) ||
            (row.kind == PcbRow::WithDisplayVariant && record.displays[0].variant == 0);
        return lacksPart ? row.otherBoardType : row.boardType;
    }
    return 0;
}

struct PanelSize {
    u32 code;
    u32 width;
    u32 height;
};

constexpr PanelSize panelSizes[] = {
    {1, 240, 320},  {2, 320, 480},   {3, 480, 272},    {4, 480, 800},
    {5, 640, 480},  {6, 600, 1024},  {7, 1024, 600},   {8, 800, 1280},
    {9, 1280, 800}, {10, 1366, 768}, {11, 1920, 1080}, {14, 800, 480},
};

constexpr u32 VI_RESOLUTION_CODE = 4123;

void fillSensors(const CPLD_HW_INFO &record, DSP_INIT_PARA &para)
{
    para.uiViChn = std::min<u32>(record.sensorCount, std::size(record.sensors));
    para.encChnCnt = para.uiViChn;
    for (u32 i = 0; i < para.uiViChn; i++) {
        para.viChnPrm[i].resolution = VI_RESOLUTION_CODE;
        para.viChnPrm[i].videoStandard = 0;
        g_stDspStatus.viRotate[i] = record.sensors[i].rotation;
        g_stDspStatus.lensType[i] = record.sensors[i].lensType;
    }
}

void fillDisplays(const CPLD_HW_INFO &record, DSP_INIT_PARA &para)
{
    // A size code that is not listed leaves the size of the display before it.
    u32 width = 0;
    u32 height = 0;
    para.dispDevCnt = 0;
    for (const auto &display : record.displays) {
        if (display.size == 0)
            continue;
        Cpld_tskGetWHFormat(display.size, &width, &height);
        para.dispDevPrm[para.dispDevCnt] = {1, 1, 0, width, height, 60};
        g_stDspStatus.voRotate[para.dispDevCnt] = display.rotation;
        para.dispDevCnt++;
    }
}

} // namespace

i32 Cpld_getType(CPLD_HW_INFO *record)
{
    int node = open(recordNode, O_RDWR);
    if (node < 0) {
        LOG_ERROR("DDM-%s open failed:%d", recordNode, errno);
        return -1;
    }
    *record = {};
    int result = ioctl(node, DDM_IOC_PCP_READ_HARDWRE_INFO, record);
    close(node);
    if (result == -1) {
        LOG_ERROR("ioctl DDM_IOC_PCP_READ_HARDWRE_INFO failed");
        return -1;
    }
    LOG_WARN("get CPLD success !!!");
    return 0;
}

i32 Cpld_dspInit()
{
    CPLD_HW_INFO record;
    g_stDspStatus.ddrCount = 1;
    if (Cpld_getType(&record) != 0) {
        LOG_ERROR("Cpld_getType fail!!!");
        return -1;
    }
    Cpld_printType(&record);

    DSP_INIT_PARA &para = *SystemPrm_getDspInitPara();
    para.boardType = findBoardType(record);
    g_stDspStatus.boardType = para.boardType;
    LOG_WARN("cpld info:: pcb:0x%x boardType: %d sensor_num: %d rotation:%d cam_lens:%d ddrnum:%d",
             record.pcbNumber, para.boardType, record.sensorCount, record.sensors[0].rotation,
             record.sensors[0].lensType, record.memoryChips);
    if (!dsp::followsHardwareRecord())
        return 0;

    fillSensors(record, para);
    if (dsp::isDoorStation()) {
        para.encChnCnt = para.uiViChn = 1;
    } else {
        if (dsp::hasUsbCamera())
            para.encChnCnt = para.uiViChn = 3;
        fillDisplays(record, para);
    }
    g_stDspStatus.ddrCount = record.memoryChips;
    g_stDspStatus.ddrVolume = Cpld_transDdrVolume(record.memorySize);
    BoardTypeParse_InitDecPrm();
    BoardTypeParse_InitAudPrm();
    return 0;
}

i32 Cpld_dspUpdate()
{
    DSP_INIT_PARA *para = SystemPrm_getDspInitPara();
    if (!para) {
        LOG_ERROR("InitDspSys comes first");
        return -1;
    }
    para->boardType = g_stDspStatus.boardType;
    LOG_INFO("boardType %d !!!", g_stDspStatus.boardType);
    return 0;
}

i32 Cpld_printType(const CPLD_HW_INFO *record)
{
    const CPLD_HW_INFO &r = *record;
    LOG_INFO("[Checksum]: %04X [ver] : %d-%d-%d ", r.checksum, r.version[0], r.version[1],
             r.version[2]);
    LOG_INFO("[DATE   ]:Year-Month-Day : %d-%d-%d", r.date[0], r.date[1], r.date[2]);
    LOG_INFO("[PCB    ]: PX-%d [board_attr] : %d-%d-%d ", r.pcbNumber, r.attributes[0],
             r.attributes[1], r.attributes[2]);
    LOG_INFO("[DDR    ]: %d-%d ", r.memorySize, r.memoryChips);
    LOG_INFO("[Audio  ]: %d-%d-%d ", r.audio[0], r.audio[1], r.audio[2]);
    LOG_INFO("[Sensor_Num  ]: %d", r.sensorCount);
    for (u32 i = 0; i < std::min<u32>(r.sensorCount, std::size(r.sensors)); i++)
        LOG_INFO("[Sensor %d]: %d-%d-%d-%d", i, r.sensors[i].bytes0[0], r.sensors[i].bytes0[1],
                 r.sensors[i].rotation, r.sensors[i].lensType);
    LOG_INFO("[Main_Lcd    ]: %d-%d-%d ", r.displays[0].size, r.displays[0].rotation,
             r.displays[0].variant);
    LOG_INFO("[Secondary   ]: %d-%d-%d", r.displays[1].size, r.displays[1].rotation,
             r.displays[1].variant);
    LOG_INFO("[External_interface ] : %x", r.externalInterfaces);
    LOG_INFO("[Main lcd:resolution ] : %x", r.displays[0].size);
    return 0;
}

i32 Cpld_tskGetWHFormat(u32 sizeCode, u32 *width, u32 *height)
{
    if (!width || !height) {
        LOG_ERROR("!!!");
        return -1;
    }
    for (const PanelSize &size : panelSizes) {
        if (size.code == sizeCode) {
            *width = size.width;
            *height = size.height;
        }
    }
    LOG_INFO("lcd width %d,height %d", *width, *height);
    return 0;
}

u32 Cpld_transDdrVolume(u32 sizeCode)
{
    if (sizeCode == 0)
        return 0;
    return sizeCode <= 11 ? 4U << sizeCode : 512;
}

u32 Cpld_getDdrNum()
{
    return g_stDspStatus.ddrCount;
}

u32 Cpld_getDdrVolume()
{
    return g_stDspStatus.ddrVolume;
}

u32 Cpld_getViRotate(u32 sensor)
{
    if (sensor >= std::size(g_stDspStatus.viRotate)) {
        LOG_ERROR("Cpld_getViRotate failed ");
        return 0;
    }
    return g_stDspStatus.viRotate[sensor];
}

u32 Cpld_getVoRotate(u32 display)
{
    if (display >= std::size(g_stDspStatus.voRotate)) {
        LOG_ERROR("Cpld_getVoRotate failed ");
        return 0;
    }
    return g_stDspStatus.voRotate[display];
}
