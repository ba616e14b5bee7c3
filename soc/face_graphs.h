// What the face graphs of the neural engine take and give: model configuration, request, results.
// Rectangles and points are fractions of the picture. The graph framework: neural.h.
#pragma once

#include <pthread.h>

#include <cstddef>

#include "dsp/types.h"
#include "soc/face_library.h"
#include "soc/stereo_library.h"

constexpr u32 SOC_FACES_MAX = 10; // in one picture

/** Status of a request in whose picture, or at whose given place, there is no face. */
constexpr i32 SOC_FACE_NONE = i32(0x8A120211);

// --- Graphs of QRN_MODEL_FACE --------------------------------------------------------------------

enum SOC_FACE_GRAPH : u32 {
    SOC_GRAPH_LIVE = 1,    // faces of the cameras
    SOC_GRAPH_FEATURE = 2, // their features and the search for them
    SOC_GRAPH_PICTURE = 4, // the face of a picture
    SOC_GRAPH_HELMET = 6,
    SOC_GRAPH_SPARE = 12, // created, never used
};

enum SOC_FACE_NODE : u32 {
    SOC_NODE_EARLY = 5, // may bring the detection early; SOC_NODE_DETECTION brings the same
    SOC_NODE_DETECTION = 10,
    SOC_NODE_SCORE = 25, // KOJ_FACE_QS_PARAM, as the next one
    SOC_NODE_PICTURE_SCORE = 27,
    SOC_NODE_COLOUR = 30,
    SOC_NODE_SEARCH = 40,
    SOC_NODE_QUALITY = 45, // last of SOC_GRAPH_LIVE
    SOC_NODE_FEATURE = 46,
    SOC_NODE_PICTURE = 48,
    SOC_NODE_PAIRING = 55,
    SOC_NODE_PICTURE_2 = 86, // the same as SOC_NODE_PICTURE, under other ids
    SOC_NODE_HELMET = 92,
    SOC_NODE_SPARE = 146,
};

constexpr u32 SOC_MODEL_PATH_MAX = 256;

/** The models behind the face graphs. A switch belongs to the path that follows it. */
struct DFR_ENGINE_MODEL_CFG {
    u32 workSize;
    void *work; // until the graphs stand
    u32 platform;
    u32 word12; // 1
    u32 width;
    u32 height;
    char detection[SOC_MODEL_PATH_MAX];
    u32 word280; // 10
    u32 trackingOn;
    u32 trackingWidth;
    u32 trackingHeight;
    char tracking[SOC_MODEL_PATH_MAX];
    u32 qualityOn;
    u32 qualityWidth;
    u32 qualityHeight;
    char quality[SOC_MODEL_PATH_MAX];
    u32 landmarksOn;
    char landmarks[SOC_MODEL_PATH_MAX];
    u32 recognitionQualityOn;
    char recognitionQuality[SOC_MODEL_PATH_MAX];
    u32 livenessMode; // 0x1000 detection only, else 0x1002
    u32 livenessWidth;
    u32 livenessHeight;
    char liveness[SOC_MODEL_PATH_MAX];
    u32 attributesOn;
    char attributes[SOC_MODEL_PATH_MAX];
    u32 featureOn;
    char feature[SOC_MODEL_PATH_MAX];
    u32 comparisonOn;
    char comparison[SOC_MODEL_PATH_MAX];
    u32 word2388;   // 1
    u32 modelSize;  // 272
    u32 headerSize; // 16
    u32 capacity;   // models in the face library
    u32 word2404;   // 1
    u32 reserved2408[70];
    u32 words2688[6]; // 0, 10, 1, 12, 500, 500
    u32 reserved2712;
    char classification[SOC_MODEL_PATH_MAX];
};
static_assert(sizeof(DFR_ENGINE_MODEL_CFG) == 2972);
static_assert(offsetof(DFR_ENGINE_MODEL_CFG, tracking) == 296);
static_assert(offsetof(DFR_ENGINE_MODEL_CFG, livenessMode) == 1340);
static_assert(offsetof(DFR_ENGINE_MODEL_CFG, capacity) == 2400);
static_assert(offsetof(DFR_ENGINE_MODEL_CFG, words2688) == 2688);

