// Asks a replica for the size of a table.
#pragma once

#include <cstdint>
#include <string_view>

#include "client/connection.h"

namespace zolt {

struct ReplicaTableSize {
  std::int64_t rows;
  std::int64_t bytes;
};

// Throws if it fails, like Connection.
ReplicaTableSize AskTableSize(const ServerAddress& replica, std::string_view name);

}  // namespace zolt
