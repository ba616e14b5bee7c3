// The graph framework of the neural engine. Faces, speech and text recognition each have an
// instance of their own. Every call passes the sizes of its records; 0 is success.
//
// A graph works on accepted packages one after the other, on its own thread, and calls back for
// each registered node of them. Then it writes 0 through the addresses of the busy words. Until
// then package, request and pictures are the framework's. A refused package is left alone, its busy
// word too.
#pragma once

#include <atomic>
#include <cstddef>

#include "dsp/types.h"

// --- Memory, taken and given back through callbacks ----------------------------------------------

/** What the framework asks of its allocation and release callbacks. */
struct SOC_MEMORY_TABLE {
    u32 space; // 0 or 7
    u32 reserved4;
    u64 size;
};
static_assert(sizeof(SOC_MEMORY_TABLE) == 16);

struct SOC_MEMORY_BUFFER {
    u32 space; // read on release
    u32 reserved4[3];
    void *virAddr; // written on allocation, read on release
    u32 phyAddr;   // written on allocation
};
static_assert(sizeof(SOC_MEMORY_BUFFER) == 24);

using SOC_MEMORY_CALLBACK = i32 (*)(void *handle, const SOC_MEMORY_TABLE *table,
                                    SOC_MEMORY_BUFFER *buffer);

// --- Instance, model, graph ----------------------------------------------------------------------

struct QRN_INIT_PARAM {
    SOC_MEMORY_CALLBACK allocate;
    SOC_MEMORY_CALLBACK release;
    u32 user; // 0
    u32 reserved12[3];
    const char *algorithmConfig; // paths
    const char *taskConfig;
    const char *toolkitConfig;
    u32 reserved36[52];
};
static_assert(sizeof(QRN_INIT_PARAM) == 244);
static_assert(offsetof(QRN_INIT_PARAM, algorithmConfig) == 24);

struct QRN_HANDLE_BLOCK {
    u32 handle; // of the framework
    u32 reserved4[8];
};
static_assert(sizeof(QRN_HANDLE_BLOCK) == 36);

enum QRN_MODEL_KIND : u32 { QRN_MODEL_FACE = 1, QRN_MODEL_CODE = 2, QRN_MODEL_SPEECH = 3 };

struct QRN_MODEL_CFG_DESC {
    u32 reserved0[2];
    const void *config; // in the format of the models
    u32 size;
    u32 reserved16[51];
};
static_assert(sizeof(QRN_MODEL_CFG_DESC) == 220);

struct QRN_LOAD_MODEL_PARAM {
    u32 framework;
    u32 kind; // QRN_MODEL_KIND
    u32 graphId;
    u32 reserved12;
    const QRN_MODEL_CFG_DESC *config;
    u32 reserved20[98];
};
static_assert(sizeof(QRN_LOAD_MODEL_PARAM) == 412);

struct QRN_MEMORY_INFO {
    u32 type;
    u32 reserved4;
    u64 size; // 0: an unused entry
    u32 reserved16[8];
};
static_assert(sizeof(QRN_MEMORY_INFO) == 48);

/** A loaded model, or a graph made of it. */
struct QRN_MODEL_BLOCK {
    u32 handle;
    u32 reserved4;
    QRN_MEMORY_INFO stNonSharedMemInfo[6];
    QRN_MEMORY_INFO stSharedMemInfo[6];
    QRN_MEMORY_INFO stMemScratchSize[6];
    u32 reserved872[64];
};
static_assert(sizeof(QRN_MODEL_BLOCK) == 1128);
static_assert(offsetof(QRN_MODEL_BLOCK, stSharedMemInfo) == 296);

struct QRN_CREATE_PARAM {
    QRN_LOAD_MODEL_PARAM load;
    u32 reserved412;
    QRN_MODEL_BLOCK model;
    u32 reserved1544[32];
};
static_assert(sizeof(QRN_CREATE_PARAM) == 1672);
static_assert(offsetof(QRN_CREATE_PARAM, model) == 416);

/** Gets each result of a node; it is valid until the function returns. The last words are 0. */
using QRN_CALLBACK = i32 (*)(u32 node, u32 user, void *output, u32 word4, u32 word5, u32 word6);

struct QRN_CALLBACK_PARAM {
    u32 node;
    u32 reserved4;
    QRN_CALLBACK function;
    u32 user;
    u32 reserved16[33];
};
static_assert(sizeof(QRN_CALLBACK_PARAM) == 148);

