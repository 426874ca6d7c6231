#include "programs/commands/arrow_output.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <span>
#include <utility>

namespace zolt {
namespace {

// Arrow messages begin with 0xFFFFFFFF and their length; a length of 0 ends the stream.
constexpr std::array<std::int32_t, 2> kEnd{-1, 0};

// Readers expect the same description of the columns at both ends of a file, but the widths of texts differ
// between batches.
QJTable WithoutRows(const QJTable& table) {
  QJTable same(table.Name());
  same.label = table.label;
  same.notes = table.notes;
  for (const QJTabColumn& column : table.Columns()) {
    same.AddColumns({{column.Name(), column.IsNumeric() ? CellType::Numeric : CellType::Character,
                      column.Label(), column.Width()}});
  }
  return same;
}

}  // namespace

void ArrowOutput::Write(std::span<const std::byte> bytes) {
  written += std::ssize(bytes);
  std::fwrite(bytes.data(), 1, bytes.size(), stdout);
}

void ArrowOutput::Add(const QJTable& rows, bool areLast) {
  if (isFile && batches.empty()) {
    Write(std::as_bytes(std::span(kArrowFileBegin)));
    first = WithoutRows(rows);
  }
  AddBatch(rows);
  if (!areLast) return;
  Write(std::as_bytes(std::span(kEnd)));
  if (!isFile) return;
  const std::string end = EndArrowFile(first, batches);
  Write(std::as_bytes(std::span(end)));
}

// Each batch is a complete stream, which begins with two messages: the schema, and the head of the batch.
// Omits its end, and its schema except for the first batch.
void ArrowOutput::AddBatch(const QJTable& rows) {
  const TableBlob blob(rows);
  std::size_t left = blob.Length() - sizeof kEnd;
  bool isFirst = true;
  blob.Write([&](std::span<const std::byte> bytes) {
    bytes = bytes.first(std::min(bytes.size(), left));
    left -= bytes.size();
    if (std::exchange(isFirst, false)) {
      std::array<std::int32_t, 2> prefix;
      std::memcpy(prefix.data(), bytes.data(), sizeof prefix);
      const std::size_t schema = sizeof prefix + static_cast<std::size_t>(prefix[1]);
      if (batches.empty()) Write(bytes.first(schema));
      bytes = bytes.subspan(schema);
      batches.push_back({written, static_cast<std::int32_t>(bytes.size()), static_cast<std::int64_t>(left)});
    }
    Write(bytes);
  });
}

}  // namespace zolt
