// Where the server keeps table files, and how it finds their keys.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

// The folder that all processes of the server share; none when it keeps its files in Hadoop.
Status FindFolder(RequestContext& ccx, std::optional<Folder>& folder);

// For a process that lacks a file which another one has: journals why and returns the status.
Status TellOfOtherFolder(RequestContext& ccx, Status status);

// The key of the installation, without which passwords open nothing. When nobody has set any, one is made and
// kept with the files or, where these are in Hadoop, with the installation. Of two servers that do so at once
// the first one wins.
Status FindDerivationKey(QJHandle& host, Secret& key);

// The key that the client sends or, without one, that of the server's password file; all processes get it.
// None when there is neither. Files that aren't encrypted are read whatever is wrong with the server's own.
// Collective.
enum class KeyFor { Reading, Writing };
Status ReceiveFileKey(RequestContext& ccx, KeyFor use, Secret& key);
// For files that can't be encrypted.
Status RefuseFileKey(RequestContext& ccx);

// A file that all processes write together. Nobody else sees it before KeepTogether has put it into its
// place. Collective.
Status CreateTogether(RequestContext& ccx, const Folder& folder, const std::string& name,
                      Folder::Existing existing, NewFile& file);
// What each process has of it. ZOLT_E_CLIENT_IO, whose text speaks of the client, gets one that tells of the
// file.
Status WriteTogether(RequestContext& ccx, const std::function<Status()>& write);
Status KeepTogether(RequestContext& ccx, NewFile& file);

}  // namespace zolt
