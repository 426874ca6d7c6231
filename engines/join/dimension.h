// The rows of a dimension by their keys, as far as the facts of this process need them.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "engines/join/join.h"
#include "engines/new_tables/spread.h"
#include "runtime/util/numbering.h"
#include "scan/row_reader.h"
#include "tables/columns/row_map.h"

namespace zolt {

class DimensionRows {
 public:
  // Collective.
  Status Find(RequestContext& ccx, const Work& facts, const Dimension& dimension);

  // The values of the row for each of some facts, as the joined rows have them; null where there is none.
  void Find(const SelectedRows& facts, std::array<const char*, SelectedRows::kMost>& values) const;
  std::size_t Length() const { return length; }

 private:
  using Key = double;  // of all numbers that compare equal the same one
  struct WantedKeys;

  static Key KeyAt(const char* place);
  const char* KeyOf(const SelectedRows& facts, std::size_t i) const {
    return (factKey.isComputed ? facts.Computed(i) : facts.Row(i)) + factKey.offset;
  }
  // The same bytes for keys that are equal. `room` is used as long as they are.
  const char* BytesOf(const char* key, Key& room) const {
    return factKey.isText ? key : reinterpret_cast<const char*>(&(room = KeyAt(key)));
  }
  std::size_t KeyLength() const {
    return factKey.isText ? static_cast<std::size_t>(factKey.length) : sizeof(Key);
  }

  Status LayOut(const Dimension& dimension, CopiedColumns& copied);
  Status Index();
  Status FetchRows(RequestContext& ccx, const Work& facts, const Work& table, const RowMap& map);
  Status Ask(RequestContext& ccx, const Work& facts, std::shared_ptr<TableFile>& questions) const;
  Status SendToKeys(RequestContext& ccx, std::shared_ptr<TableFile>& some) const;
  Status Answer(const TableFile& questions, std::shared_ptr<TableFile>& answers);

  std::shared_ptr<TableFile> rows;  // each begins with its key
  std::size_t begin = 0;            // of the columns in a row
  std::size_t length = 0;           // of all of them
  ValuePlace factKey;
  Numbering keys{0};
  std::vector<const char*> firstRows;  // by the numbers of their keys
};

}  // namespace zolt
