// What the board can do, as a question for each capability. Numbers of boards stand here, in the
// tables of start-up, cameras and devices, and in refusals of commands: nowhere else. Every call
// reads the board type afresh.
#pragma once

#include "dsp/types.h"

namespace dsp {

// --- The board -----------------------------------------------------------------------------------

bool isBoardKnown();          // logs its no
bool followsHardwareRecord(); // for cameras, displays and memory, not only for its type
bool isLargerPlatform();
bool isDoorStation();   // one camera and no display, whatever the hardware record says
bool isSemiDigital35(); // a door station older than the hardware record
bool hasOpenPlatform(); // lends pictures to its clients

// --- Cameras -------------------------------------------------------------------------------------

bool hasUsbCamera();
bool needsMoreCaptureBlocks(); // four in place of two
bool hasWdr();
bool hasLevelsForWdr(); // of the ISP, with two exposures for each picture
bool brightensWdr();
bool hasWhiteLight();
bool measuresDepth();
bool mirrorsCapture();
bool scalesCapture(); // and so can show a window of the picture
bool turnsCapture();  // pictures come upright from a sensor that is mounted sideways
bool bindsCapture();  // to processing, which then delivers upright pictures
bool switchesSensorPower();
bool resetsSensors();
bool resetsOneSensor();

// --- The cameras' pictures -----------------------------------------------------------------------

bool usesLatestFrames();    // consumers take the newest picture in place of an own channel
bool skipsMissingCameras(); // no newest pictures of cameras that are not there
bool cropsLatestFrames();   // the window is cut from them, else from the camera's pictures
bool visibleUsesReferencePath();
bool infraredUsesReferencePath();
bool motionHasOwnPath();
bool lendsUprightPictures();
bool fusesPictures();              // of both cameras
bool hasFastFusion();              // displays hardly wait between its pictures
bool fusesBesideLivenessLibrary(); // elsewhere fusion stops while it judges
bool setsSharpnessForFusion();     // of both cameras
bool seesCodesHigher();            // people hold them above the middle

// --- Streams and snapshots -----------------------------------------------------------------------

bool routesStreams();    // of the visible camera; logs its no
bool streamsVideo();     // else the first two streams only carry sound
bool streamsOneFullHd(); // at a time
bool hasSmallPictures();
bool streamsSmallJpegs(); // streams of JPEG pictures have a lower bit rate
bool encodesTurned();
bool encodesTurnedIfMountedSo();
u32 streamsWithSameText(); // of the visible camera
bool reportsEachFullRing();
bool recordsKeyFrameEvents(); // elsewhere they would push all others out of the history

// --- Displays and playback -----------------------------------------------------------------------

bool takesDisplayCommands(); // else all are refused
bool hasDisplayChannels();
bool hasOnlyFramebuffers();
bool decodesVideo();
bool enciphersHostStreams();
bool playsProgramStreams();
bool playsFilms();

// --- Sound and speech ----------------------------------------------------------------------------

bool hasAudioInput();
bool hasReferenceInput(); // a line that brings what the speaker plays
bool hasLongEchoReference();
bool tunesTalkCanceller();
bool hasEqualiser();
bool mixesSound();
bool hasBroadcast();
u32 ownMicrophoneSetting();   // of the SoC; 0: the usual one of the microphone's type
bool spotsKeywordsByEngine(); // else the light spotter does
bool needsLouderKeywords();
bool hasOwnWakeWord();
bool recognisesSentences(); // by the engine; no board does yet
bool knowsVoices();
bool hasRecordingGraph(); // voiceprints of recordings are made in a graph of their own

// --- Faces and codes -----------------------------------------------------------------------------

bool takesFaceCommands(); // else there is no camera for them
bool hasFaceEngine();
bool onlyDetectsFaces();
bool seeksFacesInTwoSizes();
bool recognisesInFullSize();
bool hasOnlyLivenessLibrary(); // the engine does not judge it
bool reservesFaceMemory();
bool hasSmallFaceMemory();
bool engineUsesSecondChip(); // of memory
bool readsCodesByEngine();

} // namespace dsp

