#include "programs/commands/csv_columns.h"

#include <algorithm>
#include <cstdio>

#include "programs/commands/words.h"
#include "tables/columns/row_layout.h"
#include "tables/saved/csv_lines.h"

namespace zolt {

void PrintCsv(std::span<const std::string> headings, std::span<const QJTabColumn* const> columns,
              std::size_t rows) {
  RowLayout layout;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const Text name = Decode(headings[i]);
    const QJTabColumn& column = *columns[i];
    column.IsNumeric()
        ? layout.AddNumVar(name)
        : layout.AddChrVar(name, static_cast<std::int64_t>(std::max<std::size_t>(column.Width(), 1)));
  }
  RowWriter writer(layout);
  for (std::size_t row = 0; row < rows; ++row) {
    for (const QJTabColumn* const column : columns) {
      column->IsNumeric() ? writer.Add(column->Numbers()[row]) : writer.Add(column->TextAt(row));
    }
  }
  const std::vector<std::byte> bytes = writer.Take();
  const CsvLines lines(*layout.Columns());
  std::string text;
  lines.AddNames(*CreateTranscoder(kUtf8), text);
  for (std::size_t row = 0; row < rows; ++row) {
    lines.AddRow(reinterpret_cast<const char*>(bytes.data()) + row * layout.RowLength(), text);
  }
  std::fwrite(text.data(), 1, text.size(), stdout);
}

}  // namespace zolt
