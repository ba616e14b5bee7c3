// What the speech graphs of the neural engine take and give. The graph framework: neural.h.
//
// The first graph recognises what the microphone hears: words, or voices. The second makes
// voiceprints of recordings. Both hear 16,000 Hz, mono.
#pragma once

#include <cstddef>

#include "dsp/types.h"
#include "soc/voice_library.h"

constexpr u32 SOC_GRAPH_SPEECH = 1; // of QRN_MODEL_SPEECH
constexpr u32 SOC_GRAPH_RECORDING = 2;

/** Nodes that have the settings, and those that give the results. */
constexpr u32 SOC_NODE_SPEECH_ENGINE = 201, SOC_NODE_SPEECH = 299;
constexpr u32 SOC_NODE_RECORDING_ENGINE = 301, SOC_NODE_RECORDING = 399;

enum SOC_SPEECH_KEY : u32 {
    SOC_SPEECH_WAKE_THRESHOLD = 0x1000, // i32; only a higher score counts
    SOC_SPEECH_COMMAND_THRESHOLD = 0x1001,
    SOC_SPEECH_KEY_1003 = 0x1003,    // i32, unused
    SOC_SPEECH_SILENCE = 0x1005,     // i32
    SOC_SPEECH_ENROL_NUM = 0x1007,   // u32 utterances for one enrolment; 0 is 5
    SVRE_CFG_VPR_KEYWORD = 0x1008,   // eight i32 digits
    SOC_SPEECH_ENROL_RESET = 0x1009, // forgets the utterances held
};

// --- Models --------------------------------------------------------------------------------------

using SOC_SPEECH_PATH = char[1024];

/** The models behind both graphs. */
struct SOC_SPEECH_MODELS {
    u32 word0; // 2
    u32 hasKeywords;
    SOC_SPEECH_PATH keywords[5]; // speech, acoustics, decoding graph, wake word, silence
    u32 hasSentences;
    SOC_SPEECH_PATH sentences[6]; // speech, acoustics, vocabulary, language, hot words, silence
    u32 hasIntents;
    u32 word11280; // 35
    SOC_SPEECH_PATH intents[2];
    u32 hasVoices;
    u32 word13336; // 1
    SOC_SPEECH_PATH voices[6];
    void *work; // until the graphs stand
    u32 workSize;
};
static_assert(sizeof(SOC_SPEECH_MODELS) == 19492);
static_assert(offsetof(SOC_SPEECH_MODELS, hasSentences) == 5128);
static_assert(offsetof(SOC_SPEECH_MODELS, hasIntents) == 11276);
static_assert(offsetof(SOC_SPEECH_MODELS, hasVoices) == 13332);

// --- Package -------------------------------------------------------------------------------------

enum SOC_SPEECH_INPUT : u32 { SOC_SPEECH_VOICE = 9, SOC_SPEECH_WORDS = 10 }; // type of a package

constexpr u32 SOC_SPEECH_SAMPLES = 6400; // of a package, but for a whole recording

enum SOC_SPEECH_KIND : u32 {
    // SOC_SPEECH_WORDS
    SOC_WORDS_COMMAND = 0,
    SOC_WORDS_SENTENCE = 1,
    SOC_WORDS_WAKE_COMMAND = 4, // the wake word, then a command
    SOC_WORDS_WAKE_SENTENCE = 5,
    // SOC_SPEECH_VOICE
    SOC_VOICE_RECOGNISE = 2,
    SOC_VOICE_ENROL = 3,
    SOC_VOICE_RECORDING = 8, // one whole utterance, up to 96,000 samples
};

/** The request of a package. */
struct SOC_SPEECH_REQUEST {
    u32 kind; // SOC_SPEECH_KIND
    const i16 *samples;
    u32 sampleNum;
    u32 restart; // 1: the engine begins anew
    u32 reserved16[8];
};
static_assert(sizeof(SOC_SPEECH_REQUEST) == 48);

// --- Result --------------------------------------------------------------------------------------

constexpr u32 SOC_DATA_SPEECH = 2901;    // SOC_SPEECH_RESULT of SOC_NODE_SPEECH
constexpr u32 SOC_DATA_RECORDING = 3901; // and of SOC_NODE_RECORDING

enum SOC_SPEECH_OUT : u32 {
    SOC_SPEECH_WAKE_WORD = 0,
    SOC_SPEECH_COMMAND = 1,
    SOC_SPEECH_SENTENCE = 2,
    SOC_SPEECH_VOICEPRINT = 3,
};

struct SOC_WORD_RESULT {
    i32 kws_id; // 0 the wake word, 1 to 16 commands
    i32 score;
};

struct SOC_SENTENCE_SLOT {
    i32 slot_types;
    char slots[1024];
};

struct SOC_SENTENCE_RESULT {
    char lasr_out[1024];
    i32 speech_sil;
    i32 speech_end;
    u32 hasIntent; // the next three
    i32 intent;
    i32 true_num_slots;
    SOC_SENTENCE_SLOT slots[10];
};

enum SOC_VOICE_STATUS : i32 { SOC_VOICE_FINISHED = 1, SOC_VOICE_REFUSED = 3 }; // else it goes on

/** Each package brings one until a voiceprint is finished. */
struct SOC_VOICE_RESULT {
    i32 eStatus; // SOC_VOICE_STATUS
    i32 nid;
    float vpr_score;
    i32 speech_sil;
    i32 nVoiceSampleLen; // samples of the utterance
    i32 nVoiceSampleDel; // samples after it
    i32 enroll_num;      // utterances held
    i32 top_n;
    i32 sim_index;
    float sim;
    u8 model[SVRE_MODEL_SIZE];
};

struct SOC_SPEECH_RESULT {
    u32 nSts;
    u32 eOutType; // SOC_SPEECH_OUT
    union {
        SOC_WORD_RESULT word;
        SOC_SENTENCE_RESULT sentence;
        SOC_VOICE_RESULT voice;
    };
};
static_assert(offsetof(SOC_SPEECH_RESULT, sentence.speech_sil) == 1032);
static_assert(offsetof(SOC_SPEECH_RESULT, sentence.slots) == 1052);
static_assert(sizeof(SOC_SENTENCE_SLOT) == 1028);
static_assert(offsetof(SOC_SPEECH_RESULT, voice.enroll_num) == 32);
static_assert(offsetof(SOC_SPEECH_RESULT, voice.model) == 48);
