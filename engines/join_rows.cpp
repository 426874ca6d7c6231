#include "engines/join_rows.h"

#include <array>
#include <cmath>
#include <cstring>
#include <utility>

#include "engines/copy_rows.h"
#include "engines/spread_rows.h"
#include "groups/numbering.h"
#include "request/columns.h"

namespace zolt {
namespace {

// The rows of a dimension by their keys. Each begins with its key; the columns follow as the joined rows have
// them.
class DimensionRows {
 public:
  Status Find(RequestContext& ccx, const Dimension& dimension) {
    const Work& table = *dimension.table;
    CopiedColumns copied(ccx);
    RETURN_IF_FAILED(Agreed(ccx, [&] { return LayOut(dimension, copied); }));
    RETURN_IF_FAILED(GatherRows(ccx, table, copied.Map(), rows));
    factKey = PlaceOf(*dimension.factKey);
    return Agreed(ccx, [&] { return Index(); });
  }

  // The values of the row for each of some facts; null where there is none.
  void Find(const SelectedRows& facts, std::array<const char*, SelectedRows::kMost>& values) const {
    std::array<std::uint64_t, SelectedRows::kMost> words;
    std::array<Key, SelectedRows::kMost> numbers;
    const auto valueOf = [&](std::size_t i) {
      return factKey.isText ? KeyOf(facts, i) : reinterpret_cast<const char*>(&numbers[i]);
    };
    for (std::size_t i = 0; i < facts.Size(); ++i) {
      if (!factKey.isText) numbers[i] = NumberAt(KeyOf(facts, i));
      words[i] = keys.Word(valueOf(i));
      keys.Fetch(words[i]);
    }
    for (std::size_t i = 0; i < facts.Size(); ++i) {
      const std::uint32_t row = keys.Find(words[i], valueOf(i));
      const bool isMissing = !factKey.isText && std::isnan(numbers[i]);
      values[i] = row == Numbering::kNone || isMissing ? nullptr : firstRows[row] + begin;
    }
  }
  std::size_t Length() const { return length; }

 private:
  using Key = double;

  const char* KeyOf(const SelectedRows& facts, std::size_t i) const {
    return (factKey.isComputed ? facts.Computed(i) : facts.Row(i)) + factKey.offset;
  }
  static Key NumberAt(const char* place) {
    Key number;
    std::memcpy(&number, place, sizeof number);
    return number + 0.0;  // there are two zeros
  }

  Status LayOut(const Dimension& dimension, CopiedColumns& copied) {
    RETURN_IF_FAILED(copied.Add(*dimension.table, *dimension.key));
    begin = copied.Layout().RowLength();
    for (const qjVar* const column : dimension.columns) {
      RETURN_IF_FAILED(copied.Add(*dimension.table, *column));
    }
    length = copied.Layout().RowLength() - begin;
    return {};
  }

  Status Index() {
    keys = Numbering(factKey.isText ? static_cast<std::size_t>(factKey.length) : sizeof(Key));
    for (const TableFile::Place& place : rows->Blocks()) {
      const char* row = reinterpret_cast<const char*>(place.block->stored.data());
      for (std::int64_t i = 0; i < place.block->rows; ++i, row += rows->RowLength()) {
        const Key number = factKey.isText ? 0 : NumberAt(row);
        const char* const key = factKey.isText ? row : reinterpret_cast<const char*>(&number);
        if (keys.FindOrAdd(key) == firstRows.size()) firstRows.push_back(row);
      }
    }
    return {};
  }

  std::shared_ptr<TableFile> rows;
  std::size_t begin = 0;   // of the columns in a row
  std::size_t length = 0;  // of all of them
  WhereColumn factKey;
  Numbering keys{0};
  std::vector<const char*> firstRows;  // by the numbers of their keys
};

class JoinedRows final : public RowMaker {
 public:
  JoinedRows(const RowMap& itsFacts, const std::vector<DimensionRows>& itsDimensions,
             std::size_t itsFactLength)
      : facts(itsFacts), dimensions(itsDimensions), factLength(itsFactLength) {}

  Status Make(const SelectedRows& rows, NewRows& made) override {
    std::byte* first;
    RETURN_IF_FAILED(made.Add(rows.Size(), first));
    char* const target = reinterpret_cast<char*>(first);
    const std::size_t length = facts.RowLength();
    for (std::size_t i = 0; i < rows.Size(); ++i) facts.MakeRow(rows.Row(i), nullptr, target + i * length);
    std::size_t at = factLength;
    for (const DimensionRows& dimension : dimensions) {
      dimension.Find(rows, found);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (found[i]) std::memcpy(target + i * length + at, found[i], dimension.Length());
      }
      at += dimension.Length();
    }
    return {};
  }

 private:
  const RowMap& facts;
  const std::vector<DimensionRows>& dimensions;
  const std::size_t factLength;  // of their columns in the new rows
  std::array<const char*, SelectedRows::kMost> found;
};

Status AddStored(RequestContext& ccx, CopiedColumns& facts) {
  for (const qjVar& column : *ccx.work.table->columns) {
    if (column.offset >= 0) RETURN_IF_FAILED(facts.Add(ccx.work, column));
  }
  return {};
}

}  // namespace

Status JoinRows(RequestContext& ccx, const std::vector<Dimension>& dimensions, TemporaryTable& made) {
  std::vector<DimensionRows> found(dimensions.size());
  for (std::size_t i = 0; i < dimensions.size(); ++i) RETURN_IF_FAILED(found[i].Find(ccx, dimensions[i]));

  CopiedColumns facts(ccx);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AddStored(ccx, facts); }));
  const RowMap map(*made.table->columns, made.table->file->RowLength(), facts.Moves());
  return MakeRows(ccx, *made.table, [&](Worker&) {
    return std::make_unique<JoinedRows>(map, found, facts.Layout().RowLength());
  });
}

}  // namespace zolt
