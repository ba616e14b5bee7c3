// Red-black tree whose nodes lie in the records themselves. Left and right are mirror images, so
// everything is written once, for a side and the side opposite.
#include "platform/rbtree.h"

#include <initializer_list>

namespace {

constexpr uintptr_t blackBit = 1;

enum Side { Left, Right };

Side opposite(Side side)
{
    return side == Left ? Right : Left;
}

rb_node *&child(rb_node *node, Side side)
{
    return side == Left ? node->rb_left : node->rb_right;
}

Side sideOf(const rb_node *node, const rb_node *parent)
{
    return parent->rb_left == node ? Left : Right;
}

rb_node *parentOf(const rb_node *node)
{
    return reinterpret_cast<rb_node *>(node->parentColour & ~blackBit);
}

void setParent(rb_node *node, rb_node *parent)
{
    node->parentColour = reinterpret_cast<uintptr_t>(parent) | (node->parentColour & blackBit);
}

bool isRed(const rb_node *node) // a missing child is black
{
    return node && !(node->parentColour & blackBit);
}

void setRed(rb_node *node)
{
    node->parentColour &= ~blackBit;
}

void setBlack(rb_node *node)
{
    node->parentColour |= blackBit;
}

/** Lets whatever points down to `old` point to `node`. */
void replaceBelow(rb_node *parent, rb_node *old, rb_node *node, rb_root *root)
{
    if (parent)
        child(parent, sideOf(old, parent)) = node;
    else
        root->rb_node = node;
}

/** Turns a subtree towards a side: the child opposite becomes the top and is returned. */
rb_node *rotate(rb_node *top, Side side, rb_root *root, RB_AUGMENT_ROTATE augmentRotate)
{
    rb_node *newTop = child(top, opposite(side));
    rb_node *inner = child(newTop, side);
    rb_node *parent = parentOf(top);
    replaceBelow(parent, top, newTop, root);
    setParent(newTop, parent);
    child(newTop, side) = top;
    setParent(top, newTop);
    child(top, opposite(side)) = inner;
    if (inner)
        setParent(inner, top);
    augmentRotate(top, newTop);
    return newTop;
}

void augmentNothing(rb_node *, rb_node *)
{
}

rb_node *outermost(rb_node *node, Side side)
{
    while (node && child(node, side))
        node = child(node, side);
    return node;
}

/** The neighbour of a node in the order of the keys. */
rb_node *neighbour(const rb_node *start, Side side)
{
    auto *node = const_cast<rb_node *>(start);
    if (parentOf(node) == node) // in no tree
        return nullptr;
    if (child(node, side))
        return outermost(child(node, side), opposite(side));
    rb_node *parent = parentOf(node);
    while (parent && child(parent, side) == node) {
        node = parent;
        parent = parentOf(node);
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

void rb_link_node(rb_node *node, rb_node *parent, rb_node **link)
{
    *node = {reinterpret_cast<uintptr_t>(parent), nullptr, nullptr};
    *link = node;
}

void rb_insert_color(rb_node *node, rb_root *root)
{
    __rb_insert_augmented(node, root, augmentNothing);
}

void __rb_insert_augmented(rb_node *node, rb_root *root, RB_AUGMENT_ROTATE augmentRotate)
{
    rb_node *parent = parentOf(node);
    while (isRed(parent)) {
        rb_node *top = parentOf(parent); // a red node is never the root
        const Side side = sideOf(parent, top);
        rb_node *uncle = child(top, opposite(side));
        if (isRed(uncle)) {
            setBlack(parent);
            setBlack(uncle);
            setRed(top);
            node = top;
            parent = parentOf(node);
            continue;
        }
        if (sideOf(node, parent) != side)
            parent = rotate(parent, side, root, augmentRotate);
        setBlack(parent);
        setRed(top);
        rotate(top, opposite(side), root, augmentRotate);
        return;
    }
    if (!parent)
        setBlack(node);
}

void rb_erase(rb_node *node, rb_root *root)
{
    if (node->rb_left && node->rb_right) {
        // The next node takes its place and colour, and leaves a gap with one child at most.
        rb_node *next = outermost(node->rb_right, Left);
        rb_node *gapParent = parentOf(next) == node ? next : parentOf(next);
        rb_node *gapChild = next->rb_right;
        const bool wasRed = isRed(next);
        if (gapParent != next) {
            gapParent->rb_left = gapChild;
            next->rb_right = node->rb_right;
            setParent(next->rb_right, next);
        }
        next->rb_left = node->rb_left;
        setParent(next->rb_left, next);
        replaceBelow(parentOf(node), node, next, root);
        next->parentColour = node->parentColour;
        if (gapChild) { // red below a black node
            setParent(gapChild, gapParent);
            setBlack(gapChild);
        } else if (!wasRed) {
            __rb_erase_color(gapParent, root, augmentNothing);
        }
        return;
    }
    rb_node *parent = parentOf(node);
    rb_node *onlyChild = node->rb_left ? node->rb_left : node->rb_right;
    replaceBelow(parent, node, onlyChild, root);
    if (onlyChild)
        onlyChild->parentColour = node->parentColour;
    else if (!isRed(node) && parent)
        __rb_erase_color(parent, root, augmentNothing);
}

void __rb_erase_color(rb_node *parent, rb_root *root, RB_AUGMENT_ROTATE augmentRotate)
{
    // The subtree at `node`, at first an empty place, has one black node too few. Its sibling is
    // never missing.
    rb_node *node = nullptr;
    while (parent) {
        const Side side = sideOf(node, parent);
        rb_node *sibling = child(parent, opposite(side));
        if (isRed(sibling)) {
            setBlack(sibling);
            setRed(parent);
            rotate(parent, side, root, augmentRotate);
            sibling = child(parent, opposite(side));
        }
        if (!isRed(sibling->rb_left) && !isRed(sibling->rb_right)) {
            setRed(sibling);
            if (isRed(parent)) {
                setBlack(parent);
                return;
            }
            node = parent;
            parent = parentOf(node);
            continue;
        }
        if (!isRed(child(sibling, opposite(side))))
            sibling = rotate(sibling, opposite(side), root, augmentRotate);
        // The sibling comes to the top with the parent's colour, between two black nodes.
        if (isRed(parent))
            setRed(sibling);
        else
            setBlack(sibling);
        setBlack(parent);
        setBlack(child(sibling, opposite(side)));
        rotate(parent, side, root, augmentRotate);
        return;
    }
}

rb_node *rb_first(const rb_root *root)
{
    return outermost(root->rb_node, Left);
}

rb_node *rb_last(const rb_root *root)
{
    return outermost(root->rb_node, Right);
}

rb_node *rb_next(const rb_node *node)
{
    return neighbour(node, Right);
}

rb_node *rb_prev(const rb_node *node)
{
    return neighbour(node, Left);
}

void rb_replace_node(rb_node *victim, rb_node *newNode, rb_root *root)
{
    *newNode = *victim;
    replaceBelow(parentOf(victim), victim, newNode, root);
    for (rb_node *below : {newNode->rb_left, newNode->rb_right})
        if (below)
            setParent(below, newNode);
}

rb_node *rb_first_postorder(const rb_root *root)
{
    return firstLeaf(root->rb_node);
}

rb_node *rb_next_postorder(const rb_node *node)
{
    rb_node *parent = parentOf(node);
    if (parent && parent->rb_left == node && parent->rb_right)
        return firstLeaf(parent->rb_right);
    return parent;
}
