// The faces that analysis has found come out of both pools, where the pictures show them, and
// ordinary players still find nothing but the pictures.
#include "board/capture/control.h"
#include "dsp/face.h"
#include "face/dfr_buffer.h"
#include "pack/metadata/private_block.h"
#include "pack/metadata/vca_unpack.h"
#include "tests/encode/encoder_host.h"

namespace {

// A private block and the time of the picture it follows. The block's payload points into the pool
// and is not copied, so a Packet is good only as long as the pool's memory.
struct Packet {
    u32 pictureTime; // of the video before it, 90 kHz; only in RTP
    VCA_PRIV_BLOCK block;
};

/** The private blocks among the RTP packets of a pool. */
std::vector<Packet> blocksOfRtp(std::span<const u8> packets)
{
    constexpr u32 headerSize = 16, privateType = 112;
    u32 pictureTime = 0;
    std::vector<Packet> found;
    // A rest too short for both headers and some payload ends the walk.
    while (packets.size() > headerSize + PRIV_HEAD_SIZE) {
        // Four bytes precede the RTP header. The last two hold the length of the whole packet,
        // these four included, low byte first: 0x34 0x12 is 0x1234. The fields of RTP have their
        // high byte first, with the payload type at 5 and the time from 8.
        const u32 length = packets[2] | packets[3] << 8;
        const u32 type = packets[headerSize + 1];
        const u32 time = packets[8] << 24 | packets[9] << 16 | packets[10] << 8 | packets[11];
        const u32 head = headerSize + PRIV_HEAD_SIZE;
        // The mask takes off RTP's marker bit. Any other payload type counts as video here, so its
        // time is kept for the blocks that follow.
        if ((packets[5] & 0x7F) != privateType)
            pictureTime = time;
        else if (type == PRIV_BLOCK_IVS || type == PRIV_BLOCK_POS)
            found.push_back({pictureTime, {type, packets.data() + head, length - head, time}});
        packets = packets.subspan(length);
    }
    return found;
}

/** The same of a program stream. */
std::vector<Packet> blocksOfProgramStream(std::span<const u8> stream)
{
    constexpr u8 startCode[] = {0, 0, 1, 0xBD};
    std::vector<Packet> found;
    auto at = std::ranges::search(stream, startCode).begin();
    while (at != stream.end()) {
        const u8 *packet = &*at;
        // The length field counts from behind itself, hence the 6. Byte 8 tells how many optional
        // header bytes follow the first 9. With a field of 80 and 5 optional bytes the packet has
        // 86 bytes, and its private head begins at 14.
        const u32 length = 6 + (packet[4] << 8 | packet[5]);
        const u32 head = 9 + packet[8] + PRIV_HEAD_SIZE;
        found.push_back({0, {packet[9U + packet[8] + 1], packet + head, length - head, 0}});
        // The search goes on behind the packet, so that payload bytes which look like a start code
        // are not taken for one.
        at = std::search(at + length, stream.end(), std::begin(startCode), std::end(startCode));
    }
    return found;
}

/** Starts the visible camera's main stream with the packets, and stops it after some frames. */
void stream(EncoderHost &host, u32 frames, u32 resolution = ENCODER_RES_720X1280)
{
    ENCODER_PARAM param = {};
    param.resolution = resolution;
    EXPECT_EQ(host.configure(0, MAIN_STREAM_CHN, param), 0);
    VENC_PRIV_PRM priv = {};
    priv.type = VENC_PRIV_PACKETS;
    priv.value = 1;
    // Sent before the start, so that the first picture has its packets too; a test counts on two
    // for each picture.
    EXPECT_EQ(host.send(HOST_CMD_SET_ENCODE_PRIV_PARAM, 0, priv), 0);
    EXPECT_EQ(host.send(HOST_CMD_START_ENCODE, 0), 0);
    EXPECT_TRUE(host.waitForFrames(0, MAIN_STREAM_CHN, frames));
    // With the stream stopped, the counter and both pools can be read and compared at rest.
    EXPECT_EQ(host.send(HOST_CMD_STOP_ENCODE, 0), 0);
}

/** The faces that the last packets show. */
std::unique_ptr<PRIV_PROCESS_OUT> unpack(const std::vector<Packet> &packets)
{
    constexpr u32 chan = 3;
    EXPECT_EQ(Vca_vencUnPackInit(chan), 0);
    for (const Packet &packet : packets)
        EXPECT_EQ(Vca_vencUnPackData(chan, &packet.block), 0);
    auto shown = std::make_unique<PRIV_PROCESS_OUT>();
    EXPECT_EQ(Vca_vencDecGetResult(chan, shown.get()), 0);
    return shown;
}

// Puts faces where the analysis leaves its results, so that a test can choose them freely. The
// rectangles are fractions of the picture, and there must be room for them in faceList.rects, as
// the copy checks no limit.
void publishFaces(const std::vector<NORM_RECT> &rects)
{
    DFR_DRV &drv = *Dfr_drvGetDrvInfo();
    std::lock_guard guard(drv.faceLock);
    // All but the rectangles is cleared, which is why the text expected for these faces shows
    // zeros for angles and likeness.
    drv.faceList = {};
    drv.faceList.faceNum = static_cast<u32>(rects.size());
    std::ranges::copy(rects, drv.faceList.rects);
    drv.runStatus = DFR_RUN_ALL;
}

} // namespace

