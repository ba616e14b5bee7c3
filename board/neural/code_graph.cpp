/*
 * Answers a package for the 2D-code graph: it has the codec find codes in the request's luma
 * plane, writes every code into two parallel lists, one of regions and one of texts, and reports
 * both as one output.
 */
#include "board/neural/code_graph.h"

#include <algorithm>
#include <iterator>

#include "board/video/codec.h"
#include "soc/code_graph.h"

namespace board {

void readCodes(Graph &, QRN_INPUT_PACKAGE &package, const Report &report)
{
    const auto &request = *static_cast<const SOC_CODE_REQUEST *>(package.request);
    Output output(package);
    auto &regions = output.add<SOC_CODE_REGIONS>(SOC_DATA_CODE_REGIONS);
    auto &codes = output.add<SOC_CODES>(SOC_DATA_CODES);
    for (const FoundCode &found : codecs().findCodes({const_cast<u8 *>(request.luma), request.width,
                                                      request.height, request.lineStride, 1})) {
        // One bound serves both lists, since they grow together and the same index means the same
        // code in each.
        if (codes.count == SOC_CODES_MAX)
            break;
        auto &region = regions.regions[regions.count++];
        auto &code = codes.codes[codes.count++];
        auto [x, y] = found.middle();
        region.x = x;
        region.y = y;
        region.confidence = 1;
        region.angles[0] = region.angles[1] = found.angle;
        code.angle = found.angle;
        for (u32 i = 0; i < std::size(found.corners); i++) {
            // Corners lie flat as x, y pairs: corner 1 fills places 2 and 3.
            region.corners[2 * i] = code.corners[2 * i] = found.corners[i].x;
            region.corners[2 * i + 1] = code.corners[2 * i + 1] = found.corners[i].y;
        }
        // Longer text is cut. No end mark is written, so `length` tells where the text stops.
        code.length = std::min<u32>(found.text.size(), SOC_CODE_TEXT_MAX);
        std::copy_n(found.text.data(), code.length, code.text);
    }
    report(SOC_NODE_CODE, output);
}

} // namespace board
