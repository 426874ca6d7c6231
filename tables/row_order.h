// An order of rows by some of their columns.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "host/api/language.h"
#include "runtime/varlist/varlist.h"

namespace zolt {

// A name in a list that tells an order: there "-" in front of it means descending and "+" ascending.
struct OrderedName {
  TextView name;
  bool isDescending;
};
OrderedName TakeOrderedName(TextView& names);

class RowOrder {
 public:
  // Names that no column has are left out.
  RowOrder(const qjVarList& columns, TextView names, std::shared_ptr<const Collator> textOrder);
  // The same order of texts, for rows of another layout.
  const std::shared_ptr<const Collator>& TextOrder() const { return collator; }

  bool IsNeeded() const { return !columns.empty(); }  // without columns all rows are equal
  bool operator()(const std::byte* a, const std::byte* b) const;
  // Numbers that follow each other as the rows do, as far as they tell: texts have none.
  std::array<std::uint64_t, 2> BeginningOf(const std::byte* row) const;
  bool TellsAll() const;  // whether rows with the same numbers are equal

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
