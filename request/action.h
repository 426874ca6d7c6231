// What the server has to know of an action. Each folder of actions/ lists its own in actions.cpp:
//   namespace zolt::FOLDER { std::span<const Action> Actions(); }
// What an action doesn't say of itself is what suits most of them, or else what nobody can do harm with.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "request/access.h"
#include "request/request.h"

namespace zolt {

// How much of its table a signed request must see.
enum class MustSee { Nothing, AllRows, AllColumns, All };

using ActionFunction = Status(RequestContext& ccx);

struct Action {
  // How many requests may run at once is limited, but not for those that only look at the server, nor for
  // prompt ones: all processes carry them out at once, as others wait for them that may have a place.
  enum class Admission { Counted, FreeWithoutBody, Free, Prompt };
  // Some clients are connected to the workers too, which then say whether the request may use its table. What
  // follows comes from the General alone or from all processes.
  enum class Reply { FromGeneral, FromAll };
  // A little is not much more than a pass over the rows that leaves nothing behind and shows no order of
  // them. A model of a small table takes less time than the processes of a grid take to agree on one.
  enum class Effort { Any, Model, Little };

  std::int32_t code;
  std::string_view name{};  // in the action log; without one the code stands there
  // Answers the client, or leaves that to the caller, who replies the status. All processes of the request
  // run it; only one of them has a client to talk to.
  ActionFunction* run;
  Admission admission = Admission::Counted;
  TableUse use = TableUse::Read;  // of the table that the request names
  Reply reply = Reply::FromGeneral;
  GivesTable result = GivesTable::Never;
  // Challenges the client for a right to the server, as `run` does. Called before the other processes come.
  ActionFunction* ask = nullptr;
  // Lets the client prove its right to something that isn't a table before the other processes come, which
  // strangers must not keep waiting. `run` doesn't ask for it again in a request that has been heard.
  ActionFunction* prove = nullptr;

  // A grant is for one table, but for none yet where the request names a new one, or gives a new name.
  bool isSignedForAnyName = false;
  MustSee mustSee = ChangesTable(use) ? MustSee::All : MustSee::Nothing;
  bool needsRows = true;  // or only a table that has the name
  // The rows of a view are those of other tables: none can be added, moved or written.
  bool takesViews = !ChangesTable(use);
  // Nothing comes of it but an answer, so that anybody may ask it of the tables about the server.
  bool isPlain = false;
  // It asks how the grid keeps a table, wants all of its processes, or names other tables: a child with a
  // copy of the table can't answer.
  bool needsGrid = false;
  Effort effort = Effort::Any;  // by which the server chooses how many take part
};

// What no other action stands for. It tells so.
inline constexpr Action kUnknownAction{
    .code = 0,
    .run = [](RequestContext&) -> Status { return ZOLT_E_ACTION_NOT_APPLICABLE; },
    .use = TableUse::None,
    .reply = Action::Reply::FromAll};

}  // namespace zolt
