// What a host application uses to run the library: the two entry points, the shared parameter
// block with its rings, and the data callback. Each command group of SendCmdToDsp has a header of
// its own in this folder, and boards.md tells what each board has. The calls in their order:
// host/main.cpp.
#pragma once

#include <pthread.h>

#include <cstddef>

#include "dsp/types.h"

constexpr u32 DSP_MAX_CHN = 4;    // capture, encoder, decode, re-pack and broadcast channels
constexpr u32 DSP_MAX_DISP = 2;   // display devices
constexpr u32 DSP_STREAM_CNT = 3; // streams of an encoder channel

/** Streams of an encoder channel; the third has no name of its own. */
enum STREAM_CHN : u32 { MAIN_STREAM_CHN, SUB_STREAM_CHN, THIRD_STREAM_CHN };

/**
 * The packers of a stream: a combination of these.
 *
 * STREAM_PACK_PS: a file begins at a key frame (REC_IF_INFO::uiAddr). The last 4 of a pack header's
 * 20 bytes are the frame's number, which some players take for a start code: set them to 0xFF.
 *
 * STREAM_PACK_MP4: no command starts these films, but the debug shell on the device, once the
 * stream has parameters:
 *
 *     dspinfo enc:mp4 CHANNEL STREAM 1
 *     dspinfo aud:UPpacked 0 1          with sound, in the main stream of camera 0
 *
 * It ends with a 0 in place of the 1, or with the stream, and is then complete in
 * /home/config/dspdata/venc_stream_CHANNEL_STREAM.mp4, where the next one writes over it. In the
 * ring the index, from `ftyp` on, comes last: in a file it belongs in front. With STREAM_PACK_PS
 * both formats mix in one ring.
 */
enum STREAM_PACK_FLAG : u32 {
    STREAM_PACK_PS = 0x1,
    STREAM_PACK_RTP = 0x4,
    STREAM_PACK_MP4 = 0x100,
    STREAM_PACK_RECORD = STREAM_PACK_PS | STREAM_PACK_MP4, // those that need a record pool
};

// --- The shared parameter block ----------------------------------------------------------------

struct VI_CHN_PRM {
    u32 resolution;    // code; the library writes 4123
    u32 videoStandard; // 0 PAL, 1 NTSC
    u32 useSize;       // 1: the width and height below apply
    u32 reserved12[3];
    u32 width;
    u32 height;
    u32 reserved32[8];
};
static_assert(sizeof(VI_CHN_PRM) == 64);

struct DISP_DEV_PRM {
    u32 present;
    u32 chnCnt; // display channels of the device, 1 or 2
    u32 eVoDev; // output type
    u32 width;  // some panels are built in on their side: see display.h
    u32 height;
    u32 frameRate;
};
static_assert(sizeof(DISP_DEV_PRM) == 24);

struct AUDIO_ATTR_PRM {
    u32 present;
    u32 chnCnt;
    u32 workMode;
    u32 codeType;
};
static_assert(sizeof(AUDIO_ATTR_PRM) == 16);

/** No effect: HOST_CMD_DISP_SET_NOSIGNAL shows a picture in place of a camera. */
struct NO_SIGNAL_INFO {
    u32 width[2];
    u32 height[2];
    u32 size[2]; // bytes
    u8 *address[2];
};
static_assert(sizeof(NO_SIGNAL_INFO) == 32);

constexpr u32 TALKBACK_FRAME_CNT = 128;
constexpr u32 TALKBACK_FRAME_SIZE = 160;

/**
 * Intercom audio in both directions. Indexes count frames and wrap from 127 to 0. With G.711 a
 * frame is 20 ms of sound. The library takes and gives two at once. Send at the pace of the sound:
 * when more than 32 frames wait, all of them are left out.
 */
struct TALKBACK_POOL {
    u32 reserved0[2];
    u32 HostWIdx;                                    // into the in-ring
    u32 DspWIdx;                                     // into the out-ring
    u32 HostRIdx;                                    // in the out-ring
    u32 DspRIdx;                                     // in the in-ring
    u8 in[TALKBACK_FRAME_CNT][TALKBACK_FRAME_SIZE];  // host to library
    u8 out[TALKBACK_FRAME_CNT][TALKBACK_FRAME_SIZE]; // library to host
};
static_assert(sizeof(TALKBACK_POOL) == 40984);
static_assert(offsetof(TALKBACK_POOL, out) == 20504);