// The names that hosts know. The library asks only those that answer with a number.
extern "C" {
// --- 0 for yes, -1 for no ------------------------------------------------------------------------

i32 BoardTypeParse_IsSupport();
i32 BoardTypeParse_CpldIsSupport();
i32 BoardTypeParse_useFrameOut();
i32 BoardTypeParse_useVencRoute();
i32 BoardTypeParse_AudioInIsSupport();
i32 BoardTypeParse_SensorPower();
i32 BoardTypeParse_SensorReset();
i32 BoardTypeParse_Scale();
i32 BoardTypeParse_HDR();
i32 BoardTypeParse_WlUseRefPath();
i32 BoardTypeParse_IrUseRefPath();
i32 BoardTypeParse_MdUsePhyPath();
i32 SystemPrm_isDevSupportUsbCam();
i32 SystemPrm_isSupportVideoDec();
i32 SystemPrm_isSupportDecChiper();
i32 SystemPrm_isSupportPsDemux();
i32 SystemPrm_isSupportMp4Demux();
i32 SystemPrm_isSupportVideoAd();
i32 SystemPrm_isSemiDoorDev35();
i32 SystemPrm_isSemiDoorDev43();

// The pair of liveness models that the board uses.
i32 BoardTypeParse_FaceLDModel_RK7();
i32 BoardTypeParse_FaceLDModel_R73();
i32 BoardTypeParse_FaceLDModel_R52();
i32 BoardTypeParse_FaceLDModel_R81();
i32 BoardTypeParse_FaceLDModel_R96();
i32 BoardTypeParse_FaceLDModel_R64();
i32 BoardTypeParse_FaceLDModel_W29();
i32 BoardTypeParse_FaceLDModel_W43();

// --- 1 for yes, 0 for no -------------------------------------------------------------------------

u32 BoardTypeParse_IsBindVprc();
u32 BoardTypeParse_AudioReferDataType();
u32 BoardTypeParse_TwoRes();
u32 BoardTypeParse_SrcResBm();
u32 BoardTypeParse_FaceDetectOnly();
u32 BoardTypeParse_checkMem();
u32 BoardTypeParse_checkFace();
u32 BoardTypeParse_CheckIdr();
u32 BoardTypeParse_getPlatformType();
u32 BoardTypeParse_DevType();
u32 BoardTypeParse_aecRefLenLevel();
u32 BoardTypeParse_KwsSupport();
u32 BoardTypeParse_EifIsSupport();
u32 BoardTypeParse_WdrSupport();
u32 BoardTypeParse_DvprSupport();
u32 BoardTypeParse_DvprUseSecondPath();
u32 BoardTypeParse_AmerSupport();
u32 BoardTypeParse_NotSupportQoxLive();
u32 BoardTypeParse_SupportBroadcast();
u32 SystemPrm_isDevSupportZorflow();
u32 BoardTypeParse_ViMirror();
u32 BoardTypeParse_FaceLDMode();
u32 BoardTypeParse_KwsThr();
u32 BoardTypeParse_LasrSupport();

// --- Numbers -------------------------------------------------------------------------------------

u32 BoardTypeParse_AudioInAdjustType();
u32 BoardTypeParse_AudioOutAdjustType();
u32 BoardTypeParse_AudioInGain();
u32 BoardTypeParse_AudioOutGain();
u32 BoardTypeParse_DispRotation();  // quarter turns
u32 BoardTypeParse_DispSleepTime(); // milliseconds
u32 BoardTypeParse_MicType();

/** Sets the face distance in metres on boards that have a preset, else leaves it. */
i32 BoardTypeParse_PreDistance(float *distance);
/** 0 on the model whose panel sits behind a bridge, 1 on others, -1 without a hardware record. */
i32 BoardTypeParse_DispBspStandby();
}
