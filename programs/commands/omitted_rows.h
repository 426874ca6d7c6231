// Rows that commands leave out because they have no value in a grouping column.
#pragma once

#include <CLI/CLI.hpp>
#include <string>

#include "client/connection.h"

namespace zolt {

// Describes the rows that a command will leave out. Empty if there are none, and for commands that show
// missing values as groups or describe these rows themselves.
std::string DescribeOmitted(const ServerAddress& server, const CLI::App& command);

}  // namespace zolt