/**
 * Live stream of one encoder channel. The writer never waits: see totalWLen. A stream is encoded
 * only with this ring, also when it is packed for its recording alone.
 *
 * A reader was overrun when totalWLen has grown by more than TotalLen since his last byte. Once in
 * 4 GiB, which are 5 hours at 2 Mbit/s, that only seems so: at its end the count leaps by 16 MiB,
 * or by twice the ring if that is more. So TotalLen can always be added to it.
 *
 * It holds RTP packets, each behind 4 bytes: 3, 0, and the length of both, low byte first. Up to
 * wIdx they are whole; one may go on at the ring's start. Pictures and sound count their packets
 * apart, though with the same source: to send them on, make two streams of them. Payload types:
 * - 96 the picture, with a clock of 90,000 Hz. Receivers of JPEG pictures need to be told:
 *   `a=rtpmap:96 JPEG/90000`
 * - 0 µ-law sound, 8 A-law, 104 AAC, with a clock of 8,000 Hz. AAC comes in ADTS frames, which
 *   usual receivers don't understand: see streamAudType.
 * - 112 tells of device and faces
 */
struct NET_POOL_INFO {
    u8 *vAddr; // NULL without ring
    u32 reserved4;
    u32 wIdx;
    u32 reserved12;
    u32 totalWLen; // running count of written bytes: tells a slow reader that it was overrun
    u32 TotalLen;
    u32 FrmCnt; // key frames offered to the ring
    u32 StreamType;
    u32 reserved32;
    u32 MuxType;
    u32 reserved40[10];
};
static_assert(sizeof(NET_POOL_INFO) == 80);

/** A key frame in a record pool; also the payload of STREAM_ELEMENT_REC_IFRAME_INFO. */
struct REC_IF_INFO {
    u32 uiAddr; // its offset in the ring
    u32 time;
    DATE_TIME dateTime;
    u32 length;
};
static_assert(sizeof(REC_IF_INFO) == 28);

constexpr u32 REC_IF_CNT = 200;

struct REC_IF_LIST {
    REC_IF_INFO ifInfo[REC_IF_CNT];
    u32 rIdx;
    u32 wIdx; // next entry to fill
};

/** A StreamType that takes no audio. */
constexpr u32 REC_STREAM_VIDEO_ONLY = 0x1001;

/** Recording of one encoder channel. The writer never passes rOffset, which the host moves. */
struct REC_POOL_INFO {
    u8 *vAddr; // NULL without ring
    u32 reserved4;
    u32 wOffset;
    u32 rOffset;
    u32 TotalLen;
    REC_IF_LIST ifInfo;
    u32 word5628; // set to 0 by every write
    u32 LastFrmTime;
    DATE_TIME LastFrmDateTime;
    u32 FrmCnt;
    u32 StreamType;
    u32 reserved5660;
    u32 MuxType;
    u32 reserved5668[4];
};
static_assert(sizeof(REC_POOL_INFO) == 5684);
static_assert(offsetof(REC_POOL_INFO, word5628) == 5628);
static_assert(offsetof(REC_POOL_INFO, StreamType) == 5656);

/**
 * A byte ring with one writer and one reader; equal indexes mean empty. At least 2 MiB are
 * allocated, and bufLen then says how much.
 */
struct SHARE_RING_INFO {
    u32 reserved0;
    u8 *pVirtAddr; // NULL without ring
    u32 bufLen;
    u32 wIdx;
    u32 rIdx;
    u32 reserved20[3];
    u32 active; // 1 once the decoder reads the ring
};
static_assert(sizeof(SHARE_RING_INFO) == 36);

/**
 * Shared by host and library for their whole life. The library fills in what it finds on the board
 * (InitDspSys); the host sets channel counts, packing, and a length or an address for each ring
 * that it wants, then sends HOST_CMD_DSP_INIT. Rings with a length and no address are allocated
 * then.
 *
 * The sound of streams is what the microphone hears, without the other side of a call. Players read
 * only AAC in program streams, usual receivers of RTP only G.711. A product that records and calls
 * takes AAC as streamAudType, and sends the caller the frames of talkBackPool.out: bare G.711, of
 * which the host makes RTP packets. They come while HOST_CMD_SET_TALKBACK is on.
 *
 * With streamAudType or talkBackAudType 3 (G.722) the device sends no sound, since it records at
 * 8,000 Hz. It plays the host's. With MP3 or an unknown type, commands that want such sound fail.
 */
