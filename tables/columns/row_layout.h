// The columns of a table that the server makes itself.
#pragma once

#include <cstddef>
#include <memory>

#include "runtime/varlist/varlist.h"
#include "tables/columns/formats.h"

namespace zolt {

// Lays columns into a row, one after the other, each at a multiple of 8 bytes. Names are cut to 32
// characters.
class RowLayout {
 public:
  static constexpr std::size_t kLongestName = 32;

  const qjVar& AddNumVar(TextView name);
  // A width of at least one byte.
  const qjVar& AddChrVar(TextView name, std::int64_t width);

  // A copy of a column of another table, with the format that a request asks for, if it asks for one.
  const qjVar& AddRawVar(const qjVar& source, const FormatRecord& format = {});
  // A column for the formatted values of another one, named after it: `sales_f`.
  const qjVar& AddFormattedVar(const qjVar& source, const FormatRecord& format = {});

  std::size_t RowLength() const { return length; }
  std::shared_ptr<const qjVarList> Columns() const { return columns; }

 private:
  const qjVar& Add(qjVar var);

  std::shared_ptr<qjVarList> columns = std::make_shared<qjVarList>(qjVarList::Namesakes::Keep);
  std::size_t length = 0;
};

}  // namespace zolt
