// Properties of an action that the server needs to know. Each folder of actions/ lists its own in
// actions.cpp:
//   namespace zolt::FOLDER { std::span<const Action> Actions(); }
// The defaults suit most actions or are the most restrictive choice.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "request/access.h"
#include "request/request.h"

namespace zolt {

// How much of its table the grant of a signed request must show.
enum class MustSee { Nothing, AllRows, AllColumns, All };

using ActionFunction = Status(RequestContext& ccx);

// What a request does with its table, and what that takes.
struct TableAccess {
  TableUse use;
  MustSee mustSee = ChangesTable(use) ? MustSee::All : MustSee::Nothing;
  bool dropsFurtherTables = false;  // the tables besides its own that it reads
};

// An action that clients can request: its function, and what the server must do before and after it.
struct Action {
  // The number of concurrent requests is limited, except for actions that only inspect the server (Free) and
  // for those that all processes run at once (Prompt), because requests which already run may wait for them.
  enum class Admission { Counted, FreeWithoutBody, Free, Prompt };
  // Some clients are also connected to the Captains, which then report whether the request may use its table.
  // After that, either only the General replies or all processes do. With RowsFromAll the Captains send and
  // receive rows, but no status, unless the client is ours.
  enum class Reply { FromGeneral, FromAll, RowsFromAll };
  // Little: hardly more than one scan, without side effects and independent of the order of rows. Model: on a
  // small table the action takes less time than the processes of a grid need to agree.
  enum class Effort { Any, Model, Little };

  std::int32_t code;
  std::int32_t subAction = 0;  // the only one of the header that is served; 0: any
  std::string_view name{};     // in the request log; if empty, the code is logged
  // Replies to the client, or returns a status that the caller replies. Runs in all processes of the request;
  // only one of them has a client.
  ActionFunction* run;
  Admission admission = Admission::Counted;
  TableUse use = TableUse::Read;  // of the table that the request names
  Reply reply = Reply::FromGeneral;
  TableResult result = TableResult::Never;
  // Asks the client for a right to the server, as `run` does, before the other processes join.
  ActionFunction* ask = nullptr;
  // Lets the client prove more than its right to the table before the other processes join, which
  // unauthenticated clients must not keep waiting. `run` doesn't ask again if `ccx.isPreauthenticated`.
  ActionFunction* prove = nullptr;

  // For an action with several functions: what the request with this header does, instead of `use` and
  // `mustSee`.
  TableAccess (*accessFor)(const QJPLIM_ACTION& header) = nullptr;
  // The right that the action requires, instead of the one that follows from `use`.
  const ProtectionEntry& (*right)(RequestContext& ccx) = nullptr;
  // Refuses a request that may use its table, before the client sends or expects rows.
  ActionFunction* check = nullptr;

  // A grant is for one table, except where the request creates or renames a table.
  bool isSignedForAnyName = false;
  // Any grant for the table is good for a signed request, which sees the columns and no rows.
  bool takesAnyGrant = false;
  MustSee mustSee = ChangesTable(use) ? MustSee::All : MustSee::Nothing;
  bool needsRows = true;  // false: the name of the table is enough
  // Views show rows of other tables: rows can't be added, moved or written.
  bool takesViews = !ChangesTable(use);
  // The action has no effect but its reply, so any client may run it on the tables about the server.
  bool isPlain = false;
  // The result tells how many rows a clause selects, so that the client also needs the right to read the
  // table.
  bool countsRows = false;
  // Read replicas can't run the action: it needs all processes of the grid, asks how they store a table, or
  // names other tables.
  bool needsGrid = false;
  Effort effort = Effort::Any;  // determines how many processes and threads take part

  TableAccess AccessFor(const QJPLIM_ACTION& header) const {
    return accessFor ? accessFor(header) : TableAccess{use, mustSee};
  }
};

// Stands for unknown action codes and returns an error.
inline constexpr Action kUnknownAction{
    .code = 0,
    .run = [](RequestContext&) -> Status { return ZOLT_E_ACTION_NOT_APPLICABLE; },
    .use = TableUse::None,
    .reply = Action::Reply::FromAll};
// Ends the connection without a reply, as clients expect for other sub-actions of some actions.
inline constexpr Action kUnanswered{.code = 0,
                                    .run = [](RequestContext& ccx) -> Status {
                                      ccx.answered = true;
                                      return ZOLT_E_ACTION_NOT_APPLICABLE;
                                    },
                                    .use = TableUse::None};

}  // namespace zolt
