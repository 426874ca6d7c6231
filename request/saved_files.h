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

// The right that a client must prove to load the file named in the header: to add tables and to read this
// file. The table can be used by all users who can read the file.
const ProtectionEntry& RightToLoad(RequestContext& ccx);
// Checks that the client is one of the users for whom the opened file was saved, and that the keys of the new
// table admit no others. Otherwise ZOLT_E_KEY_FILES tells the client to admit fewer users.
Status CheckLoaded(RequestContext& ccx, const ServerTable& table, const Descriptor& file);
// For files whose names arrive with the action's parameters, when the client can't be challenged any more:
// only the server's own user will have access to the table. Fails if other users can add tables.
Status LoadPrivate(RequestContext& ccx);

// The keys that grant the right to replace a table's files: those to change the table or, for a temporary
// table, those of the tables that it is derived from.
const SharedPublishedKeys& KeysToFiles(const ServerTable& table);
// The right that a client must prove to save a table: to read it. Another client program that seems to belong
// to the table's owner proves that instead, and can then replace files, too.
const ProtectionEntry& RightToSave(RequestContext& ccx);
// Whether the client may change what these KeysToFiles protect. For files whose owners are unknown.
bool MayChange(RequestContext& ccx, const SharedPublishedKeys& keys);

// The user to whom a new file of the request's table belongs.
std::string OwnerOfNew(const RequestContext& ccx);
// Users can replace their own files by all tables that they can read. If the same group may change a file and
// the table, its members can replace the file, too. The file still belongs to its owner, unless that would
// show the owner rows of others. The client may have to answer questions.
Status CheckReplacement(RequestContext& ccx, const std::string& name, const Descriptor& file,
                        std::string& owner);
// Stores who may load and replace a new file.
Status ProtectFile(const RequestContext& ccx, const std::string& owner, const Descriptor& file);

}  // namespace zolt
