// Voiceprints: of people at the microphone, and of packs that the host brings back. A tone stands
// for a speaker.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <future>
#include <iterator>
#include <string>

#include "board/audio/control.h"
#include "board/device/control.h"
#include "board/memory/control.h"
#include "board/neural/control.h"
#include "dsp/audio.h"
#include "dsp/system.h"
#include "platform/file.h"
#include "platform/heap.h"
#include "speech/audio_dvpr.h"
#include "speech/voiceprints/voice_splitter.h"
#include "tests/support/device_file.h"
#include "tests/support/sound.h"
#include "tests/support/test_host.h"
#include "tests/support/wait.h"

namespace {

using Bytes = std::vector<u8>;
using Samples = std::vector<i16>;

// The pitch is all that tells one speaker from the other.
constexpr u32 anna = 700, bert = 2600; // Hz
// A block is 40 ms, or 1280 bytes, the size that Audio_DvprSendData takes. Ten of them, 400 ms,
// make the piece after which offer() waits for the engine.
constexpr u32 blockSamples = 640, pieceBlocks = 10;

// The size counts bytes, not samples. Null with size 0 gives an empty copy.
Bytes bytesOf(const void *data, size_t size)
{
    auto *bytes = static_cast<const u8 *>(data);
    return {bytes, bytes + size};
}

// --- Events --------------------------------------------------------------------------------------

std::atomic<u32> lastLevel;

/** Puts model and pack behind the event's record. */
void keepVoice(HostEvent &event)
{
    // The record has just the addresses of model and pack, so both are copied while the event is
    // still being answered. Events of the level come often and are kept apart: they set lastLevel
    // and add nothing.
    if (event.info.type != STREAM_ELEMENT_DVPR_RESULT)
        return;
    // This is a copy of its own, because the payload it was read from grows below.
    const auto info = event.as<DVPR_EVENT_INFO>();
    if (info.event == DVPR_EVENT_LEVEL) {
        lastLevel = info.level;
        return;
    }
    std::ranges::copy(bytesOf(info.model, info.modelLen), std::back_inserter(event.payload));
    std::ranges::copy(bytesOf(info.audioPack, info.audioPackLen),
                      std::back_inserter(event.payload));
}

// What nextVoice() takes apart again: the record, then modelLen bytes of model, and the pack as
// all the rest. The addresses inside info are not to be followed any more.
struct Voice {
    DVPR_EVENT_INFO info;
    Bytes model;
    Bytes pack;
};

/** The next event that tells more than the level. */
Voice nextVoice()
{
    // The test needs keepVoice in its hook, or model and pack are missing behind the record. If no
    // event comes in time, the payload is too short and the result is all zeros, on which the
    // caller's comparison of the event fails.
    for (;;) {
        const HostEvent event = TestHost::waitFor(STREAM_ELEMENT_DVPR_RESULT);
        Voice voice = {};
        if (event.payload.size() < sizeof(voice.info)) // none came
            return voice;
        memcpy(&voice.info, event.payload.data(), sizeof(voice.info));
        const auto model = event.payload.begin() + sizeof(voice.info);
        voice.model.assign(model, model + voice.info.modelLen);
        voice.pack.assign(model + voice.info.modelLen, event.payload.end());
        if (voice.info.event != DVPR_EVENT_LEVEL)
            return voice;
    }
}

// The models and packs of these events are dropped. Tests therefore stop counting before the event
// whose pack they want and fetch that one with nextVoice().
std::vector<u32> nextEvents(u32 count)
{
    std::vector<u32> events;
    while (events.size() < count)
        events.push_back(nextVoice().info.event);
    return events;
}

// --- Packs ---------------------------------------------------------------------------------------

/** Without the silence around it. */
Samples trim(const Samples &sound)
{
    // Zeros inside the sound stay. The base() of the reverse iterator is one past the last loud
    // sample. In pure silence begin is the end and end is the beginning, so the result is empty.
    const auto isLoud = [](i16 sample) { return sample != 0; };
    const auto begin = std::ranges::find_if(sound, isLoud);
    const auto end = std::find_if(sound.rbegin(), sound.rend(), isLoud).base();
    return begin < end ? Samples(begin, end) : Samples();
}

// A sound has eight bytes in front: AA FF, the length in bytes with the lowest first, BB FF. A
// length of 32,000 is written as 00 7D 00 00. The length is a parameter of its own so that a test
// can let it differ from the sound that follows.
void addSound(Bytes &pack, const Samples &sound, u32 length)
{
    for (u32 byte : {0xAAU, 0xFFU, length, length >> 8, length >> 16, length >> 24, 0xBBU, 0xFFU})
        pack.push_back(byte);
    std::ranges::copy(bytesOf(sound.data(), sound.size() * sizeof(i16)), std::back_inserter(pack));
}

void addSound(Bytes &pack, const Samples &sound)
{
    addSound(pack, sound, sound.size() * sizeof(i16));
}

// The model comes last in a pack, behind CC FF and without a length.
void addModel(Bytes &pack, const Bytes &model)
{
    pack.insert(pack.end(), {0xCC, 0xFF});
    pack.insert(pack.end(), model.begin(), model.end());
}

/** The utterances of a whole pack, which ends with this model. */
std::vector<Samples> utterancesOf(const Voice &voice)
{
    std::vector<Samples> utterances;
    size_t place = 0;
    // The first byte that does not begin a sound ends the list. A length that points past the end
    // also leaves the loop, and then the comparison below fails.
    while (place + 8 <= voice.pack.size() && voice.pack[place] == 0xAA) {
        u32 length;
        memcpy(&length, &voice.pack[place + 2], sizeof(length));
        place += 8;
        Samples sound(length / sizeof(i16));
        if (place + length > voice.pack.size())
            break;
        memcpy(sound.data(), &voice.pack[place], length);
        utterances.push_back(trim(sound));
        place += length;
    }
    // What is left must be the marker and exactly the model of the event. This also proves that
    // the pack carries the same model that the event reports.
    Bytes end;
    addModel(end, voice.model);
    EXPECT_EQ(Bytes(voice.pack.begin() + place, voice.pack.end()), end);
    return utterances;
}

// The command writes the similarity into prm, and an event tells the same number. The event is
// taken here, so it is not in the way of the next one that a test waits for.
float compare(const Bytes &model, const Bytes &other)
{
    DVPR_COMPARE_PRM prm = {model.data(), 0, other.data(), 0, -1};
    EXPECT_EQ(TestHost::send(HOST_CMD_DVPR_MODEL_COMPARE, 0, prm), 0);
    const Voice told = nextVoice();
    EXPECT_EQ(told.info.event, DVPR_EVENT_COMPARED);
    EXPECT_EQ(told.info.similarity, prm.similarity);
    return prm.similarity;
}

// The result is just whether the command was accepted. How the import went comes as an event.
i32 importPack(const Bytes &pack)
{
    const DVPR_IMPORT_PRM prm = {0, pack.data(), u32(pack.size())};
    return TestHost::send(HOST_CMD_START_DVPR_DATA_IMPORT_REGIST, 0, prm);
}

// --- Sound ---------------------------------------------------------------------------------------

/** Utterances of one speaker, with enough silence behind each wherever the engine cuts it. */
Samples speak(u32 speaker, std::initializer_list<u32> lengths)
{
    Samples sound;
    for (u32 length : lengths) {
        std::ranges::copy(test::speakUtterance(speaker, length), std::back_inserter(sound));
        sound.resize(sound.size() + blockSamples);
    }
    return sound;
}

// This goes the whole way through the microphone, which needs a started host. offer() skips that
// way and calls the module directly.
void say(const Samples &sound)
{
    board::appendSound(board::SoundInput::Microphone, sound);
}

std::vector<Samples> tonesOf(u32 speaker, std::initializer_list<u32> lengths)
{
    std::vector<Samples> tones;
    for (u32 length : lengths)
        tones.push_back(trim(test::speakUtterance(speaker, length)));
    return tones;
}

/** Offers sound at the module's door as fast as the engine hears it. */
void offer(Samples sound)
{
    constexpr u32 pieceSamples = pieceBlocks * blockSamples;
    // The length is rounded up to whole pieces, with silence at the end: 16,000 samples become
    // 19,200. A piece that is not full would leave the wait below without a new call to the
    // engine.
    sound.resize((sound.size() + pieceSamples - 1) / pieceSamples * pieceSamples);
    for (size_t i = 0; i < sound.size(); i += pieceSamples) {
        const u32 before = board::callCount("QRN_InputData_V2 1");
        for (u32 block = 0; block < pieceBlocks; block++)
            EXPECT_EQ(Audio_DvprSendData(&sound[i + block * blockSamples], 1280), 0);
        // The engine must have been called once more and have finished listening. Then the next
        // piece, or a change of the clock in the test, cannot overtake it.
        ASSERT_TRUE(waitUntil([=] {
            return board::callCount("QRN_InputData_V2 1") > before &&
                   !Audio_DvprGetModeInfo().isListening;
        }));
    }
}

Samples silence(u32 seconds)
{
    return Samples(seconds * board::speechRate);
}

} // namespace

