// Rows as lines of a CSV file, for any program that reads such files: a text stands in quotes where it holds
// commas, quotes or line ends, and a number has as many digits as it takes to get the same one back.
#pragma once

#include <string>
#include <vector>

#include "host/api/language.h"
#include "runtime/time/date_formats.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// As few digits as tell it from all others.
void AddNumber(double value, std::string& text);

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
    DateText date{};  // without a format where numbers stay numbers
  };

  std::vector<Column> columns;
};

}  // namespace zolt