/** A setting of a node; its value is copied. */
struct QRN_CONFIG_PARAM {
    u32 node;
    u32 key;
    void *value;
    u32 size;
    u32 reserved16[33];
};
static_assert(sizeof(QRN_CONFIG_PARAM) == 148);

constexpr u32 QRN_SYS_SHARE_NODE_CFG_EXEC = 10; // u32, of a node: 1 while shared settings change

constexpr u32 QRN_SYSTEM_LOG = 12; // the framework's log: QRN_LOG_CFG

struct QRN_LOG_CFG {
    const char *level;
    const char *isOn; // "on" or "off"
    const char *modules;
    const char *output; // "console" or "file"
    const char *path;
    const char *fileWord; // "file"
    u32 reserved24[18];
};
static_assert(sizeof(QRN_LOG_CFG) == 96);

// --- Work ----------------------------------------------------------------------------------------

struct QRN_INPUT_PACKAGE {
    u32 inputCount;
    u32 reserved4;
    u32 inputType;
    u32 reserved12;
    u64 number; // of the frame or package
    u64 time;   // milliseconds; only text recognition's
    u32 reserved32[2];
    u32 procType; // the caller's own number
    u32 reserved44;
    void *request;     // in the format of the graph
    void *secondInput; // of text recognition
    u32 reserved56[19];
    u32 width;
    u32 height;
    u32 reserved140[1503];
    std::atomic<u32> *busy[2]; // words that become 0; the second is only text recognition's
    u32 reserved6160[48];
};
static_assert(sizeof(QRN_INPUT_PACKAGE) == 6352);
static_assert(offsetof(QRN_INPUT_PACKAGE, request) == 48);
static_assert(offsetof(QRN_INPUT_PACKAGE, width) == 132);
static_assert(offsetof(QRN_INPUT_PACKAGE, busy) == 6152);

constexpr u32 QRN_DATA_PACKAGE = 1; // the result that is the submitted package itself

extern "C" {
i32 QRN_Init_V2(const QRN_INIT_PARAM *param, u32 paramSize, QRN_HANDLE_BLOCK *framework, u32 size);
i32 QRN_Finit_V2(QRN_HANDLE_BLOCK *framework, u32 size); // with all its graphs

i32 QRN_LoadModel_V2(const QRN_LOAD_MODEL_PARAM *param, u32 paramSize, QRN_MODEL_BLOCK *model,
                     u32 size);
i32 QRN_UnloadModel_V2(QRN_MODEL_BLOCK *model, u32 size);
i32 QRN_Create_V2(const QRN_CREATE_PARAM *param, u32 paramSize, QRN_MODEL_BLOCK *graph, u32 size);
i32 QRN_Destroy_V2(QRN_MODEL_BLOCK *graph, u32 size);

// `graph` is the handle in the graph's block.
i32 QRN_SetCallback_V2(u32 graph, const QRN_CALLBACK_PARAM *param, u32 size);
i32 QRN_SetConfig_V2(u32 graph, const QRN_CONFIG_PARAM *param, u32 size);
i32 QRN_GetConfig_V2(u32 graph, const QRN_CONFIG_PARAM *param, u32 size); // zeros before a setting
i32 QRN_System_SetConfig_V2(u32 framework, u32 key, const QRN_LOG_CFG *config, u32 size);
i32 QRN_System_GetConfig_V2(u32 framework, u32 key, QRN_LOG_CFG *config, u32 size);

i32 QRN_InputData_V2(u32 graph, QRN_INPUT_PACKAGE *package, u32 size);
/** Works at once, on the caller's thread and without a callback. A failure writes no output. */
i32 QRN_SubFunction_V2(u32 graph, QRN_INPUT_PACKAGE *package, u32 size, void **output,
                       void **second);
i32 QRN_package_ReleasePackage_V2(void *output); // of QRN_SubFunction_V2

void *QRN_GetDataPtrFromPkg_V2(void *output, u32 id); // NULL when the output has no such result
i32 QRN_Package_GetState_V2(void *output);            // 0 good
i32 QRN_ZVA_GetDeserialData_V2(void *output, const void *data, u32 dataSize, void *record,
                               u32 recordSize);

/** Memory for comparisons outside the graphs. */
i32 MemPoolObjInit_V2(u32 framework, u32 space, u32 size, void **pool);
}
