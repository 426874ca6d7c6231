// A block of a table in Hadoop, which keeps each of them as a file by itself. It begins like one of a table
// file; only its fixed part is shorter. What follows the rows has no meaning.
#pragma once

#include <cstdint>

#include "host/api/folder.h"
#include "tables/file.h"
#include "tables/saved/header.h"
#include "tables/saved/row_area.h"

namespace zolt {

class BlockFile {
 public:
  // ZOLT_E_HDFS_890 when it is damaged or no such block.
  Status Open(Descriptor opened);

  std::size_t RecordLength() const { return recordLength; }
  bool Has(std::uint32_t flag) const { return head.flags & flag; }

  // Fails when the secret of encrypted rows is another one.
  Status CheckSecret(const Secret& secret) const;
  // The rows, for as long as this file is there.
  Status FindPieces(const Secret& secret, Sums sums, const MemoryLimit& limit,
                    std::vector<RowPiece>& pieces) const;

 private:
  Descriptor file;
  std::size_t recordLength = 0;
  AreaHead head{};
  std::int64_t begin = 0;  // of the rows
  std::int64_t length = 0;
};

}  // namespace zolt
