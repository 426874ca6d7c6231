/*
 * Stores result tables by column: numbers in one array, texts as UTF-8 one behind the other, with
 * an array of ends where cell i lies between ends i and i + 1. The cells of a row, or of a block
 * of rows, are added from left to right; Next picks the column for each, and a cell for which it
 * gives none is skipped. EndRows must follow each row or block: it repeats the fixed first cells,
 * fills columns that got nothing, counts the rows and starts again at the left.
 */
#include <sys/mman.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <stdexcept>
#include <utility>

#include "host/api/interruption.h"
#include "host/api/messages.h"
#include "host/api/results.h"

namespace zolt {
namespace {

// Long columns are stored in huge pages, because allocating small pages takes longer than filling them.
template <typename Cells>
void MakeRoomForCells(Cells& cells, std::size_t count) {
  constexpr std::size_t kLong = std::size_t{512} << 10, kHugePage = std::size_t{2} << 20;
  constexpr std::size_t kSize = sizeof(typename Cells::value_type);
  // Shorter arrays are left to the growth of the container itself.
  if (count <= cells.capacity() || count * kSize < kLong) return;
  CheckCapacity(cells, count);
  // At least twice what is needed and at least 8 MiB, so that a growing column moves seldom:
  // 100000 numbers need 800000 bytes and get 8 MiB.
  std::size_t bytes = std::max(2 * count * kSize, 4 * kHugePage);
  Cells more;
  more.reserve(bytes / kSize);
  void* first = more.data();
  // Has to come before the cells are copied, since writing to the memory already allocates its
  // pages. Only whole huge pages behind the first boundary are asked for; if the system refuses,
  // the memory works as it is.
  if (std::align(kHugePage, kHugePage, first, bytes))
    madvise(first, bytes / kHugePage * kHugePage, MADV_HUGEPAGE);
  more.assign(cells.begin(), cells.end());
  cells.swap(more);
}

__attribute__((always_inline)) inline std::string_view Unpadded(std::string_view text) {
  return text.ends_with(' ') ? TrimRight(text) : text;
}

// Most texts are too short for a function call, so they are copied by two overlapping moves.
void CopyCell(std::string_view text, char* to) {
  const std::size_t length = text.size();
  if (length > 16) {
    std::memcpy(to, text.data(), length);
  } else if (length >= 8) {
    std::memcpy(to, text.data(), 8);
    // For 11 bytes the first move copies bytes 0 to 7 and this one 3 to 10.
    std::memcpy(to + length - 8, text.data() + length - 8, 8);
  } else {
    for (std::size_t i = 0; i < length; ++i) to[i] = text[i];
  }
}

bool AreAscii(std::span<const std::string_view> texts) {
  std::uint64_t bits = 0;
  for (const std::string_view text : texts) {
    std::size_t i = 0;
    for (std::uint64_t word; i + sizeof word <= text.size(); i += sizeof word) {
      std::memcpy(&word, text.data() + i, sizeof word);
      bits |= word;
    }
    for (; i < text.size(); ++i) bits |= static_cast<unsigned char>(text[i]);
  }
  // A byte outside ASCII has its highest bit set, and combining by `or` preserves it. The single
  // bytes at the end of a text land in the lowest byte, which the mask covers too.
  return (bits & 0x8080808080808080) == 0;
}

void Repeat(std::string_view text, std::size_t row, std::size_t count, QJTabColumn& column) {
  if (count == 1) return column.Set(row, text);
  std::array<std::string_view, 256> same;
  same.fill(text);
  // 600 rows are set as 256, 256 and 88; a count of 0 sets none.
  for (std::size_t done = 0; done < count; done += same.size()) {
    column.Set(row + done, std::span(same).first(std::min(count - done, same.size())));
  }
}

}  // namespace

QJTabColumn::QJTabColumn(const cDesc& description)
    : name(description.name),
      label(description.label),
      type(description.type),
      width(IsNumeric() ? sizeof(double) : description.width) {}

void QJTabColumn::Set(std::size_t row, std::span<const double> values) {
  MakeRoomForCells(numbers, row + values.size());
  // Fills rows that were skipped, and also drops cells from `row` on, so setting a cell again
  // replaces it. With 3 numbers and row 5, two missing ones come between.
  numbers.resize(row, kMissing);
  numbers.insert(numbers.end(), values.begin(), values.end());
}

void QJTabColumn::Set(std::size_t row, std::span<const std::string_view> values) {
  constexpr auto kMostBytes = static_cast<std::size_t>(std::numeric_limits<std::int32_t>::max());
  // Skipped rows repeat the last end and so become empty texts; later rows are dropped. This needs
  // `ends` to hold one entry more than there are rows.
  if (ends.size() != row + 1) ends.resize(row + 1, ends.back());
  auto end = static_cast<std::size_t>(ends.back());
  std::size_t bytes = end;
  for (const std::string_view value : values) bytes += Unpadded(value).size();
  // Ends have 32 bits, so the total is checked before any of them is calculated.
  if (bytes > kMostBytes) throw std::length_error("texts of a result column");
  MakeRoomForCells(texts, bytes);
  MakeRoomForCells(ends, row + 1 + values.size());
  texts.resize(bytes);
  // Taken after the resize, which may move the texts.
  char* const all = texts.data();
  std::size_t longest = width;
  for (const std::string_view value : values) {
    const std::string_view text = Unpadded(value);
    CopyCell(text, all + end);
    end += text.size();
    ends.push_back(static_cast<std::int32_t>(end));
    longest = std::max(longest, text.size());
  }
  width = longest;
}

void QJTabColumn::Resize(std::size_t rows) {
  if (IsNumeric()) {
    MakeRoomForCells(numbers, rows + 1);  // reserves memory for the next row, which may be added separately
    return numbers.resize(rows, kMissing);
  }
  ends.resize(rows + 1, ends.back());
}

void QJTable::AddColumns(std::span<const cDesc> descriptions) {
  if (descriptions.size() > 1) {  // columns may also be added one by one
    places.reserve(places.size() + descriptions.size());
    columns.reserve(columns.size() + descriptions.size());
  }
  for (const cDesc& description : descriptions) {
    // Unwanted columns keep a place, so callers add cells in the order of all descriptions.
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
  char ascii[64];  // most texts are short names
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
  if (!column) return;
  // ASCII is the same in UTF-8, so the whole block can go in undecoded; a single other byte sends
  // all its texts through Set.
  if (AreAscii(texts)) return column->Set(rows, texts);
  for (std::size_t i = 0; i < texts.size(); ++i) Set(*column, rows + i, texts[i]);
}

void QJTable::AddSame(TextView text, std::size_t count) {
  if (QJTabColumn* column = Next()) Repeat(ToUtf8(text), rows, count, *column);
}

// UTF-8 is decoded like any other encoding, because texts from outside may be invalid.
void QJTable::Set(QJTabColumn& column, std::size_t row, std::string_view text) {
  if (IsAscii(text)) return column.Set(row, text);
  column.Set(row, ToUtf8(encoding->Decode(text)));
}

void QJTable::EndRows(std::size_t count) {
  // These cells go to the rows being closed and therefore need `rows` before it grows.
  for (std::size_t i = 0; i < firstCells.size(); ++i) Repeat(firstCells[i], rows, count, columns[i]);
  for (QJTabColumn& column : columns) column.Resize(rows + count);
  rows += count;
  next = firstCells.size();
}

}  // namespace zolt
