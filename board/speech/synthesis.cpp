// Speech as tones: each byte of a text is one of 50 ms.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <numbers>
#include <thread>

#include "board/device/calls.h"
#include "board/memory/clock.h"
#include "board/speech/synthesis_control.h"
#include "soc/speech_synthesis.h"

namespace {

constexpr i32 failure = 1;
constexpr size_t sessionMax = 4;
constexpr u32 bytesPerSecond = 20; // of text
constexpr u32 deliverySamples = 2000;

struct Text {
    std::string bytes;
    u32 rate;
    double amplitude;
};

struct Session {
    // Counted from 1, so a handle is never null, and that of a stopped session finds nothing.
    u32 number; // its handle
    TTS_EVENT event;
    Text text;
    // Also the number of the current text: a thread that speaks an older number knows by it that
    // its text has been replaced.
    u32 textCnt; // written so far
    bool isStopped;
};

struct Synthesiser {
    std::mutex lock; // guards all sessions, too
    std::vector<std::shared_ptr<Session>> sessions;
    u32 sessionCnt;
    double speed = 10;
    std::vector<std::string> texts;
    std::string json;
};

/** Never destroyed: the sessions' threads outlive main. */
Synthesiser &synthesiser()
{
    static auto &instance = *new Synthesiser();
    return instance;
}

/** With the lock. */
std::shared_ptr<Session> findSession(const void *handle)
{
    for (const auto &session : synthesiser().sessions)
        if (reinterpret_cast<void *>(session->number) == handle)
            return session;
    return nullptr;
}

// Takes the digits right behind the first place of the key, which has to match with its colon and
// blank; 0 when the key is missing.
u32 readNumber(const char *json, const char *key)
{
    const char *place = strstr(json, key);
    return place ? strtoul(place + strlen(key), nullptr, 10) : 0;
}

/** Whether a session still speaks its text of this number. */
bool speaks(const Session &session, u32 number)
{
    // The mutex is not recursive, so callers must not hold the lock.
    std::lock_guard guard(synthesiser().lock);
    return !session.isStopped && session.textCnt == number;
}

i16 sampleOf(const Text &text, u32 index)
{
    // At 16,000 Hz a byte lasts 800 samples: index 1700 is sample 100 of byte 2. An 'A', 65,
    // sounds at 200 + 10 * 5 = 250 Hz.
    const u32 samplesPerByte = text.rate / bytesPerSecond;
    const u32 hertz = board::speechTone(text.bytes[index / samplesPerByte]);
    const double turns = double(hertz) * (index % samplesPerByte) / text.rate;
    return std::lround(text.amplitude * std::sin(2 * std::numbers::pi * turns));
}

// Runs on the session's thread and falls silent as soon as the session is stopped or gets another
// text, in which case no event marks the end.
void speak(const Session &session, const Text &text, u32 number)
{
    auto tell = [&](u32 event, void *data, u32 length) {
        // speaks has released the lock by the time the event runs, so the callback may itself
        // write to the session or stop it.
        if (speaks(session, number))
            session.event(event, 0, 0, 0, data, length);
    };
    tell(TTS_EVENT_BEGIN, nullptr, 0);
    const u32 count = text.bytes.size() * (text.rate / bytesPerSecond);
    // Due times add up from this start instead of from each delivery, so small delays do not
    // accumulate.
    double dueUs = board::nowUs();
    for (u32 first = 0; first < count && speaks(session, number); first += deliverySamples) {
        i16 samples[deliverySamples];
        const u32 length = std::min(count - first, deliverySamples);
        for (u32 i = 0; i < length; i++)
            samples[i] = sampleOf(text, first + i);
        {
            std::lock_guard guard(synthesiser().lock);
            // 2000 samples at 16,000 Hz last 125 ms, at speed 10 only 12.5 ms. The speed is read
            // for each delivery, so a change works in the middle of a text.
            dueUs += length * 1e6 / text.rate / synthesiser().speed;
        }
        // The wait also ends when the text is no longer wanted; tell then drops the samples and
        // the loop stops.
        board::waitFor(-1, [&] { return board::nowUs() >= dueUs || !speaks(session, number); });
        tell(TTS_EVENT_AUDIO, samples, length * sizeof(i16));
    }
    tell(TTS_EVENT_DONE, nullptr, 0);
}

void run(std::shared_ptr<Session> session)
{
    // Starts at 0 like textCnt, so the thread sleeps until the first text is written.
    for (u32 spoken = 0;;) {
        const bool isCalled = board::waitFor(-1, [&] { return !speaks(*session, spoken); });
        Text text;
        {
            std::lock_guard guard(synthesiser().lock);
            if (!isCalled || session->isStopped)
                return;
            // Copied under the lock, since WriteData can replace the session's text while this one
            // is spoken. Of several texts written in the meantime only the newest is spoken.
            text = session->text;
            spoken = session->textCnt;
        }
        speak(*session, text, spoken);
    }
}

} // namespace