TEST(Voiceprint, IsMadeAtTheMicrophoneAndAgainOfItsPack)
{
    TestHost host(108, keepVoice);
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.send(HOST_CMD_STOP_DVPR_REGIST), -1); // never started
    EXPECT_EQ(host.send(HOST_CMD_SET_DVPR_REGISTER_PRM, 0, DVPR_REGISTER_PRM{600, 5}), 0);
    // The number is passed in place of the pointer and comes back as idx in the events.
    ASSERT_EQ(SendCmdToDsp(HOST_CMD_START_DVPR_REGIST, 0, 0, reinterpret_cast<void *>(7)), 0);

    say(speak(anna, {1000, 840, 400, 1200, 920, 1080})); // the third is mumbled
    // The fifth good utterance has no DVPR_EVENT_UTTERANCE of its own: the voiceprint is complete
    // with it, and DVPR_EVENT_REGISTERED is told instead.
    EXPECT_EQ(nextEvents(5), (std::vector<u32>{DVPR_EVENT_UTTERANCE, DVPR_EVENT_UTTERANCE,
                                               DVPR_EVENT_REGIST_FAILED, DVPR_EVENT_UTTERANCE,
                                               DVPR_EVENT_UTTERANCE}));
    const Voice enrolled = nextVoice();
    ASSERT_EQ(enrolled.info.event, DVPR_EVENT_REGISTERED);
    EXPECT_EQ(enrolled.info.idx, 7u);
    EXPECT_EQ(utterancesOf(enrolled), tonesOf(anna, {1000, 840, 1200, 920, 1080}));
    // Two blocks of silence are allowed for each of the five utterances. The speech is 5040 ms of
    // 32 bytes, five headers take 8 bytes each, and marker and model 1054: 175,174 bytes in all.
    EXPECT_LT(enrolled.pack.size(), 10 * 1280 + 5040 * 32 + 5 * 8 + 1054); // no more silence
    EXPECT_EQ(host.send(HOST_CMD_STOP_DVPR_REGIST), 0);

    // The pack comes back with a spoilt model, while somebody else is being recognised.
    ASSERT_EQ(SendCmdToDsp(HOST_CMD_START_DVPR_RECOG, 0, 0, reinterpret_cast<void *>(8)), 0);
    say(speak(bert, {1000}));
    Bytes spoilt = enrolled.pack;
    // The model is the end of the pack, so this changes its first byte.
    spoilt[spoilt.size() - DVPR_MODEL_SIZE] ^= 1;
    EXPECT_EQ(importPack(spoilt), 0);
    // Import and recognition run side by side, and either may finish first. The two are sorted by
    // their event before they are checked.
    Voice first = nextVoice(), second = nextVoice();
    if (first.info.event == DVPR_EVENT_RECOGNIZED)
        std::swap(first, second);
    ASSERT_EQ(first.info.event, DVPR_EVENT_IMPORTED);
    EXPECT_EQ(utterancesOf(first), utterancesOf(enrolled));
    ASSERT_EQ(second.info.event, DVPR_EVENT_RECOGNIZED);
    EXPECT_EQ(second.info.idx, 8u);
    EXPECT_EQ(utterancesOf(second), tonesOf(bert, {1000}));
    EXPECT_EQ(host.send(HOST_CMD_STOP_DVPR_RECOG), 0);

    Bytes damaged = enrolled.model;
    std::fill_n(damaged.begin() + 4, 64, 0xFF); // what stands there is no number
    // The similarity starts as 1 to show that a comparison that fails sets it to 0.
    DVPR_COMPARE_PRM comparison = {damaged.data(), 0, enrolled.model.data(), 0, 1};
    EXPECT_EQ(host.send(HOST_CMD_DVPR_MODEL_COMPARE, 0, comparison), -1);
    EXPECT_EQ(comparison.similarity, 0);
    EXPECT_GT(compare(first.model, enrolled.model), 0.99); // the next event is of this one
    EXPECT_LT(compare(second.model, enrolled.model), 0.1);
}

