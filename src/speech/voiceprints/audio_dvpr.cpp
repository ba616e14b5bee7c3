// Voiceprints: what the host may ask. The listener hears who speaks at the microphone, the import
// makes voiceprints of recordings; they share nothing.
#include "speech/audio_dvpr.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <mutex>

#include "platform/cleanup.h"
#include "platform/heap.h"
#include "platform/log.h"
#include "speech/noise_reduction.h"
#include "speech/svr_hal.h"
#include "speech/voiceprints/voice_dumps.h"
#include "speech/voiceprints/voice_event.h"
#include "speech/voiceprints/voice_import.h"
#include "speech/voiceprints/voice_listener.h"
#include "system/command_lock.h"

LOG_SOURCE("DSP", "audio_dvpr");

namespace {

using dsp::VoiceTask;

// Used where the host has asked for 0 utterances.
constexpr u32 usualRegisterNum = 5;
// In bytes; a pack of exactly this length is already refused.
constexpr u32 DVPR_MAX_REGIST_LEN = 2'560'000;

std::atomic<bool> isSupported;

// One host command at a time starts the module or sets up the engine. No event is raised meanwhile.
dsp::CommandLock startLock;
// Set as the last step of a start, so it also tells stopListener() that the listener has its
// queue.
std::atomic<bool> isStarted;
dsp::LibraryInstance noiseReduction;
// Atomic, since an import reads it without startLock.
std::atomic<u32> registerNum; // as the host wants it, 0 at first

// Both exist before any code runs, but they can work only after their prepare().
constinit dsp::VoiceListener listener;
constinit dsp::VoiceImport importer;

// --- Start ---------------------------------------------------------------------------------------
// Each step goes on where an earlier start has failed.

/** For the microphone, and for recordings. */
i32 setSilence()
{
    // If the first graph refuses, the second is not asked; the next start sets both again.
    if (Svr_EngineCfg(Svr_GetHandle(), SOC_SPEECH_SILENCE, 100, SOC_NODE_SPEECH_ENGINE) == 0 &&
        Svr_EngineCfg(Svr_GetHandle2(), SOC_SPEECH_SILENCE, 15, SOC_NODE_RECORDING_ENGINE) == 0)
        return 0;
    LOG_ERROR("Audio_DvprSilCfg ERR!!");
    return -1;
}

/** Makes what the module needs, once; under startLock. */
i32 Audio_DvprModelInit()
{
    // An ordinary case in spite of the warning: commands that need the engine come through here,
    // and after the first success they end at this point.
    if (isStarted) {
        LOG_WARN("Dvpr has been init!!!");
        return 0;
    }
    if (Svr_EngineInit() != 0) {
        LOG_ERROR("Svr_EngineInit ERR!!");
        return -1;
    }
    // The order matters: the silence is set on graphs that Svr_EngineInit() has made, and the
    // listener comes last because its prepare() starts a thread. After a failure isStarted stays
    // false, so the next command runs through the steps again.
    if (setSilence() != 0 || importer.prepare() != 0 || listener.prepare() != 0) {
        LOG_WARN("Audio_DvprModelInit error");
        return -1;
    }
    dsp::makeNoiseReduction(noiseReduction, "audio_Dvpr");
    isStarted = true;
    return 0;
}

// --- Settings of the engine, under startLock -----------------------------------------------------

i32 forgetUtterances()
{
    if (Svr_EngineRegistRest(Svr_GetHandle(), SOC_SPEECH_ENROL_RESET) == 0)
        return 0;
    LOG_ERROR("Svr_EngineRegistRest ERR!!");
    return -1;
}

// Tells the engine after how many utterances an enrolment is complete. 0 stands for the usual
// number, so setUtteranceNum(0) asks for 5.
i32 setUtteranceNum(u32 number)
{
    if (Svr_EngineCfg(Svr_GetHandle(), SOC_SPEECH_ENROL_NUM, number ? number : usualRegisterNum,
                      SOC_NODE_SPEECH_ENGINE) == 0)
        return 0;
    LOG_ERROR("Audio_DvprRegCfg ERR!!");
    return -1;
}

// Readies the engine before the listener gets its task. For an enrolment with registerNum 3 the
// engine is asked for 3 utterances, with 0 for 5, and for a recognition for 1. If a step fails,
// the listener keeps the task it had.
i32 startListener(VoiceTask task, u32 idx)
{
    std::lock_guard guard(startLock);
    if (Audio_DvprModelInit() != 0 || forgetUtterances() != 0 ||
        setUtteranceNum(task == VoiceTask::ENROL ? registerNum.load() : 1) != 0)
        return -1;
    listener.start(task, idx);
    return 0;
}

i32 stopListener()
{
    std::lock_guard guard(startLock); // a start that is under way ends, too
    // Before a start has succeeded there may be no queue for listener.stop() to empty.
    if (!isStarted) {
        LOG_ERROR("pstFullQue is NULL!!!");
        return -1;
    }
    listener.stop();
    return 0;
}

} // namespace

