// Propagates units such as days from columns to variables: next = day + 1.
#pragma once

#include <functional>
#include <unordered_map>
#include <unordered_set>

#include "row_language/program.h"

namespace zolt::programs {

// Sets `unit` of each variable whose values all have the unit of one column or looked-up column. Variables
// for which that can't be determined get none. If it takes too long, no variable gets a unit: that happens if
// thousands of retained variables get each other's values in random order.
void FindUnits(Program& program);

// The units of all values of a clause or program that has dates in quotes, before these are replaced by their
// numbers.
struct NodeUnits {
  std::unordered_map<const Node*, ProgramUnit> units{};
  // Variables that have the same unit in all rows, maybe by conversions. Where one has seconds, but the value
  // of a node that reads it is in days, the node must be converted, too.
  std::unordered_map<const Symbol*, DateKind> variables{};
  std::unordered_set<const Node*> mixed{};  // values in days in some rows and in seconds in others
};
// `literalOf` returns the text literal that a node is or always contains, or null.
NodeUnits FindNodeUnits(const Program& program, std::function<const Node*(const Node&)> literalOf);

}  // namespace zolt::programs