// The hook gives commands before it calls keepVoice, so model and pack are copied after an import
// and a new recording have run. They must still be those of the event.
TEST(Voiceprint, StaysWholeWhileItsEventIsAnsweredWithCommands)
{
    static const Bytes imported = [] {
        Bytes pack;
        for (u32 length : {1000, 840, 920})
            addSound(pack, test::speakUtterance(bert, length));
        return pack;
    }();
    TestHost host(108, [](HostEvent &event) {
        if (event.info.type == STREAM_ELEMENT_DVPR_RESULT) {
            const u32 code = event.as<DVPR_EVENT_INFO>().event;
            if (code == DVPR_EVENT_UTTERANCE) {
                EXPECT_EQ(importPack(imported), 0);
            } else if (code == DVPR_EVENT_REGISTERED) {
                EXPECT_EQ(TestHost::send(HOST_CMD_STOP_DVPR_REGIST), 0);
                EXPECT_EQ(SendCmdToDsp(HOST_CMD_START_DVPR_RECOG, 0, 0, nullptr), 0);
                EXPECT_EQ(importPack(imported), 0);
                // The level of the earlier sound would end the wait below at once. Silence has the
                // level 9, so anything above it is the new speaker.
                lastLevel = 0;
                say(speak(bert, {1000}));
                EXPECT_TRUE(waitUntil([] { return lastLevel > 9; })); // he is being recorded
            }
        }
        keepVoice(event);
    });
    ASSERT_EQ(host.start(), 0);
    EXPECT_EQ(host.send(HOST_CMD_SET_DVPR_REGISTER_PRM, 0, DVPR_REGISTER_PRM{600, 2}), 0);
    ASSERT_EQ(SendCmdToDsp(HOST_CMD_START_DVPR_REGIST, 0, 0, reinterpret_cast<void *>(7)), 0);
    say(speak(anna, {1000, 840}));
    // The import is finished within the hook of the event that asked for it. Its own event is
    // therefore recorded first, and the outer one follows when its hook returns.
    EXPECT_EQ(nextEvents(3),
              (std::vector<u32>{DVPR_EVENT_IMPORTED, DVPR_EVENT_UTTERANCE, DVPR_EVENT_IMPORTED}));
    const Voice enrolled = nextVoice();
    ASSERT_EQ(enrolled.info.event, DVPR_EVENT_REGISTERED);
    EXPECT_EQ(utterancesOf(enrolled), tonesOf(anna, {1000, 840}));
    const Voice recognised = nextVoice();
    ASSERT_EQ(recognised.info.event, DVPR_EVENT_RECOGNIZED);
    EXPECT_EQ(utterancesOf(recognised), tonesOf(bert, {1000}));
}

