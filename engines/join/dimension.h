// Hash table of dimension rows by key. Contains only the rows that the facts of this process need.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "engines/join/join.h"
#include "engines/new_tables/repartition.h"
#include "groups/text_keys.h"
#include "runtime/util/numbering.h"
#include "scan/row_reader.h"
#include "tables/columns/row_map.h"
#include "tables/unpadded_rows.h"

namespace zolt {

// Hash table of the rows of a dimension table by key. Contains only the rows that the facts of this process
// need.
class DimensionRows {
 public:
  // Builds the table. Collective.
  Status Find(RequestContext& ccx, const VisibleTable& facts, const Dimension& dimension);

  // Returns for each fact the values of its dimension row, or null if there is none.
  void Find(const SelectedRows& facts, std::array<const char*, SelectedRows::kMost>& values) const;
  // Writes found values as the joined row contains them.
  void Write(const char* values, char* target) const;
  std::size_t Length() const { return length; }
  // Number of rows that are ignored because an earlier one has the same key, in all processes. Keys that no
  // text of the facts can equal don't count.
  std::int64_t Ignored() const { return ignored; }

 private:
  using Key = double;  // normalized, so that numbers that compare equal have the same bytes
  struct WantedKeys;

  static Key KeyAt(const char* place);
  bool IsMissingKey(const char* row) const;
  std::string_view LongKeyAt(const char* place) const { return TrimLong({place, KeyLength()}); }
  const char* KeyOf(const SelectedRows& facts, std::size_t i) const {
    return (factKey.isComputed ? facts.Computed(i) : facts.Row(i)) + factKey.offset;
  }
  // Returns equal bytes for equal keys. `room` may be used to store them.
  const char* BytesOf(const char* key, Key& room) const {
    return factKey.isText ? key : reinterpret_cast<const char*>(&(room = KeyAt(key)));
  }
  std::size_t KeyLength() const {
    return factKey.isText ? static_cast<std::size_t>(factKey.length) : sizeof(Key);
  }

  Status LayOut(const Dimension& dimension, CopiedColumns& copied);
  Status Index();
  Status FetchRows(RequestContext& ccx, const VisibleTable& facts, const VisibleTable& table,
                   const RowMap& map);
  // Lists the keys of the local facts, each with the rank of this process.
  Status ListRequests(RequestContext& ccx, const VisibleTable& facts,
                      std::shared_ptr<TableFile>& requests) const;
  // Sends each row to the process that the hash of its key determines.
  Status DistributeByKey(RequestContext& ccx, std::shared_ptr<TableFile>& some) const;
  // Finds the rows for the requested keys, each with the rank of the requesting process.
  Status FindRequested(const TableFile& requests, std::shared_ptr<TableFile>& results);

  std::shared_ptr<TableFile> rows;       // each starts with its key
  std::shared_ptr<UnpaddedRows> copies;  // of compressed rows, which can't be read one by one
  bool matchesMissing = true;            // whether missing keys are equal to each other
  std::size_t begin = 0;                 // offset of the copied columns in a row
  std::size_t length = 0;                // total length of these columns
  ValueLocation factKey;
  Numbering keys{0};
  std::optional<TextKeys> longKeys;    // replaces `keys` for texts of compressed rows
  std::vector<const char*> firstRows;  // or their copies, by key number
  std::int64_t ignored = 0;
};

}  // namespace zolt
