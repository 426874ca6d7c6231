// Result tables for clients: named columns of numbers and texts, filled by row or by column, and their
// serialization as an Apache Arrow IPC stream, which common tools can read.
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

// Description of a new column.
struct cDesc {
  TextView name;
  CellType type = CellType::Numeric;
  TextView label{};
  std::size_t width = 0;  // minimum width of texts in bytes, for texts that are added later
  bool isWanted = true;  // otherwise its cells are ignored, so that callers can fill all rows in the same way
};

// The cells of a column. Texts are in UTF-8 without trailing blanks.
class QJTabColumn {
 public:
  explicit QJTabColumn(const cDesc& description);

  const Text& Name() const { return name; }
  const Text& Label() const { return label; }
  bool IsNumeric() const { return type == CellType::Numeric; }
  std::size_t Width() const { return width; }  // size of a number or of the longest text in bytes

  std::span<const double> Numbers() const { return numbers; }
  std::string_view TextAt(std::size_t row) const {
    const std::int32_t begin = ends[row];
    return std::string_view(texts).substr(static_cast<std::size_t>(begin),
                                          static_cast<std::size_t>(ends[row + 1] - begin));
  }
  // All texts, concatenated. The first one ends at Ends()[1], where the second one begins.
  std::string_view Texts() const { return texts; }
  std::span<const std::int32_t> Ends() const { return ends; }

  // Sets the value of a row. Later cells are removed, and earlier cells without a value are unset: missing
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

// A result table. Rows are added one at a time, or several at once by column.
class QJTable {
 public:
  struct Unset {};  // stands for a cell without a value

  // `itsEncoding` applies to texts of type `char` in the cells.
  explicit QJTable(TextView tableName, const Transcoder& itsEncoding = *CreateTranscoder(kUtf8))
      : name(tableName), encoding(&itsEncoding) {}

  const Text& Name() const { return name; }
  std::span<const QJTabColumn> Columns() const { return columns; }
  std::size_t Rows() const { return rows; }

  // Additional information for readers.
  Text label;
  std::vector<Text> notes;

  // Must be called before the first row is added.
  void AddColumns(std::span<const cDesc> descriptions);
  void AddColumns(std::initializer_list<cDesc> list) { AddColumns(std::span(list.begin(), list.size())); }

  // Sets the first cells of all following rows, until they are changed.
  void BeginRowsWith(const std::vector<Text>& cells);

  template <typename... Cells>
  void AddRow(const Cells&... cells) {
    next = firstCells.size();
    (Add(cells), ...);
    EndRow();
  }

  // Adds the next cell of the current row.
  template <CellNumber Number>
  void Add(Number value) {
    if (QJTabColumn* column = Next()) column->Set(rows, static_cast<double>(value));
  }
  void Add(std::string_view text);
  void Add(TextView text);
  void Add(Status catalogText);
  void Add(Unset) { Next(); }
  // Adds the next column of the current rows.
  void Add(std::span<const double> numbers);
  void Add(std::span<const std::string_view> texts);
  void AddSame(TextView text, std::size_t count);

  // Cells without a value are unset. Only now do the rows become part of the table: after an earlier failure
  // the table doesn't contain them.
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
  std::vector<std::size_t> places;  // index of each described column among the wanted ones
  std::vector<std::string> firstCells;
  std::size_t next = 0;
  std::size_t rows = 0;
};

// Serializes a table as a self-contained Arrow stream: the schema, one batch with all rows, and the end
// marker. The schema also contains the name, label and notes of the table, the labels of its columns, and the
// widths of texts. Missing numbers are null for readers, but their bytes are kept, since they contain the
// kind. The table must not change during the lifetime of this object.
class TableBlob {
 public:
  enum class Part { Everything, Columns };
  using Writer = std::function<void(std::span<const std::byte>)>;

  explicit TableBlob(const QJTable& table, Part part = Part::Everything);

  std::size_t Length() const;
  // Passes the data to `write` in pieces. Allocates no memory, so that a reply that has begun can be
  // finished.
  void Write(const Writer& write) const;

 private:
  // Existing data, or a bitmap of the numbers that aren't missing.
  struct Buffer {
    std::span<const std::byte> bytes{};
    std::span<const double> numbers{};

    std::size_t Length() const { return bytes.size() + (numbers.size() + 7) / 8; }
  };

  std::string head;  // both messages without the rows
  std::vector<Buffer> body;
};

// Returns nothing unless the bytes are such a stream. They must begin at a multiple of 8.
std::optional<QJTable> ReadTableBlob(std::span<const std::byte> stream);

}  // namespace zolt
