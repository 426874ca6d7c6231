// Compiler messages with line and column.
#pragma once

#include "host/api/kernel.h"
#include "row_language/lexer.h"

namespace zolt::programs {

// Converts offsets in a text to lines and columns. As a text may get as many messages as it has words, it
// continues from the previous offset and starts again only for a smaller one.
class PositionFormatter {
 public:
  explicit PositionFormatter(TextView searched) : text(searched) {}

  std::string Describe(std::size_t position);

 private:
  TextView text;
  std::size_t at = 0;
  std::size_t lineStart = 0;
  std::size_t line = 1;
};

void Report(QJJournal* journal, StatusLevel level, PositionFormatter& places, std::size_t position,
            TextView message);

inline void Report(QJJournal* journal, TextView source, const CompileError& error) {
  PositionFormatter places(source);
  Report(journal, StatusLevel::Error, places, error.position, error.message);
}

}  // namespace zolt::programs
