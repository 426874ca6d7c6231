// Keys of new tables. Access to a table is controlled by the permissions of its key files: a client that can
// read the file of a right has the key.
#pragma once

#include "request/request.h"
#include "request/source_keys.h"
#include "tables/table.h"

namespace zolt {

// Generates the keys of a table. Only the process that talks to clients needs them.
Status MakeKeys(RequestContext& ccx, ServerTable& table);

// Sends the keys and the names of their files to the client, which writes the files. So they belong to the
// client's user, who becomes the owner of the table.
Status HandOverKeys(RequestContext& ccx, ServerTable& table);
// The two steps of HandOverKeys, for clients that don't reply in between. If the client, for example one on
// another machine, has stored no files here, SettleKeys writes them: with the permissions of the client's
// copies if there are some, otherwise with those that the server is configured to use.
Status OfferKeys(RequestContext& ccx, const ServerTable& table);
Status SettleKeys(RequestContext& ccx, ServerTable& table);
// Sends the keys of a table and the names of their files.
void WriteKeys(ClientLink& client, const ServerTable& table);

// The key that a client must prove to use the table: the table's own, or that of its sources; see
// request/source_keys.h.
const ProtectionEntry& RightTo(const ServerTable& table, TableRight right);

// HandOverKeys in the General only, or writes the files if the client hasn't asked for the keys.
Status PublishKeys(RequestContext& ccx, ServerTable& table);

}  // namespace zolt
