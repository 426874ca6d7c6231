// Access control: finds the table of a request, checks the client's right to it, and determines the rows and
// columns that the client may see.
#pragma once

#include <cstdint>
#include <string_view>

#include "request/request.h"

namespace zolt {

// How an action uses the table that its request names, and the right that this requires.
enum class TableUse {
  None,        // none, or the action finds its table itself
  Look,        // reads what any client may know; no table is needed when none is named
  Read,        // requires the right of key 0
  Modify,      // requires the right of key 1
  Manage,      // the same, but no table is needed when none is named
  Change,      // requires the right of key 1 and exclusive access, as rows or columns change
  Publish,     // the same for a temporary table, and the right to add tables: the table gets a public name
  Create,      // requires the right to add tables; the name must be free
  Upload,      // requires the right to add tables; each process may receive rows from a client of its own
  Test,        // requires the right that the request asks about
  Administer,  // reads the table and requires the right to administer the server
};

constexpr bool ChangesTable(TableUse use) {
  return use == TableUse::Modify || use == TableUse::Manage || use == TableUse::Change ||
         use == TableUse::Publish;
}

// Whether an action can return its result as a table of the server, for requests that want only that.
enum class TableResult { Never, OfGroups, Always };

// Whether the request needs no right.
bool NeedsNoRight(const RequestContext& ccx, TableUse use);

// Asks the client to prove its right to the table that it names. Not collective: the other processes aren't
// involved before that.
Status ProveRight(RequestContext& ccx, TableUse use);

// Binds the table to `ccx.visible` and tells the client to continue. `readStatus` is the status of this
// process after reading the client's parameters. The caller replies failures to the client. Collective.
Status CheckAccess(RequestContext& ccx, TableUse use, TableResult result, Status readStatus = {});

// Makes the request use this state of its table, with the partition, columns and rows that the client has
// chosen. Collective.
Status UseTableState(RequestContext& ccx, std::shared_ptr<const ServerTable> table);

// What a client must prove before it may read a further table.
enum class RequiredProof {
  Key,       // the key; the grant of a signed request must cover this table, too
  KeyIfAny,  // the same, but tables without keys are open
  OwnGrant,  // a grant for this table alone, if a signed request has one for each table
};

// Checks that the client may read `visible.table`, a table other than the request's own, and determines the
// rows and columns that it may see. All access to such tables goes through this function. Collective.
Status CheckReadAccess(RequestContext& ccx, VisibleTable& visible, RequiredProof required);

// The same for a table that only the parameters of an action name. Collective.
Status BindNamedTable(RequestContext& ccx, std::string_view name, VisibleTable& visible);

// The same for all tables that the body names, for actions whose header names none. Afterwards tells the
// client to continue. Collective.
Status BindNamedTables(RequestContext& ccx);

// Waits for exclusive access to the request's table. The table may have been changed or dropped meanwhile:
// `ccx.visible.table` is set to its current state. Lasts until `ccx.changeLock` is destroyed. Collective.
Status LockTableForChange(RequestContext& ccx);

}  // namespace zolt
