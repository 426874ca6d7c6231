// Generates bytecode for a row program.
#pragma once

#include <memory>

#include "row_language/code.h"
#include "row_language/program.h"

namespace zolt::programs {

// `code` must have the locations to which names are bound. Assigns registers to symbols. If the program has
// derivatives, a second version that computes them follows at code.derivativesStart.
void EmitProgram(Program& program, Code& code);

}  // namespace zolt::programs
