// Saves the visible rows in a table file, in parallel by all processes.
#pragma once

#include <optional>
#include <string>

#include "actions/files/storage.h"
#include "host/api/folder.h"
#include "request/request.h"

namespace zolt {

struct SaveOptions {
  std::string path;
  std::int64_t blockSize = 0;  // in bytes; 0: chosen by the server. Contains the actual size afterwards
  std::int32_t copies = 0;     // in Hadoop; 0: default
  unsigned access = 0;         // permissions of the file in Hadoop; 0: default
  bool compress = false;
  bool isLoadable = false;  // for CSV files, see save::loadableCsv
  Folder::Existing existing = Folder::Existing::Refuse;
};

struct HadoopFile;
HadoopFile FileToMake(const SaveOptions& options);

// Saves rows in a folder or, without one, in Hadoop. Collective.
Status SaveRows(RequestContext& ccx, const std::optional<Folder>& folder, const FileKey& key,
                SaveOptions& options, std::int64_t& rows);

// Saves rows as CSV without formats and labels. Collective.
Status SaveCsv(RequestContext& ccx, const std::optional<Folder>& folder, SaveOptions& options,
               std::int64_t& rows);

}  // namespace zolt
