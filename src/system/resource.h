// The path ids of the SoC's units: handed out once each, so that no two modules open the same
// device or port. Ids never come back.
//
//     RESOURCE_PRM device = {}, port = {};
//     resourceGet(RESOURCE_CAPTURE_DEVICE, &device); // device.val1 is the index, device.dev the id
//     port.dev = device.val1;
//     resourceGet(RESOURCE_CAPTURE_OUTPUT, &port); // port.val1 is the output id
#pragma once

#include <span>

#include "dsp/types.h"

enum RESOURCE_KIND : u32 {
    RESOURCE_CAPTURE_DEVICE = 1,
    RESOURCE_CAPTURE_INPUT,
    RESOURCE_CAPTURE_OUTPUT,
    RESOURCE_PROCESSING_DEVICE,
    RESOURCE_PROCESSING_INPUT,
    RESOURCE_PROCESSING_OUTPUT,
    RESOURCE_ENCODER_PATH,
    RESOURCE_DISPLAY_DEVICE,
    RESOURCE_DISPLAY_PATH,
    RESOURCE_OSD_STAMP,
    RESOURCE_AUDIO_IN_DEVICE,
    RESOURCE_AUDIO_IN_PATH,
    RESOURCE_AUDIO_OUT_DEVICE,
    RESOURCE_AUDIO_OUT_PATH,
    RESOURCE_DECODER_PATH,
};

struct RESOURCE_PRM {
    u32 val1; // a device's index, or a port: of a path the input id
    u32 val2; // of a path the output id
    u32 dev;  // when ports are asked for, the device's index; from a device request, its id
};
static_assert(sizeof(RESOURCE_PRM) == 12);

extern "C" i32 resourceGet(u32 kind, RESOURCE_PRM *prm);

namespace dsp {

/** Where a user of the processing unit keeps the ids of its device; 0 for one that is missing. */
struct ProcessingIds {
    u32 &index;
    u32 &device;
    u32 &input;
    std::span<u32> outputs;
};

/** Takes the ids that are missing: after a failure the next call goes on with those before it. */
i32 takeProcessingDevice(const ProcessingIds &ids);

/** Opens a path of the processing unit, or finds it open since an earlier try. 0 is success. */
i32 openProcessingPath(u32 in, u32 out, u32 &path);

} // namespace dsp
