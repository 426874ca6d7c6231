// What people write about the rows of a table, before a server gets it.
#pragma once

#include <CLI/CLI.hpp>
#include <string>
#include <vector>

#include "client/connection.h"
#include "host/api/mistakes.h"

namespace zolt {

// Whether a program has these words, in any case.
bool Mentions(TextView program, TextView words);

// A clause or a program with its dates as the numbers that columns have. Throws when it says what people
// can't have meant: the server would take it, and answer with all rows, none of them or missing values.
// Programs may look up other tables.
Text ReadText(const ServerAddress& server, const std::string& table, const std::string& text, Purpose purpose,
              const std::vector<std::string>& lookups = {});
// The same for the clause of a command. Throws for columns that are to come along, but aren't there, and for
// names of new tables that are taken.
void CheckWords(const ServerAddress& server, CLI::App& command);

}  // namespace zolt