struct DSP_INIT_PARA {
    u32 viType;
    u32 aiType;
    u32 reserved8;
    u32 boardType; // see boards.md
    u32 sn;
    u32 encChnCnt;
    u32 decChnCnt;
    u32 ipcChnCnt; // streams to re-pack; 0 at first, as broadcastChnCnt
    u32 disChnCnt;
    u32 uiViChn; // capture channels
    VI_CHN_PRM viChnPrm[DSP_MAX_CHN];
    u32 dispDevCnt;
    DISP_DEV_PRM dispDevPrm[DSP_MAX_DISP];
    u32 reserved348[84];
    AUDIO_ATTR_PRM audioAttr;
    u32 reserved700[17];
    NO_SIGNAL_INFO NoSignalInfo;
    u8 fontAscLib[4096];
    u8 fontGbkLib[267616];
    u32 reserved272512[2];
    u32 mainPackFlag; // STREAM_PACK_FLAG of every main stream
    u32 subPackFlag;  // of every sub and third stream
    u32 reserved272528;
    u32 streamAudType; // AUDIO_ENC_TYPE of all streams' sound, see above; 1 at first, as the next
    u32 reserved272536[5];
    u32 talkBackAudType; // of the frames in talkBackPool
    u32 reserved272560[7];
    TALKBACK_POOL talkBackPool;
    REC_POOL_INFO recPool[DSP_STREAM_CNT][DSP_MAX_CHN];
    NET_POOL_INFO netPool[DSP_STREAM_CNT][DSP_MAX_CHN];
    SHARE_RING_INFO decShareBuf[DSP_MAX_CHN]; // host to decoder
    SHARE_RING_INFO ipcShareBuf[DSP_MAX_CHN]; // re-packed streams for the host
    u32 reserved383028[313];
    u32 modleCnt;   // capacity of the face library, for the first HOST_CMD_DFR_BASE_CNT
    u32 bMultiRepo; // no effect: the whole face library is searched
    u32 reserved384288[5];
    u32 broadcastChnCnt;
    SHARE_RING_INFO broadcastShareBuf[DSP_MAX_CHN]; // host to audio output
    u32 reserved384456[217];
};
static_assert(sizeof(DSP_INIT_PARA) == 385324);
static_assert(offsetof(DSP_INIT_PARA, boardType) == 12);
static_assert(offsetof(DSP_INIT_PARA, viChnPrm) == 40);
static_assert(offsetof(DSP_INIT_PARA, dispDevCnt) == 296);
static_assert(offsetof(DSP_INIT_PARA, dispDevPrm) == 300);
static_assert(offsetof(DSP_INIT_PARA, audioAttr) == 684);
static_assert(offsetof(DSP_INIT_PARA, NoSignalInfo) == 768);
static_assert(offsetof(DSP_INIT_PARA, fontAscLib) == 800);
static_assert(offsetof(DSP_INIT_PARA, fontGbkLib) == 4896);
static_assert(offsetof(DSP_INIT_PARA, mainPackFlag) == 272520);
static_assert(offsetof(DSP_INIT_PARA, subPackFlag) == 272524);
static_assert(offsetof(DSP_INIT_PARA, streamAudType) == 272532);
static_assert(offsetof(DSP_INIT_PARA, talkBackAudType) == 272556);
static_assert(offsetof(DSP_INIT_PARA, talkBackPool) == 272588);
static_assert(offsetof(DSP_INIT_PARA, recPool) == 313572);
static_assert(offsetof(DSP_INIT_PARA, netPool) == 381780);
static_assert(offsetof(DSP_INIT_PARA, decShareBuf) == 382740);
static_assert(offsetof(DSP_INIT_PARA, ipcShareBuf) == 382884);
static_assert(offsetof(DSP_INIT_PARA, modleCnt) == 384280);
static_assert(offsetof(DSP_INIT_PARA, bMultiRepo) == 384284);
static_assert(offsetof(DSP_INIT_PARA, broadcastChnCnt) == 384308);
static_assert(offsetof(DSP_INIT_PARA, broadcastShareBuf) == 384312);

// --- The data callback -------------------------------------------------------------------------

enum DSP_CB_TYPE : u32 {
    STREAM_ELEMENT_SOFTDOG_ALARM = 0x00000000,
    STREAM_ELEMENT_JPEG_PIC = 0x90020033,
    STREAM_ELEMENT_CODE_RESULT = 0x90020034,
    STREAM_ELEMENT_MD_RESULT = 0x90020035,
    STREAM_ELEMENT_CD_RESULT = 0x90020036,
    STREAM_ELEMENT_REC_IFRAME_INFO = 0x90020037,
    STREAM_ELEMENT_AUDIO_PLAY_END = 0x90030003,
    STREAM_ELEMENT_DEC_CAP_INFO = 0x90040003,
    STREAM_ELEMENT_FD_RESULT = 0x9007004E,
    STREAM_ELEMENT_BM_RESULT = 0x9007004F,
    STREAM_ELEMENT_REBOOT_REQUEST = 0x90070057, // restart the device; no payload
    STREAM_ELEMENT_FR_RESULT = 0x90070059,
    STREAM_ELEMENT_TTS_DATA = 0x90080001,
    STREAM_ELEMENT_SPEECH_RECOG = 0x90080002,
    STREAM_ELEMENT_DVPR_RESULT = 0x90080003,
    STREAM_ELEMENT_SYS_ERROR = 0x900A0001, // a part of the device has failed; no payload
};

