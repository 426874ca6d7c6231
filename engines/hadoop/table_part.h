// Parallel writing of a Hadoop file: each process writes a part through its helper, and the coordinator's
// helper joins them.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "engines/hadoop/channel.h"
#include "engines/hadoop/commands.h"
#include "host/api/cipher.h"
#include "request/request.h"
#include "tables/saved/block_writer.h"
#include "threads/reorder_buffer.h"

namespace zolt {

// Checks that the helper's version supports such tables.
Status CheckHelper(RequestContext& ccx, const StoredTable& table);

// The blocks of a table that one process writes.
class TablePart {
 public:
  TablePart(RequestContext& request, const HadoopFile& itsFile, const StoredTable& itsTable)
      : ccx(request), file(itsFile), table(itsTable) {}

  // To be used as the target of a BlockWriter whose blocks have no header and are numbered from 0.
  Status Put(BlockWriter::Finished& block);
  Status End(HadoopPart& part);

 private:
  struct Block {
    RowMemory bytes;
    std::size_t used;
    std::int64_t rows;
    EncryptionRecord encryption;
  };
  Status Send(const Block& block);

  RequestContext& ccx;
  const HadoopFile& file;
  const StoredTable& table;
  std::unique_ptr<HadoopChannel> channel;  // opened for the first block
  ReorderBuffer<Block> blocks{[this](Block& block) { return Send(block); }};
};

// Joins the parts if all processes have succeeded, or deletes them. Collective.
Status JoinOrDelete(RequestContext& ccx, const HadoopFile& file, std::uint32_t flags, Status mine,
                    const HadoopPart& part);

}  // namespace zolt
