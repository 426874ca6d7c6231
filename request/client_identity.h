// Who the user of a client is.
//
// Two things must show that it is one of the users in question. The client must know a new key, which the
// server writes into a file whose access control list admits only these users; its own user can read it, too.
// And the connection must be theirs, as far as the server sees that: another program may have passed the
// question for the key on to a client of theirs. The server sees the user of a connection within the machine,
// but not the groups. The connection alone isn't enough: it may be a tunnel, which other users can use, too.
//
// On file systems without access control lists, the files of a table's own keys count, although they can be
// moved to other places.
#pragma once

#include <sys/types.h>

#include "request/request.h"
#include "runtime/process/users.h"
#include "tables/table.h"

namespace zolt {

// The user of the connection, which may be a tunnel. -1 if unknown.
uid_t SeemingUser(const RequestContext& ccx);

// Whether the key folder has access control lists, so that clients that see it can prove who they are.
bool HasLists(const RequestContext& ccx);

// Fails with ZOLT_E_NOT_AUTHORIZED unless the client is one of these users, or the server's. Our own client
// is asked, at any time before its reply. Other clients have answered one question before, for the key of
// FindKeyOf. Without access control lists, a key `ofTable` that only these users have is enough.
Status CheckIsOneOf(RequestContext& ccx, const Users& users, const SharedPublishedKeys& ofTable = nullptr);

// The key by which another client proves that it is one of these users. Null without access control lists.
const ProtectionEntry* FindKeyOf(RequestContext& ccx, const Users& users);

// Without access control lists: whether the user of the connection, who has stored the keys of a new table,
// is one of these users.
bool SeemsToBeOneOf(const RequestContext& ccx, const Users& users, const SharedPublishedKeys& made);

}  // namespace zolt
