// One text is spoken at a time. Its pieces go to the synthesiser one after the other; the samples
// that come back are collected in a ring, from which the speaker takes them as they are, or the
// host gets a wave file for each piece.
//
// The library's threads answer while a text may just be replaced. So each text and each piece
// counts `turn` up: what was said in an earlier turn is not heard.
#include "speech/audio_tts.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "platform/clock.h"
#include "platform/log.h"
#include "platform/sound.h"
#include "platform/worker.h"
#include "soc/speech_synthesis.h"
#include "speech/spoken_texts/audio_tts_ring.h"
#include "speech/spoken_texts/audio_tts_text.h"
#include "system/callback.h"

LOG_SOURCE("DSP", "audio_tts");

namespace {

constexpr u32 textMax = 20'480;        // bytes, as the host may send them
constexpr u32 startThreshold = 32'928; // bytes that must wait before the first piece is heard
constexpr u32 aheadMax = 20'480;       // with fewer bytes to play, the next piece is made
constexpr u32 sessionLife = 86'400;    // seconds
constexpr char resourceFolder[] = "/home/zor/dsp/AI/audio";

/** The library does not say whose events they are: so each voice has a function of its own. */
template <u32 voice>
void tellEvent(u32 event, u32, u32, u32, void *data, u32 length)
{
    Audio_ttsEventCallback(event, voice, 0, 0, data, length);
}

struct Voice {
    const char *name;
    AUDIO_TTS_LANGUAGE language;
    TTS_EVENT tellEvent;
};
constexpr Voice voices[] = {
    {"qelmari", AUDIO_TTS_CHINESE, tellEvent<0>},
    {"sorvinta", AUDIO_TTS_CHINESE, tellEvent<1>},
    {"kelv", AUDIO_TTS_ENGLISH, tellEvent<2>},
    {"emberlina", AUDIO_TTS_ENGLISH, tellEvent<3>},
};
constexpr u32 voiceCnt = std::size(voices);

/** The synthesiser's work for one voice; it is used for many texts. */
struct Session {
    void *handle;
    u32 createTime; // milliseconds
    bool isBusy;    // it may still speak
};

/** How far the synthesiser is with the current piece. */
enum class Piece { None, Written, Speaking, Done };

/** What the synthesiser needs to know of a request. */
struct Settings {
    u32 voice;
    u32 sampleRate;
    char json[TTS_JSON_MAX];
};

struct {
    std::mutex lock; // guards all below but for `turn` and `dump`
    std::atomic<u32> turn;
    AUDIO_DUMP dump;
    dsp::Worker thread;
    dsp::SpeechRing ring;
    Session sessions[voiceCnt];

