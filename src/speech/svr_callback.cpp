/*
 * Unpacks what the engine's graphs deliver and passes results about voices to
 * dsp::takeVoiceResult, together with the node they came from. A package that lacks its data, or
 * reports an error state, ends with -1 before its result is touched.
 */
#include "speech/svr_callback.h"

#include "board/soc/neural.h"
#include "platform/log.h"
#include "speech/audio_dvpr.h"

LOG_SOURCE("DSP", "svr_callback");

i32 QRN_OutDataCallback_svr(u32 node, u32, void *output, u32, u32, u32)
{
    if (!output) {
        LOG_ERROR("pstOutput ERROR");
        return -1;
    }
    const auto *package =
        static_cast<QRN_INPUT_PACKAGE *>(QRN_GetDataPtrFromPkg_V2(output, QRN_DATA_PACKAGE));
    if (!package) {
        LOG_ERROR("QRN_GetDataPtrFromPkg err!!!");
        return -1;
    }
    if (!package->request) {
        LOG_ERROR("in_data err!!!");
        return -1;
    }
    if (i32 state = QRN_Package_GetState_V2(output)) {
        LOG_ERROR("QRN_Package_GetState err!!! 0x%x", state);
        return -1;
    }
    // The node decides under which type the result is looked up.
    const auto *result = static_cast<SOC_SPEECH_RESULT *>(QRN_GetDataPtrFromPkg_V2(
        output, node == SOC_NODE_SPEECH ? SOC_DATA_SPEECH : SOC_DATA_RECORDING));
    if (!result) {
        LOG_ERROR("QRN_GetDataPtrFromPkg err!!!");
        return -1;
    }
    // Results of another kind end here with 0.
    if (result->eOutType == SOC_SPEECH_VOICEPRINT)
        dsp::takeVoiceResult(node, result->voice);
    return 0;
}
