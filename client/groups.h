// Groups of rows and different values. Failures are thrown, as by a connection.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "client/selection.h"

namespace zolt {

struct DistinctValues {
  Text column;
  std::int64_t distinct;
  std::int64_t missing;
  bool isLimited;  // there are at least so many
};
struct DistinctInGroup {
  std::vector<std::string> keys;  // none when rows aren't grouped
  std::vector<DistinctValues> columns;
};

// Of all columns when none is named. Those with a format are counted by their texts. `most` ends the
// counting.
std::vector<DistinctInGroup> AskDistinct(const ServerAddress& server, const Selection& rows,
                                         std::span<const Text> columns = {},
                                         std::span<const Text> formats = {}, std::int32_t most = 0);

}  // namespace zolt
