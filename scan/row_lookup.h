// Single rows of a pass, by their numbers within the process.
#pragma once

#include <algorithm>

#include "scan/row_reader.h"

namespace zolt {

// Serves one thread. Whoever reads many rows of compressed blocks does it in their order.
class RowLookup {
 public:
  // Rows that the pass leaves out can be read too.
  explicit RowLookup(const RowSource& rows)
      : source{rows.file, nullptr, rows.computed, rows.fresh}, reader(source) {}

  // Valid until the next call.
  Status Find(std::int64_t number, const char*& row, const char*& computed) {
    const auto places = source.file->Blocks();
    const auto place = std::ranges::upper_bound(places, number, {}, &TableFile::Place::firstRow) - 1;
    const std::int64_t inBlock = number - place->firstRow;
    RETURN_IF_FAILED(reader.Open({&*place, inBlock, inBlock + 1}));
    const SelectedRows& found = *reader.Next();
    row = found.first;
    computed = found.computed;
    return {};
  }

 private:
  const RowSource source;
  RowReader reader;
};

}  // namespace zolt
