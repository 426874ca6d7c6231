// Propagates units such as days from columns to variables: next = day + 1.
#pragma once

#include <unordered_map>

#include "row_language/program.h"

namespace zolt::programs {

// Sets `unit` of each variable whose values all have the unit of one column or looked-up column. Variables
// for which that can't be determined get none.
void FindUnits(Program& program);

// The units of all values of a clause or program that has dates in quotes, before these are replaced by their
// numbers.
using NodeUnits = std::unordered_map<const Node*, ProgramUnit>;
NodeUnits FindNodeUnits(const Program& program);

}  // namespace zolt::programs
