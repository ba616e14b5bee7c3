// The table of capabilities: one row for each question, with the boards for which it holds.
#include "system/capabilities.h"

#include <cstddef>

#include "platform/log.h"
#include "system/board_set.h"
#include "system/hardware_record.h"
#include "system/init_para.h"

LOG_SOURCE("DSP", "device_class");

using dsp::BoardSet;

namespace {

struct Answer {
    i32 value;
    BoardSet boards;
};

template <size_t Count>
i32 lookUp(const Answer (&answers)[Count], i32 otherwise)
{
    u32 boardType = SystemPrm_getDevBoardType();
    for (const Answer &answer : answers)
        if (answer.boards.contains(boardType))
            return answer.value;
    return otherwise;
}

} // namespace

// Each row defines the function of its name.
#define ANSWERS(type, name, otherwise, ...)                                                        \
    type name()                                                                                    \
    {                                                                                              \
        static constexpr Answer answers[] = {__VA_ARGS__};                                         \
        return lookUp(answers, otherwise);                                                         \
    }
#define YES_IS_0(name, ...) ANSWERS(i32, name, -1, {0, __VA_ARGS__})
#define YES_IS_1(name, ...) ANSWERS(u32, name, 0, {1, __VA_ARGS__})
#define NUMBER(name, otherwise, ...) ANSWERS(u32, name, otherwise, __VA_ARGS__)

YES_IS_0(BoardTypeParse_CpldIsSupport, BoardSet::allBut({0, 107}))
YES_IS_0(BoardTypeParse_useFrameOut, {100, 119, 121, 122, 125, 129, 131})
YES_IS_0(BoardTypeParse_AudioInIsSupport, BoardSet::allBut({103, 107, 119, 130}))
YES_IS_0(BoardTypeParse_SensorPower,
         {40, 100, 106, 108, 118, 119, 121, 122, 123, 124, 125, 126, 128, 129, 130, 131})
YES_IS_0(BoardTypeParse_SensorReset,
         {40, 100, 108, 118, 119, 121, 122, 123, 124, 125, 126, 128, 129, 130, 131})
YES_IS_0(BoardTypeParse_Scale, {121, 122, 129, 131})
YES_IS_0(BoardTypeParse_HDR, {0, 121, 122, 123, 127, 132})
YES_IS_0(BoardTypeParse_WlUseRefPath, {103, 104, 106, 118, 126, 128})
YES_IS_0(BoardTypeParse_IrUseRefPath,
         {40, 100, 103, 104, 106, 108, 118, 119, 125, 126, 128, 129, 130, 131})
YES_IS_0(BoardTypeParse_MdUsePhyPath,
         {40, 100, 103, 104, 106, 107, 108, 118, 119, 121, 122, 125, 126, 128, 129, 130, 131})
YES_IS_0(SystemPrm_isDevSupportUsbCam, {40})

YES_IS_0(BoardTypeParse_FaceLDModel_RK7, {40, 100, 106, 108, 119, 129, 131})
YES_IS_0(BoardTypeParse_FaceLDModel_R73, {125})
YES_IS_0(BoardTypeParse_FaceLDModel_R52, {103})
YES_IS_0(BoardTypeParse_FaceLDModel_R81, {126, 128})
YES_IS_0(BoardTypeParse_FaceLDModel_R96, {130})
YES_IS_0(BoardTypeParse_FaceLDModel_R64, {})
YES_IS_0(BoardTypeParse_FaceLDModel_W29, {})
YES_IS_0(BoardTypeParse_FaceLDModel_W43, {})

YES_IS_1(BoardTypeParse_AudioReferDataType, {108, 118, 121, 122, 125, 126, 127, 128, 129, 131, 132})
YES_IS_1(BoardTypeParse_AudioInAdjustType, {40, 106})
YES_IS_1(BoardTypeParse_TwoRes, dsp::EVERY_BOARD)
YES_IS_1(BoardTypeParse_SrcResBm, BoardSet::allBut({103, 104, 106, 118, 124, 126, 128}))
YES_IS_1(BoardTypeParse_FaceDetectOnly, {124})
YES_IS_1(BoardTypeParse_checkMem,
         BoardSet::allBut({103, 104, 106, 118, 121, 122, 123, 124, 126, 127, 128}))
YES_IS_1(BoardTypeParse_checkFace,
         {40, 100, 103, 104, 106, 107, 108, 118, 119, 125, 126, 128, 129, 130, 131})