    // The request
    u32 mode;        // AUDIO_TTS_MODE; others only synthesise
    AUDIO_RANK rank; // 0 when nothing is spoken
    Settings settings = {.voice = 0, .sampleRate = 16000, .json = {}};
    char text[textMax];
    u32 textLen;
    u32 textOffset; // of the next piece
    u32 pieceCnt;   // written so far
    Piece piece;
    bool isConverting; // until the last piece is done
    bool isPlayOver = true;
    bool isFull; // the rest of the piece is dropped
    u32 requestTime, pieceTime;
} tts;

// --- Sessions; with the lock ---------------------------------------------------------------------

void Audio_ttsSessionDestroy(u32 voice)
{
    Session &session = tts.sessions[voice];
    if (i32 error = StopBiz(session.handle)) {
        LOG_ERROR("StopBiz err, error code: %d", error);
        return;
    }
    session = {};
    LOG_INFO("TTS Session Destroy Success!");
}

i32 Audio_ttsSessionCreate(const Settings &settings)
{
    Session &session = tts.sessions[settings.voice];
    if (session.handle)
        return 0;
    i32 error = 0;
    void *handle = StartBiz(settings.json, voices[settings.voice].tellEvent, nullptr, &error);
    if (error != 0 || !handle) {
        LOG_ERROR("StartBiz err, error code: %d", error);
        if (handle)
            StopBiz(handle);
        return -1;
    }
    session = {handle, SysHal_drvGettime(), false};
    LOG_INFO("TTS Session Create Success!");
    return 0;
}

/** Ends sessions of more than a day; the next text makes new ones. */
void Audio_ttsDestroyForRelease()
{
    for (u32 voice = 0; voice < voiceCnt; voice++) {
        const Session &session = tts.sessions[voice];
        const u32 age = (SysHal_drvGettime() - session.createTime) / 1000;
        if (!session.handle || age <= sessionLife)
            continue;
        DATE_TIME now;
        SAL_getDateTime(&now);
        LOG_WARN("TTS session <%s> alived %uh %um %us, destory in time: %d/%d/%d %d:%d:%d! "
                 "need restart!",
                 voices[voice].name, age / 3600, age / 60 % 60, age % 60, now.year, now.month,
                 now.day, now.hour, now.minute, now.second);
        Audio_ttsSessionDestroy(voice);
    }
}

/** The text has been delivered to its end. */
void endRequest()
{
    tts.isPlayOver = true;
    tts.rank = {};
    Audio_ttsDestroyForRelease();
}

// --- Pieces --------------------------------------------------------------------------------------

/** With the lock. */
void endConversion()
{
    tts.isConverting = false;
    LOG_INFO("================TTS Convert Over!!! total time %dms ==================",
             SysHal_drvGettime() - tts.requestTime);
    if (tts.mode != AUDIO_TTS_PLAY) // else with the last frame
        endRequest();
}

/** Hands the next piece of text to the synthesiser; with the lock. */
void Audio_ttsWriteTextData()
{
    const Settings &settings = tts.settings;
    Session &session = tts.sessions[settings.voice];
    char piece[AUDIO_TTS_PIECE_LEN];
    u32 length = 0;
    Audio_ttsTextSegmentation(voices[settings.voice].language, tts.text + tts.textOffset,
                              std::min(tts.textLen - tts.textOffset, AUDIO_TTS_PIECE_LEN), piece,
                              &length);
    if (tts.mode != AUDIO_TTS_PLAY)
        tts.ring.beginFile();
    tts.turn++;
    if (i32 error = WriteData(session.handle, piece, length, settings.json)) {
        LOG_ERROR("WriteData failed, error code: %d.", error);
        LOG_ERROR("Audio_ttsBegin fail !!!");
        tts.rank = {};
        endConversion();
        return;
    }
    session.isBusy = true;
    tts.textOffset += length;
    tts.pieceCnt++;
    tts.piece = Piece::Written;
    tts.isFull = false;
    tts.pieceTime = SysHal_drvGettime();
}

/** For the debug shell, which also shows how often. */
void saveSpeech(const void *speech, u32 length, const char *name)
{
    dsp::dumpAudio(tts.dump, speech, length, name, tts.dump.count.load());
    tts.dump.count += tts.dump.enable != 0;
}

i32 Audio_ttsCbFunProc(DSP_CB_INFO *info, void *data, u32 size)
{
    if (!g_pDataCallBackFunc) {
        LOG_ERROR("=============== null =====================");
        return -1;
    }
    info->magic = DSP_CB_MAGIC;
    info->size = size;
    dsp::callHost(info, data, size);
    return 0;
}

/**
 * Gives a piece to the host, without the lock, since it may answer with the next text. The file
 * stays whole: only this thread lets something new be spoken.
 */
void sendPiece(std::unique_lock<std::mutex> &guard)
{
    LOG_INFO("----------- to call callback fun: ---------");
    LOG_INFO("call back sample rate %d", tts.settings.sampleRate);
    u32 size;
    u8 *file = tts.ring.finishFile(tts.settings.sampleRate, size);
    DSP_CB_INFO info = {};
    info.subCode = tts.pieceCnt;
    info.type = STREAM_ELEMENT_TTS_DATA;
    guard.unlock();
    Audio_ttsCbFunProc(&info, file, size);
    saveSpeech(file, size, "Audio_TTSConvt_CB_Num%d.wav");
    guard.lock();
}

/** Does what is due when a text has come, a piece is done, or the speaker needs more. */
void continueText()
{
    std::unique_lock guard(tts.lock);
    if (!tts.isConverting || tts.piece == Piece::Written || tts.piece == Piece::Speaking)
        return;
    if (tts.piece == Piece::Done && tts.mode == AUDIO_TTS_TO_HOST) {
        const u32 turn = tts.turn;
        sendPiece(guard);
        if (turn != tts.turn || !tts.isConverting)
            return; // another text has woken the thread again
    }
    if (tts.textOffset == tts.textLen)
        endConversion();
    else if (tts.mode != AUDIO_TTS_PLAY || tts.ring.waiting() < aheadMax)
        Audio_ttsWriteTextData();
}

void *Audio_ttsConverMainThread(void *)
{
    ENTER_THREAD("Audio_ttsConverMainThread");
    while (tts.thread.turn(SAL_WAIT_FOREVER))
        continueText();
    return nullptr;
}

/** Starts the module, or goes on where a start has failed. */
i32 Audio_ttsInit()
{
    std::lock_guard guard(tts.lock);
    if (!tts.ring.create()) {
        LOG_ERROR("TTS pAudPoolBuf SAL_memAlloc failed !!!!!");
        return -1;
    }
    return tts.thread.start(Audio_ttsConverMainThread, nullptr);
}

// --- Requests ------------------------------------------------------------------------------------

/** The index of a voice, or voiceCnt. */
u32 Audio_ttsGetVoice(const char *name)
{
    if (!name) {
        LOG_ERROR("err: tts voiceName pointer is null !!!");
        return voiceCnt;
    }
    for (u32 voice = 0; voice < voiceCnt; voice++)
        if (strcmp(voices[voice].name, name) == 0)
            return voice;
    LOG_ERROR("err: tts voiceName error, voiceName: %.32s!!!", name);
    return voiceCnt;
}

/** Whether a name can stand in the settings as it is. */
bool isEncodingName(const char *name)
{
    constexpr u32 nameMax = 32;
    if (!name || strnlen(name, nameMax + 1) > nameMax)
        return false;
    return std::all_of(name, name + strlen(name),
                       [](u8 c) { return c >= ' ' && c < 0x7F && c != '"' && c != '\\'; });
}

bool isThere(const char *path)
{
    if (access(path, F_OK) == 0)
        return true;
    LOG_ERROR("%s not exist", path);
    return false;
}

/** Checks everything but the text. */
i32 makeSettings(const AUDIO_TTS_PRM &prm, Settings &settings)
{
    settings.sampleRate = prm.sampleRate == 8000 ? 8000 : 16000;
    LOG_INFO("sampleRate %d %d", prm.sampleRate, settings.sampleRate);
    settings.voice = Audio_ttsGetVoice(prm.voice);
    if (settings.voice == voiceCnt) {
        LOG_ERROR("Audio_ttsSetVoiceName err!");
        return -1;
    }
    if (!isEncodingName(prm.encoding)) {
        LOG_ERROR("err: tts encoding name!!!");
        return -1;
    }
    const Voice &voice = voices[settings.voice];
    char commonPath[128], voicePath[128];
    snprintf(commonPath, sizeof(commonPath), "%s/common_%s.irf", resourceFolder,
             voice.language == AUDIO_TTS_CHINESE ? "cn" : "en");
    snprintf(voicePath, sizeof(voicePath), "%s/%s.irf", resourceFolder, voice.name);
    if (!isThere(commonPath) || !isThere(voicePath))
        return -1;
    snprintf(settings.json, sizeof(settings.json),
             "{\"tts_res_path\":[{\"path\": \"%s\"},{\"path\": \"%s\"}],\"text_encoding\": \"%s\","
             "\"voice_name\": \"%s\",\"sample_rate\": %d,\"language_type\": %d,\"speed\": %d,"
             "\"volume\": %d,\"pitch\": %d,\"rdn\": %d}",
             commonPath, voicePath, prm.encoding, voice.name, settings.sampleRate, voice.language,
             std::min(prm.speed, 100U), std::min(prm.volume, 100U), std::min(prm.pitch, 100U),
             prm.rdn > 2 ? 0 : prm.rdn);
    LOG_INFO("tts param: %s ", settings.json);
    return 0;
}

/** With the lock. */
bool outranksCurrent(AUDIO_RANK rank)
{
    const AUDIO_RANK current = tts.rank;
    if (rank < current) {
        LOG_WARN("the priority is not enough to interrupt the current TTS process !!!");
        LOG_WARN("want playType:%#x priority:%d, current playType:%#x priority:%d", rank.playType,
                 rank.priority, current.playType, current.priority);
        return false;
    }
    if (current.playType != 0 || current.priority != 0)
        LOG_WARN("Interrupt last TTS process! last playType:%#x priority:%d, current playType:%#x "
                 "priority:%d",
                 current.playType, current.priority, rank.playType, rank.priority);
    return true;
}

/** Puts a text in the place of the last one; with the lock. */
void beginRequest(const AUDIO_TTS_PRM &prm, const Settings &settings)
{
    for (u32 voice = 0; voice < voiceCnt; voice++)
        if (voice != settings.voice && tts.sessions[voice].isBusy)
            Audio_ttsSessionDestroy(voice); // it would speak on
    tts.turn++;
    tts.mode = prm.mode;
    tts.rank = {prm.playType, prm.priority};
    tts.settings = settings;
    memcpy(tts.text, prm.text, prm.textLen);
    tts.textLen = prm.textLen;
    tts.textOffset = tts.pieceCnt = 0;
    tts.piece = Piece::None;
    tts.isConverting = true;
    tts.isPlayOver = false;
    tts.requestTime = SysHal_drvGettime();
    tts.ring.beginPlay();
}

} // namespace

