// Which rows an action works on, and what it finds in them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "client/connection.h"

namespace zolt {

// Rows of a table: all of them without a clause.
struct Selection {
  std::string table;
  Text where{};
  // Columns that exist for this question alone, and the program that works them out.
  std::vector<Text> columns{};
  Text program{};
};

// Asks for an action, proves the right to the table and returns when the server lets the request go on.
void Ask(Connection& connection, std::int32_t action, const Selection& rows);

// As requests name columns: each name ended by a NUL.
Text JoinNames(std::span<const Text> names);

}  // namespace zolt
