// Writes the rows that a request sees into a table file, all processes at once.
#pragma once

#include <optional>
#include <string>

#include "actions/files/storage.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

struct SaveOptions {
  std::string path;
  std::int64_t blockSize = 0;  // bytes; 0: as suits the rows. Afterwards what was used
  std::int32_t copies = 0;     // in Hadoop; 0: as usual there
  unsigned access = 0;         // in Hadoop: permissions of the file, 0 for the usual ones
  bool compress = false;
  bool isLoadable = false;  // a file of text, see save::loadableCsv
  Folder::Existing existing = Folder::Existing::Refuse;
};

struct HadoopFile;
HadoopFile FileToMake(const SaveOptions& options);

// Into a folder or, without one, into Hadoop. Collective.
Status SaveRows(RequestContext& ccx, const std::optional<Folder>& folder, const FileKey& key,
                SaveOptions& options, std::int64_t& rows);

// The same as text that any program reads, without formats and labels. Collective.
Status SaveCsv(RequestContext& ccx, const std::optional<Folder>& folder, SaveOptions& options,
               std::int64_t& rows);

}  // namespace zolt
