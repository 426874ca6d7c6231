#include "programs/commands/shown_rows.h"

#include <charconv>
#include <cstdio>

#include "client/columns.h"
#include "programs/commands/arrow_output.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/text_table.h"
#include "programs/commands/words.h"
#include "tables/saved/csv_lines.h"

namespace zolt {
namespace {

void PrintCsv(RowStream& rows) {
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
  while (const char* const row = rows.Next()) {
    lines.AddRow(row, text);
    if (text.size() < kPiece) continue;
    if (std::fwrite(text.data(), 1, text.size(), stdout) < text.size()) return;  // main tells
    text.clear();
  }
  std::fwrite(text.data(), 1, text.size(), stdout);
}

// Some at a time: there may be more than the memory holds.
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

// Words that are none are refused elsewhere.
double NumberIn(const std::string& word) {
  double number = 1;
  std::from_chars(word.data(), word.data() + word.size(), number);
  return number;
}

}  // namespace

CLI::Validator AtLeast(std::int64_t least) {
  const auto check = [least](const std::string& word) {
    const bool isLess = NumberIn(word) < static_cast<double>(least);
    return isLess ? "It must be at least " + std::to_string(least) + ", not " + word + "." : std::string();
  };
  return {check, ""};
}

CLI::Validator Positive() {
  const auto check = [](const std::string& word) {
    return NumberIn(word) <= 0 ? "It must be greater than 0, not " + word + "." : std::string();
  };
  return {check, ""};
}

void Output::AddTo(CLI::App& command) {
  command
      .add_option("-n,--rows", wanted,
                  "How many to show: " + std::to_string(usual) + ", or all of them for other programs")
      ->check(AtLeast(0));
}

std::int64_t Output::Most() const { return wanted.value_or(TextTable::IsForPeople() ? usual : kAllRows); }

void Output::TellRest(std::int64_t all, const char* what) const {
  if (wanted || all <= Most()) return;
  PrintNote(std::to_string(usual) + " of " + CountText(all, what) + ". -n " + std::to_string(all) +
            " shows all.");
}

void Show(RowStream& rows) {
  const auto show = [](const QJTabColumn&, double value) { return ReadableNumber(value, kAllDigits); };
  switch (TextTable::form) {
    case TextTable::Form::People: return Print(Collect(rows), 0, show);
    case TextTable::Form::Csv: return PrintCsv(rows);
    case TextTable::Form::Arrow: return PrintArrow(rows);
  }
}

void ShowRows(const ServerAddress& server, const RowQuestion& question) {
  Show(*DateColumns(server, question.rows.table).Dated(OpenRows(server, question)));
}

void ShowRows(const ServerAddress& server, RowQuestion question, const Output& output) {
  question.count = output.Most();
  ShowRows(server, question);
  if (question.first == 0 && !output.wanted && TextTable::IsForPeople()) {
    output.TellRest(AskNumRows(server, question.rows));
  }
}

}  // namespace zolt
