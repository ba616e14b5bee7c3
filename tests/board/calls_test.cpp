// The record of calls that other tests rely on.
#include <gtest/gtest.h>

#include "board/device/calls.h"
#include "board/device/control.h"

TEST(BoardCalls, KeepsArgumentsAndServesOrderedFailures)
{
    u32 record[] = {7, 8};
    board::failNext("unit_push", 1, -5);
    EXPECT_EQ(board::noteCall("unit_push", record), -5);
    EXPECT_EQ(board::noteCall("unit_push", record), std::nullopt);
    EXPECT_EQ(board::countCall("unit_poll"), std::nullopt);

    // Both pushes are kept, the one that failed as ordered too; countCall raises the count without
    // adding a record.
    ASSERT_EQ(board::calls().size(), 2U);
    // word() takes a byte offset: 4 is the second word.
    EXPECT_EQ(board::calls("unit_push")[0].word(4), 8U);
    EXPECT_EQ(board::callCount("unit_poll"), 1U);
}