void board::setSynthesisSpeed(double factor)
{
    std::lock_guard guard(synthesiser().lock);
    synthesiser().speed = factor;
}

std::vector<std::string> board::writtenTexts()
{
    std::lock_guard guard(synthesiser().lock);
    return synthesiser().texts;
}

std::string board::lastSynthesisJson()
{
    std::lock_guard guard(synthesiser().lock);
    return synthesiser().json;
}

void *StartBiz(const char *json, TTS_EVENT event, void *, i32 *error)
{
    *error = failure;
    // A value from noteCall takes the place of the work and becomes the error; no session is made.
    if (auto ordered = board::noteCall("StartBiz")) {
        *error = *ordered;
        return nullptr;
    }
    std::lock_guard guard(synthesiser().lock);
    if (!json || json[0] != '{' || synthesiser().sessions.size() == sessionMax)
        return nullptr;
    // The parentheses set the counters and isStopped to zero, on which run relies.
    auto session = std::make_shared<Session>();
    session->number = ++synthesiser().sessionCnt;
    session->event = event;
    synthesiser().sessions.push_back(session);
    // The thread shares ownership, so the session lives on after StopBiz has taken it from the
    // list.
    std::thread([session] { run(session); }).detach();
    *error = 0;
    return reinterpret_cast<void *>(session->number);
}

i32 WriteData(void *handle, const char *text, u32 length, const char *json)
{
    if (auto ordered = board::noteCall("WriteData"))
        return *ordered;
    {
        std::lock_guard guard(synthesiser().lock);
        const auto session = findSession(handle);
        const u32 rate = readNumber(json, "\"sample_rate\": ");
        // Checked before anything changes: after a refused write the session goes on with its old
        // text.
        if (!session || length == 0 || length > TTS_TEXT_MAX || (rate != 8000 && rate != 16000))
            return failure;
        // Volume 100 gives an amplitude of 8000; without a volume the text is spoken as silence.
        session->text = {{text, length}, rate, 80.0 * readNumber(json, "\"volume\": ")};
        // Changes under the same lock as the text, so run never sees a new number with an old
        // text.
        session->textCnt++;
        synthesiser().texts.emplace_back(text, length);
        synthesiser().json = json;
    }
    // Called after the lock is released, because the conditions of the waiting threads take it
    // themselves.
    board::wakeWaits();
    return 0;
}

i32 StopBiz(void *handle)
{
    if (auto ordered = board::noteCall("StopBiz"))
        return *ordered;
    {
        std::lock_guard guard(synthesiser().lock);
        const auto session = findSession(handle);
        if (!session)
            return failure;
        // The thread looks at this flag and not at the list; the removal makes room for another
        // session.
        session->isStopped = true;
        std::erase(synthesiser().sessions, session);
    }
    board::wakeWaits();
    return 0;
}
