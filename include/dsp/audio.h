// Audio, speech and voiceprint commands (group 0x8005). `chan` of SendCmdToDsp is the audio
// channel: 0 is microphone and speaker, 1 line in and line out. Channel 1 exists when the host has
// set audioAttr.chnCnt to 2 before HOST_CMD_DSP_INIT. Without another note a command has no record.
//
// Where there is no microphone (boards.md), streams carry no sound, and HOST_CMD_SET_TALKBACK only
// plays.
#pragma once

#include <cstddef>

#include "dsp/codec.h"
#include "dsp/types.h"

enum AUDIO_HOST_CMD : u32 {
    HOST_CMD_TEST = 0x80050000,                  // AUDIO_TEST_PRM
    HOST_CMD_SET_AUDIO_LOOPBACK = 0x80050001,    // AUDIO_LOOPBACK_PRM; NULL: checks the line input
    HOST_CMD_SET_TALKBACK = 0x80050003,          // AUDIO_ENABLE_PRM: talk through talkBackPool
    HOST_CMD_START_AUDIO_PLAY_BACK = 0x80050004, // AUDIO_PLAY_PRM
    HOST_CMD_STOP_AUDIO_PLAY_BACK = 0x80050005,
    HOST_CMD_START_AUDIO_RECORD = 0x80050008, // AUDIO_RECORD_PRM; answers -1 even when it recorded
    HOST_CMD_SET_AI_VOLUME = 0x8005000F,      // AUDIO_AI_VOLUME
    HOST_CMD_SET_AO_VOLUME = 0x80050010,      // AUDIO_AO_VOLUME
    HOST_CMD_SET_MANAGE_TALKTO_RESIDENT = 0x80050014, // AUDIO_ENABLE_PRM
    HOST_CMD_SET_DOOR_TALKTO_RESIDENT = 0x80050015,   // AUDIO_BRIDGE_PRM
    HOST_CMD_SET_AI_VOLUMETEST = 0x80050017,          // AUDIO_GAIN_TEST
    HOST_CMD_SET_AO_VOLUMETEST = 0x80050018,          // AUDIO_GAIN_TEST
    HOST_CMD_SET_TTS_PARAM = 0x80050019,              // AUDIO_TTS_PRM

    HOST_CMD_START_SPEECH_RECOG = 0x8005001A,
    HOST_CMD_SET_SPEECH_RECOG_PARAM = 0x8005001B, // SPEECH_RECOG_PRM or SPEECH_KWS_PRM
    HOST_CMD_STOP_SPEECH_RECOG = 0x8005001C,

    // Two of these take a number in place of a record's address: it comes back in the `idx` of
    // their events.
    HOST_CMD_START_DVPR_REGIST = 0x80050020, // a number
    HOST_CMD_STOP_DVPR_REGIST = 0x80050021,
    HOST_CMD_START_DVPR_RECOG = 0x80050022,      // a number; awaits one utterance
    HOST_CMD_SET_DVPR_REGISTER_PRM = 0x80050023, // DVPR_REGISTER_PRM
    HOST_CMD_STOP_DVPR_RECOG = 0x80050024,
    HOST_CMD_DVPR_MODEL_COMPARE = 0x80050025,            // DVPR_COMPARE_PRM
    HOST_CMD_SET_DVPR_KEYWORD = 0x80050026,              // DVPR_KEYWORD
    HOST_CMD_START_DVPR_DATA_IMPORT_REGIST = 0x80050027, // DVPR_IMPORT_PRM
    HOST_CMD_DVPR_MODEL_CHECK = 0x80050028,              // DVPR_CHECK_PRM
    HOST_CMD_DVPR_GET_VERSION = 0x80050029,              // DVPR_VERSION
    HOST_CMD_SET_DVPR_REGIST_REST = 0x8005002A,          // forgets the utterances that were taken

    HOST_CMD_START_AUDIO_MIX = 0x80050101, // after HOST_CMD_SET_AMER_PARAM; channel 0
    HOST_CMD_STOP_AUDIO_MIX = 0x80050102,
    HOST_CMD_START_AUDIO_BROADCAST = 0x80050103, // AUDIO_BROADCAST_PRM
    HOST_CMD_STOP_AUDIO_BROADCAST = 0x80050104,  // AUDIO_BROADCAST_PRM
    HOST_CMD_SET_AMER_PARAM = 0x80050105,        // AUDIO_AMER_PRM
};

