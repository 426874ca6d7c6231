// Permissions to load and replace files of saved tables in a folder of the server.
#pragma once

#include <string>

#include "host/api/folder.h"
#include "request/request.h"
#include "runtime/process/users.h"
#include "tables/table.h"

namespace zolt {

// Path of the folder that all processes of the server share; empty if tables are saved in Hadoop.
std::string SharedFolder(QJHandle& host);

// Name or number of the user for whom the server has saved a file.
std::string OwnerOf(const Descriptor& file);
// The users who may change the table that was saved, as Readers describes them. Empty for files of earlier
// versions. Always stored: a private file that is restored over a shared one would keep the users of that
// one.
std::string ChangersOf(const Descriptor& file);
void SetChangers(const Descriptor& file, const std::string& users);

// The right that a client must prove to load the file named in the header: to add tables and to read this
// file. The table can be used by all users who can read the file.
const ProtectionEntry& RightToLoad(RequestContext& ccx);
// Checks that the loaded file is the one that was checked before, as it may have been replaced in the
// meantime. A file that a user has saved with access for its owner only can be loaded if the keys of the new
// table are restricted in the same way. Otherwise ZOLT_E_KEY_FILES tells the client to do so.
Status CheckLoaded(const RequestContext& ccx, const ServerTable& table, const Descriptor& file);
// For files whose names arrive with the action's parameters, when the client can't be challenged any more:
// only the server's own user will have access to the table. Fails if other users can add tables.
Status LoadPrivate(RequestContext& ccx);

// The keys that grant the right to replace a table's files: those to change the table or, for a temporary
// table, those of the tables that it is derived from.
const SharedPublishedKeys& KeysToFiles(const ServerTable& table);
// The right that a client must prove to save a table.
const ProtectionEntry& RightToSave(RequestContext& ccx);
// Lets our own client also prove who its user is. The connection doesn't show that: it may be a tunnel, which
// other users can use, too. But only the owner of a table can read its third key.
Status ProveUser(RequestContext& ccx);
// The user who has been proved: that of the server, or the owner of these KeysToFiles. Otherwise nobody.
Readers ProvedUser(RequestContext& ccx, const SharedPublishedKeys& keys);
// Whether the client has proved the right that these KeysToFiles protect.
bool MayReplaceFiles(RequestContext& ccx, const SharedPublishedKeys& keys);

}  // namespace zolt
