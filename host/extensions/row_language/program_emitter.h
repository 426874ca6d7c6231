// Turns the statements of a program into code.
#pragma once

#include <memory>

#include "host/extensions/row_language/code.h"
#include "host/extensions/row_language/program.h"

namespace zolt::programs {

// `code` holds the places that names were bound to. Gives registers to the symbols that need one. Where the
// program has derivatives, a second version with them follows the first at code.derivativesStart.
void EmitProgram(Program& program, Code& code);

}  // namespace zolt::programs
