// Apache Arrow files: streams with an index, which readers need to load batches in any order.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "host/api/results.h"

namespace zolt {

// Precedes the stream.
inline constexpr std::string_view kArrowFileBegin{"ARROW1\0\0", 8};

// Where a batch of rows is in the file.
struct ArrowBatch {
  std::int64_t offset;
  std::int32_t headLength;  // with the prefix of the message
  std::int64_t bodyLength;
};

// Returns what follows the stream. The table describes the columns like the first batch.
std::string EndArrowFile(const QJTable& table, std::span<const ArrowBatch> batches);

}  // namespace zolt
