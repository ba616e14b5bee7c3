// The balancing of red-black trees, for both trees of this folder. Left and right are mirror
// images, so everything is written once, for a side and the side opposite.
#pragma once

namespace dsp {

enum class Side { Left, Right };

constexpr Side opposite(Side side)
{
    return side == Side::Left ? Side::Right : Side::Left;
}

/**
 * Links reads and writes a tree's nodes: child(node, side), parentOf(node), setParent(node,
 * parent), isRed(node), which is false for a missing child, and setRed(node, isRed).
 */
template <typename Node, typename Links>
class RedBlackTree {
public:
    /** Is told the old and the new top after each rotation. */
    using OnRotate = void (*)(Node *oldTop, Node *newTop);

    /** The root changes with the tree. */
    explicit RedBlackTree(
        Node *&root, OnRotate onRotate = [](Node *, Node *) {})
        : root_(root), onRotate_(onRotate)
    {
    }

    /** Lets whatever points down to `old` point to `node`. */
    void replace(const Node *old, Node *node)
    {
        if (Node *parent = Links::parentOf(old))
            Links::child(parent, sideOf(old, parent)) = node;
        else
            root_ = node;
    }

    /** Turns a subtree towards a side: the child opposite becomes the top and is returned. */
    Node *rotate(Node *top, Side side)
    {
        Node *newTop = Links::child(top, opposite(side));
        Node *inner = Links::child(newTop, side);
        replace(top, newTop);
        Links::setParent(newTop, Links::parentOf(top));
        Links::child(newTop, side) = top;
        Links::setParent(top, newTop);
        Links::child(top, opposite(side)) = inner;
        if (inner)
            Links::setParent(inner, top);
        onRotate_(top, newTop);
        return newTop;
    }

    /** Balances again after a red leaf has been linked. */
    void balanceInsertion(Node *node)
    {
        Node *parent = Links::parentOf(node);
        while (Links::isRed(parent) && Links::parentOf(parent)) {
            Node *top = Links::parentOf(parent);
            const Side side = sideOf(parent, top);
            Node *uncle = Links::child(top, opposite(side));
            if (Links::isRed(uncle)) {
                Links::setRed(parent, false);
                Links::setRed(uncle, false);
                Links::setRed(top, true);
                node = top;
                parent = Links::parentOf(node);
                continue;
            }
            if (sideOf(node, parent) != side)
                parent = rotate(parent, side);
            Links::setRed(parent, false);
            Links::setRed(top, true);
            rotate(top, opposite(side));
            return;
        }
        if (!parent)
            Links::setRed(node, false);
    }

    /** Balances again after a black leaf below `parent` has been taken out. */
    void balanceRemoval(Node *parent)
    {
        // The subtree at `node`, at first an empty place, has one black node too few.
        Node *node = nullptr;
        while (parent) {
            const Side side = sideOf(node, parent);
            Node *sibling = Links::child(parent, opposite(side));
            if (Links::isRed(sibling)) {
                Links::setRed(sibling, false);
                Links::setRed(parent, true);
                rotate(parent, side);
                sibling = Links::child(parent, opposite(side));
            }
            if (!sibling) // only in a tree that was not balanced all along
                return;
            Node *&outer = Links::child(sibling, opposite(side));
            if (!Links::isRed(outer) && !Links::isRed(Links::child(sibling, side))) {
                Links::setRed(sibling, true);
                if (Links::isRed(parent)) {
                    Links::setRed(parent, false);
                    return;
                }
                node = parent;
                parent = Links::parentOf(node);
                continue;
            }
            if (!Links::isRed(outer))
                sibling = rotate(sibling, opposite(side));
            // The sibling comes to the top with the parent's colour, between two black nodes.
            Links::setRed(sibling, Links::isRed(parent));
            Links::setRed(parent, false);
            Links::setRed(Links::child(sibling, opposite(side)), false);
            rotate(parent, side);
            return;
        }
    }

private:
    static Side sideOf(const Node *node, Node *parent)
    {
        return Links::child(parent, Side::Left) == node ? Side::Left : Side::Right;
    }

    Node *&root_;
    OnRotate onRotate_;
};

} // namespace dsp
