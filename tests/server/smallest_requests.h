// The smallest valid request for each action that reads a table. The table has the columns `kind`, `x` and
// `y`; the header of the request names it, x and y. The requests for each folder of actions/ are in a file of
// their own here.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <vector>

#include "client/connection.h"
#include "host/api/status.h"
#include "request/action_codes.h"

// Most fields of records are omitted.
#pragma GCC diagnostic ignored "-Wmissing-field-initializers"

namespace zolt {

// The bytes that follow the header and the authorization: the arguments, one after the other.
template <typename... Parts>
std::string RawBytes(const Parts&... parts) {
  std::string bytes;
  (bytes.append(reinterpret_cast<const char*>(&parts), sizeof parts), ...);
  return bytes;
}

// An action, the parameters that it needs, and what tests must know about its reply.
struct SmallestRequest {
  std::int32_t action;
  std::string parameters{};
  bool dependsOnStorage = false;  // the result depends on how rows are stored
  std::int32_t begin = 0;         // first value of the reply: the status or a progress report
  bool needsPartitions = false;
};

// Appends a whole reply to `answer`, until the server closes the connection: then ConnectionLost is thrown.
[[noreturn]] inline void ReadReply(Connection& connection, std::int32_t action, std::string& answer) {
  // The server first asks who wants to replace a file.
  if (action == action::saveTable) answer += RawBytes(connection.ReadCode().Code());
  for (;;) answer += connection.Read<char>();
}

// Registers requests for the tests that cover every action.
struct SmallestRequests {
  SmallestRequests(std::initializer_list<SmallestRequest> requests) {
    Known().insert(Known().end(), requests);
  }

  static std::vector<SmallestRequest>& Known() {
    static std::vector<SmallestRequest> known;
    return known;
  }
};

}  // namespace zolt