// --- Talk ----------------------------------------------------------------------------------------
//
// Without the mixer, HOST_CMD_SET_TALKBACK is refused while a stream plays: start the talk before.
// A ring, an announcement or a spoken text then silences talk, and what is said meanwhile is lost.
// Only one audio channel at a time may have talk on: both share talkBackPool, and nothing refuses
// the second.
//
// HOST_CMD_SET_MANAGE_TALKTO_RESIDENT lets the resident behind the line input talk with the manager
// through the main stream of camera 0. Without an encoder channel (encChnCnt) or a live pool of
// that stream, the manager hears nothing.

struct AUDIO_ENABLE_PRM {
    u32 enable; // 1 on, else off
};

/** Plays what one channel hears on another. An input is heard on the last output asked for. */
struct AUDIO_LOOPBACK_PRM {
    u32 enable;
    u32 aoChan;
};

/**
 * Joins a digital door (microphone, speaker) and an analog indoor station (line in, line out).
 * Without the mixer, HOST_CMD_SET_TALKBACK silences the station at the speaker, also while the host
 * sends nothing.
 */
struct AUDIO_BRIDGE_PRM {
    u32 bEnable;
    u32 micInChn;     // 0
    u32 analogInChn;  // 1
    u32 speakOutChn;  // 0
    u32 analogOutChn; // 1
};
static_assert(sizeof(AUDIO_BRIDGE_PRM) == 20);

/** Records the microphone into a file for so long; the command returns after it. */
struct AUDIO_RECORD_PRM {
    u32 seconds;
};

// --- Volume --------------------------------------------------------------------------------------

constexpr u32 AUDIO_VOLUME_MAX = 10;

struct AUDIO_AI_VOLUME {
    u32 device; // as the audio channel
    u32 volume; // 0 to 10
};

enum AUDIO_VOLUME_KIND : u32 { AUDIO_ALL_VOLUME, AUDIO_RING_VOLUME, AUDIO_TALK_VOLUME };

struct AUDIO_AO_VOLUME {
    u32 device;
    u32 volume; // 0 to 10
    u32 kind;   // AUDIO_VOLUME_KIND
};

/** The hardware's own gain, for the factory. */
struct AUDIO_GAIN_TEST {
    u32 device;
    u32 gain; // 0 to 100
};

// --- Rings, files, broadcasts --------------------------------------------------------------------

/** `enType` of a clip that is plain samples without a header. */
constexpr u32 AUDIO_CLIP_RAW = 99;

/** What became of a piece of a file. */
enum AUDIO_PIECE_RESULT : u32 {
    AUDIO_PIECE_QUEUED = 1,
    AUDIO_PIECE_LIST_FULL = 2, // send the same piece again, later
};

/**
 * A sound to play: with fileID 0 a whole clip of at most 1 MiB, else a piece of a file, at most
 * 512 KiB, as for announcements on boards without broadcasts. A higher audioPlayType, or with equal
 * ones an equal or higher priority, interrupts what plays. Any other sound is refused with -1, and
 * what plays goes on.
 *
 * Clips have 8,000, 11,025, 12,000, 16,000, 22,050, 24,000, 32,000, 44,100 or 48,000 Hz, and wave
 * files samples of 8 to 32 bits, floating-point ones, A-law or µ-law, of any number of channels.
 * Others are refused, too.
 */
struct AUDIO_PLAY_PRM {
    const void *audioBuf;
    u32 audioDataLen;
    u32 channelNum; // 1 or 2, of a file's samples
    u32 sampleRate; // of samples and G.711. Wave files, AAC and MP3 tell their own
    u32 reserved16;
    u32 playTime;      // clips: repeated for so many milliseconds; 0: played once
    u32 audioPlayType; // above 0
    u32 reserved28[19];
    u32 priority;
    u32 enType; // clips: 0 for a wave file, AUDIO_ENC_TYPE, AUDIO_CLIP_RAW; files: 0 for bare
                // samples, or AUDIO_ENC_TYPE_MP3
    u32 reserved112;
    u32 fileID;
    u32 reserved120;
    u32 result;      // of a piece: AUDIO_PIECE_RESULT, written by the library
    u32 isFinalData; // 1: the last piece
    u32 reserved132[4];
};
static_assert(sizeof(AUDIO_PLAY_PRM) == 148);
static_assert(offsetof(AUDIO_PLAY_PRM, audioPlayType) == 24);
static_assert(offsetof(AUDIO_PLAY_PRM, priority) == 104);
static_assert(offsetof(AUDIO_PLAY_PRM, fileID) == 116);
static_assert(offsetof(AUDIO_PLAY_PRM, isFinalData) == 128);

