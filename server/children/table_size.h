// How much a child has of a table.
#pragma once

#include <cstdint>
#include <string_view>

#include "client/connection.h"

namespace zolt {

struct TableExtent {
  std::int64_t rows;
  std::int64_t bytes;
};

// Thrown, when it fails, as by a connection.
TableExtent AskTableSize(const ServerAddress& child, std::string_view name);

}  // namespace zolt
