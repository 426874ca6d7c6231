#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "host/api/arrow_files.h"
#include "host/api/results.h"

namespace zolt {

// Writes an Apache Arrow stream or file to stdout. The rows are added in batches with the same columns.
class ArrowOutput {
 public:
  // The last rows end the output; there may be none.
  void Add(const QJTable& rows, bool areLast);

  static inline bool isFile = false;  // with an index, for programs that open files

 private:
  void AddBatch(const QJTable& rows);
  void Write(std::span<const std::byte> bytes);

  QJTable first{U""};  // the first batch without its rows
  std::int64_t written = 0;
  std::vector<ArrowBatch> batches;
};

}  // namespace zolt
