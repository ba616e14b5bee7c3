// Red-black tree whose nodes lie in the records themselves.
#include "platform/unused/rbtree.h"

#include <initializer_list>

#include "platform/unused/red_black.h"

using dsp::opposite;
using dsp::Side;

namespace {

// Nodes hold pointers and so lie at even addresses, which leaves bit 0 of the parent's address
// free for the colour: a black node below 0x1000 holds 0x1001.
constexpr uintptr_t blackBit = 1;

struct Links {
    static rb_node *&child(rb_node *node, Side side)
    {
        return side == Side::Left ? node->rb_left : node->rb_right;
    }

    static rb_node *parentOf(const rb_node *node)
    {
        return reinterpret_cast<rb_node *>(node->parentColour & ~blackBit);
    }

    static void setParent(rb_node *node, rb_node *parent)
    {
        node->parentColour = reinterpret_cast<uintptr_t>(parent) | (node->parentColour & blackBit);
    }

    static bool isRed(const rb_node *node) { return node && !(node->parentColour & blackBit); }

    static void setRed(rb_node *node, bool isRed)
    {
        node->parentColour = (node->parentColour & ~blackBit) | (isRed ? 0 : blackBit);
    }
};

using Tree = dsp::RedBlackTree<rb_node, Links>;

rb_node *outermost(rb_node *node, Side side)
{
    while (node && Links::child(node, side))
        node = Links::child(node, side);
    return node;
}

/** The neighbour of a node in the order of the keys. */
rb_node *neighbour(const rb_node *start, Side side)
{
    auto *node = const_cast<rb_node *>(start);
    // parentOf drops the colour bit, so a node counts as unlinked when its parent field holds its
    // own address.
    if (Links::parentOf(node) == node) // in no tree
        return nullptr;
    if (Links::child(node, side))
        return outermost(Links::child(node, side), opposite(side));
    // With no subtree on that side, the climb goes on as long as it comes from that side. In a
    // tree of 2 above 1 and 3, the one after 1 is 2; from 3 the climb passes 2 and ends at null.
    rb_node *parent = Links::parentOf(node);
    while (parent && Links::child(parent, side) == node) {
        node = parent;
        parent = Links::parentOf(node);
    }
    return parent;
}

/** The first leaf of a subtree: as far down as it goes, to the left where there is a choice. */
rb_node *firstLeaf(rb_node *node)
{
    while (node && (node->rb_left || node->rb_right))
        node = node->rb_left ? node->rb_left : node->rb_right;
    return node;
}

} // namespace

// The bare address leaves the colour bit clear, so the new node is red and no path gains a black
// node.
void rb_link_node(rb_node *node, rb_node *parent, rb_node **link)
{
    *node = {reinterpret_cast<uintptr_t>(parent), nullptr, nullptr};
    *link = node;
}

void rb_insert_color(rb_node *node, rb_root *root)
{
    Tree(root->rb_node).balanceInsertion(node);
}

void __rb_insert_augmented(rb_node *node, rb_root *root, RB_AUGMENT_ROTATE augmentRotate)
{
    Tree(root->rb_node, augmentRotate).balanceInsertion(node);
}

void rb_erase(rb_node *node, rb_root *root)
{
    if (node->rb_left && node->rb_right) {
        // The next node has one child at most: it goes first, and then takes this one's place.
        rb_node *next = rb_next(node);
        // This has to come before the copy: it may rotate and recolour, and rb_replace_node must
        // take over the node's links and colour as they are afterwards.
        rb_erase(next, root);
        rb_replace_node(node, next, root);
        return;
    }
    Tree tree(root->rb_node);
    rb_node *onlyChild = node->rb_left ? node->rb_left : node->rb_right;
    tree.replace(node, onlyChild);
    // In a balanced tree an only child is a red leaf, so taking over the black colour together
    // with the parent keeps the count of black nodes. Without a child, a red node can just go,
    // while a black one leaves its path one short.
    if (onlyChild) // red, below a black node
        onlyChild->parentColour = node->parentColour;
    else if (!Links::isRed(node))
        tree.balanceRemoval(Links::parentOf(node));
}

void __rb_erase_color(rb_node *parent, rb_root *root, RB_AUGMENT_ROTATE augmentRotate)
{
    Tree(root->rb_node, augmentRotate).balanceRemoval(parent);
}

rb_node *rb_first(const rb_root *root)
{
    return outermost(root->rb_node, Side::Left);
}

rb_node *rb_last(const rb_root *root)
{
    return outermost(root->rb_node, Side::Right);
}

rb_node *rb_next(const rb_node *node)
{
    return neighbour(node, Side::Right);
}

rb_node *rb_prev(const rb_node *node)
{
    return neighbour(node, Side::Left);
}

void rb_replace_node(rb_node *victim, rb_node *newNode, rb_root *root)
{
    *newNode = *victim;
    // The place is found through the victim, whose own fields stay as they were; its parent must
    // still point to it.
    Tree(root->rb_node).replace(victim, newNode);
    for (rb_node *below : {newNode->rb_left, newNode->rb_right})
        if (below)
            Links::setParent(below, newNode);
}

rb_node *rb_first_postorder(const rb_root *root)
{
    return firstLeaf(root->rb_node);
}

// Reads the node itself, so fetch the next one before releasing a record. For 2 above 1 and 3 the
// order is 1, 3, 2.
rb_node *rb_next_postorder(const rb_node *node)
{
    rb_node *parent = Links::parentOf(node);
    if (parent && parent->rb_left == node && parent->rb_right)
        return firstLeaf(parent->rb_right);
    return parent;
}
