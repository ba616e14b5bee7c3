// What the pieces of audio share: the device's attributes and, for each channel, who listens and
// what plays. Whatever only one piece needs is a record of its own there.
//
// Threads of a channel:
//     capture, distribution (talk/)   microphone or line input, to all that listen
//     playback (play/)                one block after the other to the speaker or line output
//     ring list, broadcasts (files/)  sound files and streams, ahead of the playback
// Beside them come the host's commands, on several threads at once, the debug shell, the thread
// that unpacks a host's stream, and the prompts for events.
//
// Who may touch what:
// - Atomic words are switches and figures. A thread finds a changed switch in its next turn, so
//   settings are stored first and the switch last. An AUDIO_SWITCH also wakes the threads, which
//   rest while they have nothing to do; their locks are the innermost ones.
// - A lock stands first in its record and guards the plain words behind it. It is held for a copy
//   or a decision, never while samples are decoded or resampled, the device is waited for, speech
//   is called or the host gets an event: these follow when it is free again. No lock is taken while
//   another is held, but for those that put texts (speech_play.cpp) and commands (command_lock.h)
//   in order, and that of the host's pools, whose own locks come behind it.
// - A coder (AUDIO_CODEC_HNDL), a resampler, a stage and their buffers belong to one thread. Others
//   leave word when it is to begin anew (isNew).
// - What a source hands to the playback thread stays untouched until that thread asks it again,
//   also when a stop or another file comes in between.
// - The rate of a block travels with the block. Only the playback thread sets its channel's dnRate.
#pragma once

#include <atomic>
#include <mutex>
#include <type_traits>

#include "audio/codec/audio_codec.h"
#include "dsp/audio.h"
#include "dsp/dsp.h"
#include "platform/sound.h"
#include "platform/worker.h"
#include "speech/audio_tts.h"

constexpr u32 AUDIO_CHN_MAX = 2;

/** The rate of the device, and the two of talk. */
constexpr u32 AUDIO_DEVICE_RATE = 16000;
constexpr u32 AUDIO_TALK_RATE = 8000;

/** The largest frame: 48,000 Hz. Talk and loop-back have at most the device's rate. */
constexpr u32 AUDIO_FRAME_MAX = 3840;
constexpr u32 AUDIO_TALK_FRAME_MAX = 1280;

struct AUDIO_DEV_ATTR {
    u32 devIdx;
    u32 chnNum; // channels that exist
    u32 workMode;
    u32 codeType;
    u32 bitWidth;
    u32 soundMode; // channels of a captured frame
    u32 frameRate; // frames a second
    u32 sampleRate;
    u32 frameLen; // bytes of a captured frame of 40 ms
};

/** The rates at which a channel's talk and its playback work. */
struct AUDIO_PROC_PRM {
    std::atomic<u32> upRate;
    std::atomic<u32> dnRate;
};

// --- From the microphone or the line input -------------------------------------------------------

/** One that gets coded talk: the host through the talk-back ring, or the streams. */
struct AUDIO_TALKBACK {
    AUDIO_SWITCH enable;
    std::atomic<u32> enType; // AUDIO_ENC_TYPE
    std::atomic<u32> psPack;
    std::atomic<u32> mp4Pack;
    std::atomic<u32> rtpPack;
};

/** Whether and how a stream carries the channel's sound. */
struct AUDIO_STREAM_PACK {
    std::atomic<u32> enable;      // the host asks for it
    std::atomic<u32> isStopped;   // with its pictures, until these start again
    std::atomic<u32> hasPictures; // whose key frames tell a recording's player of the sound
    std::atomic<u32> ps;
    std::atomic<u32> mp4;
    std::atomic<u32> rtp;

    bool isOn() const { return enable && !isStopped; }
};

/** Frames of talk on their way to a speaker. Equal indexes: none. */
struct AUDIO_LOOP_RING {
    static constexpr u32 slotCnt = 20;

