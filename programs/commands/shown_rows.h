// Rows as commands show them: to people some of them, to other programs all.
#pragma once

#include <CLI/CLI.hpp>
#include <cstdint>
#include <limits>
#include <optional>

#include "client/rows.h"

namespace zolt {

inline constexpr std::int64_t kAllRows = std::numeric_limits<std::int64_t>::max();

// What is no number at all is told elsewhere.
CLI::Validator AtLeast(std::int64_t least);

struct Output {
  std::optional<std::int64_t> rows{};

  void AddTo(CLI::App& command);
  std::int64_t Most() const;
};

void Show(RowStream& rows, std::int64_t most = kAllRows);
// The rows of a table, with its dates as such.
void ShowRows(const ServerAddress& server, const RowQuestion& question);

}  // namespace zolt
