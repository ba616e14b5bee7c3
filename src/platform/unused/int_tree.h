// A small red-black tree of integers, with two exercises that build fixed trees and print them.
// Insertions share one global: one thread at a time.
#pragma once

#include "dsp/types.h"

constexpr i32 RB_BLACK = 0;
constexpr i32 RB_RED = 1;

struct RBTreeNode {
    i32 key;
    i32 colour;
    RBTreeNode *parent;
    RBTreeNode *left;
    RBTreeNode *right;
};
static_assert(sizeof(RBTreeNode) == 20);

extern "C" {
/** The node created last: the next balancing begins there. */
extern RBTreeNode *RBTreeEndNode;

RBTreeNode *getNode(i32 key, RBTreeNode *parent);

// The functions below answer the tree's root, which may have changed. parent is NULL.
RBTreeNode *insert(RBTreeNode *root, i32 key, RBTreeNode *parent); // without balancing
RBTreeNode *inserRB(RBTreeNode *root, i32 key, RBTreeNode *parent);
RBTreeNode *rebalance3(RBTreeNode *node, RBTreeNode *root);
RBTreeNode *Delete(RBTreeNode *start, i32 key, RBTreeNode *root);

// Both answer the node that has taken the place of `node`.
RBTreeNode *left_rotation(RBTreeNode *node);
RBTreeNode *right_rotation(RBTreeNode *node);

RBTreeNode *FindMin(RBTreeNode *node);
void preOrderTraverse(const RBTreeNode *node);

i32 rbtreeInserTest();
i32 rbtreeDeleteTest();
}
