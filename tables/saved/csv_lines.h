// Rows as lines of a CSV file, for any program that reads such files: a text stands in quotes where it holds
// commas, quotes or line ends, and a number has as many digits as it takes to get the same one back.
#pragma once

#include <string>
#include <vector>

#include "host/api/language.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// As few digits as tell it from all others.
void AddNumber(double value, std::string& text);

class CsvLines {
 public:
  // Writes the columns that rows hold.
  explicit CsvLines(const qjVarList& all);

  void AddNames(const Transcoder& encoding, std::string& text) const;
  void AddRow(const char* row, std::string& text) const;

 private:
  std::vector<qjVar> columns;
};

}  // namespace zolt
