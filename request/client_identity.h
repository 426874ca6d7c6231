// Who the user of a client is.
//
// The connection doesn't show that: it may be a tunnel, which other users can use, too. Neither do the key
// files of a table: they can be moved to other places. So the server writes a new key into a file of its own,
// whose access control list admits only the users in question, and asks the client for this key as for any
// other. Only the system decides who can read it. The server's own user can read all of them.
//
// File systems without access control lists, and clients on other machines, have no such files. There, the
// files of a table's own keys count.
#pragma once

#include <sys/types.h>

#include "request/request.h"
#include "runtime/process/users.h"
#include "tables/table.h"

namespace zolt {

// The user of the connection: a guess, which is enough to choose a key, but proves nothing. -1 if unknown.
uid_t SeemingUser(const RequestContext& ccx);

// Whether the key folder has access control lists, so that clients that see it can prove who they are.
bool HasLists(const RequestContext& ccx);

// Fails with ZOLT_E_NOT_AUTHORIZED unless the client is one of these users, or the server's. Our own client
// is asked, at any time before its reply. Other clients have answered one question before, for the key of
// FindKeyOf. Clients that can't prove it so can prove a key `ofTable` that only these users have.
Status CheckIsOneOf(RequestContext& ccx, const Users& users, const SharedPublishedKeys& ofTable = nullptr);

// The key by which another client proves that it is one of these users. Null without access control lists.
const ProtectionEntry* FindKeyOf(RequestContext& ccx, const Users& users);

// Without access control lists: whether the user of the connection, who has stored the keys of a new table,
// is one of these users.
bool SeemsToBeOneOf(const RequestContext& ccx, const Users& users, const SharedPublishedKeys& made);

}  // namespace zolt
