// Rows that commands leave out because they have no value in a grouping column, or an impossible one.
#pragma once

#include <CLI/CLI.hpp>
#include <string>
#include <vector>

#include "client/connection.h"
#include "programs/commands/command.h"

namespace zolt {

// Describes the rows that a command will leave out: those without a value in its grouping columns, except for
// commands that show missing values as groups or describe these rows themselves, and those with a negative
// weight or frequency.
std::vector<std::string> DescribeOmitted(const ServerAddress& server, const CLI::App& command);

// Describes the rows that meet a condition, which `reason` puts into words. Empty if there are none.
std::string DescribeOmitted(const ServerAddress& server, const TableRows& rows, const Text& condition,
                            const std::string& reason);

}  // namespace zolt
