// Red-black tree whose nodes lie in the records themselves. The tree compares no keys and allocates
// nothing: the user finds the place of a new record, links it there and lets the tree balance.
//
//     rb_node **link = &root.rb_node;
//     rb_node *parent = nullptr;
//     while (*link) {
//         parent = *link;
//         link = key < keyOf(parent) ? &parent->rb_left : &parent->rb_right;
//     }
//     rb_link_node(&record.node, parent, link);
//     rb_insert_color(&record.node, &root);
#pragma once

#include "dsp/types.h"

struct rb_node {
    uintptr_t parentColour; // the parent's address; bit 0 is set in a black node
    rb_node *rb_right;
    rb_node *rb_left;
};
static_assert(sizeof(rb_node) == 12);

struct rb_root {
    struct rb_node *rb_node;
};

extern "C" {
/** Is told the old and the new top after each rotation, for data about whole subtrees. */
using RB_AUGMENT_ROTATE = void (*)(rb_node *oldTop, rb_node *newTop);

/** Links a node as a red leaf, for rb_insert_color. */
void rb_link_node(rb_node *node, rb_node *parent, rb_node **link);
void rb_insert_color(rb_node *node, rb_root *root);
void rb_erase(rb_node *node, rb_root *root);
void __rb_insert_augmented(rb_node *node, rb_root *root, RB_AUGMENT_ROTATE augmentRotate);
/** Balances again after a black node below `parent` has been taken out. */
void __rb_erase_color(rb_node *parent, rb_root *root, RB_AUGMENT_ROTATE augmentRotate);

rb_node *rb_first(const rb_root *root);
rb_node *rb_last(const rb_root *root);
rb_node *rb_next(const rb_node *node);
rb_node *rb_prev(const rb_node *node);
/** Puts newNode in the victim's place, without balancing. */
void rb_replace_node(rb_node *victim, rb_node *newNode, rb_root *root);

// Each node after both its subtrees.
rb_node *rb_first_postorder(const rb_root *root);
rb_node *rb_next_postorder(const rb_node *node);
}