TEST(FacePackets, TellInBothPoolsWhereTheFacesAre)
{
    const std::vector<NORM_RECT> faces = {{0.5, 0.25, 0.125, 0.1}, {0.1, 0.7, 0.2, 0.3}};
    EncoderHost host(108, 5);
    publishFaces(faces);
    stream(host, 4);

    // Players, and the pool's own count, see the pictures only.
    const u32 count = host.frameCount(0, MAIN_STREAM_CHN);
    test::StreamReader &reader = test::streamReader();
    EXPECT_EQ(host.pictures(0, MAIN_STREAM_CHN).size(), count);
    const std::span<const u8> recorded = host.recorded(0, MAIN_STREAM_CHN);
    EXPECT_EQ(reader.decode(reader.readProgramStream(recorded), VIDEO_ENC_TYPE_H264).size(), count);

    const std::vector<Packet> live = blocksOfRtp(host.live(0, MAIN_STREAM_CHN));
    const std::vector<Packet> stored = blocksOfProgramStream(recorded);
    // Two private packets for each picture: one block with the rectangles and one with the text.
    ASSERT_EQ(live.size(), 2 * count);
    ASSERT_EQ(stored.size(), 2 * count);
    for (const std::vector<Packet> &packets : {live, stored}) {
        const auto shown = unpack(packets);
        ASSERT_EQ(shown->faceNum, faces.size());
        for (u32 i = 0; i < faces.size(); i++) {
            // One pixel of the 720 x 1280 picture is allowed for rounding.
            EXPECT_NEAR(shown->face[i].rect.x, faces[i].x, 1.0F / 720);
            EXPECT_NEAR(shown->face[i].rect.y, faces[i].y, 1.0F / 1280);
            EXPECT_NEAR(shown->face[i].rect.w, faces[i].w, 1.0F / 720);
            EXPECT_NEAR(shown->face[i].rect.h, faces[i].h, 1.0F / 1280);
            EXPECT_EQ(shown->face[i].color, 0xFFF74FU);
            const std::string text = shown->face[i].text;
            // Found at 0 means that the text begins so. What follows pts: differs from run to run
            // and is left out.
            EXPECT_EQ(text.find(";pitch:0.0 yaw:0.0;roll:0.0 eyedis:0.0;luma:0 similar:0.0;ret:Ok "
                                "pts:"),
                      0U)
                << text;
        }
    }

    // Both blocks carry the time of their picture, which comes before them.
    u64 firstTime = 0;
    // The blocks come in pairs: the one at i has the rectangles, the one behind it the text.
    for (u32 i = 0; i < live.size(); i += 2) {
        const VCA_PRIV_BLOCK &block = live[i + 1].block;
        EXPECT_EQ(live[i].block.timeStamp, live[i].pictureTime);
        EXPECT_EQ(block.timeStamp, live[i].pictureTime);
        POS_TEXT texts[POS_LINES];
        ASSERT_EQ(block.length, sizeof(POS_HEADER) + faces.size() * sizeof(texts));
        POS_HEADER header;
        memcpy(&header, block.payload, sizeof(header));
        EXPECT_EQ(header.textNum, faces.size() * POS_LINES);
        EXPECT_EQ(header.checkSum, 0x54584554U + 1 + 1 + 8 + 12 + 24 + 720 + 1280 + 560);
        // Only the lines of the first face are copied; those of the second come after them.
        memcpy(texts, block.payload + sizeof(POS_HEADER), sizeof(texts));
        u64 time = 0;
        ASSERT_EQ(sscanf(texts[3].text, "ret:Ok pts:%llums", &time), 1);
        if (i == 0)
            firstTime = time;
        // The text has milliseconds and the block 90 kHz ticks, so pictures 200 ms apart differ by
        // 18000. Differences are compared because the two clocks need not start at the same value.
        EXPECT_EQ(90 * (time - firstTime), block.timeStamp - live[0].pictureTime);
        for (u32 line = 0; line < POS_LINES; line++) {
            // Positions are in thousandths of the picture. The first face begins at 0.5 and 0.25,
            // so its lines stand at x 500 and at y 250, 270, 290 and so on.
            EXPECT_EQ(texts[line].x, 500U);
            EXPECT_EQ(texts[line].y, 250 + 20 * line);
        }
    }
}

