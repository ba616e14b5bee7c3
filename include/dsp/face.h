// Face commands (group 0x8008) and liveness parameters (group 0x800A), with their records and the
// events that faces bring. Addresses in events are valid during the callback. Rectangles and points
// are fractions of the picture. boards.md tells which boards recognise faces, or only find them.
// Where there are two cameras, both have to run: else nobody is found.
#pragma once

#include <cstddef>

#include "dsp/types.h"

enum DFR_HOST_CMD : u32 {
    HOST_CMD_DFR_RESERVED_01 = 0x80080001,
    HOST_CMD_DFR_FACE_DETECT = 0x80080002,       // DfrFdStartParam: starts and stops
    HOST_CMD_DFR_BUILD_MODEL = 0x80080003,       // BmRequest; answered by STREAM_ELEMENT_BM_RESULT
    HOST_CMD_DFR_SET_FACE_LD_PARAM = 0x80080007, // DfrLdParam
    HOST_CMD_DFR_GET_VERSION = 0x80080008,       // DfrFrVersion, filled
    HOST_CMD_DFR_COMPARE = 0x80080009,           // DfrCompareParam
    HOST_CMD_DFR_BASE_CNT = 0x8008000B,   // FACE_POOL_ACCESS, filled; the first one makes the pool
    HOST_CMD_DFR_JPEG_SCALE = 0x8008000D, // JPG_SCALE_PRM
    HOST_CMD_DFR_BMP24_TO_JPEG = 0x8008000E,         // BMP_TO_JPEG_PRM
    HOST_CMD_DFR_SET_FD_ROI = 0x8008000F,            // DfrRoiRect
    HOST_CMD_DFR_SET_HELMET_CTRL = 0x80080011,       // DfrHelmetCtrl
    HOST_CMD_DFR_SET_1VN_SIM_THRESHOLD = 0x80080013, // Dfr1vNSimThreshold
    HOST_CMD_DFR_CHECK_MODEL = 0x80080014,           // DfrCheckModelParam
    HOST_CMD_DFR_SET_CB_PIC_CTRL = 0x80080015,       // DfrPicCbCtrl
    HOST_CMD_DFR_SET_IMAGE_DET = 0x80080016,         // DfrImageDetParam; only while stopped
    HOST_CMD_DFR_DEL_FACE_POOL = 0x80080019,         // FACE_POOL_MODEL_REQ, as the next two
    HOST_CMD_DFR_ADD_FACE_POOL = 0x8008001A,
    HOST_CMD_DFR_QUE_FACE_POOL = 0x8008001B,
    HOST_CMD_DFR_COMPARE_1VN = 0x8008001C,    // FACE_POOL_1VN_REQ
    HOST_CMD_DFR_SET_FACE_SCORE = 0x8008001F, // float: the least score to be recognised
    HOST_CMD_DFR_GET_FACE_SCORE = 0x80080020, // float, filled
    HOST_CMD_DFR_RESERVED_22 = 0x80080022,
    HOST_CMD_DFR_RESERVED_23 = 0x80080023,
    HOST_CMD_DFR_RESERVED_24 = 0x80080024,

    HOST_CMD_FLD_SET_PARAM = 0x800A0001, // FldKeyParam
    HOST_CMD_FLD_RESERVED_02 = 0x800A0002,
};

/** One parameter of the liveness engine. */
struct FldKeyParam {
    u32 key;
    u32 value; // a number for keys 0, 1, 2 and 8, the address of a text for keys 3 to 7
};
static_assert(sizeof(FldKeyParam) == 8);

// --- Detection and recognition -------------------------------------------------------------------

/** A face as hosts get and give it. */
struct DFR_FACE_POS {
    NORM_RECT rect;
    SAL_VideoPoint eyes[2];
    SAL_VideoPoint mouth[2]; // its corners
    SAL_VideoPoint nose;
};
static_assert(sizeof(DFR_FACE_POS) == 56);

enum DFR_RUN_STATUS : u32 {
    DFR_RUN_ONCE = 0,       // a single moment
    DFR_RUN_ALL = 1,        // detection and recognition
    DFR_RUN_NO_FEATURE = 3, // recognition without features
    DFR_RUN_STOPPED = 4,
};