// --- Settings of their nodes ---------------------------------------------------------------------

enum KOJ_FACE_CFG : u32 {
    KOJ_FACE_CFG_CB_YUV2RGB_FUNC = 0x1101,     // word with the address of a SOC_FACE_CONVERSION
    KOJ_FACE_CFG_CB_CALIBRATION_FUNC = 0x1103, // word with the address of a SOC_FACE_PAIRING
    KOJ_FACE_CFG_QS_WL = 0x1127,               // KOJ_FACE_QS_PARAM for visible pictures
    KOJ_FACE_CFG_QS_IR = 0x1128,               // the same for infrared ones
    KOJ_FACE_CFG_FEAT_REPO = 0x112B,           // FACE_FEAT_REPO
};

using SOC_FACE_CONVERSION = i32 (*)(const SOC_FACE_IMAGE *src, const SOC_FACE_IMAGE *dst);
using SOC_FACE_PAIRING = i32 (*)(FACE_PROJ_INPUT *in, FACE_PROJ_OUTPUT *out);

/** When a face is good enough. Words that nobody sets keep what the framework says. */
struct KOJ_FACE_QS_PARAM {
    float value0;
    u32 words4[4];
    float darkest;
    float brightest;
    u32 word28;
    float value32;
    u32 word36;
    float angles[3]; // largest pitch, yaw, roll, in degrees
    u32 words52[3];
    u32 reserved64[32];
    u32 words192[2];
    float value200;
    u32 reserved204[2];
};
static_assert(sizeof(KOJ_FACE_QS_PARAM) == 212);
static_assert(offsetof(KOJ_FACE_QS_PARAM, angles) == 40);
static_assert(offsetof(KOJ_FACE_QS_PARAM, value200) == 200);

/**
 * The face pool, which each search reads in place under its mutex: features of 256 bytes from
 * offset 80 on. Slots whose first four bytes are 0 are empty.
 */
struct FACE_FEAT_REPO {
    u32 maskId;
    u32 repoNum;
    u32 reserved8;
    u32 featureSize;
    u32 slots;
    void *pool;
    pthread_mutex_t *lock;
    float threshold;
};
static_assert(sizeof(FACE_FEAT_REPO) == 32);

// --- Request -------------------------------------------------------------------------------------

/** A face as the engine finds it, and as it can be given back to the engine. */
struct SOC_FACE_RECORD {
    u32 valid; // 1
    NORM_RECT rect;
    float confidence; // 0.99
    u32 reserved24;
    u32 pointCount;           // 5
    SAL_VideoPoint points[5]; // eyes, nose, corners of the mouth
    u32 reserved72[190];
    float value832; // 0.99 in a face that the caller has made
};
static_assert(sizeof(SOC_FACE_RECORD) == 836);
static_assert(offsetof(SOC_FACE_RECORD, points) == 32);

/** An NV12 picture. Without luma address it has no face. */
struct SOC_REQUEST_IMAGE {
    u16 width;
    u16 height;
    u32 lumaStride;
    u32 chromaStride;
    u32 reserved12;
    const u8 *luma;
    const u8 *chroma;
    const u8 *sameChroma;
    u32 reserved28[4];
    NORM_RECT region; // where faces are sought; of size 0: everywhere
    u32 frameNumber;
    u32 reserved64[6];
};
static_assert(sizeof(SOC_REQUEST_IMAGE) == 88);
static_assert(offsetof(SOC_REQUEST_IMAGE, region) == 44);
static_assert(offsetof(SOC_REQUEST_IMAGE, frameNumber) == 60);

