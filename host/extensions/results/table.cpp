#include <sys/mman.h>

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <utility>

#include "host/api/messages.h"
#include "host/api/results.h"

namespace zolt {
namespace {

// Long columns move into huge pages: small ones take longer to come from the system than to be filled.
template <typename Cells>
void MakeRoomForCells(Cells& cells, std::size_t count) {
  constexpr std::size_t kLong = std::size_t{512} << 10, kHugePage = std::size_t{2} << 20;
  constexpr std::size_t kSize = sizeof(typename Cells::value_type);
  if (count <= cells.capacity() || count * kSize < kLong) return;
  std::size_t bytes = std::max(2 * count * kSize, 4 * kHugePage);
  Cells more;
  more.reserve(bytes / kSize);
  void* first = more.data();
  if (std::align(kHugePage, kHugePage, first, bytes))
    madvise(first, bytes / kHugePage * kHugePage, MADV_HUGEPAGE);
  more.assign(cells.begin(), cells.end());
  cells.swap(more);
}

}  // namespace

QJTabColumn::QJTabColumn(const cDesc& description)
    : name(description.name),
      label(description.label),
      type(description.type),
      width(IsNumeric() ? sizeof(double) : description.width) {}

void QJTabColumn::Set(std::size_t row, std::span<const double> values) {
  MakeRoomForCells(numbers, row + values.size());
  numbers.resize(row, kMissing);
  numbers.insert(numbers.end(), values.begin(), values.end());
}

void QJTabColumn::Set(std::size_t row, std::string_view text) {
  constexpr auto kMostBytes = static_cast<std::size_t>(std::numeric_limits<std::int32_t>::max());
  if (ends.size() != row + 1) ends.resize(row + 1, ends.back());
  if (std::cmp_not_equal(texts.size(), ends.back())) texts.resize(static_cast<std::size_t>(ends.back()));
  text = TrimRight(text);
  if (text.size() > kMostBytes - texts.size()) throw std::length_error("texts of a result column");
  MakeRoomForCells(texts, texts.size() + text.size());
  MakeRoomForCells(ends, row + 2);
  texts += text;
  ends.push_back(static_cast<std::int32_t>(texts.size()));
  width = std::max(width, text.size());
}

void QJTabColumn::Resize(std::size_t rows) {
  if (IsNumeric()) return numbers.resize(rows, kMissing);
  ends.resize(rows + 1, ends.back());
}

void QJTable::AddColumns(std::span<const cDesc> descriptions) {
  for (const cDesc& description : descriptions) {
    places.push_back(description.isWanted ? columns.size() : kDropped);
    if (description.isWanted) columns.emplace_back(description);
  }
}

void QJTable::BeginRowsWith(const std::vector<Text>& cells) {
  firstCells.clear();
  for (const Text& cell : cells) firstCells.push_back(ToUtf8(cell));
  next = firstCells.size();
}

void QJTable::Add(std::string_view text) {
  if (QJTabColumn* column = Next()) Set(*column, rows, text);
}

void QJTable::Add(TextView text) {
  QJTabColumn* const column = Next();
  if (!column) return;
  char ascii[64];  // most are short names
  const bool isPlain = text.size() <= std::size(ascii) &&
                       std::ranges::all_of(text, [](QJChar character) { return character < 0x80; });
  if (!isPlain) return column->Set(rows, ToUtf8(text));
  std::ranges::copy(text, ascii);
  column->Set(rows, std::string_view(ascii, text.size()));
}

void QJTable::Add(Status catalogText) { Add(TextView(RenderMessage(catalogText))); }

void QJTable::Add(std::span<const double> numbers) {
  if (QJTabColumn* column = Next()) column->Set(rows, numbers);
}

void QJTable::Add(std::span<const std::string_view> texts) {
  QJTabColumn* const column = Next();
  for (std::size_t i = 0; column && i < texts.size(); ++i) Set(*column, rows + i, texts[i]);
}

// UTF-8 is read like any other encoding: it may come from outside and be none.
void QJTable::Set(QJTabColumn& column, std::size_t row, std::string_view text) {
  if (IsAscii(text)) return column.Set(row, text);
  column.Set(row, ToUtf8(encoding->Decode(text)));
}

void QJTable::EndRows(std::size_t count) {
  for (std::size_t i = 0; i < firstCells.size(); ++i) {
    for (std::size_t row = rows; row < rows + count; ++row) columns[i].Set(row, firstCells[i]);
  }
  for (QJTabColumn& column : columns) column.Resize(rows + count);
  rows += count;
  next = firstCells.size();
}

}  // namespace zolt
