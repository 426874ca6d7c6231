// The columns of a table that the server makes itself, and rows for it.
#pragma once

#include <cstddef>
#include <cstring>
#include <memory>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/varlist/varlist.h"
#include "tables/columns/column_name.h"
#include "tables/columns/formats.h"

namespace zolt {

qjVar NumericColumn(TextView name);
qjVar CharacterColumn(TextView name, std::int64_t width);  // bytes, at least one

// Whether columns that a client describes can lie in rows of this length, and their formatted values in
// memory.
bool FitInto(const qjVarList& columns, std::int64_t rowLength);

// The same columns with what follows from their order and their places in the row: numbers of columns,
// widths, how many values a column has. Texts are class columns unless they are plain. A column gets a name
// of its own where another one has the same.
qjVarList SettleColumns(const qjVarList& received, std::int32_t recordLength, bool plainTexts);

// How many values a column has in each stored row: more than one only where there is room for them.
std::int64_t CountValues(const qjVarList& columns, const qjVar& column, std::size_t rowLength);

// Lays columns into a row, one after the other, each at a multiple of 8 bytes. Each gets a name of its own.
class RowLayout {
 public:
  static constexpr std::size_t kLongestRow = std::size_t{1} << 30;  // places in rows have 32 bits

  const qjVar& AddVar(qjVar var) { return AddVar(var, var.name); }
  // One that may have several values in a row; see CopyColumn.
  const qjVar& AddVar(qjVar var, const ColumnName& name, std::int64_t values = 1);
  const qjVar& AddNumVar(const ColumnName& name) { return AddVar(NumericColumn({}), name); }
  const qjVar& AddChrVar(const ColumnName& name, std::int64_t width) {
    return AddVar(CharacterColumn({}, width), name);
  }

  // A copy of a column of another table, with the format that a request asks for, if it asks for one.
  const qjVar& AddRawVar(const qjVar& source, const FormatRecord& format = {}, std::int64_t values = 1);
  // A column for the formatted values of another one, named after it: `sales_f`.
  const qjVar& AddFormattedVar(const qjVar& source, const FormatRecord& format = {});

  std::size_t RowLength() const { return length; }
  std::shared_ptr<const qjVarList> Columns() const { return columns; }

 private:
  std::shared_ptr<qjVarList> columns = std::make_shared<qjVarList>(qjVarList::Namesakes::Keep);
  std::size_t length = 0;
};

// Takes the values of rows, one after the other, each in the order of its columns. Texts are cut or padded
// with blanks.
class RowWriter {
 public:
  explicit RowWriter(const RowLayout& layout);

  RowWriter& Add(double value) {
    std::memcpy(NextField().data(), &value, sizeof value);
    return *this;
  }
  RowWriter& Add(std::string_view text);
  // Leaves the next columns to the caller, who fills them once he has the rows.
  RowWriter& Skip(std::size_t count) {
    if (count > 0) NextField(), next += count - 1;
    return *this;
  }
  void Reserve(std::size_t count) { rows.reserve(count * rowLength); }
  std::vector<std::byte> Take();
  // The same for a moment: the next rows take their room.
  std::span<std::byte> Lend() { return {rows.data(), std::exchange(size, 0)}; }

 private:
  struct Field {
    std::size_t offset, length;
  };

  std::span<std::byte> NextField() {
    if (next == fields.size()) {
      next = 0;
      if ((size += rowLength) > rows.size()) rows.resize(size);
    }
    const Field field = fields[next++];
    return {rows.data() + size - rowLength + field.offset, field.length};
  }

  std::vector<Field> fields;
  std::size_t next;
  std::size_t rowLength;
  std::vector<std::byte> rows;  // whose bytes between the columns stay 0
  std::size_t size = 0;         // bytes of those that have come
};

}  // namespace zolt
