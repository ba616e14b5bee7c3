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

// A row answers a question of the library, and the same under the name that hosts know.
#define ANSWER(name, ...)                                                                          \
    bool dsp::name()                                                                               \
    {                                                                                              \
        static constexpr BoardSet boards = __VA_ARGS__;                                            \
        return boards.contains(SystemPrm_getDevBoardType());                                       \
    }
#define YES_IS_0(name, givenName, ...)                                                             \
    ANSWER(name, __VA_ARGS__)                                                                      \
    i32 givenName()                                                                                \
    {                                                                                              \
        return dsp::name() ? 0 : -1;                                                               \
    }
#define YES_IS_1(name, givenName, ...)                                                             \
    ANSWER(name, __VA_ARGS__)                                                                      \
    u32 givenName()                                                                                \
    {                                                                                              \
        return dsp::name();                                                                        \
    }
#define ANSWERS(type, name, otherwise, ...)                                                        \
    type name()                                                                                    \
    {                                                                                              \
        static constexpr Answer answers[] = {__VA_ARGS__};                                         \
        return lookUp(answers, otherwise);                                                         \
    }
#define NUMBER(name, otherwise, ...) ANSWERS(u32, name, otherwise, __VA_ARGS__)

// --- The board -----------------------------------------------------------------------------------

YES_IS_0(followsHardwareRecord, BoardTypeParse_CpldIsSupport, BoardSet::allBut({0, 107}))
YES_IS_1(isLargerPlatform, BoardTypeParse_getPlatformType,
         BoardSet::allBut({103, 104, 106, 118, 126, 128}))
ANSWER(isDoorStation, {121, 122, 123, 124})
YES_IS_1(hasOpenPlatform, SystemPrm_isDevSupportZorflow, {125})

// --- Cameras -------------------------------------------------------------------------------------

YES_IS_0(hasUsbCamera, SystemPrm_isDevSupportUsbCam, {40})
YES_IS_0(needsMoreCaptureBlocks, BoardTypeParse_HDR, {0, 121, 122, 123, 127, 132})
YES_IS_1(hasWdr, BoardTypeParse_WdrSupport, BoardSet::allBut({103, 104, 106, 118, 126, 128}))
ANSWER(hasLevelsForWdr, {40, 100, 108, 119, 120, 121, 122, 125, 129, 130, 131})
ANSWER(brightensWdr, BoardSet::allBut({122, 125}))
ANSWER(hasWhiteLight, BoardSet::allBut({124}))
ANSWER(measuresDepth, BoardSet::allBut({122}))
YES_IS_1(mirrorsCapture, BoardTypeParse_ViMirror, {})
YES_IS_0(scalesCapture, BoardTypeParse_Scale, {121, 122, 129, 131})
YES_IS_0(switchesSensorPower, BoardTypeParse_SensorPower,
         {40, 100, 106, 108, 118, 119, 121, 122, 123, 124, 125, 126, 128, 129, 130, 131})
YES_IS_0(resetsSensors, BoardTypeParse_SensorReset,
         {40, 100, 108, 118, 119, 121, 122, 123, 124, 125, 126, 128, 129, 130, 131})
ANSWER(resetsOneSensor, {121, 122, 124})

// --- The cameras' pictures -----------------------------------------------------------------------

YES_IS_0(usesLatestFrames, BoardTypeParse_useFrameOut, {100, 119, 121, 122, 125, 129, 131})
ANSWER(skipsMissingCameras, {121, 122})
ANSWER(cropsLatestFrames, {129, 131})
YES_IS_0(visibleUsesReferencePath, BoardTypeParse_WlUseRefPath, {103, 104, 106, 118, 126, 128})
YES_IS_0(infraredUsesReferencePath, BoardTypeParse_IrUseRefPath,
         {40, 100, 103, 104, 106, 108, 118, 119, 125, 126, 128, 129, 130, 131})
YES_IS_0(motionHasOwnPath, BoardTypeParse_MdUsePhyPath,
         {40, 100, 103, 104, 106, 107, 108, 118, 119, 121, 122, 125, 126, 128, 129, 130, 131})
ANSWER(lendsUprightPictures, {100, 108, 119, 120, 130})
YES_IS_1(fusesPictures, BoardTypeParse_EifIsSupport, {100, 108, 119, 125, 129, 130, 131})
ANSWER(hasFastFusion, {100, 108})
ANSWER(fusesBesideLivenessLibrary, {125})
ANSWER(setsSharpnessForFusion, BoardSet::allBut({125, 126, 128}))
ANSWER(seesCodesHigher, {108})

