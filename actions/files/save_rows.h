// Writes the rows that a request sees into a table file, all processes at once.
#pragma once

#include <string>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

struct SaveOptions {
  std::int64_t blockSize = 0;  // bytes; 0: as suits the rows. Afterwards what was used
  bool compress = false;
  Folder::Existing existing = Folder::Existing::Refuse;
};

// What a saved file may be read by: those who may read the tables of this server.
mode_t RightsOfFiles(const RequestContext& ccx);

// Collective.
Status SaveRows(RequestContext& ccx, const Folder& folder, const std::string& name, const Secret& key,
                SaveOptions& options, std::int64_t& rows);

}  // namespace zolt
