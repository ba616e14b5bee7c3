// Metadata streams come back from their readers, and nothing that a reader gets makes it leave its
// buffers: all of them have exactly the length that is needed, so the sanitizer sees every step.
#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "pack/analysis_result.h"
#include "pack/metadata/any_data.h"
#include "pack/metadata/events.h"
#include "pack/metadata/face_blocks.h"
#include "pack/metadata/file_headers.h"
#include "pack/metadata/rules.h"

namespace {

using Bytes = std::vector<u8>;

// The seed is fixed, so a run of the whole program draws the same data as the run before. The
// tests of this file share one sequence: a draw that is added, dropped or moved changes the data
// of whatever comes after it.
std::minstd_rand generator(17);

// Gives 0 to `limit - 1`. The limit must not be 0, as the remainder would divide by it.
u32 random(u32 limit)
{
    return generator() % limit;
}

// Room and used length both become the vector's size. The result only points into the vector, so
// it has to be made anew once the vector holds another stream. Width and height stay 0: a reader
// that needs the picture's size has to find it in the stream.
IVS_PARAM over(Bytes &bytes)
{
    const u32 size = static_cast<u32>(bytes.size());
    return {0, 0, bytes.data(), size, size};
}

/** What a writer makes of a record, in a buffer without a byte to spare. */
template <typename Record>
Bytes write(u32 (*writer)(const Record *, IVS_PARAM *), const Record &record, u16 width = 1280,
            u16 height = 720)
{
    // The first pass offers no room at all, just an address that is not null. The writer has to
    // refuse with `IVS_ERR_LENGTH` and still leave the needed length in `dataLength`, which
    // becomes the exact room of the second pass.
    u8 first;
    IVS_PARAM measured = {width, height, &first, 0, 0};
    const u32 status = writer(&record, &measured);
    Bytes stream(measured.dataLength);
    // A record that needs no bytes is no error: nothing lacked room, so the status must be
    // `IVS_OK`.
    if (stream.empty()) {
        EXPECT_EQ(status, IVS_OK);
        return stream;
    }
    EXPECT_EQ(status, IVS_ERR_LENGTH);
    IVS_PARAM param = {width, height, stream.data(), measured.dataLength, 0};
    EXPECT_EQ(writer(&record, &param), IVS_OK);
    EXPECT_EQ(param.dataLength, stream.size());
    return stream;
}

/** Of a picture of 1280 x 720: whole pixels, which come back as they are. */
VCA_TARGET randomTarget(bool hasAttr)
{
    VCA_TARGET target = {};
    // Bits 15 to 23 stay clear. `expectSame` wants the id back exactly, so wider ids would ask
    // more of the streams than these tests do.
    target.id = random(256) << 24 | random(0x8000);
    target.type = static_cast<u8>(random(16));
    target.alarmFlag = static_cast<u8>(random(2));
    // Both ends can come up: 1280 / 1280 gives 1. Place and size are drawn apart, so a box may
    // reach beyond the picture's edge, as with x = 1 and w = 1.
    target.rect = {static_cast<float>(random(1281)) / 1280, static_cast<float>(random(721)) / 720,
                   static_cast<float>(random(1281)) / 1280, static_cast<float>(random(721)) / 720};
    for (u8 &value : target.attr)
        value = static_cast<u8>(hasAttr ? random(256) : 0);
    return target;
}

// Places may come back up to one pixel off, 1 / 1280 across and 1 / 720 down, with a hundredth
// more for float rounding. The limits fit only streams written with the default size of `write`.
void expectSame(const VCA_TARGET &read, const VCA_TARGET &written)
{
    EXPECT_EQ(read.id, written.id);
    EXPECT_EQ(read.type, written.type);
    EXPECT_EQ(read.alarmFlag, written.alarmFlag);
    EXPECT_TRUE(std::ranges::equal(read.attr, written.attr));
    EXPECT_NEAR(read.rect.x, written.rect.x, 1.01F / 1280);
    EXPECT_NEAR(read.rect.y, written.rect.y, 1.01F / 720);
    EXPECT_NEAR(read.rect.w, written.rect.w, 1.01F / 1280);
    EXPECT_NEAR(read.rect.h, written.rect.h, 1.01F / 720);
}

TEST(MetadataStream, OneTargetHasTheseBytes)
{
    // The round trips further down would miss a change made alike in writer and reader; fixed
    // bytes do not. In pixels of 640 x 480 the box is 160, 240, 80, 120.
    VCA_TARGET target = {
        0xB5001234, 4, 1, {0xDB, 0xAA, 0xBB, 0xCC, 0, 0}, {0.25, 0.5, 0.125, 0.25}};
    const Bytes stream = write(IVS_META_DATA_to_system_com, IVS_META_DATA{0, 1, &target}, 640, 480);
    EXPECT_EQ(stream, (Bytes{0xFF, 0xFF, 0x23, 0x25, 0,    0,    0,    0,    0,    0,    1,    0x81,
                             0x82, 0x80, 0x81, 0xE0, 0x80, 0x4B, 0x52, 0x46, 0x80, 0x28, 0x40, 0x78,
                             0x81, 0x44, 0x0F, 0x3B, 0x75, 0x57, 0x79, 0x80, 0,    0,    0xFF, 2}));
    // A list without targets still makes a stream of 16 bytes, and its null pointer must not be
    // followed. The time 0x01020304 lies in it with the highest byte first.
    EXPECT_EQ(write(IVS_META_DATA_to_system_com, IVS_META_DATA{0x01020304, 0, nullptr}, 640, 480),
              (Bytes{0xFF, 0xFF, 0x23, 0x25, 1, 2, 3, 4, 0, 0, 0, 1, 0x82, 0x80, 0x81, 0xE0}));

    // Places outside of the picture, or of what a code can say.
    target.rect = {-0.5, NAN, 2, 1};
    // 8191 is the largest side that is tried with success; 8192 is refused below. Negative places
    // and NAN have to become 0. The sizes 2 and 1 both end at the last pixel, 8190 of 8191. A
    // limit made of comparisons must mind that each comparison with NAN is false.
    Bytes wide = write(IVS_META_DATA_to_system_com, IVS_META_DATA{0, 1, &target}, 8191, 8191);
    VCA_TARGET read;
    IVS_META_DATA meta = {0, 1, &read};
    const IVS_PARAM param = over(wide);
    EXPECT_EQ(IVS_META_DATA_sys_parse_com(&meta, &param), IVS_OK);
    const float widest = 8190 / 8191.0F;
    EXPECT_TRUE(read.rect.x == 0 && read.rect.y == 0 && read.rect.w == widest &&
                read.rect.h == widest);
    IVS_PARAM tooWide = {8192, 480, wide.data(), 100, 0};
    EXPECT_EQ(IVS_META_DATA_to_system_com(&meta, &tooWide), IVS_ERR_PICTURE_SIZE);
}

TEST(MetadataStream, TargetListsOfEachVersionComeBack)
{
    for (u32 round = 0; round < 300; round++) {
        // `targetNum` goes in as room and comes out as count. The spare element keeps `data()`
        // from being null when the room is 0.
        const u32 room = random(40);
        std::vector<VCA_TARGET> read(room + 1);
        IVS_META_DATA meta = {0, room, read.data()};

        std::vector<VCA_TARGET> targets(random(IVS_TARGET_MAX + 5) + 1);
        std::ranges::generate(targets, [] { return randomTarget(true); });
        const u32 count = static_cast<u32>(targets.size());
        Bytes stream =
            write(IVS_META_DATA_to_system_com, IVS_META_DATA{round, count, targets.data()});
        IVS_PARAM param = over(stream);
        ASSERT_EQ(IVS_META_DATA_sys_parse_com(&meta, &param), IVS_OK);
        EXPECT_EQ(meta.time, round);
        // Too little room cuts the list, but too many targets for the format empty it. Room 10 and
        // 12 targets give 10; `IVS_TARGET_MAX + 1` targets give 0, whatever the room.
        EXPECT_EQ(meta.targetNum, count > IVS_TARGET_MAX ? 0 : std::min(room, count));
        for (u32 i = 0; i < meta.targetNum; i++)
            expectSame(read[i], targets[i]);

        for (bool isLong : {false, true}) {
            IVS_META_DATA_ARRAY list = {};
            const u32 most = isLong ? IVS_TARGET_MAX : 30;
            // Counts go up to one more than the form's own limit, so 31 for the short form.
            list.targetNum = static_cast<u8>(random(most + 2));
            std::ranges::generate(list.targets, [] { return randomTarget(false); });
            stream = write(isLong ? IVS_META_DATA_to_system_v2 : IVS_META_DATA_to_system, list);
            // The two forms differ at their limits. A long list of `IVS_TARGET_MAX + 1` is cut to
            // `IVS_TARGET_MAX` and comes back, whereas a short one that still counts more than 30
            // after this cut comes back empty.
            const u32 written = std::min<u32>(list.targetNum, IVS_TARGET_MAX);
            const u32 expected = written > most ? 0 : written;
            param = over(stream);
            // The last parse has put its count here. Without the reset that count would be taken
            // for the room.
            meta.targetNum = room;
            ASSERT_EQ(IVS_META_DATA_sys_parse_com(&meta, &param), IVS_OK);
            EXPECT_EQ(meta.time, IVS_UNTIMED);
            ASSERT_EQ(meta.targetNum, std::min(room, expected));
            for (u32 i = 0; i < meta.targetNum; i++)
                expectSame(read[i], list.targets[i]);

            // The form's own reader fills a record with a fixed array, so here the whole list is
            // expected and `room` plays no part.
            IVS_META_DATA_ARRAY again = {};
            ASSERT_EQ(
                (isLong ? IVS_META_DATA_sys_parse_v2 : IVS_META_DATA_sys_parse)(&again, &param),
                IVS_OK);
            ASSERT_EQ(again.targetNum, expected);
            for (u32 i = 0; i < expected; i++)
                expectSame(again.targets[i], list.targets[i]);
        }
    }
    // The fourth byte is 0x26, where the known streams have 0x25. The target pointer leads into
    // these eight bytes, so a reader that stored a target before it refused the stream would
    // overwrite its input and run past the end.
    Bytes unknown = {0xFF, 0xFF, 0x23, 0x26, 0, 0, 0, 0};
    IVS_META_DATA meta = {7, 1, reinterpret_cast<VCA_TARGET *>(unknown.data())};
    const IVS_PARAM param = over(unknown);
    EXPECT_EQ(IVS_META_DATA_sys_parse_com(&meta, &param), IVS_NOT_TAKEN);
    EXPECT_EQ(meta.time, 7U);
}

// --- Rules, events, faces ------------------------------------------------------------------------

float fraction()
{
    // Draws one of 32768 steps, with 0 and 1 both among them. The comparisons of regions allow one
    // such step.
    return static_cast<float>(random(32768)) / 32767;
}

IVS_POINT_LIST randomRegion()
{
    IVS_POINT_LIST region = {random(IVS_POINT_MAX + 1), {}};
    for (SAL_VideoPoint &point : std::span(region.points, region.pointNum))
        point = {fraction(), fraction()};
    return region;
}

// The failed assertion leaves just this function and keeps the loop from comparing points that
// were not read. The calling test goes on.
void expectSame(const IVS_POINT_LIST &read, const IVS_POINT_LIST &written)
{
    ASSERT_EQ(read.pointNum, written.pointNum);
    for (u32 i = 0; i < read.pointNum; i++) {
        EXPECT_NEAR(read.points[i].x, written.points[i].x, 1.01F / 32767);
        EXPECT_NEAR(read.points[i].y, written.points[i].y, 1.01F / 32767);
    }
}

IVS_RULE randomRule()
{
    IVS_RULE rule = {};
    rule.enable = 1;
    rule.ruleId = static_cast<u8>(random(256));
    rule.ruleMode = static_cast<u8>(random(4));
    constexpr u32 speed = 0x200, direction = 0x20000, other = 0x8000;
    // The type decides what the parameters hold: four floats as bits for speed, one number in the
    // second word for direction, zeros for the third type.
    rule.ruleType = std::array{speed, direction, other}[random(3)];
    if (rule.ruleType == speed)
        for (u32 i = 0; i < 4; i++)
            rule.param.words[i] = std::bit_cast<u32>(fraction());
    if (rule.ruleType == direction)
        rule.param.words[1] = random(0x8000);
    rule.region = randomRegion();
    return rule;
}

void expectSame(const IVS_RULE &read, const IVS_RULE &written)
{
    EXPECT_EQ(read.ruleId, written.ruleId);
    EXPECT_EQ(read.ruleMode, written.ruleMode);
    EXPECT_EQ(read.ruleType, written.ruleType);
    EXPECT_EQ(read.param.words[1] >> 8, written.param.words[1] >> 8); // the float is rounded
    expectSame(read.region, written.region);
}

/** A record of each kind that has a dispatcher's type, with data for every reader. */
template <typename List>
void enableSome(List &list, u32 count)
{
    // Slots that are not enabled get data as well and stay between the others, so ids tell the
    // slot: slot 5 has id 6. `eventNum` counts just the enabled ones and has to be 0 on entry.
    for (u32 i = 0; i < count; i++) {
        IVS_EVENT &event = list.events[i];
        event.enable = random(2);
        event.eventId = static_cast<u8>(i + 1);
        event.eventType = 0x200;
        event.words[0] = generator();
        event.words[1] = generator();
        list.eventNum += event.enable;
    }
}

template <typename List>
void expectSameEvents(const List &read, const List &written)
{
    EXPECT_EQ(read.eventNum, written.eventNum);
    // Goes through every slot, not through the first `eventNum`, because an event must come back
    // in the slot it had. What lies in a disabled slot is not compared.
    for (u32 i = 0; i < std::size(read.events); i++) {
        ASSERT_EQ(read.events[i].enable, written.events[i].enable);
        if (!read.events[i].enable)
            continue;
        EXPECT_EQ(read.events[i].eventId, written.events[i].eventId);
        EXPECT_TRUE(std::ranges::equal(read.events[i].words, written.events[i].words));
    }
}

TEST(MetadataStream, RulesAndEventsComeBack)
{
    for (u32 round = 0; round < 100; round++) {
        // Rules of all three forms.
        IVS_RULE_LIST rules = {random(17), {}};
        std::ranges::generate(rules.rules, randomRule);
        IVS_RULE_DATA shortList = {std::min(rules.ruleNum, IVS_RULE_MAX), {}};
        std::copy_n(rules.rules, shortList.ruleNum, shortList.rules);
        IVS_DATA prefixed = {0x101, IVS_DATA_RULES, 16, 0, &rules, 0};
        // One reader has to recognise all three forms. Their order matters below, where a stream
        // is known by its address: the first may hold fewer rules, and the second alone has a
        // time.
        Bytes streams[] = {
            write(IVS_RULE_DATA_to_system, shortList),
            write(IVS_RULE_DATA_to_system_com, IVS_RULE_DATA_COM{9, rules.ruleNum, rules.rules}),
            write(IVS_DATA_to_system, prefixed),
        };
        for (Bytes &stream : streams) {
            std::vector<IVS_RULE> read(rules.ruleNum + 1);
            IVS_RULE_DATA_COM list = {0, rules.ruleNum, read.data()};
            const IVS_PARAM param = over(stream);
            ASSERT_EQ(IVS_RULE_DATA_sys_parse_com(&list, &param), IVS_OK);
            const bool isShort = &stream == streams;
            ASSERT_EQ(list.ruleNum, isShort ? shortList.ruleNum : rules.ruleNum);
            EXPECT_EQ(list.time, &stream == &streams[1] ? 9 : IVS_UNTIMED);
            for (u32 i = 0; i < list.ruleNum; i++)
                expectSame(read[i], rules.rules[i]);
        }

        // Events, alone and behind a prefix.
        IVS_EVENT_LIST few = {}, fewRead = {};
        enableSome(few, IVS_EVENT_MAX);
        if (few.eventNum) {
            Bytes stream = write(IVS_EVENT_LIST_to_system, few);
            const IVS_PARAM param = over(stream);
            ASSERT_EQ(IVS_EVENT_LIST_sys_parse(&fewRead, &param), IVS_OK);
            expectSameEvents(fewRead, few);
        }
        IVS_LONG_EVENT_LIST many = {}, manyRead = {};
        enableSome(many, 64);
        Bytes stream = write(IVS_DATA_to_system, IVS_DATA{0x102, IVS_DATA_EVENTS, 64, 0, &many, 0});
        // The type is left 0 for the reader to find. For the single event further down, the caller
        // names the type.
        IVS_DATA data = {0, 0, 0, 0, &manyRead, 0};
        IVS_PARAM param = over(stream);
        ASSERT_EQ(IVS_DATA_sys_parse(&data, &param), IVS_OK);
        expectSameEvents(manyRead, many);

        // An event with its rule.
        const IVS_RULE rule = randomRule();
        IVS_EVENT_DATA event = {}, eventRead = {};
        // The event takes type and region from a random rule. On reading, its `extra8a` also has
        // to turn up as the `mark` of the surrounding record.
        event.valid = 1;
        event.eventId = static_cast<u8>(random(8));
        event.ruleType = rule.ruleType;
        event.region = rule.region;
        event.extra16 = static_cast<u16>(random(0x8000));
        event.extra8a = static_cast<u8>(random(256));
        event.rect = {fraction(), fraction(), fraction(), fraction()};
        stream = write(IVS_EVENT_DATA_to_system, event);
        data = {0, IVS_DATA_EVENT, 0, 0, &eventRead, 0};
        param = over(stream);
        ASSERT_EQ(IVS_DATA_sys_parse(&data, &param), IVS_OK);
        EXPECT_EQ(data.mark, event.extra8a);
        EXPECT_EQ(eventRead.eventId, event.eventId);
        EXPECT_EQ(eventRead.extra16, event.extra16);
        EXPECT_NEAR(eventRead.rect.h, event.rect.h, 1.01F / 32767);
        expectSame(eventRead.region, event.region);
    }
}

TEST(MetadataStream, FaceBlocksComeBack)
{
    for (u32 length = 0; length < 20; length++) {
        Bytes payload(length + 1), read(length + 1);
        std::ranges::generate(payload, [] { return static_cast<u8>(random(256)); });
        IVS_FACE_IDENTIFICATION face = {
            payload.data(), {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, length};
        Bytes stream = write(IVS_FACE_IDENTIFICATION_to_system, face);
        IVS_PARAM param = over(stream);
        // The same stream is read with full and with half room. A payload of 7 bytes read into 3
        // gives its first 3 bytes and `IVS_OK`, and the 12 info bytes are still complete.
        for (u32 room : {length, length / 2}) {
            IVS_FACE_IDENTIFICATION back = {read.data(), {}, room};
            ASSERT_EQ(IVS_FACE_IDENTIFICATION_sys_parse(&back, &param), IVS_OK);
            EXPECT_EQ(back.payloadLength, room);
            EXPECT_TRUE(std::ranges::equal(back.info, face.info));
            EXPECT_TRUE(std::equal(read.begin(), read.begin() + room, payload.begin()));
        }

        IVS_FACE_DETECT_RULE rule = {}, ruleRead = {};
        rule.enable = 1;
        rule.value32 = generator();
        rule.rectEnable = length % 2;
        // The height is 0 or 1, the ends of the range, which have to come back exactly and not
        // just within a step.
        rule.rect2 = {0, 0, 1, static_cast<float>(length % 2)};
        rule.region = randomRegion();
        stream = write(IVS_FACE_DETECT_RULE_to_system, rule);
        param = over(stream);
        ASSERT_EQ(IVS_FACE_DETECT_RULE_sys_parse(&ruleRead, &param), IVS_OK);
        EXPECT_EQ(ruleRead.value32, rule.value32);
        EXPECT_EQ(ruleRead.rect2.h, rule.rect2.h);
        expectSame(ruleRead.region, rule.region);
    }
}

TEST(MetadataStream, DamagedStreamsStayInTheirBuffers)
{
    std::vector<VCA_TARGET> targets(12);
    std::ranges::generate(targets, [] { return randomTarget(true); });
    IVS_META_DATA_ARRAY list = {12, {}, {}};
    std::ranges::copy(targets, list.targets);
    IVS_RULE_LIST rules = {10, {}};
    std::ranges::generate(rules.rules, randomRule);
    IVS_LONG_EVENT_LIST events = {};
    enableSome(events, 64);
    Bytes payload(30, 1);
    const Bytes streams[] = {
        write(IVS_META_DATA_to_system_com, IVS_META_DATA{0, 12, targets.data()}),
        write(IVS_META_DATA_to_system, list),
        write(IVS_META_DATA_to_system_v2, list),
        write(IVS_DATA_to_system, IVS_DATA{0x101, IVS_DATA_RULES, 64, 0, &rules, 0}),
        write(IVS_DATA_to_system, IVS_DATA{0x101, IVS_DATA_EVENTS, 64, 0, &events, 0}),
        write(IVS_FACE_IDENTIFICATION_to_system, IVS_FACE_IDENTIFICATION{payload.data(), {}, 30}),
    };
    for (u32 round = 0; round < 3000; round++) {
        const Bytes &whole = streams[random(std::size(streams))];
        const u32 length = static_cast<u32>(whole.size());
        // Half of the streams keep their length, the others are cut to at least one byte. An empty
        // one would make the limit 0 in the draw of a position below. The copy has just the
        // remaining length, so one step too far is seen.
        Bytes stream(whole.begin(), whole.begin() + (random(2) ? length : 1 + random(length)));
        for (u32 i = random(4); i > 0; i--)
            stream[random(static_cast<u32>(stream.size()))] = static_cast<u8>(generator());
        const IVS_PARAM param = over(stream);

        // The rooms are smaller than what the undamaged streams hold: 10 of 12 targets, 3 of 10
        // rules, 5 of 30 payload bytes. So cutting to the room is tried along with the damage.
        std::vector<VCA_TARGET> read(10);
        IVS_META_DATA meta = {0, 10, read.data()};
        // The status is left open, as damage may hit a byte that still makes sense. Each stream
        // goes to all readers, those of other kinds included; what counts is that no reader
        // reports more than its room.
        IVS_META_DATA_sys_parse_com(&meta, &param);
        EXPECT_LE(meta.targetNum, 10U);
        std::vector<IVS_RULE> ruleRead(3);
        IVS_RULE_DATA_COM ruleList = {0, 3, ruleRead.data()};
        IVS_RULE_DATA_sys_parse_com(&ruleList, &param);
        EXPECT_LE(ruleList.ruleNum, 3U);
        Bytes payloadRead(5);
        IVS_FACE_IDENTIFICATION face = {payloadRead.data(), {}, 5};
        IVS_FACE_IDENTIFICATION_sys_parse(&face, &param);
        EXPECT_LE(face.payloadLength, 5U);
        for (u16 type = IVS_DATA_TARGETS; type <= IVS_DATA_EVENTS; type++) {
            auto record = std::make_unique<IVS_RULE_LIST>(); // the largest
            IVS_DATA data = {0, type, 0, 0, record.get(), 0};
            IVS_DATA_sys_parse(&data, &param);
        }
    }
    // What was cut off is missed.
    Bytes cut(streams[0].begin(), streams[0].end() - 8);
    // There is room for all 12 targets, so the error can come only from the missing 8 bytes. The
    // reader must not pass off the rest as a shorter list.
    std::vector<VCA_TARGET> read(12);
    IVS_META_DATA meta = {0, 12, read.data()};
    const IVS_PARAM param = over(cut);
    EXPECT_EQ(IVS_META_DATA_sys_parse_com(&meta, &param), IVS_ERR_LENGTH);
}

TEST(MetadataFile, HeadersKeepTheirForm)
{
    // The fill of 0xEE shows which bytes a call has left alone.
    Bytes buffer(48, 0xEE);
    IVS_HDR_PARAM param = {};
    param.value0 = 25;
    param.width = 640;
    param.height = 480;
    param.value8 = 100;
    param.streamType = 0x5001;
    param.subType = 3;
    param.blockType = 0x12345;
    param.blockLength = 0x0A0B0C0D;
    param.blockInfo = 7;
    param.buffer = buffer.data();
    // One byte less than the 40 of the file header. The refusal has to come before the first byte
    // is written.
    param.bufferSize = 39;
    EXPECT_EQ(IVS_ZOR_FILE_HDR_Create(&param), IVS_ERR_COUNT);
    EXPECT_EQ(buffer, Bytes(48, 0xEE));
    param.bufferSize = 48;

    EXPECT_EQ(IVS_ZOR_FILE_HDR_Create(&param), IVS_OK);
    EXPECT_EQ(param.headerLength, 40U);
    EXPECT_EQ(
        Bytes(buffer.begin(), buffer.begin() + 32),
        (Bytes{'4',  'H', 'J',  'Q', 0xFE, 0xB3, 0xD0, 0xD6, 8,    3, 4, 0x20, 0, 0,    0, 0, 1,
               0x10, 2,   0x10, 1,   0x10, 0x10, 0,    0x80, 0x3E, 0, 0, 0x80, 2, 0xE0, 1}));

    // The group header goes over the file header in the same buffer. It counts 48 bytes, yet byte
    // 47 keeps its fill.
    EXPECT_EQ(IVS_ZOR_GROUP_HDR_Create(&param), IVS_OK);
    EXPECT_EQ(param.headerLength, 48U);
    EXPECT_EQ(Bytes(buffer.begin() + 8, buffer.begin() + 20),
              (Bytes{0, 1, 0, 0, 0, 0x10, 0, 0, 3, 0x10, 0, 0}));
    EXPECT_EQ(buffer[47], 0xEE);
    param.value0 = 0;
    EXPECT_EQ(IVS_ZOR_GROUP_HDR_Create(&param), IVS_OK);
    EXPECT_EQ(buffer[9], 0);

    // Just the low 16 bits of the block type are stored, low byte first: 0x12345 gives 0x45, 0x23.
    // The length is stored whole.
    EXPECT_EQ(IVS_ZOR_BLOCK_HDR_Create(&param), IVS_OK);
    EXPECT_EQ(param.headerLength, 20U);
    EXPECT_EQ(Bytes(buffer.begin(), buffer.begin() + 4), (Bytes{0x45, 0x23, 7, 0}));
    EXPECT_EQ(Bytes(buffer.begin() + 16, buffer.begin() + 20), (Bytes{0x0D, 0x0C, 0x0B, 0x0A}));
}

// --- Analysis results ----------------------------------------------------------------------------

TEST(AnalysisResult, FacesComeBeforeMotionBoxes)
{
    auto result = std::make_unique<PRIV_PROCESS_OUT>();
    result->faceNum = 2;
    result->face[1].color = 0x112233;
    result->face[1].alarmFlag = 1;
    result->mdKind = PRIV_KIND_MOTION;
    result->mdColor = 0x00FF00;
    result->mdNum = 30;
    result->mdRect[2].x = 0.5;
    struct {
        u32 room, faces, boxes;
    } cases[] = {{30, 2, 28}, {5, 2, 3}, {1, 1, 0}};
    // Faces take the room first and motion boxes get the rest: 5 places hold 2 faces and 3 of 30
    // boxes, and 1 place holds one face and no box.
    for (auto [room, faces, boxes] : cases) {
        std::vector<VCA_TARGET> targets(room);
        IVS_META_DATA meta = {1, room, targets.data()};
        ASSERT_EQ(Priv_ConvertToVcaTargetList(result.get(), &meta), 0);
        EXPECT_EQ(meta.targetNum, room);

        auto back = std::make_unique<PRIV_PROCESS_OUT>();
        ASSERT_EQ(Priv_ConvertToPrivProcessOut(&meta, back.get()), 0);
        // On the way back motion boxes are entered twice, among the faces with their own kind and
        // in the motion list. Hence 2 faces and 3 boxes make a `faceNum` of 5.
        EXPECT_EQ(back->faceNum, faces + boxes);
        EXPECT_EQ(back->mdNum, boxes);
        for (u32 i = 0; i < back->faceNum; i++)
            EXPECT_EQ(back->face[i].kind, i < faces ? PRIV_KIND_FACE : PRIV_KIND_MOTION);
        EXPECT_EQ(back->face[1].color, faces == 2 ? 0x112233U : 0);
        EXPECT_EQ(back->mdRect[2].x, boxes > 2 ? 0.5F : 0);

        // `back` still has the counts of the last conversion, so an empty list has to reset them.
        meta.targetNum = 0;
        ASSERT_EQ(Priv_ConvertToPrivProcessOut(&meta, back.get()), 0);
        EXPECT_EQ(back->faceNum + back->mdNum, 0U);
    }
    // More than there is room for.
    std::vector<VCA_TARGET> many(100);
    IVS_META_DATA meta = {0, 100, many.data()};
    for (u32 id : {PRIV_KIND_FACE, PRIV_KIND_MOTION}) {
        for (VCA_TARGET &target : many)
            target.id = id;
        ASSERT_EQ(Priv_ConvertToPrivProcessOut(&meta, result.get()), 0);
        EXPECT_EQ(result->faceNum, PRIV_FACE_MAX);
    }
}

TEST(AnalysisResult, StreamsAreCopiedWholeOrNotAtAll)
{
    Bytes source = {1, 2, 3, 4}, small(3), large(5);
    const IVS_PARAM from = {640, 480, source.data(), 4, 4};
    IVS_PARAM to = {1, 1, small.data(), 3, 9};
    EXPECT_EQ(Priv_ConvertToIVSParam(&from, &to), -1);
    // One sum for two fields: the old width 1 and the old length 9 must both have survived the
    // refusal.
    EXPECT_EQ(to.width + to.dataLength, 10U);
    to = {1, 1, large.data(), 5, 0};
    EXPECT_EQ(Priv_ConvertToPrivIVSParam(&from, &to), 0);
    EXPECT_EQ(large, (Bytes{1, 2, 3, 4, 0}));
    EXPECT_EQ(to.width, 640);
    EXPECT_EQ(to.dataLength, 4U);
}

} // namespace
