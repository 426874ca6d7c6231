// Writes rows as lines of a CSV file that common programs can read. Texts are quoted if they contain commas,
// quotes or line ends; numbers have enough digits to be restored exactly.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "host/api/language.h"
#include "runtime/time/date_formats.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// Writes the shortest text that identifies the number.
void AddNumber(double value, std::string& text);
// The same for a percentage: 0.45 is 45%.
void AddPercentage(double value, std::string& text);

void AddQuoted(std::string_view field, std::string& text);
// Whether a name needs quotes. Some programs look for other separators in the names, and treat lines that
// begin with # as comments.
bool IsSpecialName(std::string_view name);
// The same for a value. Unquoted NA and . are missing values, and several numbers in the only column would be
// read as several columns.
bool IsSpecialText(std::string_view text, bool isOnly);

// Converts rows to lines, beginning with the column names.
class CsvRowWriter {
 public:
  // Writes the stored columns. With AsDates, numbers with a date format are written as dates, and percentages
  // with their sign.
  enum class Dates { AsNumbers, AsDates };
  explicit CsvRowWriter(const qjVarList& all, Dates dates = Dates::AsNumbers);

  void AddNames(const Transcoder& encoding, std::string& text) const;
  void AddRow(const char* row, std::string& text) const;

 private:
  struct Column {
    qjVar var;
    DateKind dates;
    bool isPercentage;
  };

  std::vector<Column> columns;
};

}  // namespace zolt
