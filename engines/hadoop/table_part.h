// A file in Hadoop that all workers write together: each gives its helper a part, and the General has its own
// one join them.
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
#include "workers/in_order.h"

namespace zolt {

// Whether the helper is new enough to write such tables.
Status CheckHelper(RequestContext& ccx, const StoredTable& table);

// Blocks of a table that one worker writes.
class TablePart {
 public:
  TablePart(RequestContext& request, const HadoopFile& itsFile, const StoredTable& itsTable)
      : ccx(request), file(itsFile), table(itsTable) {}

  // For a BlockWriter whose blocks have no header and places from 0 on.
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
  std::unique_ptr<HadoopChannel> channel;  // since the first block
  InOrder<Block> blocks{[this](Block& block) { return Send(block); }};
};

// Joins what the workers have written if all of them have succeeded, or removes it. Collective.
Status JoinOrDelete(RequestContext& ccx, const HadoopFile& file, std::uint32_t flags, Status mine,
                    const HadoopPart& part);

}  // namespace zolt
