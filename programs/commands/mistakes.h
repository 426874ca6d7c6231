// What clauses and programs say, but people can't have meant: the server takes it, and answers with all rows,
// none of them or missing values.
#pragma once

#include <CLI/CLI.hpp>
#include <string>
#include <vector>

#include "client/connection.h"
#include "host/api/mistakes.h"

namespace zolt {

// In a program for the rows of a table. None when the table isn't known, which the server tells.
std::vector<std::string> AskMistakes(const ServerAddress& server, const std::string& table, TextView program,
                                     Results results = Results::Variables);

// On the error output, which leaves the answer as it is.
void WarnOfProgram(const ServerAddress& server, const std::string& table, TextView program);
// A program as people have written it, with its dates as the numbers that columns have. Warns, too.
Text ReadProgram(const ServerAddress& server, const std::string& table, const std::string& program);
// The same for the clause of a command. Throws for columns that are to come along, but aren't there.
void CheckWords(const ServerAddress& server, CLI::App& command);
// For commands that change rows: throws when their clause chooses others than people mean, of which
// CheckWords has warned.
void CheckClause(const ServerAddress& server, const std::string& table, const std::string& clause);

}  // namespace zolt
