#include "programs/commands/text_values.h"

#include "client/rows.h"
#include "programs/commands/command.h"

namespace zolt {

std::set<std::string> ReadFirstTexts(const ServerAddress& server, const std::string& table,
                                     const Text& column, const std::string& where) {
  const Selection known = TableRows{table, where}.With({column});
  const QJTable rows = AskRows(server, {.rows = known, .columns = {column}, .count = kFirstRows});
  std::set<std::string> texts;
  const bool hasTexts = !rows.Columns().empty() && !rows.Columns()[0].IsNumeric();
  for (std::size_t row = 0; hasTexts && row < rows.Rows(); ++row)
    texts.emplace(TrimBlanks(rows.Columns()[0].TextAt(row)));
  return texts;
}

CsvColumnStatistics ReadAsFields(const std::set<std::string>& texts) {
  const std::string word(sizeof(Word), ' ');  // fields are read in words
  CsvColumnStatistics found;
  for (std::uint64_t place = 0; const std::string& each : texts) {
    const std::string text = word + each + word;
    const CsvField field{TrimBlanks(text)};
    found.Add(field, place);
    found.Count(field, place++);
  }
  return found;
}

}  // namespace zolt
