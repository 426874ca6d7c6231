#pragma once

#include <cstddef>

#include "host/api/results.h"

namespace zolt {

// Writes an Apache Arrow stream to stdout. The rows are added in batches with the same columns.
class ArrowOutput {
 public:
  void Add(const QJTable& rows);
  void Finish();

 private:
  bool hasSchema = false;
};

}  // namespace zolt
