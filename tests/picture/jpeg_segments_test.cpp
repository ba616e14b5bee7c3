// The header of a JPEG, segment by segment.
#include "picture/jpeg_segments.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using Bytes = std::vector<u8>;

Bytes dataOf(const Bytes &picture, dsp::JpegMarker marker)
{
    const auto data = dsp::findJpegSegment(picture, marker);
    return {data.begin(), data.end()};
}

TEST(JpegSegments, AreFoundByTheirLengths)
{
    // A comment that looks like tables and ends like a marker, bytes that belong to nothing, and
    // coded data like a comment.
    const Bytes picture = {0xFF, 0xD8, 0xFF, 0xFE, 0,    7, 0xFF, 0xDB, 0,    3,    0xFF,
                           0,    0xFF, 0xFF, 0xDB, 0,    4, 1,    2,    0xFF, 0xDA, 0,
                           3,    9,    7,    0xFF, 0xE1, 0, 3,    5,    0,    0xFF, 0xD9};
    EXPECT_TRUE(dsp::isJpeg(picture));
    EXPECT_EQ(dataOf(picture, dsp::jpegTables), (Bytes{1, 2}));
    EXPECT_EQ(dataOf(picture, dsp::jpegScan), (Bytes{9}));
    EXPECT_EQ(dataOf(picture, dsp::jpegExif), Bytes());
}

TEST(JpegSegments, EndWithThePicture)
{
    const Bytes whole = {0xFF, 0xD8, 0xFF, 0xE1, 0, 6, 1, 2, 3, 4};
    for (size_t length = 0; length <= whole.size(); length++) {
        const Bytes cut(whole.begin(), whole.begin() + length);
        std::span<const u8> rest = cut;
        const auto segment = dsp::takeJpegSegment(rest);
        ASSERT_EQ(segment.has_value(), length >= 6) << length;
        if (segment) {
            EXPECT_EQ(segment->data.size(), length - 6);
            EXPECT_EQ(segment->isWhole, length == whole.size());
        }
        EXPECT_FALSE(dsp::takeJpegSegment(rest)) << length;
        EXPECT_EQ(dataOf(cut, dsp::jpegExif).size(), length == whole.size() ? 4U : 0U);
    }
    EXPECT_EQ(dataOf({0xFF, 0xDB, 0, 1, 0xFF, 0xDB, 0, 3, 5}, dsp::jpegTables), (Bytes{5}));
}

} // namespace
