// Unique names for new columns, limited to the length that all parts of the system support.
#pragma once

#include <concepts>
#include <cstddef>
#include <functional>
#include <utility>

#include "host/api/text.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// Requested name of a column. If it is too long or already used, the middle is shortened or gets a number:
// `_sales_2_Mean_`.
struct ColumnName {
  static constexpr std::size_t kLongest = 32;

  template <typename Name>
  requires std::convertible_to<Name, TextView> ColumnName(const Name& name) : middle(TextView(name)) {}
  ColumnName(Text itsBegin, TextView itsMiddle, Text itsEnd, std::size_t itsLongest = kLongest)
      : begin(std::move(itsBegin)), middle(itsMiddle), end(std::move(itsEnd)), longest(itsLongest) {}

  Text Whole() const { return begin + middle + end; }

  Text begin, middle, end;
  std::size_t longest = kLongest;
};

// `year_f`. If the name is too long the ending replaces its last characters.
ColumnName WithSuffix(TextView name, Text ending);

// Returns the name itself, or with a number if it is used: `price_2`. System names keep their usual form:
// `_PRED1_`.
Text UniqueName(const ColumnName& name, const std::function<bool(TextView)>& isTaken);

// Gives a new column a name that no other column has. If that differs from the requested name, the label
// shows the requested one.
void SetUniqueName(const ColumnName& name, const qjVarList& others, qjVar& column);

// Whether `name` was created for a column that was to be called `whole`.
bool IsShortenedFrom(TextView name, TextView whole);

}  // namespace zolt
