// Matches the columns of files and tables by their names.
#pragma once

#include <cstddef>
#include <vector>

#include "host/api/text.h"

namespace zolt {

// A column's name, and its label, which shows the requested name if that was changed.
struct LabelledName {
  Text name, label;

  TextView Whole() const;  // the requested name
};

// Matches columns of a file or table with those of another table. Names that were changed are found by their
// labels. Returns an index for each of `columns`, or `others.size()` if it has no counterpart.
std::vector<std::size_t> MatchColumns(const std::vector<LabelledName>& columns,
                                      const std::vector<LabelledName>& others);

}  // namespace zolt
