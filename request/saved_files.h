// Who may load and replace the files of tables that lie in a folder of the server.
#pragma once

#include <string>

#include "host/api/folder.h"
#include "request/request.h"
#include "tables/table.h"

namespace zolt {

// The path of the folder that all processes of the server share; empty when it keeps its files in Hadoop.
std::string SharedFolder(QJHandle& host);

// The person for whom the server has saved a file, by name or number.
std::string OwnerOf(const Descriptor& file);

// What a client proves that wants to load the file which the header names: that he may add tables and read
// the file. The table will be for those who may.
const ProtectionEntry& RightToLoad(RequestContext& ccx);
// Whether it was this file: somebody may have replaced it meanwhile. What somebody has saved for himself
// alone is his again if the keys to the table are. Then ZOLT_E_KEY_FILES tells the client to keep them so.
Status CheckLoaded(const RequestContext& ccx, const ServerTable& table, const Descriptor& file);
// For files that the client names too late to be asked.
Status LoadPrivate(RequestContext& ccx);

// The keys to change a table or, for a temporary one, those that it is made from: its files are theirs who
// have them.
const SharedRights& KeysToFiles(const ServerTable& table);
// What a client proves that wants to save a table.
const ProtectionEntry& RightToSave(const RequestContext& ccx, const ServerTable& table);
// Whether that lets it write in the place of another file of the same owner.
bool MayReplaceFiles(const RequestContext& ccx);

}  // namespace zolt