YES_IS_1(BoardTypeParse_CheckIdr, {40})
YES_IS_1(BoardTypeParse_getPlatformType, BoardSet::allBut({103, 104, 106, 118, 126, 128}))
YES_IS_1(BoardTypeParse_DevType,
         {100, 103, 104, 106, 107, 108, 118, 119, 123, 124, 125, 126, 127, 128, 130})
YES_IS_1(BoardTypeParse_aecRefLenLevel, {40, 100, 108, 125, 129, 131})
YES_IS_1(BoardTypeParse_KwsSupport, {40, 100, 108, 125, 129, 131})
YES_IS_1(BoardTypeParse_EifIsSupport, {100, 108, 119, 125, 129, 130, 131})
YES_IS_1(BoardTypeParse_WdrSupport, BoardSet::allBut({103, 104, 106, 118, 126, 128}))
YES_IS_1(BoardTypeParse_DvprSupport, {108})
YES_IS_1(BoardTypeParse_DvprUseSecondPath, {108})
YES_IS_1(BoardTypeParse_AmerSupport, {108})
YES_IS_1(BoardTypeParse_NotSupportQoxLive, {125, 126, 128})
YES_IS_1(BoardTypeParse_SupportBroadcast, {108, 129, 131})
YES_IS_1(SystemPrm_isDevSupportZorflow, {125})
YES_IS_1(BoardTypeParse_ViMirror, {})
YES_IS_1(BoardTypeParse_FaceLDMode, {})
YES_IS_1(BoardTypeParse_KwsThr, {})
YES_IS_1(BoardTypeParse_LasrSupport, {})

NUMBER(BoardTypeParse_AudioOutAdjustType, 0, {2, {125}},
       {1, {40, 106, 108, 118, 121, 122, 123, 124, 126, 127, 128, 129, 131}})
NUMBER(BoardTypeParse_AudioInGain, 0, {1, {118, 128}}, {2, {40, 100}}, {3, {121}}, {4, {123, 124}},
       {5, {125}}, {6, {122, 131}}, {7, {126, 127}}, {8, {132}}, {9, {129}}, {10, {108}})
NUMBER(BoardTypeParse_AudioOutGain, 0, {1, {40, 108}}, {2, {106}}, {3, {119}}, {4, {122}},
       {5, {123, 124}}, {6, {121}}, {7, {125}}, {8, {126, 127, 130}}, {9, {132}})
NUMBER(BoardTypeParse_DispRotation, 0, {3, {0}}, {1, {40, 100, 106, 118, 125, 126, 128, 129}})
NUMBER(BoardTypeParse_DispSleepTime, 1, {25, {40, 100, 108, 119, 125, 129, 130, 131}},
       {16, {103, 104}})
NUMBER(BoardTypeParse_MicType, 0, {2, {40, 108, 125, 132}}, {1, {106, 118, 122, 126, 127, 128}})

// --- Capabilities that need more than the board type ---------------------------------------------

i32 BoardTypeParse_IsSupport()
{
    u32 boardType = SystemPrm_getDevBoardType();
    if (boardType != 0)
        return 0;
    LOG_ERROR("BoardType:%d  is not supported !", boardType);
    return -1;
}

i32 BoardTypeParse_useVencRoute()
{
    static constexpr BoardSet boards = {100, 108, 119, 121, 122, 125, 129, 130, 131};
    u32 boardType = SystemPrm_getDevBoardType();
    if (boards.contains(boardType))
        return 0;
    LOG_WARN("BoardType:%d  is not supported!", boardType);
    return -1;
}

u32 BoardTypeParse_IsBindVprc()
{
    static constexpr BoardSet ifTurned = {108, 130};
    u32 boardType = SystemPrm_getDevBoardType();
    if (ifTurned.contains(boardType))
        return Cpld_getViRotate(0) == 1 || Cpld_getViRotate(0) == 3;
    return boardType == 0;
}

namespace {

NUMBER(presetMetres, 0, {4, {40, 100, 108, 119, 125, 129, 130, 131}},
       {2, {103, 104, 106, 118, 126, 128}})

} // namespace

i32 BoardTypeParse_PreDistance(float *distance)
{
    if (!distance) {
        LOG_ERROR("distance %p ", static_cast<void *>(distance));
        return -1;
    }
    if (u32 metres = presetMetres())
        *distance = float(metres);
    return 0;
}

i32 BoardTypeParse_DispBspStandby()
{
    CPLD_HW_INFO record;
    if (Cpld_getType(&record) != 0) {
        LOG_ERROR("Cpld_getType fail!!!");
        return -1;
    }
    if (record.pcbNumber != 61487 || record.attributes[2] != 26)
        return 1;
    LOG_INFO("This device is 7318E.");
    return 0;
}