enum SOC_REQUEST_MODE : u32 {
    SOC_MODE_LIVE = 0x1000,
    SOC_MODE_LIVE_SINGLE = 0x1002, // one image, without recognition
    SOC_MODE_FEATURE = 0x1003,
    SOC_MODE_PICTURE_MODEL = 0x1006,
    SOC_MODE_PICTURE_MODEL_AT = 0x1007, // of a given face
    SOC_MODE_PICTURE_FACES = 0x1008,
    SOC_MODE_HELMET = 0x100A,
};

/** Images: visible, visible at recognition size, infrared, infrared at recognition size. */
struct SOC_FACE_REQUEST {
    u32 mode;        // SOC_REQUEST_MODE
    u32 faces;       // 0x1001 only the largest, 0x1003 several; 0x1000 for a feature
    u32 word8;       // 0x1002
    u32 recognition; // 0x1000 none; 0x1001 with one camera, 0x1002 with two
    u32 word16;      // 1 with recognition; a word of the host for pictures
    u32 hasBothSizes;
    u32 word24;
    u32 isSearched; // 1: the face pool is searched for the feature
    u32 word32;     // 0x1002; 0x1001 for a feature
    u32 word36;     // 0x1002
    u32 reserved40[2];
    SOC_REQUEST_IMAGE images[4]; // a request for one image has only 0, and perhaps 1
    u32 source;                  // 0x1001: faces are sought in the infrared pictures, else 0x1000
    u32 word404;                 // 1
    u32 word408;                 // 0x1000
    u32 reserved412[2];
    u32 hasFourImages;
    u32 word424; // 0x1001 with four images and for pictures
    u32 reserved428[6];
    SOC_FACE_RECORD face;
    u32 reserved1288[1881];
    u32 hasFace; // 1: `face` is given
};
static_assert(sizeof(SOC_FACE_REQUEST) == 8816);
static_assert(offsetof(SOC_FACE_REQUEST, images) == 48);
static_assert(offsetof(SOC_FACE_REQUEST, source) == 400);
static_assert(offsetof(SOC_FACE_REQUEST, hasFourImages) == 420);
static_assert(offsetof(SOC_FACE_REQUEST, face) == 452);
static_assert(offsetof(SOC_FACE_REQUEST, hasFace) == 8812);

// --- Results -------------------------------------------------------------------------------------
// Picture 0 is the visible and 1 the infrared one when four images were sent; else 0 is the image
// sent and 1 is empty. Face k is the same one in all results of a picture.

enum SOC_FACE_DATA : u32 {
    SOC_DATA_DETECTION = 0x10000001,  // SOC_FACE_DETECTION
    SOC_DATA_TRACKING = 0x10000002,   // SOC_FACE_TRACKING
    SOC_DATA_LANDMARKS = 0x10000004,  // SOC_FACE_LANDMARKS
    SOC_DATA_QUALITY = 0x10000005,    // SOC_FACE_QUALITIES
    SOC_DATA_LIVENESS = 0x10000006,   // SOC_FACE_LIVENESS
    SOC_DATA_FEATURE = 0x10000007,    // SOC_FACE_FEATURE
    SOC_DATA_SEARCH = 0x10000008,     // SOC_FACE_SEARCH_RESULT
    SOC_DATA_HELMET = 0x10000012,     // SOC_FACE_HELMET
    SOC_DATA_ATTRIBUTES = 0x10000014, // SOC_FACE_ATTRIBUTES

    // The same records, from SOC_NODE_PICTURE_2.
    SOC_DATA_DETECTION_2 = 0x1000000E,
    SOC_DATA_LANDMARKS_2 = 0x1000000F,
    SOC_DATA_QUALITY_2 = 0x10000010,
    SOC_DATA_FEATURE_2 = 0x10000011,
    SOC_DATA_ATTRIBUTES_2 = 0x10000016,
};

struct SOC_FACE_DETECTION {
    struct {
        struct {
            u32 reserved0;
            NORM_RECT rect;
            u32 reserved20[2];
        } faces[SOC_FACES_MAX];
    } pictures[2];
    u32 count[2];
};
static_assert(sizeof(SOC_FACE_DETECTION) == 568);

