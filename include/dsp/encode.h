// Encoder and snapshot commands (group 0x8002). `chan` of SendCmdToDsp is the encoder channel, or
// the snapshot device. Where a camera serves six users (boards.md), the visible camera's streams
// and all snapshots begin three seconds after HOST_CMD_DSP_INIT.
//
// Streams and snapshot devices are eight together on the whole device, seven on boards that
// recognise faces. Each counts from its first start on, also while it stands. A start that is one
// too many is refused. Boards 104, 106, 118, 126 and 128 take one stream of 1920 x 1080 for each
// camera.
#pragma once

#include <cstddef>

#include "dsp/dsp.h"

enum VENC_HOST_CMD : u32 {
    HOST_CMD_START_ENCODE = 0x80020001, // with a ring in netPool, also to record alone
    HOST_CMD_STOP_ENCODE = 0x80020002,
    HOST_CMD_FORCE_IFRAME = 0x80020003,
    HOST_CMD_SET_ENCODE_PARAM = 0x80020004,      // ENCODER_PARAM
    HOST_CMD_INSERT_USER_PIC = 0x80020005,       // VENC_USER_PIC
    HOST_CMD_SET_ENCODE_PRIV_PARAM = 0x80020006, // VENC_PRIV_PRM

    HOST_CMD_START_SUB_ENCODE = 0x80021001,
    HOST_CMD_STOP_SUB_ENCODE = 0x80021002,
    HOST_CMD_FORCE_SUB_IFRAME = 0x80021003,
    HOST_CMD_SET_SUB_ENCODE_PARAM = 0x80021004,
    HOST_CMD_INSERT_SUB_USER_PIC = 0x80021005,
    HOST_CMD_SET_SUB_ENCODE_PRIV_PARAM = 0x80021006,

    HOST_CMD_START_THIRD_ENCODE = 0x80022001,
    HOST_CMD_STOP_THIRD_ENCODE = 0x80022002,
    HOST_CMD_FORCE_THIRD_IFRAME = 0x80022003,
    HOST_CMD_SET_THIRD_ENCODE_PARAM = 0x80022004,
    HOST_CMD_SET_THIRD_ENCODE_PRIV_PARAM = 0x80022006,

    HOST_CMD_START_FUSION_PIC = 0x80020007,  // VENC_FUSION_PIC
    HOST_CMD_STOP_FUSION_PIC = 0x80020008,   // no effect
    HOST_CMD_START_USB_ENCODE = 0x8002000B,  // USB_ENC_POOL_PARA, which stays in use
    HOST_CMD_STOP_USB_ENCODE = 0x8002000C,   // the same
    HOST_CMD_SET_ENCODE_REGION = 0x8002300D, // VENC_ROI_RECT, for all streams

    HOST_CMD_JPEG_START = 0x80020100, // JPEG_SNAP_PARAM, or NULL: the last ones, without info
    HOST_CMD_JPEG_STOP = 0x80020101,
    HOST_CMD_JPEG_SET_PARAM = 0x80020102, // JPEG_SNAP_PARAM, whose info is not read
};

/**
 * Picture sizes of a stream. An upright camera gives 1920 x 1080, 1280 x 720, 800 x 600 and
 * 640 x 480; one that is turned by 90 or 270 degrees 1080 x 1920, 720 x 1280, 1280 x 720 and
 * 640 x 480. The upright picture is squeezed into the last two, and players have to stretch it; of
 * the turned one they show the middle.
 */
enum ENCODER_RESOLUTION : u32 {
    ENCODER_RES_352X288 = 0x1001,
    ENCODER_RES_176X144 = 0x1002,
    ENCODER_RES_704X576 = 0x1003,
    ENCODER_RES_96X80 = 0x1005,
    ENCODER_RES_160X120 = 0x1007,
    ENCODER_RES_720X576 = 0x100F,
    ENCODER_RES_640X480 = 0x1010,
    ENCODER_RES_1600X1200 = 0x1011, // USB camera
    ENCODER_RES_800X600 = 0x1012,
    ENCODER_RES_1280X720 = 0x1013,
    ENCODER_RES_1280X960 = 0x1014,
    ENCODER_RES_1920X1080 = 0x101B,
    ENCODER_RES_720X1280 = 0x10A7,
    ENCODER_RES_1080X1920 = 0x10AC,
    ENCODER_RES_1080X720 = 0x10D7,
    ENCODER_RES_360X640 = 0x10D8,
};

/**
 * Contents of a stream: these two carry audio, any other value means pictures alone. Sound begins
 * with the parameters, in a program stream with pictures only behind their first key frame. A stop
 * ends it until the next start, also where only the parameters had begun it, and so does a start
 * that fails. A stream of sound alone also comes back with its parameters: a start would bring
 * pictures.
 */
constexpr u32 ENCODER_STREAM_AUDIO = 0x1002;
constexpr u32 ENCODER_STREAM_AUDIO_VIDEO = 0x1003;

