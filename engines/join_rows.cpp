/*
 * Joins the facts of the request's work table with rows of dimension tables, immediately or
 * through a view. JoinRows lets each DimensionRows gather its table's needed columns and index
 * them by key, then moves them into a Joiner along with the mapping of the fact columns. For a
 * batch of facts, JoinedRows collects pointers to the fact and to its dimension values, and either
 * has the Joiner copy them into full rows or stores the pointers. In the second case StarRows does
 * the copying when a block is read, and it shares ownership of the memory that the pointers lead
 * to.
 */
#include "engines/join_rows.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <utility>

#include "engines/copy_rows.h"
#include "engines/spread_rows.h"
#include "request/columns.h"
#include "runtime/util/numbering.h"

namespace zolt {
namespace {

// The rows of a dimension by their keys. Each begins with its key; the columns follow as the joined rows have
// them.
class DimensionRows {
 public:
  // LayOut must come before GatherRows, which uses the resulting map, and `factKey` must be set
  // before Index, which takes the type and length of the dimension's keys from it. Both key
  // columns therefore need the same type and length.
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
    // Text keys are used where they are in the fact, numbers as their normalized copies.
    // `numbers[i]` must therefore be set before this is called for a numeric key.
    const auto valueOf = [&](std::size_t i) {
      return factKey.isText ? KeyOf(facts, i) : reinterpret_cast<const char*>(&numbers[i]);
    };
    // The words of the whole batch are prepared before the first lookup, and the second loop uses
    // them again instead of computing them twice.
    for (std::size_t i = 0; i < facts.Size(); ++i) {
      if (!factKey.isText) numbers[i] = NumberAt(KeyOf(facts, i));
      words[i] = keys.Word(valueOf(i));
      keys.Fetch(words[i]);
    }
    for (std::size_t i = 0; i < facts.Size(); ++i) {
      const std::uint32_t row = keys.Find(words[i], valueOf(i));
      // Keys are looked up by their bytes, so a NaN could find a dimension row whose key has the
      // same bytes. It must not match, as NaN isn't equal to itself.
      const bool isMissing = !factKey.isText && std::isnan(numbers[i]);
      // Skips the key at the start of the row, so that the pointer leads directly to the columns
      // to be copied.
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
    // Copied because a value within a row needn't be aligned. Adding 0.0 turns -0.0 into +0.0 and
    // leaves other numbers as they are, so that equal numbers have equal bytes.
    std::memcpy(&number, place, sizeof number);
    return number + 0.0;  // there are two zeros
  }

  Status LayOut(const Dimension& dimension, CopiedColumns& copied) {
    // The key has to be added first, since Index reads it at the start of the row. If it takes 8
    // bytes and two columns take 8 and 16 without gaps, `begin` is 8 and `length` 24.
    RETURN_IF_FAILED(copied.Add(*dimension.table, *dimension.key));
    begin = copied.Layout().RowLength();
    for (const qjVar* const column : dimension.columns) {
      RETURN_IF_FAILED(copied.Add(*dimension.table, *column));
    }
    length = copied.Layout().RowLength() - begin;
    return {};
  }

  Status Index() {
    // The length of the keys is known only now, so the empty numbering from construction is
    // replaced.
    keys = Numbering(factKey.isText ? static_cast<std::size_t>(factKey.length) : sizeof(Key));
    for (const TableFile::Place& place : rows->Blocks()) {
      const char* row = reinterpret_cast<const char*>(place.block->stored.data());
      for (std::int64_t i = 0; i < place.block->rows; ++i, row += rows->RowLength()) {
        const Key number = factKey.isText ? 0 : NumberAt(row);
        const char* const key = factKey.isText ? row : reinterpret_cast<const char*>(&number);
        // The number of a new key equals the size of `firstRows`, so its row is appended at that
        // index. For a repeated key the number is smaller and the row is ignored: the first one in
        // block order wins.
        if (keys.FindOrAdd(key) == firstRows.size()) firstRows.push_back(row);
      }
    }
    return {};
  }

  // Owns the memory that `firstRows` points into, so the pointers remain valid when this object is
  // moved into the Joiner.
  std::shared_ptr<TableFile> rows;
  std::size_t begin = 0;   // of the columns in a row
  std::size_t length = 0;  // of all of them
  WhereColumn factKey;
  Numbering keys{0};
  std::vector<const char*> firstRows;  // by the numbers of their keys
};

// A fact and the values that the dimensions have for it: null where one has none.
class Joiner {
 public:
  Joiner(RowMap itsFacts, std::vector<DimensionRows> itsDimensions, std::size_t itsFactLength)
      : facts(std::move(itsFacts)), dimensions(std::move(itsDimensions)), factLength(itsFactLength) {}

  const std::vector<DimensionRows>& Dimensions() const { return dimensions; }
  std::size_t RowLength() const { return facts.RowLength(); }
  std::size_t References() const { return dimensions.size() + 1; }

  // `references` has the fact row and then one entry per dimension, in their order. A dimension
  // without a match still takes up its length: with 32 bytes of fact columns and a first dimension
  // of 8, the second one begins at 40 either way.
  void Join(const char* const* references, char* row) const {
    facts.MakeRow(references[0], nullptr, row);
    row += factLength;
    for (const DimensionRows& dimension : dimensions) {
      // One copy is enough for all columns, because LayOut has arranged them as the joined row has
      // them.
      if (*++references) std::memcpy(row, *references, dimension.Length());
      row += dimension.Length();
    }
  }

