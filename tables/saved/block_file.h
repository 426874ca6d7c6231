// Blocks of tables in Hadoop, which are separate files. Their format is that of blocks in a table file with a
// shorter fixed part of the header. Data after the rows is ignored.
//
// Other programs write tables without headers, whose blocks contain only rows.
#pragma once

#include <cstdint>

#include "host/api/folder.h"
#include "tables/file.h"
#include "tables/saved/block_rows.h"
#include "tables/saved/header.h"

namespace zolt {

// Whether a block has a header, even if it is damaged. `columnCount` is that of the table.
bool HasHeader(const Descriptor& file, std::size_t columnCount);

// Reads a block of a table in Hadoop.
class BlockFile {
 public:
  BlockFile() = default;
  // For rows without a header, with their positions in the table.
  BlockFile(AreaReader rows, std::vector<StoredRun> runs, std::size_t itsRecordLength);

  // Fails with ZOLT_E_FILE_DAMAGED if the block is damaged or has no header.
  Status Open(Descriptor opened);

  std::size_t RecordLength() const { return recordLength; }
  std::int64_t RowCount() const { return head.rows; }
  // Sets the row numbers of the block, which are consecutive in the table.
  void NumberRows(std::int64_t first) { head.runs.assign(head.rows > 0, {first, head.rows}); }
  bool Has(std::uint32_t flag) const { return head.flags & flag; }

  // Fails if the rows are encrypted with another key.
  Status CheckSecret(const Secret& secret) const;
  Status FindChunks(const Secret& secret, Sums sums, const MemoryLimit& limit,
                    std::vector<StoredChunk>& chunks) const;

 private:
  AreaReader area;
  std::size_t recordLength = 0;
  BlockRowsHead head{};
  std::int64_t length = 0;  // size of the rows in bytes
};

}  // namespace zolt
