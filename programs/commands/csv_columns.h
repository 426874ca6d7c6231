#pragma once

#include <cstddef>
#include <span>
#include <string>

#include "host/api/results.h"

namespace zolt {

// Columns of result tables as lines for other programs.
void PrintCsv(std::span<const std::string> headings, std::span<const QJTabColumn* const> columns,
              std::size_t rows);

}  // namespace zolt
