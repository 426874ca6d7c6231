#include "programs/commands/shown_rows.h"

#include <charconv>
#include <cstdio>

#include "programs/commands/arrow_output.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/text_table.h"
#include "tables/saved/csv_lines.h"

namespace zolt {
namespace {

void PrintCsv(RowStream& rows, std::int64_t most) {
  constexpr std::size_t kPiece = std::size_t{64} << 10;
  qjVarList columns(qjVarList::Namesakes::Keep);
  for (const RowStream::Column& column : rows.Columns()) {
    qjVar var;
    var.name = column.name;
    if (column.isText) var.type = qjVar::kCharacter;
    var.length = static_cast<std::int64_t>(column.width);
    var.offset = static_cast<std::int32_t>(column.offset);
    columns.AddVar(std::move(var));
  }
  const CsvLines lines(columns);
  std::string text;
  lines.AddNames(*CreateTranscoder(kUtf8), text);
  for (const char* row; most-- > 0 && (row = rows.Next()) != nullptr;) {
    lines.AddRow(row, text);
    if (text.size() < kPiece) continue;
    if (std::fwrite(text.data(), 1, text.size(), stdout) < text.size()) return;  // main tells
    text.clear();
  }
  std::fwrite(text.data(), 1, text.size(), stdout);
}

// Some at a time: there may be more than the memory holds.
void PrintArrow(RowStream& rows, std::int64_t most) {
  constexpr std::int64_t kAtOnce = 1 << 16;
  ArrowOutput output;
  for (std::int64_t got = kAtOnce; got == kAtOnce; most -= got) {
    const QJTable some = Collect(rows, std::min(most, kAtOnce));
    got = static_cast<std::int64_t>(some.Rows());
    output.Add(some);
  }
  output.Finish();
}

}  // namespace

CLI::Validator AtLeast(std::int64_t least) {
  const auto check = [least](const std::string& word) {
    std::int64_t number = least;
    std::from_chars(word.data(), word.data() + word.size(), number);
    return number < least ? word + " is less than " + std::to_string(least) + "." : std::string();
  };
  return {check, ""};
}

void Output::AddTo(CLI::App& command) {
  command.add_option("--rows", rows, "How many: 20, or all of them for other programs")->check(AtLeast(0));
}

std::int64_t Output::Most() const {
  constexpr std::int64_t kAtOnce = 20;
  return rows.value_or(TextTable::IsForPeople() ? kAtOnce : kAllRows);
}

void Show(RowStream& rows, std::int64_t most) {
  switch (TextTable::form) {
    case TextTable::Form::People: return Print(Collect(rows, most));
    case TextTable::Form::Csv: return PrintCsv(rows, most);
    case TextTable::Form::Arrow: return PrintArrow(rows, most);
  }
}

void ShowRows(const ServerAddress& server, const RowQuestion& question) {
  Show(*DateColumns(server, question.rows.table).Dated(OpenRows(server, question)));
}

}  // namespace zolt
