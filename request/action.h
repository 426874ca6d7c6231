// What the server has to know of an action. Each folder of actions/ lists its own in actions.cpp:
//   namespace zolt::FOLDER { std::span<const Action> Actions(); }
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "request/access.h"
#include "request/request.h"

namespace zolt {

struct Action {
  // How many requests may run at once is limited, but not for those that only look at the server, nor for
  // prompt ones: all processes carry them out at once, as others wait for them that may have a place.
  enum class Admission { Counted, FreeWithoutBody, Free, Prompt };
  // Some clients are connected to the workers too, which then say whether the request may use its table. What
  // follows comes from all processes or from the General alone.
  enum class Reply { FromAll, FromGeneral };

  std::int32_t code;
  std::string_view name;  // in the action log; without one the code stands there
  Admission admission;
  // Answers the client, or leaves that to the caller, who replies the status. All processes of the request
  // run it; only one of them has a client to talk to.
  Status (*run)(RequestContext& ccx);
  TableUse use = TableUse::None;  // of the table that the request names
  Reply reply = Reply::FromAll;
  GivesTable result = GivesTable::Never;
  // Challenges the client for a right to the server, as `run` does. Called before the other processes come.
  Status (*ask)(RequestContext& ccx) = nullptr;
  // Lets the client prove its right to something that isn't a table before the other processes come, which
  // strangers must not keep waiting. `run` doesn't ask for it again in a request that has been heard.
  Status (*prove)(RequestContext& ccx) = nullptr;
};

}  // namespace zolt
