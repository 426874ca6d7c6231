// Where the server keeps table files, and how it finds their keys.
#pragma once

#include <optional>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

// The folder that all processes of the server share.
Status FindFolder(RequestContext& ccx, std::optional<Folder>& folder);

// The key that the client sends or, without one, that of the server's password file; all processes get it.
// None when there is neither. Collective.
Status ReceiveFileKey(RequestContext& ccx, const Folder& folder, Secret& key);

}  // namespace zolt
