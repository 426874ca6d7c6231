#include "programs/commands/row_output.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <future>
#include <mutex>
#include <thread>

#include "client/columns.h"
#include "programs/commands/arrow_output.h"
#include "programs/commands/messages.h"
#include "programs/commands/result_tables.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/text_table.h"
#include "programs/commands/words.h"
#include "programs/option_checks.h"
#include "tables/saved/csv_lines.h"

namespace zolt {
namespace {

// Prints rows as CSV. Several threads take turns to read a block of rows, format their blocks at the same
// time, and write them in order.
class CsvOutput {
 public:
  // Date columns must still contain numbers.
  CsvOutput(RowStream& itsRows, const DateColumns& dates, bool withPercentages = false)
      : rows(itsRows), lines(Describe(itsRows, dates, withPercentages), CsvRowWriter::Dates::AsDates) {
    for (const RowStream::Column& column : rows.Columns()) {
      rowLength = std::max(rowLength, column.offset + column.width);
    }
  }

  void Print() {
    constexpr std::size_t kMostThreads = 8, kMostMemory = std::size_t{64} << 20;  // for long rows
    Block block;
    lines.AddNames(*CreateTranscoder(kUtf8), block.text);
    if (!PrintBlock(block)) return;  // for few rows, more threads don't pay
    const std::size_t count = std::min<std::size_t>(std::thread::hardware_concurrency(), kMostThreads);
    std::vector<std::future<void>> others;
    while (others.size() + 1 < std::min(count, kMostMemory / rowLength)) {
      others.push_back(std::async([this] { PrintBlocks(); }));
    }
    PrintBlocks();
    for (std::future<void>& other : others) other.get();
  }

 private:
  struct Block {
    std::size_t number = 0;
    bool isLast = false;
    std::string rows, text;
  };

  static qjVarList Describe(const RowStream& rows, const DateColumns& dates, bool withPercentages) {
    qjVarList columns(qjVarList::Namesakes::Keep);
    for (const RowStream::Column& column : rows.Columns()) {
      qjVar var;
      var.name = column.name;
      if (column.isText) var.type = qjVar::kCharacter;
      var.length = static_cast<std::int64_t>(column.width);
      var.offset = static_cast<std::int32_t>(column.offset);
      if (withPercentages || !dates.ArePercentages(var.name)) dates.SetFormat(var);
      columns.AddVar(std::move(var));
    }
    return columns;
  }

  void PrintBlocks() {
    Block block;
    try {
      while (PrintBlock(block)) {
      }
    } catch (...) {
      const std::lock_guard guard(writing);
      hasFailed = true;
      changed.notify_all();
      throw;
    }
  }
  // Appends the next rows to the text and prints it. Returns false if no more rows are needed.
  bool PrintBlock(Block& block) {
    if (!Read(block)) return false;
    for (std::size_t i = 0; i < block.rows.size(); i += rowLength) lines.AddRow(&block.rows[i], block.text);
    std::unique_lock guard(writing);
    changed.wait(guard, [&] { return printed == block.number || hasFailed; });
    // The program reports write errors when it ends.
    hasFailed = hasFailed || std::fwrite(block.text.data(), 1, block.text.size(), stdout) < block.text.size();
    ++printed;
    changed.notify_all();
    block.text.clear();
    return !hasFailed && !block.isLast;
  }
  bool Read(Block& block) {
    constexpr std::size_t kLength = std::size_t{256} << 10;
    const std::lock_guard guard(reading);
    if (isOver) return false;
    isOver = true;  // remains so if the server reports an error
    block.rows.clear();
    const char* row = nullptr;
    while (block.rows.size() < kLength && (row = rows.Next()) != nullptr) block.rows.append(row, rowLength);
    block.number = read++;
    block.isLast = isOver = !row;
    return true;
  }

  RowStream& rows;
  const CsvRowWriter lines;
  std::size_t rowLength = 1;

  std::mutex reading;
  std::size_t read = 0;  // number of blocks
  bool isOver = false;

  std::mutex writing;
  std::condition_variable changed;
  std::size_t printed = 0;  // number of blocks
  bool hasFailed = false;
};

// Converts the rows in batches, as they may exceed the memory.
void PrintArrow(RowStream& rows) {
  constexpr std::int64_t kAtOnce = 1 << 16;
  ArrowOutput output;
  for (bool areLast = false; !areLast;) {
    const QJTable some = Collect(rows, kAtOnce);
    areLast = std::cmp_less(some.Rows(), kAtOnce);
    output.Add(some, areLast);
  }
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

void Show(RowStream& rows, const DateColumns& columns) {
  const auto show = [&](const QJTabColumn& column, double value) {
    return columns.ArePercentages(column.Name()) ? PercentageText(value) : ReadableNumber(value, kAllDigits);
  };
  switch (TextTable::form) {
    case TextTable::Form::People: return Print(Collect(rows), 0, show);
    case TextTable::Form::Csv: return CsvOutput(rows, {}).Print();
    case TextTable::Form::Arrow: return PrintArrow(rows);
  }
}

void ShowRows(const ServerAddress& server, const RowRequest& request, bool isToLoad) {
  const DateColumns dates(server, request.rows.table);
  std::unique_ptr<RowStream> rows = OpenRows(server, request);
  if (TextTable::form == TextTable::Form::Csv) return CsvOutput(*rows, dates, isToLoad).Print();
  Show(*dates.Dated(std::move(rows)), dates);
}

void ShowRows(const ServerAddress& server, RowRequest request, const Output& output) {
  request.count = output.Most();
  const bool areAllCounted = request.first == 0 && !output.wanted && TextTable::IsForPeople();
  const std::int64_t all = areAllCounted ? AskNumRows(server, request.rows) : 0;
  ShowRows(server, request);
  output.PrintOmitted(all);
}

}  // namespace zolt