struct SOC_FACE_TRACKING {
    struct {
        u32 trackId;
        u32 reserved4[4];
        float score;
        u32 word24;
        u32 word28;
    } faces[2][SOC_FACES_MAX];
};
static_assert(sizeof(SOC_FACE_TRACKING) == 640);

struct SOC_FACE_LANDMARKS {
    SOC_FACE_RECORD faces[2][SOC_FACES_MAX];
    u32 count[2];
};
static_assert(sizeof(SOC_FACE_LANDMARKS) == 16728);

struct SOC_FACE_QUALITY {
    float landmark_confidence;
    i32 detect_orientation;
    float eye_distance; // pixels
    float color_confidence;
    i32 gray_scale;
    float gray_mean;
    float gray_variance;
    float clearity_score;
    float pose_pitch; // degrees, as the next two
    float pose_yaw;
    float pose_roll;
    float pose_confidence;
    float frontal_score;
    float visible_score;
    u32 reserved56[32];
    float face_score;
    float detect_confidence;
    float invisible_cls;
    float face_cls;
    float illumination_cls;
    float illumination_score;
    float left_eye_open;
    float right_eye_open;
    float mouth_open;
    float blurring_cls;
    float face_complete_score;
    float face_imcomplete_cls;
    u32 reserved232[9];
};
static_assert(sizeof(SOC_FACE_QUALITY) == 268);
static_assert(offsetof(SOC_FACE_QUALITY, face_score) == 46 * 4);

struct SOC_FACE_QUALITIES {
    SOC_FACE_QUALITY faces[2][SOC_FACES_MAX];
    u32 reserved5360;
    u32 filter_type;
    u32 reserved5368[38];
    u32 count[2];
    u32 face_sts;
    u32 reserved5532[21];
    u32 module_sts;
};
static_assert(sizeof(SOC_FACE_QUALITIES) == 5620);
static_assert(offsetof(SOC_FACE_QUALITIES, filter_type) == 5364);
static_assert(offsetof(SOC_FACE_QUALITIES, count) == 5520);

/** Attributes of one face. Most are only handed on to the host. */
struct SOC_FACE_ATTRIBUTE {
    u32 words[274];
};
static_assert(sizeof(SOC_FACE_ATTRIBUTE) == 1096);

constexpr u32 SOC_ATTRIBUTE_MASK_VALUE = 12; // without a mask; the next word: with one
constexpr u32 SOC_ATTRIBUTE_MASK = 22;       // non-zero: the face wears a mask

struct SOC_FACE_ATTRIBUTES {
    SOC_FACE_ATTRIBUTE faces[SOC_FACES_MAX];
    u32 count;
};
static_assert(sizeof(SOC_FACE_ATTRIBUTES) == 10964);

struct SOC_FACE_LIVENESS {
    struct {
        u32 reserved0;
        float score;
    } faces[SOC_FACES_MAX]; // of the infrared picture when there are four images
    u32 count;
};
static_assert(sizeof(SOC_FACE_LIVENESS) == 84);

struct SOC_FACE_FEATURE {
    u8 model[40964];
    u32 length; // 0: no face
};
static_assert(sizeof(SOC_FACE_FEATURE) == 40968);

struct SOC_FACE_SEARCH_RESULT {
    u32 poolNum;
    u32 reserved4;
    struct {
        float similarity; // 0: nobody
        u32 reserved4[9];
        u32 slot;
        u32 reserved44[11];
    } pools[10];
    u32 reserved888[9];
    u32 result;
};
static_assert(sizeof(SOC_FACE_SEARCH_RESULT) == 928);
static_assert(offsetof(SOC_FACE_SEARCH_RESULT, result) == 924);

struct SOC_FACE_HELMET {
    float helmet;
    float noHelmet;
};
static_assert(sizeof(SOC_FACE_HELMET) == 8);