/** Which faces are good enough. */
struct DFR_FACE_QUALITY_PRM {
    u32 reserved0[2];
    float pitch; // largest angles in degrees; outside 0 to 90: any
    float yaw;
    float roll;
    float eyedis; // least eye distance in pixels
    u32 reserved24[64];
};
static_assert(sizeof(DFR_FACE_QUALITY_PRM) == 280);

enum DFR_INSERT_TYPE : u8 { DFR_INSERT_VISIBLE, DFR_INSERT_INFRARED, DFR_INSERT_BOTH };

struct DfrFdStartParam {
    u32 pictureId; // of the inserted pictures; comes back in their events
    u32 runStatus; // DFR_RUN_STATUS
    u32 fdNum;     // above 1: several people at once, once the cameras are calibrated
    u32 reserved12;
    u32 DataType; // the camera that seeks faces: 0 visible, 1 infrared, others: as before
    u32 reserved20[26];
    DFR_FACE_QUALITY_PRM quality;
    u32 reserved404[2];
    u32 depth;     // 1: measure how far away faces are
    u8 insertType; // DFR_INSERT_TYPE; pictures count only after HOST_CMD_DFR_SET_IMAGE_DET
    u8 reserved417[3];
    const u8 *visiblePicture; // NV12; needed with each type
    const u8 *infraredPicture;
    u32 reserved428[2];
    u16 visibleWidth;
    u16 infraredWidth;
    u16 visibleHeight;
    u16 infraredHeight;
    u8 visibleSnapshotOff; // non-zero: no whole picture of this camera
    u8 infraredSnapshotOff;
    u8 facePicture; // 1: a picture of each face
    u8 reserved447;
    u32 detectWord;
};
static_assert(sizeof(DfrFdStartParam) == 0x1C4);
static_assert(offsetof(DfrFdStartParam, quality) == 0x7C);
static_assert(offsetof(DfrFdStartParam, depth) == 0x19C);
static_assert(offsetof(DfrFdStartParam, visiblePicture) == 0x1A4);
static_assert(offsetof(DfrFdStartParam, visibleWidth) == 0x1B4);
static_assert(offsetof(DfrFdStartParam, visibleSnapshotOff) == 0x1BC);

/** Payload of STREAM_ELEMENT_FD_RESULT. */
struct DFR_FD_RESULT {
    u32 pictureId; // of an inserted picture, else 0
    u32 faceNum;   // up to 5
    struct {
        u32 reserved0;
        u32 valid; // 1
        DFR_FACE_POS face;
        u32 reserved64[5];
        float eyeDist; // pixels
        u32 reserved88[77];
    } faces[10];
    u32 reserved3968[12];
};
static_assert(sizeof(DFR_FD_RESULT) == 4016);
static_assert(offsetof(DFR_FD_RESULT, faces[0].eyeDist) == 8 + 84);
static_assert(offsetof(DFR_FD_RESULT, faces[1]) == 8 + 396);

constexpr u32 DFR_FEATURE_MAX = 1024;

enum DFR_1VN_CODE : u32 {
    DFR_1VN_OK = 0,
    DFR_1VN_NO_LIVENESS = 0x10, // a feature without liveness; also photos, with DfrLdParam
    DFR_1VN_NO_FEATURE = 0x30,
    DFR_1VN_NO_FACE = 0x52, // faces, but none to recognise
};

enum DFR_LIVENESS : u32 { DFR_NOT_LIVE = 0, DFR_LIVE = 1, DFR_LIVENESS_UNKNOWN = 0xBAD };

struct DFR_JPEG {
    u32 length; // 0: none
    u8 *data;
};
static_assert(sizeof(DFR_JPEG) == 8);

/**
 * Payload of STREAM_ELEMENT_FR_RESULT: one person, several times a second. The host decides who is
 * known: usual is a topSimilarity from 0.8 on. A door opens only with DFR_LIVE as well: `liveness`
 * decides, neither `code` nor `hasLiveness`, which is 1 for a photo, too. With DataType 1, boards
 * 125, 126 and 128 judge without pictures, so that a photo may count as live unless eScene is 2 or
 * 5: who opens doors there tries it on the device first.
 */
