#include "board/neural/text_graph.h"

#include "soc/text_graph.h"

namespace board {

/** Finds none in any picture: tests bring results of their own (control.h). */
void readText(Graph &, QRN_INPUT_PACKAGE &package, const Report &report)
{
    Output output(package);
    output.add<SOC_TEXT_RESULT>(SOC_DATA_TEXT);
    report(SOC_NODE_TEXT, output);
}

} // namespace board