 private:
  const RowMap facts;
  const std::vector<DimensionRows> dimensions;
  const std::size_t factLength;  // of their columns in the new rows
};

// Finds what belongs together, and joins it unless that is for later.
class JoinedRows final : public RowMaker {
 public:
  // There is room for a full batch, for example 4 * kMost pointers with three dimensions. The
  // joiner is only referenced and must outlive the maker.
  JoinedRows(const Joiner& itsJoiner, bool forLater)
      : joiner(itsJoiner), onlyRefers(forLater), references(SelectedRows::kMost * joiner.References()) {}

  Status Make(const SelectedRows& rows, NewRows& made) override {
    const std::size_t count = joiner.References();
    for (std::size_t i = 0; i < rows.Size(); ++i) references[i * count] = rows.Row(i);
    for (std::size_t next = 1; const DimensionRows& dimension : joiner.Dimensions()) {
      dimension.Find(rows, found);
      // `next` is the dimension's place within the pointers of a fact; 0 is the fact itself. With
      // three dimensions, the second one's value for fact 5 is at 5 * 4 + 2 = 22.
      for (std::size_t i = 0; i < rows.Size(); ++i) references[i * count + next] = found[i];
      ++next;
    }
    std::byte* target;
    RETURN_IF_FAILED(made.Add(rows.Size(), target));
    if (onlyRefers) {
      // The target's row length must be `count` pointers here, which is how MakeView creates its
      // file.
      std::memcpy(target, references.data(), rows.Size() * count * sizeof(char*));
      return {};
    }
    for (std::size_t i = 0; i < rows.Size(); ++i, target += joiner.RowLength()) {
      joiner.Join(&references[i * count], reinterpret_cast<char*>(target));
    }
    return {};
  }

 private:
  const Joiner& joiner;
  const bool onlyRefers;
  std::vector<const char*> references;
  std::array<const char*, SelectedRows::kMost> found;
};

// Turns blocks of pointers into joined rows on reading. The joiner keeps the dimension rows alive
// and `facts` the fact rows, even after the request that made the view has ended.
class StarRows final : public ViewRows {
 public:
  StarRows(std::shared_ptr<const Joiner> itsJoiner, std::shared_ptr<const TableFile> itsFacts)
      : joiner(std::move(itsJoiner)), facts(std::move(itsFacts)) {}

  void Fill(const FileBlock& block, std::byte* rows) const override {
    // The pointers are followed without going through data() of the fact blocks, so this has to
    // happen before the first row is joined.
    for (const TableFile::Place& place : facts->Blocks()) (void)place.block->stored.data();  // still there?
    const auto* references = reinterpret_cast<const char* const*>(block.stored.data());
    for (std::int64_t i = 0; i < block.rows; ++i, references += joiner->References()) {
      joiner->Join(references, reinterpret_cast<char*>(rows));
      rows += joiner->RowLength();
    }
  }

 private:
  const std::shared_ptr<const Joiner> joiner;
  const std::shared_ptr<const TableFile> facts;  // keeps their memory
};

// First makes a separate table of pointers, then adds its blocks to `table` as blocks of the view.
// They share the stored pointers instead of copying them.
Status MakeView(RequestContext& ccx, const std::shared_ptr<const Joiner>& joiner, ServerTable& table) {
  ServerTable references = table;
  references.file = std::make_shared<TableFile>(joiner->References() * sizeof(char*), table.file->Limit());
  RETURN_IF_FAILED(
      MakeRows(ccx, references, [&](Worker&) { return std::make_unique<JoinedRows>(*joiner, true); }));
  return Agreed(ccx, [&] {
    const auto view = std::make_shared<const StarRows>(joiner, ccx.work.file);
    for (const TableFile::Place& place : references.file->Blocks()) {
      // Size of the rows once they are joined, not of the stored pointers: 500 rows of 120 bytes
      // give 60,000, however few bytes the pointers take.
      const std::size_t bytes = static_cast<std::size_t>(place.block->rows) * joiner->RowLength();
      table.file->ShareBlock(std::make_shared<const FileBlock>(
          FileBlock{place.block->stored, place.block->rows, bytes, true, view}));
    }
    // The rows were made for the copy, so `table` doesn't have their partitions yet.
    table.partitions = references.partitions;
    return Status();
  });
}

Status AddStored(RequestContext& ccx, CopiedColumns& facts) {
  for (const qjVar& column : *ccx.work.table->columns) {
    // A negative offset means that the column has no place in the stored row, so there is nothing
    // to copy.
    if (column.offset >= 0) RETURN_IF_FAILED(facts.Add(ccx.work, column));
  }
  return {};
}

}  // namespace

// One block with a view is enough. A file without blocks gives false, even if it was made as a
// view.
bool IsView(const TableFile& file) {
  return std::ranges::any_of(file.Blocks(),
                             [](const TableFile::Place& place) { return place.block->view != nullptr; });
}

// The dimensions are handled one after the other, and each Find includes steps that all processes
// take together, so they must pass the same dimensions in the same order.
Status JoinRows(RequestContext& ccx, const std::vector<Dimension>& dimensions, bool asView,
                TemporaryTable& made) {
  std::vector<DimensionRows> found(dimensions.size());
  for (std::size_t i = 0; i < dimensions.size(); ++i) RETURN_IF_FAILED(found[i].Find(ccx, dimensions[i]));
  CopiedColumns facts(ccx);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AddStored(ccx, facts); }));

  ServerTable& table = *made.table;
  // Shared, because a view keeps the joiner after this call; otherwise it is released once the
  // rows are made.
  const auto joiner =
      std::make_shared<const Joiner>(RowMap(*table.columns, table.file->RowLength(), facts.Moves()),
                                     std::move(found), facts.Layout().RowLength());
  if (asView) return MakeView(ccx, joiner, table);
  return MakeRows(ccx, table, [&](Worker&) { return std::make_unique<JoinedRows>(*joiner, false); });
}

}  // namespace zolt