struct DFR_1VN_RESULT {
    u32 pictureId;    // of an inserted picture, else 0
    u32 featureValid; // 1: there is a model
    u32 featureLen;
    u8 feature[DFR_FEATURE_MAX]; // a FACE_MODEL
    float pose_pitch;
    float pose_yaw;
    float pose_roll;
    float eye_distance;
    float visible_score;
    float faceDistance; // metres; 1000: not measured
    float face_score;
    DFR_FACE_POS face; // in the visible picture
    u32 helmet;        // 1: wears one
    u32 reserved1124[2];
    u32 mask; // non-zero: wears one
    u32 maskValue;
    u32 reserved1140;
    DFR_JPEG visiblePicture;
    DFR_JPEG infraredPicture;
    DFR_JPEG facePicture;
    u32 code; // DFR_1VN_CODE
    u32 reserved1172;
    u64 captureTime; // milliseconds since 1970
    struct {
        u8 *data;
        u32 length;
    } pictures[6]; // as DfrPicCbCtrl asks for
    u32 reserved1232[3];
    u8 attributes[12]; // of the engine
    u32 trackId;       // the same as long as the face is followed
    u32 reserved1260[16];
    float topSimilarity; // 0 to 1, the better one of two
    u32 topId;           // slot in the face pool; 0 for strangers, too
    u32 reserved1332;
    u32 oldLiveness; // DFR_LIVENESS_UNKNOWN
    float livenessScore;
    u32 compareMode; // as in Dfr1vNSimThreshold
    float similarity[2];
    u32 id[2];
    u32 frameId;
    u8 personIndex;
    u8 personNum; // in this moment
    u8 hasLiveness;
    u8 reserved1371;
    u32 liveness; // DFR_LIVENESS
    u32 reserved1376[6];
};
static_assert(sizeof(DFR_1VN_RESULT) == 1400);
static_assert(offsetof(DFR_1VN_RESULT, pose_pitch) == 1036);
static_assert(offsetof(DFR_1VN_RESULT, mask) == 1132);
static_assert(offsetof(DFR_1VN_RESULT, code) == 1168);
static_assert(offsetof(DFR_1VN_RESULT, pictures) == 1184);
static_assert(offsetof(DFR_1VN_RESULT, attributes) == 1244);
static_assert(offsetof(DFR_1VN_RESULT, topSimilarity) == 1324);
static_assert(offsetof(DFR_1VN_RESULT, liveness) == 1372);

// --- Settings ------------------------------------------------------------------------------------

enum DFR_LD_CTRL : u32 { DFR_LD_OPEN = 1, DFR_LD_CLOSE = 2 };
enum DFR_LD_TYPE : i32 { DFR_LD_NONE = -1, DFR_LD_LIBRARY = 0, DFR_LD_ENGINE = 1 };

/**
 * Whether photos are told from people. Until this is open, whoever both cameras see counts as live,
 * a photo as well.
 */
struct DfrLdParam {
    u32 LdIdx;
    u32 eCtrlType; // DFR_LD_CTRL
    u32 eScene;    // indoors 0 to 2, outdoors 3 to 5, each from lenient to strict
    u32 reserved12[19];
    i32 solidType;  // DFR_LD_TYPE; DFR_LD_NONE does not open
    u32 deriveType; // 1: the scene decides the type, which is filled
};
static_assert(sizeof(DfrLdParam) == 0x60);
static_assert(offsetof(DfrLdParam, solidType) == 0x58);

/** Where faces are sought. */
struct DfrRoiRect {
    u32 roiEnable; // 0: everywhere
    NORM_RECT rect;
};
static_assert(sizeof(DfrRoiRect) == 20);

struct DfrHelmetCtrl {
    u32 enable;
};
static_assert(sizeof(DfrHelmetCtrl) == 4);

/** The pictures of the moment that STREAM_ELEMENT_FR_RESULT brings in addition. */
struct DfrPicCbCtrl {
    u32 enable; // 1
    /** Visible: NV12, large and small JPEG. Infrared: the same. */
    u8 pictures[6];
    u8 reserved10[34];
};
static_assert(sizeof(DfrPicCbCtrl) == 44);

