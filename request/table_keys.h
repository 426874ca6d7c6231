// Who may use a new table is decided by files: whoever can read the one of a right has its key.
#pragma once

#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// Draws the keys of a table. Only the process that talks to clients needs them.
Status MakeKeys(RequestContext& ccx, ServerTable& table);

// Tells the client the keys and where to keep them, so that the files belong to its user: he is the owner of
// the table.
Status HandOverKeys(RequestContext& ccx, ServerTable& table);
// The two halves of it, for clients that don't answer in between. The second one writes the files itself when
// the client has stored none here, as from another machine: for the same people if the client has stored them
// there, else for those whom the server admits.
Status OfferKeys(RequestContext& ccx, const ServerTable& table);
Status SettleKeys(RequestContext& ccx, ServerTable& table);
void WriteKeys(ClientLink& client, const ServerTable& table);

// The key that a client is asked for to use the table. Of its own ones, and those to what it is made from,
// see request/sources.h.
const ProtectionEntry& RightTo(const ServerTable& table, std::size_t right);

// The General does that alone, or writes the files here when the client hasn't asked for the keys.
Status PublishKeys(RequestContext& ccx, ServerTable& table);

}  // namespace zolt
