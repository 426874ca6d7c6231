// Formulas of computed columns in generated programs, such as that of a model.
#pragma once

#include <cstddef>
#include <vector>

#include "host/api/text.h"

namespace zolt {

// A formula that the server has copied from a table, between two comments.
struct CopiedFormula {
  std::size_t begin, end;  // positions of the comments
  Text column;             // as it is written in programs
};

inline std::vector<CopiedFormula> FindCopiedFormulas(TextView program) {
  constexpr TextView kBegin = U"/*- Permanent Computed column ", kNameEnd = U" -*/";
  // Formulas may have shorter lines in their own comments, as programs of models do.
  constexpr TextView kEnd = U"/*-------------------------------------------*/";
  std::vector<CopiedFormula> found;
  for (std::size_t at = 0; (at = program.find(kBegin, at)) != program.npos; at = found.back().end) {
    const std::size_t name = at + kBegin.size(), nameEnd = program.find(kNameEnd, name),
                      end = program.find(kEnd, nameEnd);
    if (end == program.npos) break;
    found.push_back({at, end, Text(program.substr(name, nameEnd - name))});
  }
  return found;
}

}  // namespace zolt
