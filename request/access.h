// The way from a request to its table: who may use it, and which rows and columns.
#pragma once

#include <cstdint>
#include <string_view>

#include "request/request.h"

namespace zolt {

// What an action does with the table that its request names, and the right that it takes.
enum class TableUse {
  None,     // it needs none, or finds it itself
  Look,     // tells what everybody may know; needs no table when none is named
  Read,     // the right that key 0 gives
  Modify,   // the right that key 1 gives
  Manage,   // the same, but needs no table when none is named
  Change,   // the right that key 1 gives; one such request at a time changes the rows or columns of a table
  Publish,  // the same for a temporary table, and the right to add tables: it gets a name that all see
  Create,   // the right to add tables, when none has the name
  Upload,   // the right to add tables; the rows may come to each process from a client of its own
  Test,     // the right that the request asks about
  Undo,     // what undoing the action takes that the request names; most can't be undone
};

constexpr bool ChangesTable(TableUse use) {
  return use == TableUse::Modify || use == TableUse::Manage || use == TableUse::Change ||
         use == TableUse::Publish || use == TableUse::Undo;
}

// In subAction of ExecuteExternal: ends processes that run modules, whose number is in actionCount. That
// takes no table when none is named.
inline constexpr std::int32_t kEndProcesses = 1;

// Whether an action can give its result as a table of the server, for requests that want nothing else.
enum class GivesTable { Never, OfGroups, Always };

// Whether anybody may ask this, without a right.
bool IsForAll(const RequestContext& ccx, TableUse use);

// Asks the client for its right to the table that it names. Not collective: others needn't work for it
// before.
Status ProveRight(RequestContext& ccx, TableUse use);

// Binds the table to `ccx.work` and tells the client that it may go on. `heard` is how this process fared
// with what the client has said. A failure is left to the caller to reply. Collective.
Status CheckAccess(RequestContext& ccx, TableUse use, GivesTable result, Status heard = {});

// The request works on this state of its table, with the partition, the columns and the rows that it has
// chosen. Collective.
Status SeeTable(RequestContext& ccx, std::shared_ptr<const ServerTable> table);

// What the client of a request says when he is asked whether he may read a table besides its own.
enum class AskedFor {
  Key,       // a signed request has a grant that must be good for this table, too
  KeyIfAny,  // the same, but a table without keys is open without a question
  OwnGrant,  // a signed request brings one for this table alone, if it does so for all
};

// The one way to a table besides the request's own: asks whether the client may read `work.table`, and finds
// the rows and columns that he may see. Collective.
Status AskToRead(RequestContext& ccx, Work& work, AskedFor asked);

// The same for a table that only the parameters of an action name. Collective.
Status BindNamedTable(RequestContext& ccx, std::string_view name, Work& work);

// The same for all that the request's body names, for actions whose header names no table. The client hears
// when it may go on. Collective.
Status BindNamedTables(RequestContext& ccx);

// Waits until nobody else changes the request's table, which has changed then, or gone: `ccx.work.table` is
// as it is now. Until `ccx.changing` ends nobody else can change it. Collective.
Status HoldTable(RequestContext& ccx);

}  // namespace zolt
