// Rows as lines of a CSV file, for any program that reads such files: a text stands in quotes where it holds
// commas, quotes or line ends, and a number has as many digits as restore it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/api/language.h"
#include "runtime/time/date_formats.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// As few digits as tell it from all others.
void AddNumber(double value, std::string& text);

void AddQuoted(std::string_view field, std::string& text);
// Whether a name needs quotes: readers look for separators among the names, and take lines that begin with #
// for comments.
bool IsSpecialName(std::string_view name);
// The same for a value. NA without quotes is a missing one, and several numbers in an only column are taken
// for several columns.
bool IsSpecialText(std::string_view text, bool isOnly);

class CsvLines {
 public:
  // Writes the columns that rows hold. Dates are numbers with a format that says so.
  enum class Dates { AsNumbers, AsDates };
  explicit CsvLines(const qjVarList& all, Dates dates = Dates::AsNumbers);

  void AddNames(const Transcoder& encoding, std::string& text) const;
  void AddRow(const char* row, std::string& text) const;

 private:
  struct Column {
    qjVar var;
    DateKind dates;
  };

  std::vector<Column> columns;
};

}  // namespace zolt
