#include "programs/commands/row_output.h"

#include <cstdio>

#include "client/columns.h"
#include "programs/commands/arrow_output.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/text_table.h"
#include "programs/commands/words.h"
#include "programs/option_checks.h"
#include "tables/saved/csv_lines.h"

namespace zolt {
namespace {

void PrintCsv(RowStream& rows) {
  constexpr std::size_t kChunk = std::size_t{64} << 10;
  qjVarList columns(qjVarList::Namesakes::Keep);
  for (const RowStream::Column& column : rows.Columns()) {
    qjVar var;
    var.name = column.name;
    if (column.isText) var.type = qjVar::kCharacter;
    var.length = static_cast<std::int64_t>(column.width);
    var.offset = static_cast<std::int32_t>(column.offset);
    columns.AddVar(std::move(var));
  }
  const CsvRowWriter lines(columns);
  std::string text;
  lines.AddNames(*CreateTranscoder(kUtf8), text);
  while (const char* const row = rows.Next()) {
    lines.AddRow(row, text);
    if (text.size() < kChunk) continue;
    if (std::fwrite(text.data(), 1, text.size(), stdout) < text.size()) return;  // main reports the error
    text.clear();
  }
  std::fwrite(text.data(), 1, text.size(), stdout);
}

// Converts the rows in batches, as they may exceed the memory.
void PrintArrow(RowStream& rows) {
  constexpr std::int64_t kAtOnce = 1 << 16;
  ArrowOutput output;
  for (std::int64_t got = kAtOnce; got == kAtOnce;) {
    const QJTable some = Collect(rows, kAtOnce);
    got = static_cast<std::int64_t>(some.Rows());
    output.Add(some);
  }
  output.Finish();
}

}  // namespace

void Output::AddTo(CLI::App& command) {
  command
      .add_option("-n,--rows", wanted,
                  "Maximum number of rows to show; by default " + std::to_string(usual) +
                      ", and all with --csv or --arrow")
      ->check(AtLeast(0));
}

std::int64_t Output::Most() const { return wanted.value_or(TextTable::IsForPeople() ? usual : kAllRows); }

void Output::PrintOmitted(std::int64_t all, const char* what) const {
  if (wanted || all <= Most()) return;
  PrintInfo(std::to_string(usual) + " of " + CountText(all, what) + ". Use -n " + std::to_string(all) +
            " to show all.");
}

void Show(RowStream& rows) {
  const auto show = [](const QJTabColumn&, double value) { return ReadableNumber(value, kAllDigits); };
  switch (TextTable::form) {
    case TextTable::Form::People: return Print(Collect(rows), 0, show);
    case TextTable::Form::Csv: return PrintCsv(rows);
    case TextTable::Form::Arrow: return PrintArrow(rows);
  }
}

void ShowRows(const ServerAddress& server, const RowRequest& request) {
  Show(*DateColumns(server, request.rows.table).Dated(OpenRows(server, request)));
}

void ShowRows(const ServerAddress& server, RowRequest request, const Output& output) {
  request.count = output.Most();
  const bool areAllCounted = request.first == 0 && !output.wanted && TextTable::IsForPeople();
  const std::int64_t all = areAllCounted ? AskNumRows(server, request.rows) : 0;
  ShowRows(server, request);
  output.PrintOmitted(all);
}

}  // namespace zolt