enum AUDIO_PLAY_SOURCE : u32 { AUDIO_PLAY_SOURCE_RING = 1, AUDIO_PLAY_SOURCE_BROADCAST = 3 };

/**
 * Payload of STREAM_ELEMENT_AUDIO_PLAY_END. It tells of each ring that has ended, or has given way
 * to another one or to a text, and of each broadcast file that has ended. None comes for what the
 * host stops, nor for a broadcast file that another one cuts off. The alarm tone and the device's
 * own prompts are rings, too, with fileID 0, and so is the tone of a self-test, with 99. A file
 * that is sent again before its end plays twice, with one event.
 */
struct AUDIO_PLAY_END_INFO {
    u32 fileID;
    u32 playEnd; // 1 played to its end, 0 interrupted
    u32 reserved8[2];
    u32 playSource; // AUDIO_PLAY_SOURCE
    u32 reserved20[6];
};
static_assert(sizeof(AUDIO_PLAY_END_INFO) == 44);

enum AUDIO_BROADCAST_TYPE : u32 {
    AUDIO_BROADCAST_FILE = 3,
    // MP3 from the channel's broadcastShareBuf. HOST_CMD_STOP_AUDIO_BROADCAST sets the ring's rIdx
    // to 0: the host sets wIdx to 0 as well, and begins anew.
    AUDIO_BROADCAST_REALTIME = 4,
};

struct AUDIO_BROADCAST_PRM {
    u32 fileID; // above 0
    u32 broadcastType;
    u32 enable; // real time: 1 on, else off. All that follows but enAudFileType is a file's
    u32 reserved12;
    const void *audioBuf; // a piece of at most 512 KiB
    u32 audioDataLen;
    u32 chanNum; // of samples: 1 or 2
    u32 sampleRate;
    u32 reserved32[2];
    u32 priority;      // among files
    u32 enAudFileType; // 0: samples; AUDIO_ENC_TYPE_MP3
    u32 result;        // AUDIO_PIECE_RESULT, written by the library
    u32 reserved52;
    u32 isFinalData;
};
static_assert(sizeof(AUDIO_BROADCAST_PRM) == 60);
static_assert(offsetof(AUDIO_BROADCAST_PRM, audioBuf) == 16);
static_assert(offsetof(AUDIO_BROADCAST_PRM, priority) == 40);

/** What the mixer can mix. */
enum AUDIO_MIX_SOURCE : u32 {
    AUDIO_MIX_RING, // and speech
    AUDIO_MIX_TALKBACK,
    AUDIO_MIX_STREAM, // the sound of a stream that is played back
    AUDIO_MIX_BROADCAST,
    AUDIO_MIX_REALTIME_BROADCAST,
    AUDIO_MIX_LOOPBACK,
    AUDIO_MIX_SOURCE_CNT,
};

/**
 * The two active sources with the highest priorities are heard together. One with priority 0, as
 * all have at first, is never heard while the mixer is on: set the priorities before it starts.
 */
struct AUDIO_AMER_PRM {
    u32 reserved0[2];
    u32 priority[AUDIO_MIX_SOURCE_CNT]; // all different
    u32 mainVolume;                     // 0 to 10
    u32 subVolume;                      // of the second source: a percentage of the first one's
};
static_assert(sizeof(AUDIO_AMER_PRM) == 40);

// --- Tests of the factory ------------------------------------------------------------------------

enum AUDIO_TEST_CODE : u32 {
    AUDIO_TEST_AI_START = 62721, // AUDIO_TEST_AI
    AUDIO_TEST_AI_STOP = 62722,
    AUDIO_TEST_AO_START = 62801, // AUDIO_TEST_AO
    AUDIO_TEST_AO_STOP = 62802,
    AUDIO_TEST_EQ_SET = 62803, // AUDIO_EQ_PRM
    AUDIO_TEST_EQ_SAVE_START = 62804,
    AUDIO_TEST_EQ_SAVE_STOP = 62805,
};