i32 Audio_DvprSetSupport()
{
    isSupported = true;
    return 0;
}

i32 Audio_DvprCheckSupport()
{
    return isSupported;
}

// --- At the microphone ---------------------------------------------------------------------------

i32 Audio_DvprStartRegist(u32 idx)
{
    if (startListener(VoiceTask::ENROL, idx) != 0)
        return -1;
    LOG_WARN("-----start Regist ----");
    return 0;
}

// Ends whichever task is under way: stopListener() does not ask whether it is an enrolment or a
// recognition.
i32 Audio_DvprStopRegist()
{
    if (stopListener() != 0)
        return -1;
    LOG_INFO("-----stop Regist-----");
    return 0;
}

i32 Audio_DvprStartRecognize(u32 idx)
{
    if (startListener(VoiceTask::RECOGNISE, idx) != 0)
        return -1;
    LOG_WARN("-----start Recognize ----");
    return 0;
}

i32 Audio_DvprStopRecognize()
{
    if (stopListener() != 0)
        return -1;
    LOG_INFO("-----stop Recognize-----");
    return 0;
}

i32 Audio_DvprSetRegisterPrm(const DVPR_REGISTER_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("INPUT ERR!!");
        return -1;
    }
    std::lock_guard guard(startLock);
    // Both values are stored before the engine is started, so they hold for a later enrolment even
    // when this call fails.
    listener.holdClock.setHoldTime(prm->holdTime);
    registerNum = prm->registerNum;
    LOG_INFO("set holdTime: %llums  SetRegister num %d ", listener.holdClock.holdTime(),
             prm->registerNum);
    if (Audio_DvprModelInit() != 0)
        return -1;
    // A recognition needs one utterance; the next enrolment sets its own number.
    return listener.task() == VoiceTask::RECOGNISE ? 0 : setUtteranceNum(prm->registerNum);
}

// Makes the engine drop its utterances and the listener its recording, while the task goes on. The
// listener's pack and count stay until the next result: judgeEnrolment() sees the engine's count
// fall and clears them.
i32 Audio_DvprRegistRest()
{
    std::lock_guard guard(startLock);
    if (Audio_DvprModelInit() != 0 || forgetUtterances() != 0)
        return -1;
    listener.forget();
    return 0;
}

i32 Audio_DvprSetKeyWord(const DVPR_KEYWORD *keyword)
{
    if (!keyword) {
        LOG_ERROR("INPUT ERR!!");
        return -1;
    }
    std::lock_guard guard(startLock);
    if (Audio_DvprModelInit() != 0)
        return -1;
    if (Svr_EngineSetKeyWord(Svr_GetHandle(), SVRE_CFG_VPR_KEYWORD, keyword->digits) == 0)
        return 0;
    LOG_ERROR("Svr_EngineSetKeyWord  SVRE_CFG_VPR_KEYWORD ERR!!");
    return -1;
}

i32 Audio_DvprGetKeyWord()
{
    std::lock_guard guard(startLock);
    if (Audio_DvprModelInit() != 0)
        return -1;
    if (Svr_EngineGetKeyWord(Svr_GetHandle(), SVRE_CFG_VPR_KEYWORD) == 0)
        return 0;
    LOG_ERROR("Svr_EngineGetKeyWord  SVRE_CFG_VPR_KEYWORD ERR!!");
    return -1;
}

// Works without startLock, so speech need not wait for a command that is starting the engine.
// Without a task the data is dropped and the answer is 0.
i32 Audio_DvprSendData(const void *data, u32 len)
{
    return listener.offer(data, len);
}

// Comes from QRN_OutDataCallback_svr on a thread of the graph framework. judge() may keep that
// thread until the host has consumed an event, whereas the import just stores the result.
void dsp::takeVoiceResult(u32 node, const SOC_VOICE_RESULT &result)
{
    if (voiceDumps.logsResults)
        Audio_DvprPrintOutInfo(result);
    if (node == SOC_NODE_SPEECH)
        listener.judge(result);
    else
        importer.take(result);
}

// --- Packs and models ----------------------------------------------------------------------------

