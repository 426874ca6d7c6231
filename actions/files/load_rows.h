// Loads a table file into the processes of a grid.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "host/api/cipher.h"
#include "host/api/folder.h"
#include "request/request.h"
#include "tables/saved/block_file.h"
#include "tables/saved/saved_file.h"
#include "tables/table.h"

namespace zolt {

// A saved table in a folder or, without one, in Hadoop. Each worker process reads some of its blocks.
class StoredRows {
 public:
  // `path` has no extension. Collective.
  Status Open(RequestContext& ccx, const std::optional<Folder>& folder, const std::string& path);

  const StoredTable& Table() const { return folderFile ? folderFile->Table() : table; }
  bool IsEncrypted() const;  // as far as this process knows
  const Descriptor* File() const { return folderFile ? &folderFile->File() : nullptr; }

  // Loads the rows that match the clause, if there is one, into a table with the same columns. Each partition
  // is stored in one process. Collective.
  Status FillFromHadoop(RequestContext& ccx, const Secret& key, const WhereClause* where, bool compress,
                        ServerTable& target);

 private:
  Status CheckSecret(const Secret& key) const;
  Status ReadOwn(RequestContext& ccx, const Secret& key, const WhereClause* where, TableFile& target);

  std::optional<SavedFile> folderFile;
  StoredTable table;  // in Hadoop
  std::vector<BlockFile> blocks;
};

}  // namespace zolt
