// Rephrases errors for the command line: names as they were typed, and suggestions.
#pragma once

#include <CLI/CLI.hpp>
#include <span>
#include <string>
#include <vector>

#include "client/columns.h"

namespace zolt {

// Throws CLI::ParseError for unknown commands, options and extra arguments, with the most similar known word,
// and for names after a list that probably belong to it. `words` is the command line.
void CheckAreKnown(const CLI::App& app, std::span<const char* const> words);

std::string NoCommand(const CLI::App& app, const std::string& word);
// Explains an error of the command line.
std::string ExplainParsing(const CLI::App& app, std::span<const char* const> words, const CLI::Error& error);
std::string NoColumn(const std::string& name, const std::vector<ColumnInfo>& columns,
                     const std::string& table = {});
// " Did you mean price:mean?" for price:avg. Empty if other programs have no such statistic.
std::string SuggestStatistic(const std::string& column, const std::string& statistic);
// Explains a failed request. `words` is the command line.
std::string Explain(const ServerAddress& server, const CLI::App& app, std::span<const char* const> words,
                    const RequestFailed& failure);
// Adds to a refusal that copied access keys may be outdated: a server creates new ones when it starts.
std::string WithAdviceOnKeys(const RequestFailed& failure, std::string message);

}  // namespace zolt