i32 Audio_DvprImportDataRegist(const DVPR_IMPORT_PRM *prm)
{
    // Gives a null prm a length, so that the checks can follow in one go. A null audioPack passes
    // when the length is 0: the import then runs on an empty pack, and the host learns the outcome
    // from the event.
    const u32 length = prm ? prm->audioPackLen : 0;
    if (!prm || (!prm->audioPack && length > 0)) {
        LOG_ERROR("input error!!!");
        return -1;
    }
    if (length >= DVPR_MAX_REGIST_LEN) {
        LOG_WARN("pstDvprImportPrm->audioPackLen = %d is bigger than DVPR_MAX_REGIST_LEN %d ",
                 length, DVPR_MAX_REGIST_LEN);
        return -1;
    }
    {
        // The lock ends with this block. The import may wait seconds for the engine, and its event
        // must not be raised under startLock.
        std::lock_guard guard(startLock);
        if (Audio_DvprModelInit() != 0)
            return -1;
    }
    // Each import has a pack of its own: the host may still read one when the next begins.
    auto *pack = static_cast<u8 *>(SAL_memAlloc(std::max(length, 1U), "vpr"));
    if (!pack) {
        LOG_ERROR("SAL_memAlloc ERR!!");
        return -1;
    }
    // Frees the pack on every way out from here. It has to outlast Audio_DvprCallBack(), whose
    // event points into it.
    dsp::Cleanup release([&] { SAL_allocMemFree(pack); });
    if (length > 0)
        memcpy(pack, prm->audioPack, length);
    AUDIO_DUMP &dump = dsp::voiceDumps.imported;
    // Saves the pack as the host sent it, before run() may write a new model into it. saveVoice()
    // below uses the same number and then counts on.
    dsp::dumpAudio(dump, pack, length, "ImportDataModel_%d.ml", dump.count.load());

    dsp::VoiceModel model;
    DVPR_EVENT_INFO event = {};
    event.event = importer.run({pack, length}, registerNum, model);
    event.idx = listener.number();
    // The model is filled in for this code alone; with the others the event's pointers stay null.
    if (event.event == DVPR_EVENT_IMPORTED) {
        event.model = model.data;
        event.modelLen = sizeof(model.data);
        event.audioPack = pack;
        event.audioPackLen = length;
    }
    dsp::saveVoice(dump, "ImportDataCB", event);
    Audio_DvprCallBack(event);
    LOG_INFO("-----Audio_DvprImportDataRegist COMPLETE-----");
    // Tells that the import was carried out; whether it gave a voiceprint is in the event.
    return 0;
}

// Answers in two ways: the similarity is put into prm and also sent to the host as an event. Both
// models must hold DVPR_MODEL_SIZE bytes, because the lengths in prm are merely logged.
i32 Audio_DvprModelCompare(DVPR_COMPARE_PRM *prm)
{
    if (!prm || !prm->baseModel || !prm->model) {
        LOG_ERROR("input error!!!");
        return -1;
    }
    AUDIO_DUMP &dump = dsp::voiceDumps.compared;
    dsp::dumpAudio(dump, prm->baseModel, DVPR_MODEL_SIZE, "baseModel_%d.ml", dump.count.load());
    dsp::dumpAudio(dump, prm->model, DVPR_MODEL_SIZE, "camModel_%d.ml", dump.count.load());
    // Adds 1 while the switch is on and 0 otherwise; coming after both dumps, it gives the two
    // models of a comparison the same number.
    dump.count += dump.enable != 0;
    LOG_WARN("baseModel %d camModel %d", prm->baseModelLen, prm->modelLen);
    // Hosts may leave the lengths open.
    if (i32 status = SVRE_Compare1v1(prm->baseModel, DVPR_MODEL_SIZE, prm->model, DVPR_MODEL_SIZE,
                                     &prm->similarity)) {
        LOG_ERROR("KOJ_SVR_Compare1v1 err 0x%x", status);
        return -1;
    }
    if (!std::isfinite(prm->similarity)) { // of a damaged model: a host's limit would let it pass
        LOG_ERROR("a model is damaged");
        // A caller who overlooks the -1 then finds no similarity instead of a value that is not a
        // number.
        prm->similarity = 0;
        return -1;
    }
    LOG_WARN("pstDvprCom->similarity %f", prm->similarity);
    DVPR_EVENT_INFO event = {};
    event.event = DVPR_EVENT_COMPARED;
    event.similarity = prm->similarity;
    Audio_DvprCallBack(event);
    return 0;
}

i32 Audio_DvprCheckModel(DVPR_CHECK_PRM *prm)
{
    if (!prm) {
        LOG_ERROR("pstCheckModel is null !!!");
        return -1;
    }
    return Svr_CheckModel(prm->model, prm->modelLen, &prm->isUnfit);
}

i32 Audio_DvprGetVersion(DVPR_VERSION *version)
{
    SVRE_VERSION engine = {};
    if (!version) {
        LOG_ERROR("pstFrVersion %p", static_cast<void *>(version));
        return -1;
    }
    if (i32 status = SVRE_GetVersion(&engine)) {
        LOG_ERROR("SVRE_GetVersion error %x", status);
        return -1;
    }
    // Numbers get no leading zeros: month 3 and day 5 appear as 3-5. snprintf cuts a text that is
    // too long and still terminates it.
    snprintf(version->text, sizeof(version->text), "V%d.%d.%d %d-%d-%d", engine.major, engine.minor,
             engine.revision, engine.year, engine.month, engine.day);
    return 0;
}

dsp::VoiceStatus Audio_DvprGetModeInfo()
{
    // Read once, so that the first two values agree even if the task changes meanwhile.
    const VoiceTask task = listener.task();
    // One number shows both activities: a task whose value is 1 appears as 1, and as 4 while an
    // import runs.
    return {task != VoiceTask::NONE, u32(task) + (importer.isRunning() ? 3 : 0),
            listener.isEngineBusy(), importer.isEngineBusy()};
}
