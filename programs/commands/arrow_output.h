#pragma once

#include <cstddef>

#include "host/api/results.h"

namespace zolt {

// One Arrow stream on the standard output, of rows that come in parts. Their columns are the same.
class ArrowOutput {
 public:
  void Add(const QJTable& rows);
  void Finish();

 private:
  bool hasSchema = false;
};

}  // namespace zolt
