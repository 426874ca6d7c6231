// A column with an aggregate function.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "client/columns.h"
#include "programs/commands/command.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/shown_numbers.h"

namespace zolt {

// Parses a word such as price:mean. An unknown suffix is taken for a part of the name.
struct ColumnStatistic {
  ColumnStatistic(const std::string& word, const DateColumns& columns, const char* usual = "sum");

  static std::string Statistics();  // list for help texts

  std::string Word() const { return name + ':' + how; }
  // Fails for texts and for sums of dates, and suggests a statistic for one of another program.
  void Check(const ServerAddress& server, const std::string& table, const DateColumns& dates) const;
  NumberCell Show(double value, const DateColumns& dates) const;

  std::string name, how;
  std::int32_t statistic;  // code in requests
};

// Whether a statistic isn't comparable with the values, but has their unit, such as a sum.
bool HasUnit(std::uint32_t statistic);

// The command that adds a column with the numbers of texts, whose name replaces theirs in `column`.
std::string ConvertTexts(const std::string& table, const std::vector<ColumnInfo>& columns, Text& column);

// The column with this name if it contains texts; null otherwise.
const KnownColumn* FindTexts(const DateColumns& dates, const std::string& column);
// Explains how to get numbers from a column of texts if most are some. Otherwise empty.
std::string AdviseNumbers(const ServerAddress& server, const std::string& table, const std::string& column);
// Tells which inputs of a model are categories only because of a few texts among numbers.
void NoteCategories(const ServerAddress& server, const std::string& table, std::span<const Text> inputs);
// Throws if a column of a table contains texts. The message ends with `advice`, by default how to get numbers
// if most texts are some.
void CheckHasNumbers(const ServerAddress& server, const std::string& table, const std::string& column,
                     const DateColumns& dates, const std::string& why = " has no numbers.",
                     const std::string& advice = "");
// Tells that the texts of columns by which --order, min and max sort have another order than the numbers,
// dates or times that they mean.
void NoteSortedTexts(const ServerAddress& server, const std::string& table, const std::string& column,
                     const DateColumns& dates);
void NoteSortedTexts(const ServerAddress& server, const std::string& table,
                     std::span<const Grouping::Order> order);
// The same for texts of a column that are dates or times. Empty for others.
std::string DescribeOrderOfTimes(const std::set<std::string>& texts, const std::string& column);

}  // namespace zolt
