// Messages between processes: packed buffers, local channels, and compressed streams.
#include <gtest/gtest.h>
#include <sys/ipc.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <string>
#include <vector>

#include "board/device/control.h"
#include "dsp/message.h"
#include "platform/unused/ipc.h"
#include "platform/unused/lz77.h"
#include "tests/support/log.h"

namespace {

// Checks four ways of passing data between processes: multipart messages, datagram sockets bound
// to file paths, System V semaphores with shared memory, and an LZ expander. The message tests
// build on one helper that packs a fixed message with a chosen number of attachments. One test
// compares that text with the expected layout, one unpacks it again, and one damages it to see
// each refusal and its log line. The socket and System V tests use paths from board::machinePath,
// and the expander runs through a table of inputs that includes broken ones.
std::string pack(u32 attachments)
{
    std::string json = "{\"a\":1}";
    // Eleven bodies are filled although ten is the highest count the packer accepts, so that
    // pack(11) is refused for its count while each body it names really exists.
    std::array<SAL_CONTENT_BODY, 11> bodies = {};
    std::string data(300, '\0'); // with zeros and line ends
    data[7] = '\r';
    data[8] = '\n';
    for (u32 i = 0; i < bodies.size(); i++) {
        bodies[i].data = data.data();
        // Lengths run 0, 20, 40 up to 200, within the 300 bytes of data. The first attachment is
        // therefore empty, which the "Content-Length: 0" changes further down rely on.
        bodies[i].len = i * 20;
        snprintf(bodies[i].name, sizeof(bodies[i].name), "picture %u", i);
    }
    SAL_CONTENT_DATA message = {0xAB12,     json.data(), u32(json.size()),
                                "settings", attachments, bodies.data()};
    char *buf = nullptr;
    u32 length = 0;
    if (SAL_packageMessage(&message, &buf, &length) != 0)
        return "";
    // The packer puts a zero behind the text that length doesn't count, so buf can also be read as
    // a C string.
    EXPECT_EQ(buf[length], '\0');
    std::string packed(buf, length);
    SAL_releasePackageData(buf);
    return packed;
}

TEST(ContentMessage, LayoutIsMultipart)
{
    // The outer length counts what follows its blank line, closing boundary included: 12 + 56 + 32
    // + 21 + 9 + 12 = 142.
    EXPECT_EQ(pack(0), "Content-Type: multipart/form-data; boundary=boundary\r\n"
                       "Content-Length: 142\r\n\r\n"
                       "--boundary\r\n"
                       "Content-Disposition: form-data; id=ab12; name=settings\r\n"
                       "Content-Type: application/json\r\n"
                       "Content-Length: 7\r\n\r\n"
                       "{\"a\":1}\r\n"
                       "--boundary\r\n");
    EXPECT_EQ(pack(11), "");
}

TEST(ContentMessage, ComesBackAsItWasPacked)
{
    for (u32 count : {0U, 1U, 10U}) {
        // The unpacker has to pass over blanks in front of the first header.
        std::string packed = "   " + pack(count);
        SAL_CONTENT_DATA *message = nullptr;
        ASSERT_EQ(SAL_unpackageMessage(packed.data(), packed.size(), &message), 0);
        EXPECT_EQ(message->id, 0xAB12U);
        EXPECT_STREQ(message->name, "settings");
        EXPECT_STREQ(message->jsonData, "{\"a\":1}");
        EXPECT_EQ(message->jsonLen, 7U);
        ASSERT_EQ(message->bodyCnt, count);
        // The attachment pointer is null exactly when the count is 0.
        EXPECT_EQ(message->contentBodyData == nullptr, count == 0);
        if (count == 10) {
            const SAL_CONTENT_BODY &last = message->contentBodyData[9];
            EXPECT_STREQ(last.name, "picture 9");
            ASSERT_EQ(last.len, 180U);
            // Compared by length, because a string comparison would stop at the first zero. The
            // literal has the line end at bytes 7 and 8, where pack() put it: neither zeros nor
            // line ends in the data may cut an attachment short.
            EXPECT_EQ(memcmp(last.data, "\0\0\0\0\0\0\0\r\n\0", 10), 0);
        }
        SAL_releaseMessage(message);
    }
}

TEST(ContentMessage, PacksNoNameThatCouldNotBeRead)
{
    // Packs a message with the given name on the message itself or on its attachment, and returns
    // the packer's result. memcpy brings no terminator along, so a name ends only where the zeroed
    // field still has a zero behind it.
    auto packNamed = [](bool isAttachment, const std::string &name) {
        char json[] = "{}";
        SAL_CONTENT_BODY body = {json, 2, ""};
        SAL_CONTENT_DATA message = {1, json, 2, "", 1, &body};
        memcpy(isAttachment ? body.name : message.name, name.data(), name.size());
        // Starts as null so that the release below gets a defined pointer after a refusal too.
        char *packed = nullptr;
        u32 length = 0;
        i32 result = SAL_packageMessage(&message, &packed, &length);
        SAL_releasePackageData(packed);
        return result;
    };
    for (bool isAttachment : {false, true}) {
        EXPECT_EQ(packNamed(isAttachment, std::string(127, 'x')), 0);
        EXPECT_EQ(packNamed(isAttachment, std::string(128, 'x')), -1);
        // Headers end at a line break, so a name with one inside would be cut when read back.
        EXPECT_EQ(packNamed(isAttachment, "two\r\nlines"), -1);
    }
}

TEST(ContentMessage, RefusesWhatIsBrokenAndReadsNoFurther)
{
    const std::string good = pack(1);
    auto refuse = [](const std::string &text) {
        // Exactly as long as the text, so that the sanitizer sees every byte behind it.
        std::vector<char> buf(text.begin(), text.end());
        SAL_CONTENT_DATA *message = nullptr;
        EXPECT_EQ(SAL_unpackageMessage(buf.data(), buf.size(), &message), -1) << text;
        // A refusal must leave the caller's pointer null, so there is nothing to release.
        EXPECT_EQ(message, nullptr);
    };
    struct Change {
        // The search runs from the end, so a change hits the attachment's headers or the closing
        // boundary and leaves the first part intact. With id=ab13 the attachment then disagrees
        // with the message's id=ab12.
        const char *from; // its last place
        const char *to;
        const char *reason;
    };
    // The two big lengths fail differently: 4294967290 still fits 32 bits, but adding a position
    // of 6 or more to it would wrap round to a small number, while 99999999999 doesn't fit at all.
    // "--boundary\n\n" keeps the length of the text it replaces, so only the line end is wrong.
    const Change changes[] = {
        {"id=ab12", "id=ab13", "data parse id error!"},
        {"application/octet-stream", "application/json", "data format error!"},
        {"application/octet-stream", "text/plain", "unsupport data type!"},
        {"Content-Length: 0", "Content-Length: 4294967290", "data out of range!"},
        {"Content-Length: 0", "Content-Length: 99999999999", "data format error!"},
        {"--boundary\r\n", "--boundary--\r\n", "data parse error!"},
        {"--boundary\r\n", "--boundary\n\n", "data tail error! --boundary"},
        {"--boundary\r\nContent-D", "--other\r\nContent-D", "boundary error!"},
    };
    for (const Change &change : changes) {
        std::string text = good;
        text.replace(text.rfind(change.from), strlen(change.from), change.to);
        // Two rows expect "data format error!", so the mere presence of the line proves nothing;
        // the count has to grow during this row.
        const u32 before = test::logged(change.reason);
        refuse(text);
        EXPECT_GT(test::logged(change.reason), before) << change.reason << "\n" << text;
    }
    // Last, since they repeat lines until these are left out.
    for (u32 length = 1; length < good.size(); length += 5)
        refuse(good.substr(0, length));
}

TEST(Ipc, DatagramsCarryTheirSender)
{
    const std::string here = board::machinePath("/home/app/here");
    const std::string there = board::machinePath("/home/app/there");
    i32 receiver = -1;
    i32 sender = -1;
    ASSERT_EQ(SAL_socketOpen(&receiver, here.c_str()), 0);
    EXPECT_EQ(SAL_socketClose(receiver), 0);
    ASSERT_EQ(SAL_socketOpen(&receiver, here.c_str()), 0); // its old file is still there
    ASSERT_EQ(SAL_socketOpen(&sender, there.c_str()), 0);
    ASSERT_EQ(SAL_socketSend(sender, here.c_str(), "hello", 5), 0);

    char text[16] = "";
    char from[109];
    // Goes in as the room in text, 16, and comes back as the bytes received, 5.
    u32 length = sizeof(text);
    EXPECT_EQ(SAL_socketRecv(receiver, text, &length, from), 0);
    EXPECT_EQ(length, 5U);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(from, there);

    // A Unix socket address on Linux has 108 bytes for its path, so 109 characters can't fit. The
    // next send has a path that fits but no socket behind it.
    EXPECT_EQ(SAL_socketSend(sender, std::string(109, 'x').c_str(), "x", 1), -1);
    EXPECT_EQ(SAL_socketSend(sender, (here + "x").c_str(), "x", 1), -1);
    // Two sends have failed by now, yet the line is logged once: one of the refusals ends without
    // it.
    EXPECT_EQ(test::logged("send to"), 1U);
    EXPECT_EQ(SAL_socketClose(-1), -1);
}

TEST(Ipc, SemaphoresAndSharedMemory)
{
    const std::string path = board::machinePath("/home/app/key");
    // One key serves both kinds of object, since System V looks up semaphores and shared memory
    // separately.
    const key_t key = SAL_shmMakeKey(path.c_str(), 1);
    ASSERT_NE(key, -1);
    i32 semaphores = SAL_semCreate(key, 1, IPC_CREAT | IPC_EXCL | 0600);
    if (semaphores < 0)
        GTEST_SKIP() << "no System V objects here";
    // IPC_EXCL makes creation fail when the key already has a semaphore set.
    EXPECT_EQ(SAL_semCreate(key, 1, IPC_CREAT | IPC_EXCL | 0600), -1);
    // A value of 1 gives the following P something to take; V then puts it back.
    EXPECT_EQ(SAL_semSetValue(semaphores, 1), 0);
    EXPECT_EQ(SAL_semP(semaphores), 0);
    EXPECT_EQ(SAL_semV(semaphores), 0);
    EXPECT_EQ(SAL_semGetValue(semaphores), 0);
    EXPECT_EQ(SAL_semDel(semaphores), 0);
    // The id is no longer valid once the set is deleted.
    EXPECT_EQ(SAL_semP(semaphores), -1);

    i32 id = -1;
    // Without SAL_SHM_CREATE the call only looks for an existing segment, and there is none yet.
    EXPECT_EQ(SAL_shmCreate(key, 4096, 0, &id), nullptr);
    auto *first = static_cast<char *>(SAL_shmCreate(key, 4096, SAL_SHM_CREATE, &id));
    ASSERT_NE(first, nullptr);
    // A second attachment of the same segment: what is written through first must show here, and
    // each attachment needs its own detach.
    auto *second = static_cast<char *>(SAL_shmCreate(key, 4096, 0, &id));
    strcpy(first, "shared");
    EXPECT_STREQ(second, "shared");
    EXPECT_EQ(SAL_shmDetach(first), 0);
    EXPECT_EQ(SAL_shmDetach(second), 0);
    EXPECT_EQ(SAL_shmDelete(id), 0);
}

TEST(Lz77, ExpandsUpToTheFirstBrokenCopy)
{
    struct Case {
        std::vector<u8> in;
        std::string out;
    };
    // The first byte of an input is its marker and other bytes stand for themselves. A marker
    // followed by 0 is the marker as a literal; otherwise a length and a distance back follow. {0,
    // 'a', 'b', 0, 5, 2, '!'} writes "ab", copies 5 bytes from 2 back, reading bytes the copy
    // itself has just written, and gives "abababa!". Numbers come in groups of seven bits, high
    // group first, with the top bit meaning that more follow: 0x80, 3 is 3, and 0x81, 0 is 128.
    const Case cases[] = {
        {{}, ""},
        {{0}, ""},
        {{0, 'A', 'B', 'C'}, "ABC"},
        {{'M', 'M', 0, 'x'}, "Mx"},
        {{0, 'X', 0, 4, 1}, "XXXXX"},
        {{0, 'a', 'b', 0, 5, 2, '!'}, "abababa!"},
        {{0, 'a', 0, 0x80, 3, 1}, "aaaa"},   // a number of two groups
        {{0, 'a', 0, 3, 2, 'b'}, "a"},       // from before the beginning
        {{0, 'a', 0, 3, 0, 'b'}, "a"},       // from nowhere
        {{0, 'a', 0, 3}, "a"},               // ends in a copy
        {{0, 'a', 0, 0x83}, "a"},            // ends in a number
        {{0, 'a', 0, 0x81, 0, 1, 'b'}, "a"}, // longer than the output
        {{0, 'a', 0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1, 1}, "a"},
    };
    for (const Case &one : cases) {
        // Sixteen bytes hold each good result, yet are too few for the copy of 128.
        std::vector<u8> out(16);
        u32 count = dsp::expandLz(one.in, out);
        EXPECT_EQ(std::string(out.begin(), out.begin() + count), one.out);
    }
    u8 out[8];
    EXPECT_EQ(LZ_Uncompress(cases[4].in.data(), out, 5), 5U);
}

} // namespace
