// The smallest valid request for each action that reads the table of its header: columns `kind`, `x` and `y`.
// The header names x and y as well. Each folder of actions/ has a file here that tells them.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

#include "host/api/status.h"
#include "request/action_codes.h"

// They leave out most fields.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace zolt {

// What follows the request and the proof of its right, in the order of the arguments.
template <typename... Parts>
std::string Says(const Parts&... parts) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&parts), sizeof parts), ...);
  return bytes;
}

struct Smallest {
  std::int32_t action;
  std::string parameters{};
  bool tellsStorage = false;  // how rows are kept, beside what is in them
  std::int32_t begin = 0;     // of the answer: the status, or how far the server is
  bool needsPartitions = false;
};

// Makes requests known to the tests of every action.
struct SmallestRequests {
  SmallestRequests(std::initializer_list<Smallest> requests) { Known().insert(Known().end(), requests); }

  static std::vector<Smallest>& Known() {
    static std::vector<Smallest> known;
    return known;
  }
};

}  // namespace zolt
