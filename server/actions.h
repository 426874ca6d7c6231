// The actions that a client may ask for.
#pragma once

#include <cstdint>
#include <string_view>

#include "server/access.h"
#include "threads/request.h"

namespace zolt {

struct Action {
  // How many requests may run at once is limited, but not for those that only look at the server.
  enum class Admission { Counted, FreeWithoutBody, Free };

  std::int32_t code;
  std::string_view name;  // in the action log; without one the code stands there
  Admission admission;
  // Answers the client, or leaves that to the caller, who replies the status. All processes of the request
  // run it; only one of them has a client to talk to.
  Status (*run)(RequestContext& ccx);
  TableUse use = TableUse::None;  // of the table that the request names
};

// Null for a code that nothing answers to.
const Action* FindAction(std::int32_t code);

}  // namespace zolt