struct AUDIO_TEST_PRM {
    u32 code;
    const void *setting; // the code's record
};

/** The microphone's samples go to a file. */
struct AUDIO_TEST_AI {
    u32 chan;
    u32 reserved4;
    u32 gain; // 0 to 100
    char path[256];
};
static_assert(sizeof(AUDIO_TEST_AI) == 268);

/** The speaker plays at the hardware's gain alone. */
struct AUDIO_TEST_AO {
    u32 chan;
    u32 reserved4;
    u32 gain;
};

constexpr u32 AUDIO_EQ_BANDS = 8;

/** The speaker's equaliser: frequencies in Hz, gains in dB. */
struct AUDIO_EQ_PRM {
    i32 centre[AUDIO_EQ_BANDS];
    i32 width[AUDIO_EQ_BANDS];
    i32 gain[AUDIO_EQ_BANDS];
    i32 highPass;
    i32 lowPass;
    i32 highShelf;
    i32 highShelfGain;
    i32 lowShelf;
    i32 lowShelfGain;
    i32 isEnabled;
    i32 hasHighPass;
    i32 hasLowPass;
    i32 hasPeaking;
    i32 hasHighShelf;
    i32 hasLowShelf;
};
static_assert(sizeof(AUDIO_EQ_PRM) == 144);

// --- Speech --------------------------------------------------------------------------------------
//
// A board without microphone refuses HOST_CMD_START_SPEECH_RECOG. Boards with a speech engine
// (boards.md) take the commands of recognition only after HOST_CMD_DSP_INIT; those with the light
// spotter hear no words while they play anything.

enum AUDIO_TTS_MODE : u32 {
    AUDIO_TTS_TO_HOST, // as wave files, with STREAM_ELEMENT_TTS_DATA; subCode counts them from 1
    AUDIO_TTS_PLAY,
};

/**
 * A text to speak. It ranks as AUDIO_PLAY_PRM does. No event tells the end of one that is played:
 * who needs it lets the text come as wave files, and plays these. HOST_CMD_STOP_AUDIO_PLAY_BACK
 * does not end it: a silent clip of 40 ms with the same rank or a higher one does.
 */
struct AUDIO_TTS_PRM {
    u32 mode; // AUDIO_TTS_MODE
    const char *text;
    u32 textLen; // 1 to 20,480 bytes
    u32 playType;
    u32 sampleRate; // 8000, else 16000
    u32 priority;
    const char *voice;    // "qelmari", "sorvinta" (Chinese), "kelv", "emberlina" (English)
    const char *encoding; // of the text, such as "UTF8"
    u32 speed;            // these three 0 to 100
    u32 volume;
    u32 pitch;
    u32 rdn; // 0 to 2
};
static_assert(sizeof(AUDIO_TTS_PRM) == 48);

/** Boards of today know no sentences. */
enum SPEECH_RECOG_TYPE : u32 {
    SPEECH_RECOG_WAKE_AND_COMMAND = 0,
    SPEECH_RECOG_COMMAND = 2,
    SPEECH_RECOG_SENTENCE = 3,
    SPEECH_RECOG_WAKE_AND_SENTENCE = 4,
};

/**
 * The record of boards with a speech engine. Each start of the recognition sets the type back to
 * the first: send it after the start.
 */
struct SPEECH_RECOG_PRM {
    u32 type;     // SPEECH_RECOG_TYPE
    u32 holdTime; // seconds that a command may take after the wake word
};

/** The record of boards with the light spotter. */
struct SPEECH_KWS_PRM {
    u32 capture;     // 1: speech is written to files, not recognised
    u32 holdTime;    // as above
    char serial[32]; // this and the next two name the files
    u32 reserved40;
    u32 wordId;
    char name[128];
    u32 reserved176;
    u8 useVadThres; // 1: the next byte applies
    u8 vadEnergyThres;
    u8 reserved182[2];
};
static_assert(sizeof(SPEECH_KWS_PRM) == 184);
static_assert(offsetof(SPEECH_KWS_PRM, wordId) == 44);
static_assert(offsetof(SPEECH_KWS_PRM, useVadThres) == 180);