/** Only stored: the host compares DFR_1VN_RESULT::topSimilarity with limits of its own. */
struct Dfr1vNSimThreshold {
    u32 featreCompareMode; // 0 or 1, as the next
    u32 featreCompareAttr;
    float normalToNormal; // from 0.02 on
    float normalToMask;   // a face without mask with a model that has one
    float maskToNormal;
    float maskToMask;
};
static_assert(sizeof(Dfr1vNSimThreshold) == 24);

struct DfrImageDetParam {
    u32 enable; // 1: the next start brings pictures in place of the cameras'
};
static_assert(sizeof(DfrImageDetParam) == 4);

/** Texts that fill their field have no end mark. */
struct DfrFrVersion {
    u32 mVersion;
    u32 subVersion;
    u32 svn;
    u32 buildData;
    u32 chipType;
    u32 isSupportModelN;
    char AlgName[64];
    u32 mainVersion;
    u32 minorVersion;
    u32 reVersion;
    char platName[64];
    char sysInfo[32];
    char accurary[32];
    char encryption[32];
    char buildTime[32];
    char versionProperties[32];
    u32 matchVersion;
    u32 matchBuildDate;
    u32 matchSvn;
    char faceLdVersion[32];
    char faceLdBuildData[32];
};
static_assert(sizeof(DfrFrVersion) == 400);
static_assert(offsetof(DfrFrVersion, matchVersion) == 324);

// --- The face library ----------------------------------------------------------------------------

/** What describes a face. */
struct FACE_MODEL {
    u8 header[16]; // the same for all faces
    u8 feature[256];
};
static_assert(sizeof(FACE_MODEL) == 272);

/** Head of the face pool. Behind it stand the models' common header, then a feature a slot. */
struct FACE_POOL_HEADER {
    u32 capacity; // as DSP_INIT_PARA::modleCnt asked for
    u32 padNum;
    u32 slots; // the sum of both
    u32 slotSize;
    u32 reserved16;
    u32 elementSize;
    u32 dataSize;
    u32 headerSize;
    u32 magic; // FACE_POOL_MAGIC
    u8 *virAddr;
    u32 phyAddr;
    u8 *dataVirAddr;
    u32 dataPhyAddr;
    u32 reserved52[3];
};
static_assert(sizeof(FACE_POOL_HEADER) == 64);

constexpr u32 FACE_POOL_MAGIC = 0x4BD7;
constexpr u32 FACE_POOL_MODEL_HEADER = sizeof(FACE_POOL_HEADER); // offsets in the pool
constexpr u32 FACE_POOL_FEATURES = FACE_POOL_MODEL_HEADER + sizeof(FACE_MODEL::header);

/**
 * The pool is searched for every recognised face. It begins empty with each start of the process:
 * the host keeps the models. It changes the pool in place, between lock and unlock, then flushes it
 * from its start to the end of what was written.
 */
struct FACE_POOL_ACCESS {
    u32 poolIdx; // 0
    u8 *pool;    // filled, as the functions
    i32 (*lock)();
    i32 (*unlock)();
    i32 (*flush)(void *pool, u32 length);
};
static_assert(sizeof(FACE_POOL_ACCESS) == 20);

/** Send these commands between lock and unlock as well. */
struct FACE_POOL_MODEL_REQ {
    u32 start; // first slot
    u32 count;
    u8 *pool;
    FACE_MODEL *models; // to add, or filled by a query
    u32 modelsLen;      // bytes
};
static_assert(sizeof(FACE_POOL_MODEL_REQ) == 20);

struct FACE_POOL_1VN_REQ {
    u8 *pool;
    const FACE_MODEL *model;
    u32 reserved8;
    u32 slot; // filled
    float similarity;
};
static_assert(sizeof(FACE_POOL_1VN_REQ) == 20);

struct DfrCompareParam {
    u32 reserved0;
    u8 first[1536];
    u32 length; // of each model
    u8 second[1536];
    u32 reserved3080;
    float similarity; // filled
};
static_assert(sizeof(DfrCompareParam) == 3088);

