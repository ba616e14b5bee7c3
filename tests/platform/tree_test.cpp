// Both red-black trees: the rules that keep them balanced, after many changes.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "platform/heap.h"
#include "platform/unused/int_tree.h"
#include "platform/unused/rbtree.h"

namespace {

// Tests two separate red-black trees: one with nodes embedded in the caller's records, and one
// that allocates nodes for integer keys. After each insertion and deletion a blackHeight()
// overload walks the whole tree and returns -1 if a rule is broken, so a failure shows at the step
// that caused it. Further tests cover walking, replacing a node, deleting from trees that were
// never balanced, and returning memory. Random keys come from a generator with its default seed,
// so each run repeats the same sequence.
struct Record {
    rb_node node;
    u32 key;
};

// The cast holds only while node is the first member of Record, so that both share one address.
Record *recordOf(rb_node *node)
{
    return reinterpret_cast<Record *>(node);
}

// Walks down to an empty link and keeps the address of that pointer, so the root and a child are
// filled the same way. Equal keys go right. Linking has to come before colouring, which repairs
// the tree from the new node upwards.
void add(rb_root &root, Record &record)
{
    rb_node **link = &root.rb_node;
    rb_node *parent = nullptr;
    while (*link) {
        parent = *link;
        link = record.key < recordOf(parent)->key ? &parent->rb_left : &parent->rb_right;
    }
    rb_link_node(&record.node, parent, link);
    rb_insert_color(&record.node, &root);
}

/** The number of black nodes on each way down, or -1 where a rule is broken. */
i32 blackHeight(const rb_node *node, bool isParentRed = false)
{
    if (!node)
        return 0;
    // The lowest bit of parentColour is the colour, 1 for black.
    const bool isRed = !(node->parentColour & 1);
    i32 left = blackHeight(node->rb_left, isRed);
    i32 right = blackHeight(node->rb_right, isRed);
    // A -1 from below travels up: if one side has it the heights differ, and if both do, left < 0
    // catches it. A red node adds nothing to the height, a black one adds 1.
    return (isRed && isParentRed) || left != right || left < 0 ? -1 : left + !isRed;
}

// Same count for the allocated tree, but stricter: it also compares each parent pointer with the
// node it was reached from, and a red root breaks the rules here, while the other overload lets
// one pass.
i32 blackHeight(const RBTreeNode *node, const RBTreeNode *parent = nullptr)
{
    if (!node)
        return 0;
    const bool isRed = node->colour == RB_RED;
    const bool isGood = node->parent == parent && !(isRed && (!parent || parent->colour == RB_RED));
    i32 left = blackHeight(node->left, node);
    i32 right = blackHeight(node->right, node);
    return !isGood || left != right || left < 0 ? -1 : left + !isRed;
}

TEST(Tree, StaysBalancedAndSorted)
{
    std::minstd_rand random;
    std::vector<Record> records(300);
    rb_root root = {};
    EXPECT_EQ(rb_first(&root), nullptr);
    EXPECT_EQ(rb_first_postorder(&root), nullptr);
    for (Record &record : records) {
        record.key = random() % 1000;
        add(root, record);
        ASSERT_GT(blackHeight(root.rb_node), 0);
    }
    std::vector<Record *> order;
    // Pointers into records stay valid because the vector is never resized after this.
    for (Record &record : records)
        order.push_back(&record);
    std::shuffle(order.begin(), order.end(), random);

    while (!order.empty()) {
        u32 forwards = 0;
        for (rb_node *node = rb_first(&root); node; node = rb_next(node), forwards++)
            if (rb_node *next = rb_next(node)) {
                // Equal is allowed, since 300 draws below 1000 may repeat a key.
                ASSERT_LE(recordOf(node)->key, recordOf(next)->key);
                ASSERT_EQ(rb_prev(next), node);
            }
        ASSERT_EQ(forwards, order.size());
        rb_erase(&order.back()->node, &root);
        order.pop_back();
        // Zero is allowed here, unlike after an insertion, because the last erase leaves an empty
        // tree.
        ASSERT_GE(blackHeight(root.rb_node), 0);
    }
    EXPECT_EQ(root.rb_node, nullptr);
}

TEST(Tree, WalksChildrenFirstAndReplacesInPlace)
{
    std::vector<Record> records(20);
    rb_root root = {};
    for (u32 i = 0; i < records.size(); i++) {
        records[i].key = i;
        add(root, records[i]);
    }
    Record other = {{}, 7};
    // other takes over the place, links and colour of record 7 without rebalancing, so it must
    // carry the same key to keep the order. The neighbours 6 and 8 have to lead to it from both
    // sides.
    rb_replace_node(&records[7].node, &other.node, &root);
    EXPECT_EQ(recordOf(rb_next(&records[6].node)), &other);
    EXPECT_EQ(recordOf(rb_prev(&records[8].node)), &other);

    std::vector<const rb_node *> seen;
    for (rb_node *node = rb_first_postorder(&root); node; node = rb_next_postorder(node)) {
        // A child must already be in seen when its parent comes up, the order needed for freeing a
        // tree node by node.
        for (const rb_node *child : {node->rb_left, node->rb_right})
            EXPECT_TRUE(!child || std::find(seen.begin(), seen.end(), child) != seen.end());
        seen.push_back(node);
    }
    EXPECT_EQ(seen.size(), records.size());
}

TEST(IntTree, StaysBalancedAndGivesItsMemoryBack)
{
    std::minstd_rand random;
    std::vector<i32> keys;
    RBTreeNode *root = nullptr;
    for (u32 i = 0; i < 300; i++) {
        keys.push_back(random() % 1000);
        root = inserRB(root, keys.back(), nullptr);
        ASSERT_GT(blackHeight(root), 0);
    }
    // The keys lie between 0 and 999, so 1000 is absent and the tree must stay as it is.
    EXPECT_EQ(Delete(root, 1000, root), root);
    std::shuffle(keys.begin(), keys.end(), random);
    for (i32 key : keys) {
        // The root can change with each deletion, so the result has to be kept. A key drawn twice
        // is also in keys twice, and each call may remove just one of its nodes.
        root = Delete(root, key, root);
        ASSERT_GE(blackHeight(root), 0);
    }
    EXPECT_EQ(root, nullptr);
    // The nodes are counted by the library's heap, so 0 means that each one was freed.
    EXPECT_EQ(SAL_memTotalLen(), 0U);
}

// Appends the keys in order, left side first, so a valid search tree gives a sorted list.
void readKeys(const RBTreeNode *node, std::vector<i32> &keys)
{
    if (!node)
        return;
    readKeys(node->left, keys);
    keys.push_back(node->key);
    readKeys(node->right, keys);
}

TEST(IntTree, DeletesNoMoreThanTheKeyFromATreeOutOfBalance)
{
    std::minstd_rand random;
    for (bool isSometimesBalanced : {false, true}) {
        std::vector<i32> keys(200);
        RBTreeNode *root = nullptr;
        for (i32 &key : keys) {
            key = random() % 1000;
            // The condition groups as (isSometimesBalanced && random() % 2) ? inserRB : insert.
            // The first pass thus uses plain insert throughout, and the second mixes both, leaving
            // colours and heights that a deletion can't rely on.
            auto add = isSometimesBalanced && random() % 2 ? inserRB : insert;
            root = add(root, key, nullptr);
        }
        while (!keys.empty()) {
            root = Delete(root, keys.back(), root);
            keys.pop_back();
            std::vector<i32> left, expected = keys;
            readKeys(root, left);
            std::ranges::sort(expected);
            // Comparing sorted lists shows at once a lost key, a key too many and a broken order.
            ASSERT_EQ(left, expected);
        }
        EXPECT_EQ(SAL_memTotalLen(), 0U);
    }
}

TEST(IntTree, ExercisesPrintTheirTrees)
{
    testing::internal::CaptureStdout();
    rbtreeInserTest();
    rbtreeDeleteTest();
    std::string text = testing::internal::GetCapturedStdout();
    // With 0 as black and 1 as red, the ways from 8 through 4 and through 12 both pass two black
    // nodes, and 2 hangs below 4 as a red leaf.
    const std::string first = "***:  \n8 color: 0\n4 color: 0 parent:8\n2 color: 1 parent:4\n"
                              "12 color: 0 parent:8\n***2.2.1.2.1";
    EXPECT_NE(text.find(first), std::string::npos) << text;
    EXPECT_NE(text.find("***:  \n10 color: 0\n8 color: 1 parent:10\n12 color: 1 parent:10\n"),
              std::string::npos);
}

} // namespace