constexpr u32 DSP_CB_MAGIC = 0xDB1BD987;

struct DSP_CB_INFO {
    u32 magic;   // DSP_CB_MAGIC
    u32 subCode; // detail of speech events
    u32 channel;
    u32 type; // DSP_CB_TYPE
    u32 reserved16[5];
    u32 size;  // of the payload
    u8 stream; // STREAM_CHN, of record-pool key frames
    u8 reserved41[31];
};
static_assert(sizeof(DSP_CB_INFO) == 72);
static_assert(offsetof(DSP_CB_INFO, size) == 36);

/**
 * Receives every event with its payload, which is valid during the call. Runs on the library's
 * threads, on several at once, and may send any command, also for the stream or camera of which
 * the event tells. STREAM_ELEMENT_REC_IFRAME_INFO comes when the key frame is complete in its ring;
 * these events come one after the other, and no stream waits for their end. While a host leaves 64
 * of them waiting, further ones are lost.
 */
using DSP_DATA_CALLBACK = void (*)(DSP_CB_INFO *info, void *data, u32 size);

// --- Functions ---------------------------------------------------------------------------------

/** A picture lent to an open-platform client, on board 125: it sets chan, width and height. */
struct DUZADAVO_VIDEO_FRAME {
    u32 chan; // capture device
    u32 reserved4;
    u64 timestamp; // milliseconds
    u32 frameNum;
    u32 word20; // 0
    u32 datalen;
    u32 word28; // 1
    u32 width;  // 0: as captured, 1920 x 1080; it stays 0 then, as height and datalen do
    u32 height;
    u32 stride[3];
    u32 vaddr[3];
    u32 paddr[3];
    DATE_TIME dateTime;
};
static_assert(offsetof(DUZADAVO_VIDEO_FRAME, dateTime) == 76);

extern "C" {
/**
 * First call of all. Adopts the host's block, or allocates one when *ppDspInitPara is NULL, and
 * fills in what the board has. 0 or -1.
 */
i32 InitDspSys(DSP_INIT_PARA **ppDspInitPara, DSP_DATA_CALLBACK callback);

/**
 * Runs one command on the calling thread. `third` has no effect. As a rule 0 or -1, whose reason
 * the log names on standard output. What a record points at is copied, unless a note says that it
 * stays in use.
 */
i32 SendCmdToDsp(u32 cmd, u32 chan, u32 third, void *param);

/**
 * One pass of the watchdog, at the host's own pace: STREAM_ELEMENT_SOFTDOG_ALARM comes for each
 * camera that gives no pictures.
 */
i32 SoftDog_tskProc();

// Controls of the board.
i32 HAL_backLight(u32 level); // the first call also powers the panel
i32 HAL_SwitchIcr(u32 state); // infrared-cut filter: 1 night, 0 day
i32 HAL_sensorReset(u32 sensor);
i32 HAL_MdGetPinValue(u32 *value); // motion detector: 0 or 1

i32 duzadavo_video_getFrame(DUZADAVO_VIDEO_FRAME *pFrame);
i32 duzadavo_video_release(DUZADAVO_VIDEO_FRAME *pFrame);

// The rings, for hosts that do not move the indexes themselves. Writing does not look at the
// reader: the host leaves room, between wIdx and rIdx.
i32 SystemPrm_getDecShareBuf(SHARE_RING_INFO **rings);
i32 SystemPrm_writeDecSharedPool(u32 chan, const void *data, u32 size);
i32 SystemPrm_readDecSharedPool(u32 chan, u8 **addr, u32 *size);
i32 SystemPrm_getBroadcastShareBuf(SHARE_RING_INFO **rings);
i32 SystemPrm_writeBroadcastSharedPool(u32 chan, const void *data, u32 size);

/**
 * Awaits g_ReadRecPool_conder, then releases the main record ring of channel 0 up to the key frame
 * that was the newest at the call before.
 */
i32 SystemPrm_readRecSharedPool();
extern pthread_mutex_t g_ReadRecPool_mutexer;
extern pthread_cond_t g_ReadRecPool_conder;
}
