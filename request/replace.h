// New tables that take the place of an older one: other clients always find one of the two.
//
// A client asks for that in the header of the request that makes the table, or gives it its name. It proves
// the right to change the older table, and again if another one has the name when the work is done. Only our
// own client can ask for it: for all others a name that is in use is a failure.
#pragma once

#include <memory>
#include <string_view>

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

bool MayReplace(const RequestContext& ccx);

// ReserveName and ShowTable for such requests, too. No name is reserved if the client may replace the table
// that has it; a client that may not change that table hears of it before the work. Collective.
Status ReserveOrReplace(RequestContext& ccx, std::string_view name, TableList::Reservation& reservation);
Status ShowOrReplace(RequestContext& ccx, TableList::Reservation name,
                     const std::shared_ptr<ServerTable>& table);

// Puts a finished table into the list in one step: in the place of its earlier state, if it has one, and of
// the table that has its name. Answers the client, and names the key files of the table that has gone: the
// server may be unable to delete those of other users. Collective.
Status ReplaceByName(RequestContext& ccx, const SharedTable& earlier,
                     const std::shared_ptr<ServerTable>& table);

// The answer to a client that has dropped a table, with the same names. Collective.
void AnswerDropped(RequestContext& ccx, SharedTable gone);

}  // namespace zolt
