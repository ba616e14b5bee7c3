// What the library's engines on the graph framework do alike. Used by faces, speech and text
// recognition.
#pragma once

#include "platform/frame.h"
#include "soc/face_graphs.h"
#include "soc/neural.h"

namespace dsp {

struct FrameworkConfig {
    const char *algorithm; // paths
    const char *task;
    const char *toolkit;
};

/** Starts an instance of the framework. -1 (logged): there is none, and its block is all 0. */
i32 startFramework(QRN_HANDLE_BLOCK &framework, const FrameworkConfig &config);

/** A graph and the model of which it is made; all 0 until both stand. */
struct EngineGraph {
    QRN_MODEL_BLOCK model;
    QRN_MODEL_BLOCK block;
};

/** What the framework has refused, with its answer. */
struct GraphRefusal {
    enum Step { NONE, MODEL, GRAPH } step;
    i32 status;
};

/** Makes a graph with its model. A refusal leaves neither behind. */
GraphRefusal makeGraph(EngineGraph &graph, const QRN_LOAD_MODEL_PARAM &load);

/** Ends a graph that is of no use, and its model. */
void dropGraph(EngineGraph &graph);

/** Lets a function get each result of a node, with the word `user`. */
i32 registerNode(u32 graph, u32 node, QRN_CALLBACK function, u32 user = 0);

/** A picture as requests name it. */
SOC_REQUEST_IMAGE requestImage(const SAL_FRAME_BUF &frame, u32 frameNumber);

/** Waits until the framework has let go of an accepted package. */
void awaitRelease(const QRN_INPUT_PACKAGE &package);

} // namespace dsp