// --- Streams and snapshots -----------------------------------------------------------------------

ANSWER(streamsVideo, BoardSet::allBut({123}))
ANSWER(streamsOneFullHd, {104, 106, 118, 126, 128})
ANSWER(hasSmallPictures, {123, 124})
ANSWER(streamsSmallJpegs, {124})
ANSWER(encodesTurned, {100, 119, 120, 130})
ANSWER(encodesTurnedIfMountedSo, {125})
NUMBER(dsp::streamsWithSameText, 1, {3, {129}}, {2, {131}})
ANSWER(reportsEachFullRing, {123, 124})
ANSWER(recordsKeyFrameEvents, BoardSet::allBut({123, 124}))

// --- Displays and playback -----------------------------------------------------------------------

ANSWER(takesDisplayCommands, BoardSet::allBut({123, 124}))
ANSWER(hasDisplayChannels, BoardSet::allBut({107, 123, 124, 127}))
ANSWER(hasOnlyFramebuffers, {127})
NUMBER(BoardTypeParse_DispRotation, 0, {3, {0}}, {1, {40, 100, 106, 118, 125, 126, 128, 129}})
NUMBER(BoardTypeParse_DispSleepTime, 1, {25, {40, 100, 108, 119, 125, 129, 130, 131}},
       {16, {103, 104}})
YES_IS_0(decodesVideo, SystemPrm_isSupportVideoDec, {108, 129, 131})
YES_IS_0(enciphersHostStreams, SystemPrm_isSupportDecChiper, {107})
YES_IS_0(playsProgramStreams, SystemPrm_isSupportPsDemux, {108, 124})
YES_IS_0(playsFilms, SystemPrm_isSupportMp4Demux, {108})

// --- Sound and speech ----------------------------------------------------------------------------

YES_IS_0(hasAudioInput, BoardTypeParse_AudioInIsSupport, BoardSet::allBut({103, 107, 119, 130}))
YES_IS_1(hasReferenceInput, BoardTypeParse_AudioReferDataType,
         {108, 118, 121, 122, 125, 126, 127, 128, 129, 131, 132})
YES_IS_1(hasLongEchoReference, BoardTypeParse_aecRefLenLevel, {40, 100, 108, 125, 129, 131})
ANSWER(tunesTalkCanceller, {40})
ANSWER(hasEqualiser, {130, 132})
YES_IS_1(mixesSound, BoardTypeParse_AmerSupport, {108})
YES_IS_1(hasBroadcast, BoardTypeParse_SupportBroadcast, {108, 129, 131})
NUMBER(BoardTypeParse_AudioInAdjustType, 0, {1, {40, 106}})
NUMBER(BoardTypeParse_AudioOutAdjustType, 0, {2, {125}},
       {1, {40, 106, 108, 118, 121, 122, 123, 124, 126, 127, 128, 129, 131}})
NUMBER(BoardTypeParse_AudioInGain, 0, {1, {118, 128}}, {2, {40, 100}}, {3, {121}}, {4, {123, 124}},
       {5, {125}}, {6, {122, 131}}, {7, {126, 127}}, {8, {132}}, {9, {129}}, {10, {108}})
NUMBER(BoardTypeParse_AudioOutGain, 0, {1, {40, 108}}, {2, {106}}, {3, {119}}, {4, {122}},
       {5, {123, 124}}, {6, {121}}, {7, {125}}, {8, {126, 127, 130}}, {9, {132}})
NUMBER(BoardTypeParse_MicType, 0, {2, {40, 108, 125, 132}}, {1, {106, 118, 122, 126, 127, 128}})
NUMBER(dsp::ownMicrophoneSetting, 0, {13, {108}}, {3, {120, 125}})
YES_IS_1(spotsKeywordsByEngine, BoardTypeParse_KwsSupport, {40, 100, 108, 125, 129, 131})
YES_IS_1(needsLouderKeywords, BoardTypeParse_KwsThr, {})
ANSWER(hasOwnWakeWord, {129})
YES_IS_1(recognisesSentences, BoardTypeParse_LasrSupport, {})
YES_IS_1(knowsVoices, BoardTypeParse_DvprSupport, {108})
YES_IS_1(hasRecordingGraph, BoardTypeParse_DvprUseSecondPath, {108})

