// Protection of derived tables: a table doesn't give users access to data of source tables that they can't
// read, whatever its own keys are.
//
// A request collects the keys to everything that it reads. The tables that it creates store the most
// restrictive of these keys, which replace their own keys wherever those would admit further users. Only the
// process that talks to clients has this information.
#pragma once

#include <cstddef>
#include <string_view>

#include "request/request.h"
#include "runtime/process/users.h"
#include "tables/table.h"

namespace zolt {

// The rights to a table, in the order of its keys. Users get them by the bits for reading, writing and
// executing of the permissions with which a table is loaded. The third right has no use of its own.
enum class TableRight : std::size_t { Read, Change, Execute };

const ProtectionEntry& KeyOf(const SharedPublishedKeys& keys, TableRight right);
// The users who can read the key file of a right.
Readers UsersWithKey(const SharedPublishedKeys& keys, TableRight right = TableRight::Read);
// The users who can read the server's key to add tables.
Readers UsersWhoAddTables(const RequestContext& ccx);

// An item of key files that the server has written for a client on another machine, which has the keys, too.
// Its user is unknown, so the owner and the permissions of the files don't tell that it has access.
inline constexpr std::string_view kRemoteClient = "RemoteClient";
bool AreOfRemoteClient(const SharedPublishedKeys& keys);

// Returns the keys that protect a right: the table's own, unless these admit users who can't read the source
// keys.
const SharedPublishedKeys& KeysTo(TableRight right, const SharedPublishedKeys& own,
                                  const SharedPublishedKeys& sources);
// The key that a client must prove to have the right.
const ProtectionEntry& KeyTo(TableRight right, const SharedPublishedKeys& own,
                             const SharedPublishedKeys& sources);
// Null: every client that knows the name of the table may read it.
const SharedPublishedKeys& KeysToRead(const ServerTable& table);

// The more restrictive of two sets of keys. If neither includes the other, creates new keys that only the
// server's user can read.
SharedPublishedKeys StricterKeys(RequestContext& ccx, const SharedPublishedKeys& one,
                                 const SharedPublishedKeys& other);
// Creates keys for the users who can read a file.
SharedPublishedKeys MakeKeysFor(RequestContext& ccx, const Readers& file);

// The key that proves that a client may change a table and also read it. Key files may admit some users only
// to change it.
const ProtectionEntry& RightToReadAndChange(const RequestContext& ccx, const ServerTable& table);
// Whether a client with this key may do both. If no key proves it, the user of the connection counts.
bool MayReadAndChange(const RequestContext& ccx, const ServerTable& table);
// Whether a client that has proved the right to change a table can probably read it, too. Other users of the
// owner's tunnel seem to be the owner, so this doesn't suffice to show them rows.
bool ChangersMayRead(const RequestContext& ccx, const ServerTable& table);

// Prevents that a table's owner loses access to it because data is added that the owner may not read.
// `advice` follows the error message.
Status CheckOwner(RequestContext& ccx, TextView name, const SharedPublishedKeys& own,
                  const SharedPublishedKeys& sources, TextView advice = {});

// The same for a change of a table.
Status CheckOwner(RequestContext& ccx, const ServerTable& before, const ServerTable& next);

// Stores in a new table, or the next state of one, the keys to everything that the request has read.
void StoreSourceKeys(RequestContext& ccx, ServerTable& made);

}  // namespace zolt