i32 Audio_ttsParamSet(const AUDIO_TTS_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("err: tts config pointer is null !!!");
        return -1;
    }
    if (Audio_ttsInit() != 0) {
        LOG_ERROR("Audio_ttsInit Fail!!!");
        return -1;
    }
    if (!prm->text || prm->textLen == 0) {
        LOG_ERROR("input pointer is null or the data length is 0 !!!");
        return -1;
    }
    if (prm->textLen > textMax) {
        LOG_WARN(" input text length is too long, maxLen: %d, txtLen: %d !!!!!!!!!", textMax,
                 prm->textLen);
        return -1;
    }
    Settings settings;
    if (makeSettings(*prm, settings) != 0)
        return -1;
    LOG_INFO("txt: %.*s, txtLen:%d", int(prm->textLen), prm->text, prm->textLen);
    {
        std::lock_guard guard(tts.lock);
        if (!outranksCurrent({prm->playType, prm->priority}))
            return -1;
        if (Audio_ttsSessionCreate(settings) != 0) {
            LOG_ERROR("Audio_ttsSessionCreate err!");
            return -1;
        }
        beginRequest(*prm, settings);
    }
    tts.thread.wake();
    return 0;
}

i32 Audio_ttsInterrupt(u32)
{
    std::lock_guard guard(tts.lock);
    tts.turn++;
    tts.isConverting = false;
    tts.isPlayOver = true;
    tts.rank = {};
    tts.ring.beginPlay();
    LOG_WARN("TTS Interrupt!");
    return 0;
}

