// Tables of results on their way to a client: named columns of numbers and texts, filled row by row or a
// column at a time, and the form in which they travel, an Apache Arrow IPC stream that common tools read.
//
//   QJTable table(U"Levels");
//   table.AddColumns({{U"Level", CellType::Character, U"Level of the variable"}, {U"Count"}});
//   table.AddRow(level, 17);
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "host/api/language.h"
#include "host/api/missing.h"
#include "host/api/status.h"
#include "host/api/text.h"

namespace zolt {

enum class CellType { Numeric, Character };

struct cDesc {
  TextView name;
  CellType type = CellType::Numeric;
  TextView label{};
  std::size_t width = 0;  // bytes of the texts that may come later; those that are there count by themselves
  bool isWanted = true;   // otherwise its cells are dropped, so that rows are filled the same way
};

// The cells of one column. Texts are in UTF-8 and without trailing blanks.
class QJTabColumn {
 public:
  explicit QJTabColumn(const cDesc& description);

  const Text& Name() const { return name; }
  const Text& Label() const { return label; }
  bool IsNumeric() const { return type == CellType::Numeric; }
  std::size_t Width() const { return width; }  // bytes of a number or of the longest text

  std::span<const double> Numbers() const { return numbers; }
  std::string_view TextAt(std::size_t row) const {
    const std::int32_t begin = ends[row];
    return std::string_view(texts).substr(static_cast<std::size_t>(begin),
                                          static_cast<std::size_t>(ends[row + 1] - begin));
  }
  // All texts, one after the other. The first ends at Ends()[1], where the second begins.
  std::string_view Texts() const { return texts; }
  std::span<const std::int32_t> Ends() const { return ends; }

  // Cells that follow this one are forgotten, and those before it that have no value are unset: missing
  // numbers and empty texts.
  void Set(std::size_t row, double value) {
    if (numbers.size() != row) numbers.resize(row, kMissing);
    numbers.push_back(value);
  }
  void Set(std::size_t row, std::span<const double> values);
  void Set(std::size_t row, std::string_view text) { Set(row, std::span(&text, 1)); }
  void Set(std::size_t row, std::span<const std::string_view> values);
  void Resize(std::size_t rows);

 private:
  Text name;
  Text label;
  CellType type;
  std::size_t width;
  std::vector<double> numbers;
  std::vector<std::int32_t> ends{0};
  std::string texts;
};

template <typename Value>
concept CellNumber = std::is_arithmetic_v<Value> && !std::same_as<Value, QJChar>;

class QJTable {
 public:
  struct Unset {};

  // Texts of type `char` that are put into cells are in the given encoding.
  explicit QJTable(TextView tableName, const Transcoder& itsEncoding = *CreateTranscoder(kUtf8))
      : name(tableName), encoding(&itsEncoding) {}

  const Text& Name() const { return name; }
  std::span<const QJTabColumn> Columns() const { return columns; }
  std::size_t Rows() const { return rows; }

  // What readers may want to know beside the rows.
  Text label;
  std::vector<Text> notes;

  // All columns come before the first row.
  void AddColumns(std::span<const cDesc> descriptions);
  void AddColumns(std::initializer_list<cDesc> list) { AddColumns(std::span(list.begin(), list.size())); }

  // The first cells of all rows that follow, until they are changed.
  void BeginRowsWith(const std::vector<Text>& cells);

  template <typename... Cells>
  void AddRow(const Cells&... cells) {
    next = firstCells.size();
    (Add(cells), ...);
    EndRow();
  }

  // The next cell of the row that is being built.
  template <CellNumber Number>
  void Add(Number value) {
    if (QJTabColumn* column = Next()) column->Set(rows, static_cast<double>(value));
  }
  void Add(std::string_view text);
  void Add(TextView text);
  void Add(Status catalogText);
  void Add(Unset) { Next(); }
  // The next column of the rows that are being built.
  void Add(std::span<const double> numbers);
  void Add(std::span<const std::string_view> texts);
  void AddSame(TextView text, std::size_t count);

  // Cells that got no value are unset. Rows count from here on: a failure before leaves the table without
  // them.
  void EndRow() { EndRows(1); }
  void EndRows(std::size_t count);

 private:
  static constexpr std::size_t kDropped = std::numeric_limits<std::size_t>::max();

  QJTabColumn* Next() {
    const std::size_t place = places[next++];
    return place == kDropped ? nullptr : &columns[place];
  }
  void Set(QJTabColumn& column, std::size_t row, std::string_view text);

  Text name;
  const Transcoder* encoding;
  std::vector<QJTabColumn> columns;
  std::vector<std::size_t> places;  // of the described columns among those that are wanted
  std::vector<std::string> firstCells;
  std::size_t next = 0;
  std::size_t rows = 0;
};

// A table as a self-contained Arrow stream: its schema, one batch of all rows, the end. The schema also tells
// the name, the label and the notes of the table, the labels of its columns and the widths of texts. Missing
// numbers are null to readers; beneath that their bytes are kept, which tell the kind. The table must stay as
// it is meanwhile.
class TableBlob {
 public:
  enum class Part { Everything, Columns };
  using Writer = std::function<void(std::span<const std::byte>)>;

  explicit TableBlob(const QJTable& table, Part part = Part::Everything);

  std::size_t Length() const;
  // Hands out the bytes piece by piece. Nothing is allocated, so what has begun can be finished.
  void Write(const Writer& write) const;

 private:
  // Bytes that lie somewhere, or a bitmap that tells which of some numbers aren't missing.
  struct Buffer {
    std::span<const std::byte> bytes{};
    std::span<const double> numbers{};

    std::size_t Length() const { return bytes.size() + (numbers.size() + 7) / 8; }
  };

  std::string head;  // both messages without the rows
  std::vector<Buffer> body;
};

// Nothing when the bytes, which begin at a multiple of 8, are no such stream.
std::optional<QJTable> ReadTableBlob(std::span<const std::byte> stream);

}  // namespace zolt