struct View {
    u32 board;
    u32 resolution;
    board::FaceTile face;
    std::optional<VENC_ROI_RECT> region = {};
};

// GoogleTest finds this through the namespace of View and uses it to show the parameter instead of
// its raw bytes.
void PrintTo(const View &view, std::ostream *out)
{
    *out << view.board << (view.region ? " region" : "") << " 0x" << std::hex << view.resolution;
}

class FacePacketsIn : public testing::TestWithParam<View> {};

TEST_P(FacePacketsIn, ShowTheVisitorWhereThePictureDoes)
{
    const View &view = GetParam();
    EncoderHost host(view.board, 5);
    board::setFaces({view.face});
    DfrFdStartParam start = {};
    start.runStatus = DFR_RUN_ALL;
    ASSERT_EQ(host.send(HOST_CMD_DFR_FACE_DETECT, 0, start), 0);
    // The stream starts after the first result, so that there is a face to tell of from its first
    // pictures.
    host.waitFor(STREAM_ELEMENT_FD_RESULT);
    if (view.region) { // it is for all streams
        ENCODER_PARAM param = {};
        param.resolution = view.resolution;
        for (u32 chan : {MAIN_STREAM_CHN, SUB_STREAM_CHN, THIRD_STREAM_CHN})
            ASSERT_EQ(host.configure(0, chan, param), 0);
        ASSERT_EQ(host.send(HOST_CMD_SET_ENCODE_REGION, 0, *view.region), 0);
    }
    stream(host, 3, view.resolution);

    // The last picture is the measure, since unpack() likewise gives the faces of the last
    // packets.
    test::DecodedPicture last = host.pictures(0, MAIN_STREAM_CHN).back();
    // The face is searched for in the decoded picture itself, so the expected place already
    // includes whatever cut and scaling the stream has. The test needs no numbers for each view.
    const auto seen = board::findFaces({last.luma.data(), last.width, last.height, last.width, 1});
    ASSERT_EQ(seen.size(), 1U);
    for (const std::vector<Packet> &packets :
         {blocksOfRtp(host.live(0, MAIN_STREAM_CHN)),
          blocksOfProgramStream(host.recorded(0, MAIN_STREAM_CHN))}) {
        const auto shown = unpack(packets);
        ASSERT_EQ(shown->faceNum, 1U);
        const NORM_RECT &rect = shown->face[0].rect;
        EXPECT_NEAR(rect.x, seen[0].rect.x, 0.01);
        EXPECT_NEAR(rect.y, seen[0].rect.y, 0.01);
        EXPECT_NEAR(rect.w, seen[0].rect.w, 0.01);
        EXPECT_NEAR(rect.h, seen[0].rect.h, 0.01);
    }
}

constexpr board::FaceTile upper = {.x = 300, .y = 500, .size = 320, .identity = 4711};
// 300 lower than the other. The 1280X720 stream of board 108 shows only a band of the camera's
// height, and the face has to lie within it.
constexpr board::FaceTile middle = {.x = 300, .y = 800, .size = 320, .identity = 4711};

INSTANTIATE_TEST_SUITE_P(
    Streams, FacePacketsIn,
    testing::Values(View{108, ENCODER_RES_720X1280, upper}, View{108, ENCODER_RES_640X480, middle},
                    View{108, ENCODER_RES_1280X720, middle}, View{103, ENCODER_RES_1280X720, upper},
                    View{131, ENCODER_RES_1280X720, upper, VENC_ROI_RECT{1, 0.1, 0.4, 0.5, 0.5}}));

TEST(FacePackets, LeaveOutFacesThatAreNotInThePicture)
{
    EncoderHost host(108, 5);
    // Above the part that the stream shows, across its edge, and not measured.
    publishFaces({{0.4, 0.1, 0.2, 0.1}, {0.4, 0.3, 0.2, 0.1}, {}});
    stream(host, 1, ENCODER_RES_1280X720);
    const auto shown = unpack(blocksOfRtp(host.live(0, MAIN_STREAM_CHN)));
    // The stream shows the heights from 0.35 to 0.65. The first face ends at 0.2, above that, and
    // the third has no size, so the second alone is left.
    ASSERT_EQ(shown->faceNum, 1U);
    EXPECT_EQ(shown->face[0].rect.y, 0);
    // The second face reaches from 0.3 to 0.4 and is cut at 0.35, so it starts at 0 in the stream.
    // The remaining 0.05 of a band 0.3 high is about 0.167.
    EXPECT_NEAR(shown->face[0].rect.h, (0.4 - 0.35) / 0.3, 0.01);
}