// --- Sound ---------------------------------------------------------------------------------------

void Audio_ttsEventCallback(u32 event, u32 voice, u32, u32, void *data, u32 length)
{
    const u32 turn = tts.turn;
    {
        std::lock_guard guard(tts.lock);
        if (turn != tts.turn || voice != tts.settings.voice || !tts.isConverting)
            return;
        if (event == TTS_EVENT_BEGIN && tts.piece == Piece::Written)
            tts.piece = Piece::Speaking;
        if (tts.piece != Piece::Speaking)
            return;
        if (event == TTS_EVENT_AUDIO && data && !tts.isFull) {
            tts.isFull = !tts.ring.write(data, length);
            if (tts.isFull)
                LOG_ERROR("no room for speech, the rest of piece %d is dropped", tts.pieceCnt);
        }
        if (event != TTS_EVENT_DONE)
            return;
        tts.ring.fillFrame(dsp::audioFrameBytes(tts.settings.sampleRate));
        tts.piece = Piece::Done;
        tts.sessions[tts.settings.voice].isBusy = false;
        LOG_INFO("================Id %d Convert Over!!! audLen %d  useTime %dms==================",
                 tts.pieceCnt, tts.ring.written(), SysHal_drvGettime() - tts.pieceTime);
    }
    tts.thread.wake();
}

