// Checks conditions and programs before they are sent to the server.
#pragma once

#include <CLI/CLI.hpp>
#include <span>
#include <string>
#include <vector>

#include "client/connection.h"
#include "row_language/mistakes.h"

namespace zolt {

// Lets texts in quotes keep their line breaks. In a program of several lines, they may be broken lines.
Text MarkLineBreaks(const Text& typed);

// Generated programs include the formulas of computed columns, between comments. Removes those that the table
// has or that aren't used.
void LeaveOutFormulas(Text& program, std::span<const KnownColumn> columns);
// Computed columns whose values depend on other rows. The same formulas give other values in a selection.
std::vector<Text> ColumnsOfOtherRows(const ServerAddress& server, const std::string& table);
// Describes the tables that a program looks up.
std::vector<LinkedTable> DescribeLinked(const ServerAddress& server, const std::vector<std::string>& tables);
// Parses a condition or program for a table. `lookups` are the tables that a program may read, `sources`
// those from which rows are appended.
ParsedText ReadInput(const ServerAddress& server, const std::string& table, const std::string& text,
                     Purpose purpose, const std::vector<std::string>& lookups = {},
                     const std::vector<std::string>& sources = {});
// Refuses programs with variables such as __first_in_partition where the server doesn't set them.
void CheckPartitions(const ServerAddress& server, const std::string& table, const ParsedText& written);
// Returns a condition or program with dates replaced by numbers. Throws for mistakes that the text and the
// types of its columns prove.
Text CheckInput(const ParsedText& written);
// Fails for a condition without quotes: `--where region = East` is the condition `region` and two more words.
void CheckIsQuoted(std::span<const char* const> words);
// What the command line contains for an option or argument; empty if the command doesn't have it.
std::vector<std::string> WordsOf(const CLI::App& command, const char* option);
// Applies CheckInput to the options of a command. Also throws for unknown columns in --keep and --class, and
// for names of new tables that exist.
void CheckArguments(const ServerAddress& server, CLI::App& command);

}  // namespace zolt
