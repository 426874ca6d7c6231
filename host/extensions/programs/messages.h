// What a compiler tells about a text, with line and column.
#pragma once

#include "host/api/kernel.h"
#include "host/extensions/programs/lexer.h"

namespace zolt::programs {

void Report(QJJournal* journal, StatusLevel level, TextView source, std::size_t position, TextView message);

inline void Report(QJJournal* journal, TextView source, const CompileError& error) {
  Report(journal, StatusLevel::Error, source, error.position, error.message);
}

}  // namespace zolt::programs