// --- Faces and codes -----------------------------------------------------------------------------

ANSWER(takesFaceCommands, BoardSet::allBut({123, 127}))
ANSWER(hasFaceEngine, BoardSet::allBut({107}))
YES_IS_1(onlyDetectsFaces, BoardTypeParse_FaceDetectOnly, {124})
YES_IS_1(seeksFacesInTwoSizes, BoardTypeParse_TwoRes, dsp::EVERY_BOARD)
YES_IS_1(recognisesInFullSize, BoardTypeParse_SrcResBm,
         BoardSet::allBut({103, 104, 106, 118, 124, 126, 128}))
YES_IS_1(hasOnlyLivenessLibrary, BoardTypeParse_NotSupportQoxLive, {125, 126, 128})
YES_IS_1(reservesFaceMemory, BoardTypeParse_checkFace,
         {40, 100, 103, 104, 106, 107, 108, 118, 119, 125, 126, 128, 129, 130, 131})
ANSWER(hasSmallFaceMemory, {123, 124})
YES_IS_1(engineUsesSecondChip, BoardTypeParse_checkMem,
         BoardSet::allBut({103, 104, 106, 118, 121, 122, 123, 124, 126, 127, 128}))
YES_IS_1(readsCodesByEngine, BoardTypeParse_CheckIdr, {40})

// --- What only hosts ask -------------------------------------------------------------------------

ANSWERS(i32, BoardTypeParse_FaceLDModel_RK7, -1, {0, {40, 100, 106, 108, 119, 129, 131}})
ANSWERS(i32, BoardTypeParse_FaceLDModel_R73, -1, {0, {125}})
ANSWERS(i32, BoardTypeParse_FaceLDModel_R52, -1, {0, {103}})
ANSWERS(i32, BoardTypeParse_FaceLDModel_R81, -1, {0, {126, 128}})
ANSWERS(i32, BoardTypeParse_FaceLDModel_R96, -1, {0, {130}})
ANSWERS(i32, BoardTypeParse_FaceLDModel_R64, -1, {0, {}})
ANSWERS(i32, BoardTypeParse_FaceLDModel_W29, -1, {0, {}})
ANSWERS(i32, BoardTypeParse_FaceLDModel_W43, -1, {0, {}})
ANSWERS(u32, BoardTypeParse_DevType, 0,
        {1, {100, 103, 104, 106, 107, 108, 118, 119, 123, 124, 125, 126, 127, 128, 130}})
ANSWERS(u32, BoardTypeParse_FaceLDMode, 0, {1, {}})

// --- Capabilities that need more than the board type ---------------------------------------------

i32 BoardTypeParse_IsSupport()
{
    u32 boardType = SystemPrm_getDevBoardType();
    if (boardType != 0)
        return 0;
    LOG_ERROR("BoardType:%d  is not supported !", boardType);
    return -1;
}

bool dsp::isBoardKnown()
{
    return BoardTypeParse_IsSupport() == 0;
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

bool dsp::routesStreams()
{
    return BoardTypeParse_useVencRoute() == 0;
}

bool dsp::turnsCapture()
{
    static constexpr BoardSet boards = {108, 130};
    return boards.contains(SystemPrm_getDevBoardType()) &&
           (Cpld_getViRotate(0) == 1 || Cpld_getViRotate(0) == 3);
}

bool dsp::bindsCapture()
{
    return turnsCapture() || SystemPrm_getDevBoardType() == 0;
}

// The semi-digital door stations are older than the hardware record: no board reports these types.

bool dsp::isSemiDigital35()
{
    const DSP_INIT_PARA *para = requireInitPara();
    return para && para->boardType >= 10 && para->boardType <= 12;
}

i32 SystemPrm_isSemiDoorDev43()
{
    const DSP_INIT_PARA *para = dsp::requireInitPara();
    return para && (para->boardType == 7 || para->boardType == 9 || para->boardType == 25) ? 0 : -1;
}

u32 BoardTypeParse_IsBindVprc()
{
    return dsp::bindsCapture();
}

i32 SystemPrm_isSemiDoorDev35()
{
    return dsp::isSemiDigital35() ? 0 : -1;
}

i32 SystemPrm_isSupportVideoAd()
{
    return SystemPrm_isSupportMp4Demux();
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
