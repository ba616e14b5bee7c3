// A small red-black tree of integers.
#include "platform/unused/int_tree.h"

#include <cstdio>

#include "platform/heap.h"
#include "platform/unused/red_black.h"

using dsp::Side;

RBTreeNode *RBTreeEndNode;

namespace {

struct Links {
    static RBTreeNode *&child(RBTreeNode *node, Side side)
    {
        return side == Side::Left ? node->left : node->right;
    }

    static RBTreeNode *parentOf(const RBTreeNode *node) { return node->parent; }
    static void setParent(RBTreeNode *node, RBTreeNode *parent) { node->parent = parent; }
    static bool isRed(const RBTreeNode *node) { return node && node->colour == RB_RED; }

    static void setRed(RBTreeNode *node, bool isRed) { node->colour = isRed ? RB_RED : RB_BLACK; }
};

using Tree = dsp::RedBlackTree<RBTreeNode, Links>;

void release(RBTreeNode *node)
{
    if (!node)
        return;
    release(node->left);
    release(node->right);
    if (RBTreeEndNode == node)
        RBTreeEndNode = nullptr;
    SAL_allocMemFree(node);
}

struct Colouring {
    i32 key;
    i32 colour;
};

struct Exercise {
    const char *number;
    i32 keys[12]; // up to the first 0
    i32 deletedKey = 0;
    Colouring colouring[3] = {};
};

constexpr Exercise insertions[] = {
    {"2.2.1.1", {8, 4, 12, 2}},  {"2.2.1.2.1", {8, 4, 12, 2, 1}}, {"2.2.1.2.2", {8, 4, 12, 2, 3}},
    {"2.2.2.1", {8, 4, 12, 20}}, {"2.2.2.2.1", {8, 12, 10}},      {"2.2.2.2.2", {8, 12, 20}},
};

constexpr Exercise deletions[] = {
    {"1.1", {8, 4}, 4},
    {"1.2.1.1.1", {8, 4, 12, 14}, 4},
    {"1.2.1.1.2", {8, 4, 12, 10}, 4},
    {"1.2.1.1.3", {8, 4, 12, 10, 14}, 4},
    {"1.2.1.1.4", {8, 4, 12, 10, 14}, 10, {{12, RB_RED}, {10, RB_BLACK}, {14, RB_BLACK}}},
    {"1.2.1.2.1", {8, 4, 12, 10, 14}, 4, {{12, RB_RED}, {10, RB_BLACK}, {14, RB_BLACK}}},
    {"1.2.2.1.1", {8, 4, 12, 3}, 12},
    {"1.2.2.1.1", {8, 4, 12, 5}, 12},
    {"1.2.2.1.3", {8, 4, 12, 1, 5}, 12},
    {"1.2.2.1.4", {8, 4, 12, 1, 5}, 5},
    {"1.2.2.1.4", {8, 4, 12, 1, 5}, 12, {{4, RB_RED}, {1, RB_BLACK}, {5, RB_BLACK}}},
    {"2", {8, 4, 12, 3}, 4},
    {"3", {8, 2, 14, 1, 5, 12, 10, 28, 20, 40, 22}, 20},
};

RBTreeNode *find(RBTreeNode *node, i32 key)
{
    while (node && node->key != key)
        node = key < node->key ? node->left : node->right;
    return node;
}

void run(const Exercise &exercise)
{
    RBTreeNode *root = nullptr;
    for (const i32 *key = exercise.keys; *key != 0; key++)
        root = inserRB(root, *key, nullptr);
    for (const Colouring &colouring : exercise.colouring)
        if (RBTreeNode *node = find(root, colouring.key))
            node->colour = colouring.colour;
    if (exercise.deletedKey != 0)
        root = Delete(root, exercise.deletedKey, root);
    // "test case", then "pre-order", for terminals with GBK text
    printf("***%s \xB2\xE2\xCA\xD4\xD3\xC3\xC0\xFD \xCF\xC8\xD0\xF2***:  \n", exercise.number);
    preOrderTraverse(root);
    release(root);
}

} // namespace

RBTreeNode *getNode(i32 key, RBTreeNode *parent)
{
    auto *node = dsp::allocRecord<RBTreeNode>("sal");
    if (!node)
        printf("SAL_memAlloc error ");
    else
        *node = {key, parent ? RB_RED : RB_BLACK, parent, nullptr, nullptr};
    RBTreeEndNode = node;
    return node;
}

RBTreeNode *insert(RBTreeNode *root, i32 key, RBTreeNode *parent)
{
    if (!root)
        return getNode(key, parent);
    RBTreeNode *&below = key < root->key ? root->left : root->right;
    below = insert(below, key, root);
    return root;
}

RBTreeNode *inserRB(RBTreeNode *root, i32 key, RBTreeNode *parent)
{
    root = insert(root, key, parent);
    return RBTreeEndNode ? rebalance3(RBTreeEndNode, root) : root;
}

RBTreeNode *rebalance3(RBTreeNode *node, RBTreeNode *root)
{
    Tree(root).balanceInsertion(node);
    return root;
}

RBTreeNode *Delete(RBTreeNode *start, i32 key, RBTreeNode *root)
{
    RBTreeNode *node = find(start, key);
    if (!node)
        return root;
    // Of two children, the next larger key moves up, and its old node goes.
    if (node->left && node->right) {
        RBTreeNode *next = FindMin(node->right);
        node->key = next->key;
        node = next;
    }
    RBTreeNode *below = node->left ? node->left : node->right;
    Tree tree(root);
    tree.replace(node, below);
    if (below) { // red in a balanced tree: with the node's colour it fills its place
        below->parent = node->parent;
        below->colour = node->colour;
    } else if (!Links::isRed(node)) {
        tree.balanceRemoval(node->parent);
    }
    node->left = node->right = nullptr;
    release(node);
    return root;
}

RBTreeNode *left_rotation(RBTreeNode *node)
{
    return Tree(node).rotate(node, Side::Left);
}

RBTreeNode *right_rotation(RBTreeNode *node)
{
    return Tree(node).rotate(node, Side::Right);
}

RBTreeNode *FindMin(RBTreeNode *node)
{
    while (node->left)
        node = node->left;
    return node;
}

void preOrderTraverse(const RBTreeNode *node)
{
    if (!node)
        return;
    if (node->parent)
        printf("%d color: %d parent:%d\n", node->key, node->colour, node->parent->key);
    else
        printf("%d color: %d\n", node->key, node->colour);
    preOrderTraverse(node->left);
    preOrderTraverse(node->right);
}

i32 rbtreeInserTest()
{
    for (const Exercise &exercise : insertions)
        run(exercise);
    return 0;
}

i32 rbtreeDeleteTest()
{
    for (const Exercise &exercise : deletions)
        run(exercise);
    return 0;
}
