// Sort order of rows by several columns.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "host/api/language.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// An element of an order-by list, in which "-" before a name means descending and "+" ascending.
struct OrderedName {
  TextView name;
  bool isDescending;
};
OrderedName TakeOrderedName(TextView& names);

// Compares rows by the columns of an order-by list.
class RowOrder {
 public:
  // Unknown names are ignored.
  RowOrder(const qjVarList& columns, TextView names, std::shared_ptr<const Collator> textOrder);
  // The collation, for rows with another layout.
  const std::shared_ptr<const Collator>& TextOrder() const { return collator; }

  bool HasColumns() const { return !columns.empty(); }  // without columns all rows are equal
  bool operator()(const std::byte* a, const std::byte* b) const;
  // Sort key: the encoded values of up to two leading numeric columns, which compare like the rows. Texts
  // aren't encoded.
  std::array<std::uint64_t, 2> SortKeyOf(const std::byte* row) const;
  bool HasCompleteKey() const;  // whether rows with the same sort key are equal

 private:
  struct Criterion {
    bool isNumeric;
    bool isDescending;
    std::int32_t offset;
    std::size_t length;
  };
  std::vector<Criterion> columns;
  std::shared_ptr<const Collator> collator;
};

}  // namespace zolt