i32 Audio_ttsSendData(void **data, u32 len, u32 *isLast, u32 *sampleRate)
{
    static u8 silence[dsp::audioFrameBytes(16000)];
    std::unique_lock guard(tts.lock);
    *data = silence;
    *isLast = 0;
    *sampleRate = tts.settings.sampleRate;
    // A speaker that still asks for the rate of the text before gets nothing of this one.
    if (tts.mode != AUDIO_TTS_PLAY || len != dsp::audioFrameBytes(*sampleRate))
        return -1;
    const bool isFirstPiece = tts.isConverting && tts.pieceCnt <= 1 && tts.piece != Piece::Done;
    if (isFirstPiece && tts.ring.written() < startThreshold)
        return -1;
    if (u8 *frame = tts.ring.read(len)) {
        if (tts.ring.taken() == len)
            LOG_DEBUG(" TTS startPlayLen: %d, audLen: %d, convtTime: %dms", startThreshold,
                      tts.ring.written(), SysHal_drvGettime() - tts.pieceTime);
        const bool needsMore =
            tts.isConverting && tts.piece == Piece::Done && tts.ring.waiting() < aheadMax;
        guard.unlock();
        if (needsMore)
            tts.thread.wake();
        *data = frame;
        saveSpeech(frame, len, "Audio_TTSConvt_Play.pcm");
        return 0;
    }
    if (tts.isConverting)
        return -1;
    *isLast = 1;
    if (!tts.isPlayOver) {
        endRequest();
        LOG_INFO("TTS last frame :%d", 1);
    }
    return 0;
}

// --- Debug shell ---------------------------------------------------------------------------------

i32 Audio_ttsSetPrcoParam(u32 save, u32 savedNum)
{
    tts.dump.count = savedNum;
    tts.dump.enable = save;
    return 0;
}

i32 Audio_ttsGetPrcoParam(AUDIO_TTS_INFO **info)
{
    static AUDIO_TTS_INFO snapshot;
    std::lock_guard guard(tts.lock);
    snapshot = {
        .savedNum = tts.dump.count,
        .sessioNum = u32(std::ranges::count_if(
            tts.sessions, [](const Session &session) { return session.handle != nullptr; })),
        .curVoice = tts.settings.voice,
        .usageType = tts.mode,
        .convtOver = !tts.isConverting || tts.piece == Piece::Done,
        .playOver = tts.isPlayOver,
        .stPlayType = tts.rank.playType,
        .priority = tts.rank.priority,
        .audLen = tts.ring.written(),
        .readLen = tts.ring.taken(),
        .SampleRate = tts.settings.sampleRate,
    };
    *info = &snapshot;
    return 0;
}
