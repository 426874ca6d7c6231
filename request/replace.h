// Replaces tables atomically: other clients always find either the old or the new table.
//
// A client requests that in the header of the request that creates or renames a table. It proves the right to
// change the old table, and proves it again if another table has the name when the new one is finished. Only
// our own client can request replacement; for other clients a name that is in use is an error. If its command
// has read the old table, it also requests that the table hasn't changed since.
#pragma once

#include <memory>
#include <string_view>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

bool MayReplace(const RequestContext& ccx);

// Variants of ReserveName and PublishTable that also handle such requests. If the client may replace an
// existing table, no name is reserved; if it has no right to do so, the request fails before its work begins.
// Collective.
Status ReserveOrReplace(RequestContext& ccx, std::string_view name, TableList::Reservation& reservation);
Status PublishOrReplace(RequestContext& ccx, TableList::Reservation name,
                        const std::shared_ptr<ServerTable>& table);

// Adds a finished table to the list in one step, replacing its earlier state, if any, and the table that has
// its name. Replies to the client with the names of the replaced table's key files: a client on another
// machine may have stored copies. Collective.
Status ReplaceByName(RequestContext& ccx, const SharedTable& earlier,
                     const std::shared_ptr<ServerTable>& table);

// Replies to a client that has dropped a table, with the same names. Collective.
void ReplyToDrop(RequestContext& ccx, SharedTable gone);

}  // namespace zolt