    std::mutex lock;
    u32 wIdx; // moved by the distribution thread of the channel that listens
    u32 rIdx; // moved by the playback thread that plays it
    // The slot before rIdx stays as it is: the playback thread may still read it, without the lock.
    u8 slot[slotCnt][AUDIO_TALK_FRAME_MAX];
};

struct AUDIO_UPLINE_CHN {
    dsp::Worker captureThread;
    dsp::Worker dupThread; // distribution

    AUDIO_DUMP dumpPacked; // also the switch of the MP4 recording
    AUDIO_DUMP dumpStream;
    AUDIO_DUMP dumpPcm; // also the switch of HOST_CMD_START_AUDIO_RECORD
    AUDIO_DUMP dumpTbAec;
    AUDIO_DUMP dumpAsrAec;

    // For the status tables; times are averages in milliseconds.
    std::atomic<u32> aecProcTime;
    std::atomic<u32> bypassAec; // 1: the speaker is open, and its echo is cancelled
    std::atomic<u32> getAudFrmTime;
    std::atomic<u32> captAudThrTime;
    std::atomic<u32> dupAudThrTime;

    std::atomic<u32> aiVolume;  // 0 to 10
    std::atomic<u32> aiStopped; // 1: the capture thread has closed the input

    // The listeners. With none of them the capture thread rests.
    AUDIO_TALKBACK stSdkTb;
    AUDIO_TALKBACK stAudTb;         // follows from the next two: worked out by whoever changes them
    std::atomic<u32> isPackStopped; // until the next start
    AUDIO_STREAM_PACK streamTbl[AUDIO_CHN_MAX][DSP_STREAM_CNT]; // [camera][stream]
    std::mutex packLock; // held while a frame goes into a pool of the host
    AUDIO_SWITCH loopEnable;
    AUDIO_SWITCH kwsEnable;
    AUDIO_SWITCH dvprEnable;

    // Coders of the distribution thread; the status tables show their buffers.
    AUDIO_CODEC_HNDL stSdkTbEnc;
    AUDIO_CODEC_HNDL stAudTbEnc;

    AUDIO_LOOP_RING loopRing;

    bool hasTalkListener() const { return stSdkTb.enable || stAudTb.enable || loopEnable; }
    bool isListenedTo() const { return hasTalkListener() || kwsEnable || dvprEnable; }
};

// --- To the speaker or the line output -----------------------------------------------------------

/** What the playback thread plays; the numbers are those of the log. */
enum AUDIO_CUR_SOURCE : u32 {
    AUDIO_CUR_NONE = 0,
    AUDIO_CUR_RING = 1,
    AUDIO_CUR_TALKBACK = 2,
    AUDIO_CUR_STREAM = 4,
    AUDIO_CUR_TTS = 5,
    AUDIO_CUR_LOOPBACK = 8,
    AUDIO_CUR_REALTIME_BROADCAST = 9,
    AUDIO_CUR_BROADCAST = 10,
    AUDIO_CUR_MIXED = 11,
};

/**
 * The ring (a clip or a list of pieces) and the speech of a channel. Whoever starts one decides by
 * their ranks and takes over within one hold of the lock. Without it follows dsp::tellCutOff.
 */
struct AUDIO_RING {
    std::mutex lock;
    AUDIO_RANK rank;     // of the ring, also of a paused one
    u32 fileID;          // named by its end event
    u32 interruptFileID; // a file that was cut off: until the speaker is free, its rest is refused
    u32 enType;          // of a clip, as the next three
    u32 dataLen;
    u32 frmNum;
    u32 loopCnt;
    AUDIO_RANK ttsRank;
    u32 ttsRate;
    u32 ttsText; // number of the text that is spoken, or was the last one

    // Changed under the lock; the playback thread looks without it.
    AUDIO_SWITCH ringPlaying;     // 0 while paused
    std::atomic<u32> ringQueMode; // 1: a list of pieces, 0: a clip
    AUDIO_SWITCH ttsActive;
};

