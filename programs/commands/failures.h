// What is wrong, in the words of the command line: the server's own sentences are for all of its clients.
#pragma once

#include <CLI/CLI.hpp>
#include <string>
#include <vector>

#include "client/columns.h"

namespace zolt {

// Throws CLI::ParseError for words that no command or option takes, with what was meant most likely.
void CheckAreKnown(const CLI::App& app);

std::string NoCommand(const CLI::App& app, const std::string& word);
// What is missing, with a line that people can begin with.
std::string ExplainParsing(const CLI::App& app, const CLI::Error& error);
std::string NoColumn(const std::string& name, const std::vector<ColumnInfo>& columns,
                     const std::string& table = {});
std::string Explain(const ServerAddress& server, const CLI::App& app, const RequestFailed& failure);

}  // namespace zolt