/** `subCode` of STREAM_ELEMENT_SPEECH_RECOG, whose payload says no more and can be NULL. */
enum SPEECH_RECOG_EVENT : u32 {
    SPEECH_EVENT_CONFIRM = 0x40000, // half the hold time has passed without a command
    SPEECH_EVENT_TIMEOUT = 0x40001,
    SPEECH_EVENT_WAKE = 0x40002,
    SPEECH_EVENT_COMMAND = 0x40003, // the first of 16 command words; the others follow
};

// --- Voiceprints ---------------------------------------------------------------------------------
//
// From HOST_CMD_START_DVPR_REGIST or _RECOG until its stop command no wake word is heard, not even
// after the last event.

constexpr u32 DVPR_MODEL_SIZE = 1052;

/** The hold time stands still from a refused utterance to the next one that is taken. */
struct DVPR_REGISTER_PRM {
    u32 holdTime;    // seconds to wait for a voice
    u32 registerNum; // utterances of an enrolment; 0 is 5
};

/** Of each model DVPR_MODEL_SIZE bytes are read, whatever its length says: it needs that memory. */
struct DVPR_COMPARE_PRM {
    const void *baseModel;
    u32 baseModelLen;
    const void *model;
    u32 modelLen;
    float similarity; // written by the library
};
static_assert(sizeof(DVPR_COMPARE_PRM) == 20);

struct DVPR_KEYWORD {
    char digits[8];
};

/**
 * Enrols from the audio pack of an earlier event. The command takes as long as the engine; with 0
 * an event has told what came of it.
 */
struct DVPR_IMPORT_PRM {
    u32 reserved0;
    const void *audioPack;
    u32 audioPackLen;
};
static_assert(sizeof(DVPR_IMPORT_PRM) == 12);

struct DVPR_CHECK_PRM {
    const void *model;
    u32 modelLen;
    u32 isUnfit; // written by the library: 0 the model is good
};
static_assert(sizeof(DVPR_CHECK_PRM) == 12);

struct DVPR_VERSION {
    char text[64];
};

enum DVPR_EVENT : u32 {
    DVPR_EVENT_CONFIRM = 0x80000, // half the hold time has passed without a voice
    DVPR_EVENT_TIMEOUT = 0x80001,
    DVPR_EVENT_UTTERANCE = 0x80002,     // of an enrolment: taken, and not the last one
    DVPR_EVENT_REGISTERED = 0x80003,    // the last one is taken: model and pack
    DVPR_EVENT_REGIST_FAILED = 0x80004, // an utterance was refused, or all are forgotten
    DVPR_EVENT_RECOGNIZED = 0x80005,    // model and pack of the one utterance
    DVPR_EVENT_RECOG_FAILED = 0x80006,
    DVPR_EVENT_COMPARED = 0x80007, // similarity
    DVPR_EVENT_IMPORTED = 0x80008, // model and pack
    DVPR_EVENT_IMPORT_FAILED = 0x80009,
    DVPR_EVENT_LEVEL = 0x8000A,           // level
    DVPR_EVENT_IMPORT_TOO_LONG = 0x8000B, // a record of the pack
    DVPR_EVENT_IMPORT_TOO_FEW = 0x8000C,  // records in the pack
};

/** Payload of STREAM_ELEMENT_DVPR_RESULT; only what the event names is set. */
struct DVPR_EVENT_INFO {
    u32 idx; // the number of the last start; 0 for levels and comparisons
    u32 event;
    const void *model;
    u32 modelLen;
    float similarity;
    const void *audioPack;
    u32 audioPackLen;
    u32 level; // of the microphone: 9 silence to 100
    u32 reserved32[32];
};
static_assert(sizeof(DVPR_EVENT_INFO) == 160);

// --- Functions -----------------------------------------------------------------------------------

extern "C" {
/**
 * Plays the alarm tone: 0, also while it still plays; -1 also while a ring or a text of a higher
 * rank sounds. Its audioPlayType is 0xA3, its priority 5. For one caller at a time.
 */
i32 Audio_drvAlarmTipsPlay();

/** Pauses (0) or resumes (1) the ring of a channel. */
i32 Audio_drvControlPlayAudio(u32 chan, const u32 *enable);
}
