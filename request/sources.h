// What is made from tables is open to nobody who couldn't read them all, whatever its own keys say.
//
// A request remembers the keys to what it reads. The tables that it makes keep those that the fewest people
// have, and these protect them where their own ones would let in somebody else. All this is known only where
// clients are talked to.
#pragma once

#include <cstddef>

#include "request/request.h"
#include "runtime/process/users.h"
#include "tables/table.h"

namespace zolt {

// Who has the key of a right.
Readers HoldersOf(const SharedRights& keys, std::size_t right = 0);

// Of the keys to something, and those to what it is made from, the ones that protect a right: its own, unless
// guests have them who can't read the others.
const SharedRights& KeysTo(std::size_t right, const SharedRights& own, const SharedRights& sources);
// None: whoever knows the name of the table may read it.
const SharedRights& KeysToRead(const ServerTable& table);

// The keys to one of two things, if all who have them may read the other one, too. Else new ones, which only
// the user of the server has.
SharedRights KeysToBoth(RequestContext& ccx, const SharedRights& one, const SharedRights& other);
// New ones, for those who may read a file.
SharedRights MakeKeysFor(RequestContext& ccx, const Readers& file);

// Whether a client who has proved that he may change a table may read it, too. Its files may let in others to
// change it alone.
bool ChangersMayRead(const RequestContext& ccx, const ServerTable& table);

// Nobody takes something from its owner by adding what he may not read.
Status CheckOwner(RequestContext& ccx, TextView name, const SharedRights& own, const SharedRights& sources);

// Gives a new table, or the next state of one, the keys to all that the request has read.
void KeepSources(RequestContext& ccx, ServerTable& made);

}  // namespace zolt
