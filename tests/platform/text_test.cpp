// Words of debug commands, and name fields.
#include "platform/text.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

// Checks the splitting of a command into words and the copying of text into fixed name fields,
// where both must stay within the room they get and leave an end mark.
TEST(Text, SplitsAtRunsOfDelimitersWithinTheTable)
{
    struct Case {
        std::string text;
        const char *delimiters;
        std::vector<std::string> words;
    };
    const Case cases[] = {
        {"log4j:level 2", ":", {"log4j", "level 2"}},
        {"::a::", ":", {"a"}},
        {"::", ":", {}},
        {"", " ", {}},
        {"a b c d e f", " ", {"a", "b", "c"}}, // the table's last entry is for the end mark
    };
    for (const Case &one : cases) {
        std::string text = one.text;
        std::array<char *, 4> words;
        // Fills the table with non-null pointers, so that a null behind the last word can only
        // come from splitWords. Four entries hold three words at most, which is why "a b c d e f"
        // gives three.
        words.fill(text.data());
        ASSERT_EQ(dsp::splitWords(text.data(), one.delimiters, words), i32(one.words.size()));
        for (u32 i = 0; i < one.words.size(); i++)
            EXPECT_EQ(words[i], one.words[i]);
        EXPECT_EQ(words[one.words.size()], nullptr);
    }
    char *words[2];
    EXPECT_EQ(SAL_strtok(nullptr, ":", words), -1);
}

TEST(Text, NameFieldsAreCutAndEnded)
{
    char name[4];
    dsp::copyText(name, "abcdef");
    EXPECT_STREQ(name, "abc");
    dsp::copyText(name, "x");
    EXPECT_STREQ(name, "x");
}

} // namespace
