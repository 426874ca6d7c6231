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

// Collective.
Status SaveRows(RequestContext& ccx, const Folder& folder, const std::string& name, const Secret& key,
                SaveOptions& options, std::int64_t& rows);

// The same as text that any program reads, without formats and labels. Collective.
Status SaveCsv(RequestContext& ccx, const Folder& folder, const std::string& name, const SaveOptions& options,
               std::int64_t& rows);

}  // namespace zolt