TEST(Voiceprint, MayEndTheProcessWithItsEvent)
{
    board::machinePath("/var"); // the root is the test's
    // The child process has no other way out than the command in its event: the thread that
    // started it waits forever. If a start fails it leaves with 1, which cannot be taken for the 0
    // expected here.
    EXPECT_EXIT(
        {
            TestHost host(108, [](HostEvent &event) {
                if (event.info.type == STREAM_ELEMENT_DVPR_RESULT &&
                    event.as<DVPR_EVENT_INFO>().event == DVPR_EVENT_UTTERANCE)
                    TestHost::send(HOST_CMD_DSP_DEINIT);
            });
            if (host.start() != 0 || host.send(HOST_CMD_START_DVPR_REGIST) != 0)
                _exit(1);
            say(speak(anna, {1000}));
            for (;;)
                pause();
        },
        testing::ExitedWithCode(0), "");
}

TEST(Voiceprint, OfALongUtteranceCanBeImported)
{
    TestHost host(108, keepVoice);
    Audio_DvprSetSupport();
    for (u32 length : {5990, 7000}) { // the first lies in 151 blocks
        ASSERT_EQ(Audio_DvprStartRecognize(0), 0);
        // Half a block of silence shifts the speech: 5990 ms are 149.75 blocks, which end at
        // 150.25 and so touch one block more than the 150 that a sound may have.
        Samples sound(blockSamples / 2);
        std::ranges::copy(speak(anna, {length}), std::back_inserter(sound));
        offer(sound);
        const Voice voice = nextVoice();
        ASSERT_EQ(voice.info.event, DVPR_EVENT_RECOGNIZED);
        // Both lengths are cut to 150 * 1280 = 192,000 bytes, the most that an import accepts for
        // one sound. A pack that the module makes can therefore be read by it again.
        EXPECT_EQ(voice.pack.size(), 8U + 192'000 + 2 + DVPR_MODEL_SIZE);
        EXPECT_EQ(importPack(voice.pack), 0);
        EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_IMPORTED);
    }
}

