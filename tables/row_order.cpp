/*
 * Turns an order-by list into column criteria and compares raw rows by them. The constructor looks
 * up the type, offset and length of each column once, so comparisons need only the bytes of the
 * rows. A sort can compare the words of SortKeyOf first; if these are equal, operator() must
 * decide unless HasCompleteKey is true.
 */
#include "tables/row_order.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/api/missing.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

double NumberAt(const std::byte* place) {
  double value;
  std::memcpy(&value, place, sizeof value);
  return value;
}

}  // namespace

OrderedName TakeOrderedName(TextView& names) {
  TextView name = TakeName(names);
  const bool isDescending = name.starts_with(U'-');
  if (isDescending || name.starts_with(U'+')) name.remove_prefix(1);
  return {name, isDescending};
}

RowOrder::RowOrder(const qjVarList& all, TextView names, std::shared_ptr<const Collator> textOrder)
    : collator(std::move(textOrder)) {
  while (!names.empty()) {
    const auto [name, isDescending] = TakeOrderedName(names);
    if (const qjVar* const column = all.FindName(name)) {
      columns.push_back({column->type == qjVar::kNumeric, isDescending, column->offset,
                         static_cast<std::size_t>(column->length)});
    }
  }
}

bool RowOrder::operator()(const std::byte* a, const std::byte* b) const {
  for (const Criterion& column : columns) {
    const auto textAt = [&](const std::byte* row) {
      return std::string_view(reinterpret_cast<const char*>(row) + column.offset, column.length);
    };
    const int order = column.isNumeric
                          ? CompareNumbers(NumberAt(a + column.offset), NumberAt(b + column.offset))
                          : collator->Compare(textAt(a), textAt(b));
    // Here order isn't 0, so a descending column just flips the result. Equal rows give false
    // either way, as sort algorithms need.
    if (order != 0) return (order < 0) != column.isDescending;
  }
  return false;
}

std::array<std::uint64_t, 2> RowOrder::SortKeyOf(const std::byte* row) const {
  std::array<std::uint64_t, 2> words{};
  // Stops at the first text column even if a number follows, because that number must not decide
  // before the text. Unused words stay 0 and compare equal.
  for (std::size_t i = 0; i < std::min(columns.size(), words.size()) && columns[i].isNumeric; ++i) {
    const std::uint64_t word = OrderWord(NumberAt(row + columns[i].offset));
    // The complement reverses the unsigned order: 1 < 2, but ~1 > ~2.
    words[i] = columns[i].isDescending ? ~word : word;
  }
  return words;
}

bool RowOrder::HasCompleteKey() const {
  return columns.size() <= 2 && std::ranges::all_of(columns, &Criterion::isNumeric);
}

}  // namespace zolt