struct DfrCheckModelParam {
    u8 model[1536];
    u32 length;
    u32 result; // filled: 0 valid, 1 invalid
};
static_assert(sizeof(DfrCheckModelParam) == 1544);

// --- Models from pictures ------------------------------------------------------------------------

enum BM_REQUEST_TYPE : u32 {
    BM_REQUEST_PICTURE = 0x100200, // any lower value as well
    BM_REQUEST_FACE = 0x100203,    // with the face's place
};

/**
 * The command copies the picture. While two are being worked on, it waits for room; within
 * STREAM_ELEMENT_BM_RESULT it is refused instead. The largest picture has 2,088,960 pixels on a
 * device with 256 MiB of memory, 8,000,000 with 1 or 2 GiB, else 4,000,000. A larger one ends with
 * BM_UNREADABLE. Pictures are upright: how a phone was held (EXIF) counts only after "dspinfo
 * bm:rotsync 1" in the debug shell.
 */
struct BmRequest {
    u32 pictureId; // comes back in the result
    u32 reserved4;
    u32 type; // BM_REQUEST_TYPE
    u32 length;
    const u8 *picture; // JPEG, BMP, PNG or compressed picture, up to 2 MiB
    u32 reserved20[26];
    u32 skipDetection; // 1: the picture is the face
    u32 reserved128;
    u32 engineWord;
    u32 mode; // 0 model and picture; 1 compressed picture too; 2, 3 convert a compressed picture
    DFR_FACE_POS face;
};
static_assert(sizeof(BmRequest) == 196);
static_assert(offsetof(BmRequest, skipDetection) == 124);

enum BM_RESULT_CODE : u32 {
    BM_OK = 0,
    BM_DETECTION_FAILED = 0x60,
    BM_NO_FACE = 0x61,
    BM_UNREADABLE = 0x63,
    BM_SCALING_FAILED = 0x64,
    BM_NO_MODEL = 0x67,
    BM_NO_PICTURE = 0x68, // also the command's answer to a file of another kind
    BM_TOO_LARGE = 0x69,
};

/**
 * Payload of STREAM_ELEMENT_BM_RESULT. A failure has only id and code. Larger pictures are reduced
 * to 960 pixels first: with a given face, the eye distance counts in the reduced one.
 */
struct BM_RESULT {
    u32 pictureId;
    u32 modelValid; // 1: there is a model
    u32 modelLen;
    u8 model[DFR_FEATURE_MAX]; // a FACE_MODEL
    float pitch;
    float yaw;
    float roll;
    float eyeDistance; // pixels
    u32 reserved1052[2];
    float faceScore;
    DFR_FACE_POS face;
    u32 helmet;
    u32 reserved1124[2];
    u32 mask;
    u32 reserved1136[2];
    DFR_JPEG picture; // as it is to be stored: cut to the face, with the model inside
    DFR_JPEG compressed;
    u32 reserved1160[2];
    u32 code; // BM_RESULT_CODE
    u32 reserved1172[22];
    u32 word1260; // 4
    u8 *extra;    // 1024 bytes that stay empty
    u32 reserved1268[13];
};
static_assert(sizeof(BM_RESULT) == 1320);
static_assert(offsetof(BM_RESULT, faceScore) == 1060);
static_assert(offsetof(BM_RESULT, mask) == 1132);
static_assert(offsetof(BM_RESULT, code) == 1168);
static_assert(offsetof(BM_RESULT, word1260) == 1260);

struct JPG_SCALE_PRM {
    u32 srcJpgSize;
    const u8 *srcJpgAddr;
    u32 uiSize; // the result's room, then its length
    u8 *uiAddr;
    u32 dstJpgWidth;
    u32 dstJpeHeight;
    u32 codedWidth; // filled: the even sizes
    u32 codedHeight;
};
static_assert(sizeof(JPG_SCALE_PRM) == 32);

struct BMP_TO_JPEG_PRM {
    u32 reserved0;
    u32 uiSize;     // of the buffer, then of picture and JPEG together
    u32 uiJpegSize; // filled
    u32 uiBmpSize;  // the picture at the buffer's start; the JPEG follows it
    u8 *uiAddr;
};
static_assert(sizeof(BMP_TO_JPEG_PRM) == 20);
