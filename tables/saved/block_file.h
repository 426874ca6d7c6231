// A block of a table in Hadoop, which keeps each of them as a file by itself. It begins like one of a table
// file; only its fixed part is shorter. What follows the rows has no meaning.
//
// Other programs write tables without headers, whose blocks have nothing but rows.
#pragma once

#include <cstdint>

#include "host/api/folder.h"
#include "tables/file.h"
#include "tables/saved/header.h"
#include "tables/saved/row_area.h"

namespace zolt {

// Whether a block of a table with so many columns has a header, be it damaged.
bool HasHeader(const Descriptor& file, std::size_t columnCount);

class BlockFile {
 public:
  BlockFile() = default;
  // Rows without a header, and where they stand in the table.
  BlockFile(AreaBytes rows, std::vector<StoredRun> runs, std::size_t itsRecordLength);

  // ZOLT_E_FILE_DAMAGED when it is damaged or no such block.
  Status Open(Descriptor opened);

  std::size_t RecordLength() const { return recordLength; }
  std::int64_t RowCount() const { return head.rows; }
  // They have the numbers from there on in the table.
  void NumberRows(std::int64_t first) { head.runs.assign(head.rows > 0, {first, head.rows}); }
  bool Has(std::uint32_t flag) const { return head.flags & flag; }

  // Fails when the secret of encrypted rows is another one.
  Status CheckSecret(const Secret& secret) const;
  Status FindPieces(const Secret& secret, Sums sums, const MemoryLimit& limit,
                    std::vector<RowPiece>& pieces) const;

 private:
  AreaBytes area;
  std::size_t recordLength = 0;
  AreaHead head{};
  std::int64_t length = 0;  // of the area
};

}  // namespace zolt
