// Prints rows: a limited number for people, all rows for programs.
#pragma once

#include <CLI/CLI.hpp>
#include <cstdint>
#include <limits>
#include <optional>

#include "client/rows.h"
#include "programs/commands/date_columns.h"

namespace zolt {

inline constexpr std::int64_t kAllRows = std::numeric_limits<std::int64_t>::max();

// The option --rows. The default limit is 20 rows, or 10 for ranked results; --csv and --arrow have no limit.
struct Output {
  std::int64_t usual = 20;
  std::optional<std::int64_t> wanted{};

  void AddTo(CLI::App& command);
  std::int64_t Most() const;
  // Prints how many rows were omitted, unless --rows was given.
  void PrintOmitted(std::int64_t all, const char* what = "row") const;
};

void Show(RowStream& rows, const DateColumns& columns = {});
// Prints the rows of a table, with formatted dates and percentages. In CSV, percentages are plain numbers,
// unless `load` should restore them.
void ShowRows(const ServerAddress& server, const RowRequest& request, bool isToLoad = false);
void ShowRows(const ServerAddress& server, RowRequest request, const Output& output);

}  // namespace zolt
