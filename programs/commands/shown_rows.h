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
CLI::Validator Positive();

// How much people see of an answer that may be long: of rows 20, of what is ranked the first 10. Other
// programs get all of it.
struct Output {
  std::int64_t usual = 20;
  std::optional<std::int64_t> wanted{};

  void AddTo(CLI::App& command);
  std::int64_t Most() const;
  // "20 of 600 rows. -n 600 shows all.", unless people have said how much they want.
  void TellRest(std::int64_t all, const char* what = "row") const;
};

void Show(RowStream& rows);
// The rows of a table, with its dates as such.
void ShowRows(const ServerAddress& server, const RowQuestion& question);
void ShowRows(const ServerAddress& server, RowQuestion question, const Output& output);

}  // namespace zolt
