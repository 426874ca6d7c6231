// The names of new columns: each has one of its own, no longer than all parts of the system can take.
#pragma once

#include <concepts>
#include <cstddef>
#include <functional>
#include <utility>

#include "host/api/text.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// What a column is to be called. The middle gives way where there is no room for the whole name, and where
// another column has it: `_sales_2_Mean_`.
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

// `year_f`. The ending takes the place of the last characters where there is no room for both of its own.
ColumnName WithEnding(TextView name, Text ending);

// The name itself, or with a number: `price_2`. Those of the system have it as clients know it: `_PRED1_`.
Text FreeName(const ColumnName& name, const std::function<bool(TextView)>& isTaken);

// Gives a new column a free name beside others. One that can't have the name that is wanted tells it in its
// label.
void GiveName(const ColumnName& name, const qjVarList& others, qjVar& column);

// Whether a column has its name because it couldn't have this one.
bool StandsFor(TextView name, TextView whole);

}  // namespace zolt
