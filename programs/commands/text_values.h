// Reads the texts of columns, to explain what they contain.
#pragma once

#include <array>
#include <optional>
#include <set>
#include <string>

#include "client/connection.h"
#include "client/csv_column.h"
#include "client/selection.h"

namespace zolt {

// The different texts in the first rows that have one, and meet a condition. Empty if the column has numbers.
std::set<std::string> ReadFirstTexts(const ServerAddress& server, const std::string& table,
                                     const Text& column, const std::string& where = "");
// The same for the results of a calculation, which is saved in this variable.
std::set<std::string> ReadFirstResults(const ServerAddress& server, const Selection& rows,
                                       const Text& calculation, const Text& variable);
// What `load` would find in a column with these texts. Each counts once, since markers such as - are
// repeated.
CsvColumnStatistics ReadAsFields(const std::set<std::string>& texts);

// What a text means: a number with its unit, a time in hours, or a date in seconds.
struct Meaning {
  double value;
  std::string unit;
};
inline constexpr const char *kOfTimes = ":", *kOfDates = "/";  // instead of units
// Dates such as 3/1/24 have this order if possible.
std::optional<Meaning> MeaningOf(const std::string& text, DateOrder order = kDayFirst);
// Whether a typed text means another one, as 2:15 PM means 14:15:00, 5 means 5 kg, and 2024-03-01 means both
// 3/1/24 and Fri 01.03.2024.
bool MeansValueOf(const std::string& typed, const std::string& text);
// A text that a comparison with a constant selects although it means the opposite, such as 10:00 beside 9:05,
// or unknown beside numbers. Or, unless `areSelected`, one that it leaves out. `accepted` tells whether
// lower, equal and greater texts are selected. Empty if there is none.
std::string FindMisplaced(const std::set<std::string>& texts, const std::set<std::string>& selected,
                          const std::string& constant, const std::array<bool, 3>& accepted, bool areSelected);

}  // namespace zolt
