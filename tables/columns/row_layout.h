// Layouts of tables that the server creates, and a writer for their rows.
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
qjVar CharacterColumn(TextView name, std::int64_t width);  // `width` in bytes, at least 1

// Whether the columns that a client has described fit into rows of this length, and their formatted values
// have reasonable widths.
bool FitInto(const qjVarList& columns, std::int64_t rowLength);

// Completes columns with properties that follow from their order and offsets: numbers, widths, and the number
// of values per row. Text columns become class columns unless `plainTexts` is set. Columns with duplicate
// names are renamed.
qjVarList CompleteColumns(const qjVarList& received, std::int32_t recordLength, bool plainTexts);

// Number of values that the column has in each row; more than one only if the row has space for them.
std::int64_t CountValues(const qjVarList& columns, const qjVar& column, std::size_t rowLength);

// Arranges columns in a row, each at a multiple of 8 bytes, and makes their names unique.
class RowLayout {
 public:
  static constexpr std::size_t kLongestRow = std::size_t{1} << 30;  // offsets have 32 bits

  const qjVar& AddVar(qjVar var) { return AddVar(var, var.name); }
  // A column that may have several values per row; see CopyColumn.
  const qjVar& AddVar(qjVar var, const ColumnName& name, std::int64_t values = 1);
  const qjVar& AddNumVar(const ColumnName& name) { return AddVar(NumericColumn({}), name); }
  const qjVar& AddChrVar(const ColumnName& name, std::int64_t width) {
    return AddVar(CharacterColumn({}, width), name);
  }

  // Copies a column of another table, with the format that a request has set, if any.
  const qjVar& AddRawVar(const qjVar& source, const FormatRecord& format = {}, std::int64_t values = 1);
  // Adds a text column for the formatted values of another column, with a derived name: `sales_f`.
  const qjVar& AddFormattedVar(const qjVar& source, const FormatRecord& format = {});

  std::size_t RowLength() const { return length; }
  std::shared_ptr<const qjVarList> Columns() const { return columns; }

 private:
  std::shared_ptr<qjVarList> columns = std::make_shared<qjVarList>(qjVarList::Namesakes::Keep);
  std::size_t length = 0;
};

// Writes values row by row, in the order of the columns. Texts are truncated or padded with blanks.
class RowWriter {
 public:
  explicit RowWriter(const RowLayout& layout);

  RowWriter& Add(double value) {
    std::memcpy(NextField().data(), &value, sizeof value);
    return *this;
  }
  RowWriter& Add(std::string_view text);
  // Skips columns that the caller fills in later.
  RowWriter& Skip(std::size_t count) {
    if (count > 0) NextField(), next += count - 1;
    return *this;
  }
  void Reserve(std::size_t count) { rows.reserve(count * rowLength); }
  std::vector<std::byte> Take();
  // Returns the rows without copying. They are valid until the next row is added, which reuses the memory.
  std::span<std::byte> View() { return {rows.data(), std::exchange(size, 0)}; }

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
  std::vector<std::byte> rows;  // bytes between the columns remain 0
  std::size_t size = 0;         // size of the rows that have been added
};

}  // namespace zolt
