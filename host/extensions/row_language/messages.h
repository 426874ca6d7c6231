// What a compiler tells about a text, with line and column.
#pragma once

#include "host/api/kernel.h"
#include "host/extensions/row_language/lexer.h"

namespace zolt::programs {

// Lines and columns of a text. A text may get as many messages as it has words, so each search goes on from
// the place before; only one that lies further back begins anew.
class PlaceFinder {
 public:
  explicit PlaceFinder(TextView searched) : text(searched) {}

  std::string Describe(std::size_t position);

 private:
  TextView text;
  std::size_t at = 0;
  std::size_t lineStart = 0;
  std::size_t line = 1;
};

void Report(QJJournal* journal, StatusLevel level, PlaceFinder& places, std::size_t position,
            TextView message);

inline void Report(QJJournal* journal, TextView source, const CompileError& error) {
  PlaceFinder places(source);
  Report(journal, StatusLevel::Error, places, error.position, error.message);
}

}  // namespace zolt::programs
