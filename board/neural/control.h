// What tests do with the neural engine and the closed face libraries. Calls and ordered failures:
// device/control.h. Loading a model, creating a graph and submitting a package can also fail for
// one graph alone, as "QRN_InputData_V2 2"; a failure of QRN_Package_GetState_V2 is the state that
// it answers.
#pragma once

#include <functional>

#include "dsp/types.h"

namespace board {

/**
 * Sees each result before the library gets it, with its number, and answers what the library gets:
 * the same, changed or not, another one, or NULL. An empty filter ends it.
 */
using ResultFilter = std::function<void *(u32 id, void *result)>;
void setResultFilter(ResultFilter filter);

/**
 * What the liveness library says when it gets no pictures, as some boards do at night: 1 live,
 * which it says at the start, 0 not live, larger: error.
 */
void setNightLiveness(i32 verdict);

} // namespace board