TEST(Voiceprint, HoldsWhatWasSaidLongAgoButNothingFromBeforeTheStart)
{
    TestHost host(108, keepVoice);
    const DVPR_REGISTER_PRM prm = {600, 3};
    EXPECT_EQ(Audio_DvprSetRegisterPrm(&prm), 0);
    ASSERT_EQ(Audio_DvprStartRegist(1), 0);
    offer(speak(anna, {1000}));
    EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_UTTERANCE);
    offer(test::tone(anna, 16000, 8000)); // she is cut off

    // The second enrolment starts without a stop of the first. Neither the utterance already
    // counted nor the half one may get into its pack.
    ASSERT_EQ(Audio_DvprStartRegist(2), 0);
    offer(speak(bert, {1000}));
    // The long silences lie between utterances of one voiceprint, so the earlier ones have to be
    // kept while much more sound passes through than they take themselves.
    offer(silence(75));
    for (u32 i = 0; i < 4; i++) // one of them crosses the end of the ring
        offer(speak(bert, {400}));
    offer(speak(bert, {840}));
    offer(silence(60));
    offer(speak(bert, {1200}));
    EXPECT_EQ(nextEvents(6), (std::vector<u32>{DVPR_EVENT_UTTERANCE, DVPR_EVENT_REGIST_FAILED,
                                               DVPR_EVENT_REGIST_FAILED, DVPR_EVENT_REGIST_FAILED,
                                               DVPR_EVENT_REGIST_FAILED, DVPR_EVENT_UTTERANCE}));
    const Voice enrolled = nextVoice();
    ASSERT_EQ(enrolled.info.event, DVPR_EVENT_REGISTERED);
    EXPECT_EQ(enrolled.info.idx, 2u);
    EXPECT_EQ(utterancesOf(enrolled), tonesOf(bert, {1000, 840, 1200}));

    // Whoever is forgotten by command is not in the pack; nor is he who was enrolled before.
    EXPECT_EQ(Audio_DvprRegistRest(), 0);
    offer(speak(anna, {840, 920, 1000}));
    EXPECT_EQ(nextEvents(2), (std::vector<u32>{DVPR_EVENT_UTTERANCE, DVPR_EVENT_UTTERANCE}));
    EXPECT_EQ(utterancesOf(nextVoice()), tonesOf(anna, {840, 920, 1000}));
    ASSERT_EQ(Audio_DvprStartRegist(3), 0);
    offer(speak(anna, {1000}));
    EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_UTTERANCE);
    EXPECT_EQ(Audio_DvprRegistRest(), 0);
    offer(speak(bert, {840, 920, 1000}));
    // The leading failure is none of his utterances: all three are in the pack, two told as
    // DVPR_EVENT_UTTERANCE and the last as DVPR_EVENT_REGISTERED. After a finished enrolment,
    // above, forgetting brings no such event.
    EXPECT_EQ(nextEvents(3), (std::vector<u32>{DVPR_EVENT_REGIST_FAILED, DVPR_EVENT_UTTERANCE,
                                               DVPR_EVENT_UTTERANCE}));
    EXPECT_EQ(utterancesOf(nextVoice()), tonesOf(bert, {840, 920, 1000}));

    // Nor is whoever has just spoken when all are forgotten.
    ASSERT_EQ(Audio_DvprStartRegist(4), 0);
    offer(speak(anna, {1000}));
    EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_UTTERANCE);
    // These are exactly two pieces, so offer() adds no silence and the command arrives in the
    // middle of speech. The silence after it ends that utterance, which must not be counted.
    offer(test::tone(anna, 16000, 12'800));
    EXPECT_EQ(Audio_DvprRegistRest(), 0);
    offer(silence(1));
    offer(speak(bert, {840, 920, 1000}));
    EXPECT_EQ(nextEvents(3), (std::vector<u32>{DVPR_EVENT_REGIST_FAILED, DVPR_EVENT_UTTERANCE,
                                               DVPR_EVENT_UTTERANCE}));
    EXPECT_EQ(utterancesOf(nextVoice()), tonesOf(bert, {840, 920, 1000}));
}

// The hold time is 10 s. After half of it the module asks whether anybody is there, and after all
// of it the event is the timeout.
TEST(Voiceprint, IsAwaitedForTheHoldTime)
{
    TestHost host(108, keepVoice);
    const DVPR_REGISTER_PRM prm = {10, 3};
    EXPECT_EQ(Audio_DvprSetRegisterPrm(&prm), 0);
    EXPECT_EQ(Audio_DvprSendData(silence(1).data(), 1280), 0); // nobody wants it
    ASSERT_EQ(Audio_DvprStartRecognize(4), 0);
    EXPECT_EQ(Audio_DvprSendData(silence(1).data(), 1281), -1);
    // The clock stands 5.1 s, 10.2 s and 15.3 s after the start. The third event is a question
    // again, so the timeout has begun the wait anew and not ended the recognition. The silence
    // gives the module blocks to work on after each jump.
    for (u32 event : {DVPR_EVENT_CONFIRM, DVPR_EVENT_TIMEOUT, DVPR_EVENT_CONFIRM}) {
        board::advanceClock(5100);
        offer(silence(1));
        const Voice told = nextVoice();
        EXPECT_EQ(told.info.event, event);
        EXPECT_EQ(told.info.idx, 4u);
    }
    EXPECT_TRUE(waitUntil([] { return lastLevel == 9; }));
    offer(test::tone(1000, 16000, 19'200, 32767));
    EXPECT_TRUE(waitUntil([] { return lastLevel == 96; })); // 3 dB below the loudest sound
    offer(silence(1));
    EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_RECOGNIZED);

    board::advanceClock(20'000); // heard: nobody waits any more
    // An event of the wait would be found by the next nextVoice(), which expects the failed
    // recognition of the mumbled word.
    offer(silence(1));
    ASSERT_EQ(Audio_DvprStartRecognize(5), 0);
    offer(speak(anna, {400}));
    EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_RECOG_FAILED);
    EXPECT_EQ(Audio_DvprStopRecognize(), 0);
}

TEST(Voiceprint, ReadsOnlyWholePacks)
{
    TestHost host(108, keepVoice);
    ASSERT_EQ(host.start(), 0);
    const Samples clear = test::speakUtterance(anna, 1000),
                  mumbled = test::speakUtterance(anna, 400);
    // A reader that looked for sounds inside the model would take its first byte for a header.
    const Bytes spoilt(DVPR_MODEL_SIZE, 0xAA); // begins like a sound
    auto pack = [](std::initializer_list<Samples> sounds) {
        Bytes pack;
        for (const Samples &sound : sounds)
            addSound(pack, sound);
        return pack;
    };
    // It works on a copy, so two and six can be the start of several cases.
    auto with = [](Bytes pack, auto add, const auto &...parts) {
        add(pack, parts...);
        return pack;
    };
    // addSound has two forms and cannot be passed by its name alone; this picks the one with a
    // free length. addModel has one form and needs no such help.
    auto sound = [](Bytes &pack, const Samples &sound, u32 length) {
        addSound(pack, sound, length);
    };
    // These are 192,000 bytes, the limit itself: one utterance at the front, then silence.
    Samples longest(96'000);
    std::ranges::copy(clear, longest.begin());
    const Bytes two = pack({clear, clear});
    const Bytes six = pack({clear, clear, clear, clear, clear, clear});

    // A sound that runs past the end is ignored if enough stand before it, but a length above the
    // limit refuses the pack even then. One sound alone is accepted though three are asked for, as
    // a recognition makes such packs. Five are enough where eight are asked for. Behind seven
    // sounds the spoilt model is left as it is.
    const struct {
        const char *name;
        u32 registerNum;
        Bytes pack;
        u32 event;
    } cases[] = {
        {"nothing", 1, {}, DVPR_EVENT_IMPORT_TOO_FEW},
        {"one byte", 1, {0xAA}, DVPR_EVENT_IMPORT_TOO_FEW},
        {"something else", 1, Bytes(3000, 7), DVPR_EVENT_IMPORT_TOO_FEW},
        {"no model", 2, two, DVPR_EVENT_IMPORTED},
        {"too few", 3, with(two, addModel, spoilt), DVPR_EVENT_IMPORT_TOO_FEW},
        {"only one", 3, pack({clear}), DVPR_EVENT_IMPORTED},
        {"a mumbled one", 2, pack({clear, mumbled}), DVPR_EVENT_IMPORT_FAILED},
        {"half a model", 2, with(two, addModel, Bytes(1051)), DVPR_EVENT_IMPORTED},
        {"a sound past the end", 2, with(two, sound, clear, 50'000), DVPR_EVENT_IMPORTED},
        {"a sound past the end that is needed", 3, with(two, sound, clear, 50'000),
         DVPR_EVENT_IMPORT_TOO_FEW},
        {"an endless sound", 2, with(two, sound, clear, ~0U), DVPR_EVENT_IMPORT_TOO_LONG},
        {"seven sounds", 5, with(with(six, sound, clear, u32(clear.size() * 2)), addModel, spoilt),
         DVPR_EVENT_IMPORTED},
        {"all of eight that a pack holds", 8, pack({clear, clear, clear, clear, clear}),
         DVPR_EVENT_IMPORTED},
        {"the longest sound", 1, pack({longest}), DVPR_EVENT_IMPORTED},
        {"a longer one", 1, with({}, sound, longest, 192'001), DVPR_EVENT_IMPORT_TOO_LONG},
        {"the longest pack", 1, Bytes(2'559'999), DVPR_EVENT_IMPORT_TOO_FEW},
    };
    for (const auto &test : cases) {
        SCOPED_TRACE(test.name);
        // The number needed changes from case to case and has to be set before the import that it
        // applies to.
        EXPECT_EQ(
            host.send(HOST_CMD_SET_DVPR_REGISTER_PRM, 0, DVPR_REGISTER_PRM{15, test.registerNum}),
            0);
        EXPECT_EQ(importPack(test.pack), 0);
        const Voice told = nextVoice();
        EXPECT_EQ(told.info.event, test.event);
        if (told.info.event == DVPR_EVENT_IMPORTED) {
            EXPECT_TRUE(told.pack == test.pack); // no whole model, no change
        }
    }
    // One byte more than the longest pack, or no data at all, is refused by the command itself.
    // The last check shows that no event follows then.
    EXPECT_EQ(importPack(Bytes(2'560'000)), -1);
    EXPECT_EQ(host.send(HOST_CMD_START_DVPR_DATA_IMPORT_REGIST, 0, DVPR_IMPORT_PRM{0, nullptr, 9}),
              -1);
    EXPECT_TRUE(host.takeEvents(STREAM_ELEMENT_DVPR_RESULT).empty());
}

TEST(Voiceprint, ReplacesOnlyASpoiltModel)
{
    TestHost host(108, keepVoice);
    Audio_DvprSetSupport();
    Bytes pack;
    for (u32 length : {1000, 840, 920})
        addSound(pack, test::speakUtterance(anna, length));
    auto imported = [](const Bytes &pack) {
        const DVPR_IMPORT_PRM prm = {0, pack.data(), u32(pack.size())};
        EXPECT_EQ(Audio_DvprImportDataRegist(&prm), 0);
        const Voice told = nextVoice();
        EXPECT_EQ(told.info.event, DVPR_EVENT_IMPORTED);
        return told;
    };
    // Made from the sounds alone, this is what the mended model is compared with.
    const Bytes model = imported(pack).model;
    addModel(pack, Bytes(DVPR_MODEL_SIZE, 1));
    const Voice mended = imported(pack);
    EXPECT_EQ(mended.model, model);
    EXPECT_EQ(utterancesOf(mended), tonesOf(anna, {1000, 840, 920}));

    // A good model is given back without asking the engine.
    const u32 asked = board::callCount("QRN_InputData_V2");
    EXPECT_EQ(imported(mended.pack).pack, mended.pack);
    EXPECT_EQ(board::callCount("QRN_InputData_V2"), asked);

    // That of a recognition is not: there is one utterance.
    Bytes recognised;
    // The model put behind this sound is good but belongs to the other speaker. With a single
    // utterance it is made anew, so the result must be unlike it.
    addSound(recognised, test::speakUtterance(bert, 1000));
    addModel(recognised, model);
    const Voice voice = imported(recognised);
    EXPECT_LT(compare(voice.model, model), 0.1);
    EXPECT_EQ(utterancesOf(voice), tonesOf(bert, {1000}));
}

TEST(Voiceprint, IsHeardWhileAnImportHangs)
{
    TestHost host(108, keepVoice);
    Bytes pack;
    addSound(pack, test::speakUtterance(anna, 1000));
    const DVPR_IMPORT_PRM prm = {0, pack.data(), u32(pack.size())};
    static std::atomic<bool> isHung = true, hangs = false;
    // The filter holds back the engine's results for recordings until isHung is cleared, which
    // leaves the import without an answer. Recognition at the microphone does not pass through
    // this branch.
    board::setResultFilter([](u32 id, void *result) {
        if (id == SOC_DATA_RECORDING) {
            hangs = true;
            isHung.wait(true);
        }
        return result;
    });
    for (u32 i = 0; i < 2; i++) { // the second import finds the engine busy
        // The import does not return before it has an answer or gives up, so it needs a thread of
        // its own while the test goes on.
        auto import =
            std::async(std::launch::async, [&] { return Audio_DvprImportDataRegist(&prm); });
        // The mode is 3 during an import alone, 4 with a recognition beside it, and 0 at rest. In
        // the second round hangs is still true from the first, and the mode is what is waited for.
        ASSERT_TRUE(waitUntil([] { return hangs && Audio_DvprGetModeInfo().workMode == 3; }));
        ASSERT_EQ(Audio_DvprStartRecognize(i), 0);
        EXPECT_EQ(Audio_DvprGetModeInfo().workMode, 4u);
        offer(speak(bert, {1000}));
        EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_RECOGNIZED);
        EXPECT_EQ(Audio_DvprStopRecognize(), 0);
        EXPECT_EQ(Audio_DvprGetModeInfo().workMode, 3u);
        // An import gives up after about 10 s. The call still returns 0, and the failure is told
        // by the event.
        board::advanceClock(10'100);
        EXPECT_EQ(import.get(), 0);
        EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_IMPORT_FAILED);
        EXPECT_EQ(Audio_DvprGetModeInfo().workMode, 0u);
    }
    // The value must change before the call to notify_all, since a waiter that wakes and still
    // finds true goes on waiting.
    isHung = false;
    isHung.notify_all();
    EXPECT_EQ(Audio_DvprImportDataRegist(&prm), 0);
    EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_IMPORTED);
    board::setResultFilter([](u32, void *) { return nullptr; }); // it says nothing
    EXPECT_EQ(Audio_DvprImportDataRegist(&prm), 0);
    EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_IMPORT_FAILED);
}

TEST(Voiceprint, GoesOnAfterFailures)
{
    TestHost host(108, keepVoice);
    const DVPR_REGISTER_PRM prm = {15, 2};
    EXPECT_EQ(Audio_DvprSetRegisterPrm(&prm), 0);
    const u32 heap = SAL_memTotalLen();
    board::failNext("QRN_SetConfig_V2");
    EXPECT_EQ(Audio_DvprStartRegist(0), -1);
    EXPECT_EQ(Audio_DvprGetModeInfo().workMode, 0u);
    ASSERT_EQ(Audio_DvprStartRegist(0), 0);
    // The failed start has given back what it took, and the good one leaves the total where it
    // was.
    EXPECT_EQ(SAL_memTotalLen(), heap);

    // What the engine does not take at once comes again.
    board::failNext("hd_common_mem_flush_cache");
    board::failNext("QRN_InputData_V2 1", 3);
    const Samples first = speak(anna, {1000});
    // These twelve blocks are sent without waiting for the engine, as a microphone would. They are
    // one piece and two blocks, so the module has to keep the refused piece while more sound
    // arrives.
    for (u32 i = 0; i < 12 * blockSamples; i += blockSamples)
        EXPECT_EQ(Audio_DvprSendData(&first[i], 1280), 0);
    offer(Samples(first.begin() + 12 * blockSamples, first.end()));
    offer(speak(anna, {840}));
    // The two blocks over shift the pieces against those of offer(), so more sound is needed to
    // push the end of the last utterance through.
    offer(silence(1));
    EXPECT_EQ(nextVoice().info.event, DVPR_EVENT_UTTERANCE);
    EXPECT_EQ(utterancesOf(nextVoice()), tonesOf(anna, {1000, 840}));
}

TEST(Voiceprint, IsWrittenDownForItsDevelopers)
{
    TestHost host(108, keepVoice);
    // The text is taken by value because the command gets a pointer to characters that it may
    // change.
    auto command = [](std::string text) { return Audio_DvprProcProcess(text.data()); };
    auto read = [](const std::string &name) { return test::readFile(dsp::dataFolder + name); };
    for (const char *word : {"saveTotalData", "saveData", "saveRegModel"})
        EXPECT_EQ(command(std::string(word) + " 0 1"), 0);
    EXPECT_EQ(command("savedata 0"), -1);
    EXPECT_EQ(command("getpwd 0"), 0);
    EXPECT_EQ(command("info"), 0);
    const DVPR_REGISTER_PRM prm = {15, 1};
    EXPECT_EQ(Audio_DvprSetRegisterPrm(&prm), 0);
    ASSERT_EQ(Audio_DvprStartRegist(0), 0);
    Samples sound = speak(anna, {1000, 840});
    // These are eight full pieces, to which offer() adds nothing. The files can then be compared
    // with this sound byte by byte.
    sound.resize(80 * blockSamples);
    offer(sound);
    const Voice voice = nextVoice();
    EXPECT_EQ(Audio_DvprStopRegist(), 0);
    const Bytes heard = bytesOf(sound.data(), sound.size() * sizeof(i16));
    EXPECT_EQ(read("ChunkDvprdataToENG.pcm"), heard);
    EXPECT_EQ(read("TotalRegistData_DvprdataToENG_0.pcm"), heard);
    EXPECT_EQ(read("RegistModel_0.ml"), voice.model);
    EXPECT_EQ(read("RegistPackModel_0.ml"), voice.pack);

    // The recording is cut into its utterances.
    const std::string folder = dsp::dataFolder;
    // The ranges count blocks of 1280 bytes, with the end not included, and the second list has a
    // prompt for each range.
    auto split = [&](const DVPR_DATA_INFO &info) {
        return Audio_DvprSeparateDataToFile(
            (folder + "TotalRegistData_DvprdataToENG_0.pcm").c_str(), (folder + "all.pcm").c_str(),
            (folder + "all.txt").c_str(), &info);
    };
    // The recording has 80 blocks, so a range up to 81 is refused. A refused call must leave the
    // recording as it was, which is checked after the three of them.
    EXPECT_EQ(split({{{0, 25}, {70, 81}}, {}}), -1); // it is shorter
    EXPECT_EQ(split({{{-1, INT32_MAX}}, {}}), -1);
    EXPECT_EQ(split({{{0, 25}}, {10}}), -1); // no such prompt
    EXPECT_EQ(read("TotalRegistData_DvprdataToENG_0.pcm"), heard);
    // The results are removed so that what is read below comes from the last call alone.
    remove(board::machinePath(folder + "all.pcm").c_str());
    remove(board::machinePath(folder + "all.txt").c_str());
    // Blocks 0 to 24 are the 1000 ms of the first utterance and 36 to 56 the 840 ms of the second.
    // The empty range between them adds no sound: the file has 25 + 21 = 46 blocks, or 58,880
    // bytes.
    EXPECT_EQ(split({{{0, 25}, {9, 9}, {36, 57}}, {0, 0, 1}}), 0);
    Bytes utterances(heard.begin(), heard.begin() + 25 * 1280);
    utterances.insert(utterances.end(), heard.begin() + 36 * 1280, heard.begin() + 57 * 1280);
    EXPECT_EQ(read("all.pcm"), utterances);
    EXPECT_EQ(read("all.txt").size(), 32u);
    // A split that succeeds empties the recording, so it cannot be repeated on the same data.
    EXPECT_TRUE(read("TotalRegistData_DvprdataToENG_0.pcm").empty());
}