/** A stream's parameters. On a running stream the next key frame has them. */
struct ENCODER_PARAM {
    u32 reserved0;
    u32 streamType;
    u32 videoType; // VIDEO_ENC_TYPE
    u32 reserved12;
    u32 resolution; // ENCODER_RESOLUTION
    u32 quality;    // no effect: follows from the bit rate
    u32 reserved24[2];
    u32 bpsType; // 0 variable, else constant bit rate
    u32 bps;     // bits a second; 0: the size's usual rate
    u32 fps;     // 0: the camera's, as always on boards 103, 104, 106, 118, 126, 128
    u32 gop;     // frames from key frame to key frame; 0: two seconds
    u32 reserved48[6];
    u32 profile;
};
static_assert(sizeof(ENCODER_PARAM) == 76);
static_assert(offsetof(ENCODER_PARAM, bpsType) == 32);
static_assert(offsetof(ENCODER_PARAM, profile) == 72);

constexpr u32 VENC_PRIV_PACKETS = 1; // adds packets with the found faces to the stream
constexpr u32 VENC_PRIV_SOURCE = 4;  // starts the visible camera's sub stream from either camera

struct VENC_PRIV_PRM {
    u32 type; // one of the two above
    u32 reserved4;
    u32 value; // of VENC_PRIV_PACKETS: 0 off, else on
    u32 reserved12;
    u32 source; // of VENC_PRIV_SOURCE: 0 visible, 1 infrared camera
};
static_assert(sizeof(VENC_PRIV_PRM) == 20);

/**
 * The part of the camera's picture that its streams show, in fractions of 1920 x 1080. All three
 * must have been configured once. It is seen in the visible camera's streams where a camera serves
 * six or eight users (boards.md); all others show the whole picture.
 */
struct VENC_ROI_RECT {
    u32 enable; // any value but 1 goes back to the whole picture
    float x;
    float y;
    float width;
    float height;
};
static_assert(sizeof(VENC_ROI_RECT) == 20);

/**
 * A picture in place of the camera's: even sides, at most as many pixels as 1920 x 1080. A running
 * stream takes it, and keeps it through stop and start. It also stays when the camera has no
 * channel left for the stream: the command fails then, and can be repeated.
 */
struct VENC_USER_PIC {
    u32 type;   // 1 shows the picture; any other value the camera again, also while it stands
    u32 format; // 0 NV12, 2 a BMP file with 24 bits a pixel
    u32 width;
    u32 height;
    const u8 *data;
    u32 size;
};
static_assert(sizeof(VENC_USER_PIC) == 24);

/**
 * A JPEG that is merged with the live picture, as the infrared camera's main stream. It has at most
 * as many pixels as 640 x 480, and 460,800 bytes. It is shown until that stream is started and
 * stopped again.
 */
struct VENC_FUSION_PIC {
    // How the two cameras see the scene.
    float kx;
    float ky;
    float z0;
    float delta_x;
    float delta_y;
    float f1;
    float dx;
    float dy;
    float dz;
    float pixel;
    u32 size;
    const u8 *data;
    u32 mode; // 1: the JPEG alone
};
static_assert(sizeof(VENC_FUSION_PIC) == 52);

/**
 * The rings of the USB camera's stream, which stay in use. The host clears both flags before it
 * stops the stream. A ring of its own may have up to 4 MiB, which is also what TotalLen 0 stands
 * for. Without an address the first start allocates one; later starts take the same record.
 */
struct USB_ENC_POOL_PARA {
    u32 netEnable; // the host reads the network ring
    u32 recEnable;
    u32 resolution;
    NET_POOL_INFO netPool;
    REC_POOL_INFO recPool;
};
static_assert(offsetof(USB_ENC_POOL_PARA, netPool) == 12);
static_assert(offsetof(USB_ENC_POOL_PARA, recPool) == 92);

constexpr u32 JPEG_MODE_BURST = 1;
constexpr u32 JPEG_INFO_MAX = 256;

/**
 * What a start takes: one picture, or a burst, never of the scene before it. A further start takes
 * one more; before the last one's picture has come, both get the same. A burst begins again only
 * after new parameters. When width, height or quality is 0, a start takes the usual ones:
 * 1280 x 720 with quality 80, one picture. Areas above 1920 x 1080 are refused, on board 124 those
 * above 432 x 768, the usual size there. Snapshots of the visible camera are fused while its
 * streams are, but on board 108 they show the live picture.
 *
 * The whole picture is squeezed into the size asked for. Where sensors lie on their side, ask for
 * 720 x 1280: in 1280 x 720 no face is found. On board 124 ask for 768 x 432. With a snapshot that
 * isn't squeezed, a host can also enrol the visitor (see BmRequest).
 */
struct JPEG_SNAP_PARAM {
    u32 reserved0;
    u32 width;
    u32 height;
    u32 quality;      // 1 to 95; a higher one is written back as 95
    u32 mode;         // JPEG_MODE_BURST, else one picture
    u32 burstCount;   // 0: 10
    u32 burstSeconds; // for all of them, 0: 1; they are at least 100 ms apart
    u32 reserved28[2054];
    u32 infoLength; // of the host's own bytes, which come back in front of each picture
    u8 info[JPEG_INFO_MAX];
};
static_assert(offsetof(JPEG_SNAP_PARAM, infoLength) == 8244);
static_assert(offsetof(JPEG_SNAP_PARAM, info) == 8248);

/** Payload of STREAM_ELEMENT_JPEG_PIC; the event's channel is the snapshot device. */
struct JPEG_PIC_INFO {
    const u8 *data; // the host's bytes, then the JPEG; valid during the callback
    u32 size;       // of both
    u32 reserved8[19];
};
static_assert(sizeof(JPEG_PIC_INFO) == 84);