/** Coded sound of a host's stream, between the thread that unpacks it and the playback thread. */
struct AUDIO_STREAM_SOUND {
    std::mutex lock;
    u32 enType; // AUDIO_ENC_TYPE of all bytes below
    u32 sampleRate;
    u32 isNew; // 1: they begin a stream; cleared by the playback thread, whose decoder begins anew
    u32 lastTime; // when the last of them came, in milliseconds
    u32 time;     // how long they sound, in microseconds; known of AAC only
    u32 fill;
    u8 data[16 << 10]; // a few frames of AAC, however long they are

    AUDIO_SWITCH active;
    std::atomic<u32> chan; // the output that plays it
};

struct AUDIO_DNLINE_CHN {
    dsp::Worker playThread;

    AUDIO_DUMP dumpStream;
    AUDIO_DUMP dumpPcm;
    AUDIO_DUMP dumpBroadcast;
    AUDIO_DUMP dumpRtBroadcast;
    AUDIO_SWITCH aoCtrlOff; // 1: the output stays open without sound

    std::atomic<u32> curSource; // AUDIO_CUR_SOURCE
    std::atomic<u32> aoChan;    // the output of the last block

    AUDIO_RING ring;
    AUDIO_STREAM_SOUND stAudTbDn;
    AUDIO_SWITCH sdkTbActive; // talk from the host's ring
    std::atomic<u32> sdkTbEnType;
    std::atomic<u32> sdkTbIsNew; // set by each start, cleared as the isNew above
    AUDIO_SWITCH rtbcActive;
    AUDIO_SWITCH bcActive;
    AUDIO_SWITCH loopbackActive;
    std::atomic<u32> loopSrc;   // the up-line channel whose loopRing is played
    std::atomic<u32> loopIsNew; // as sdkTbIsNew
};

/** The mixer of a channel. Only channel 0 has one, and only on some boards. */
struct AUDIO_AMER_CHN {
    AUDIO_DUMP dump;
    std::atomic<u32> amerInited;
    std::atomic<u32> bEnable; // 1: the playback thread mixes
    std::atomic<u32> mainVolume;
    std::atomic<u32> subVolume;
    std::atomic<u32> priority[AUDIO_MIX_SOURCE_CNT];
    u32 curIdx; // the input that the playback thread is filling: 0 or 1
    u32 heard;  // in its last mix: a bit for each AUDIO_MIX_SOURCE
};

struct AUDIO_DRV_STATUS {
    AUDIO_DEV_ATTR stAudAttr; // constant once the threads run
    AUDIO_PROC_PRM procPrm[AUDIO_CHN_MAX];
    AUDIO_UPLINE_CHN upLine[AUDIO_CHN_MAX];
    AUDIO_DNLINE_CHN dnLine[AUDIO_CHN_MAX];
    AUDIO_AMER_CHN stAmer[AUDIO_CHN_MAX];
    std::atomic<u32> aoVolumeRing; // 0 to 10
    std::atomic<u32> aoVolumeTalk;
    std::atomic<u32> eqEnabled;
};

// Threads outlive main.
static_assert(std::is_trivially_destructible_v<AUDIO_DRV_STATUS>);

extern "C" {
extern AUDIO_DRV_STATUS g_stAudioDrvStatus;

AUDIO_DRV_STATUS *Audio_drvGetDrvStatus();
AUDIO_DRV_STATUS *Audio_getDrvStatus(); // kept for its name
}

namespace dsp {

/** The rate of what a host sends as talk or in a stream; there AAC can tell another one. */
constexpr u32 audioTalkRate(u32 enType)
{
    return enType == AUDIO_ENC_TYPE_G722 ? AUDIO_DEVICE_RATE : AUDIO_TALK_RATE;
}

/** Whether the channel exists: the host has asked for it before DSP-init. */
inline bool hasAudioChannel(u32 chan)
{
    return chan < g_stAudioDrvStatus.stAudAttr.chnNum;
}

/** Whether the channel's sound can be sent with this codec. Talk has too low a rate for G.722. */
inline bool canSendSound(u32 chan, u32 enType)
{
    return isTalkCodec(enType) && audioTalkRate(enType) <= g_stAudioDrvStatus.procPrm[chan].upRate;
}

} // namespace dsp
