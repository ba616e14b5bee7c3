// What stands before the board from the start of a run.
#include "board/device/scene_file.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "board/capture/control.h"
#include "board/capture/scene.h"
#include "board/device/control.h"
#include "board/video/codec.h"

namespace {

// Gives each test a scene file of its own and points BOARD_SCENE at it. The text has to be written
// before board::hardware() is called, which is what reads it.
class SceneFile : public testing::Test {
protected:
    SceneFile()
    {
        // mkstemp creates the file and puts its real name into path_. The descriptor is closed at
        // once because write() opens the file by name.
        close(mkstemp(path_));
        setenv("BOARD_SCENE", path_, 1);
    }
    ~SceneFile() override { unlink(path_); }

    // Replaces the old text. The stream ends with the statement, so the text is in the file before
    // the next call reads it.
    void write(const std::string &text) { std::ofstream(path_) << text; }

private:
    // An array and not a pointer to a literal, because mkstemp overwrites the X characters.
    char path_[32] = "/tmp/scene-XXXXXX";
};

struct Seen {
    std::vector<board::FoundFace> faces;
    std::vector<board::FoundCode> codes;
};

// Paints the scene into a picture and searches that, so the tests see what a reader of the
// camera's picture would. Both searches use the luma plane alone.
Seen lookAtScene()
{
    constexpr u32 width = 1920, height = 1080;
    std::vector<u8> nv12(width * height * 3 / 2);
    board::Picture picture = board::pictureOver(nv12.data(), width, height);
    board::paintScene(picture, 0, 0, {0, false});
    return {board::findFaces(picture.planes[0]), board::codecs().findCodes(picture.planes[0])};
}

} // namespace

TEST_F(SceneFile, StandsBeforeTheBoardUntilATestChangesIt)
{
    write("# a comment\n\nface 380 380 320 4711\nface 1400 300 200 2\n"
          "code  HELLO  WORLD\nwords 0 3\npanel out\n");
    board::hardware();
    // Emptied after the first reading; if the file were read again, the checks below would find
    // nothing.
    write(""); // read once
    auto [faces, codes] = lookAtScene();
    ASSERT_EQ(faces.size(), 2U);
    // The face from the second line comes first, so the search does not follow the order of the
    // file.
    EXPECT_EQ(faces[0].identity, 2);
    EXPECT_EQ(faces[1].identity, 4711);
    EXPECT_TRUE(faces[1].isLive);
    ASSERT_EQ(codes.size(), 1U);
    // Spaces before the text are dropped and those within it are kept.
    EXPECT_EQ(codes[0].text, "HELLO  WORLD");
    EXPECT_EQ(board::sceneFile().words, std::vector<u32>({0, 3}));
    EXPECT_EQ(board::sceneFile().panelFolder, "out");
    board::setFaces({});
    board::setCode({});
    Seen afterwards = lookAtScene();
    EXPECT_TRUE(afterwards.faces.empty());
    EXPECT_TRUE(afterwards.codes.empty());
}

TEST_F(SceneFile, MistakesEndTheProcess)
{
    // The identities 0 and 65536 lie just outside the accepted range; other lines have too few
    // values, too many, or the wrong kind.
    for (const char *line : {"fase 1 1 100 5", "face 1 1 100", "face 1 1 100 5 6", "face 1 1 100 0",
                             "face 1 1 100 65536", "face -1 1 100 5", "face 1 1 100 x", "code",
                             "words", "words 17", "panel "}) {
        write(std::string("# first\n") + line);
        // The call runs in a child process, so the test itself survives and can go on to the next
        // line.
        EXPECT_DEATH(board::hardware(), std::string("line 2 is wrong: ") + line);
    }
    setenv("BOARD_SCENE", "/tmp/no/such.scene", 1);
    EXPECT_DEATH(board::hardware(), "/tmp/no/such.scene does not open");
}
