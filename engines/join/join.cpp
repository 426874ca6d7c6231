/*
 * Extends fact rows by the values of their matching dimension rows, either as complete rows or as
 * a view that joins them on reading. JoinRows builds one lookup table per dimension, then puts
 * these and the mapping of the fact columns into a constant Joiner. MakeRows passes batches of
 * facts to JoinedRows, which turns each fact into a group of pointers: its row first, then one
 * pointer per dimension. The groups are either joined at once or stored as they are, and then
 * StarRows follows them in Fill. The makers share just the Joiner and the match flags.
 */
#include "engines/join/join.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <utility>

#include "engines/join/dimension.h"
#include "engines/new_tables/copy.h"
#include "engines/new_tables/repartition.h"
#include "request/columns.h"

namespace zolt {
namespace {

// Joins a fact with its values from each dimension, which are null without a match.
class Joiner {
 public:
  Joiner(RowMap itsFacts, std::vector<DimensionRows> itsDimensions, std::size_t itsFactLength)
      : facts(std::move(itsFacts)), dimensions(std::move(itsDimensions)), factLength(itsFactLength) {}

  const std::vector<DimensionRows>& Dimensions() const { return dimensions; }
  std::size_t RowLength() const { return facts.RowLength(); }
  std::size_t References() const { return dimensions.size() + 1; }

  // `row` moves on by a dimension's length even without a match, so that later columns keep their
  // offsets: with 16 bytes of fact columns and dimensions of 8 and 24 bytes, values go to offsets
  // 16 and 24. MakeRow has to come first, because a null reference writes nothing and its part
  // keeps what is there after MakeRow.
  void Join(const char* const* references, char* row) const {
    facts.MakeRow(references[0], nullptr, row);
    row += factLength;
    for (const DimensionRows& dimension : dimensions) {
      if (*++references) dimension.Write(*references, row);
      row += dimension.Length();
    }
  }

 private:
  const RowMap facts;
  const std::vector<DimensionRows> dimensions;
  const std::size_t factLength;  // of their columns in the joined rows
};

using Matches = std::vector<std::atomic<bool>>;  // whether some fact has a row in each dimension

// Looks up dimension rows, and either joins them or stores only references for a view.
class JoinedRows final : public RowMaker {
 public:
  // `references` is sized once for the largest batch and reused by each call of Make. The joiner
  // and the matches are only referenced, so they must outlive the maker.
  JoinedRows(const Joiner& itsJoiner, Matches& itsMatches, bool forLater)
      : joiner(itsJoiner),
        matches(itsMatches),
        onlyRefers(forLater),
        references(SelectedRows::kMost * joiner.References()) {}

  Status Make(const SelectedRows& rows, NewRows& made) override {
    if (rows.Size() == 0) return {};
    const std::size_t count = joiner.References();
    // The pointers of one fact are adjacent. With two dimensions `count` is 3, so fact 4 has its
    // row at index 12 and its values at 13 and 14.
    for (std::size_t i = 0; i < rows.Size(); ++i) references[i * count] = rows.Row(i);
    for (std::size_t next = 1; const DimensionRows& dimension : joiner.Dimensions()) {
      dimension.Find(rows, found);
      bool isMatched = false;
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        references[i * count + next] = found[i];
        isMatched |= found[i] != nullptr;
      }
      // Makers may set the same flag concurrently, but only ever to true, and no other data is
      // published through it, so relaxed order is enough.
      if (isMatched) matches[next - 1].store(true, std::memory_order_relaxed);
      ++next;
    }
    std::byte* target;
    RETURN_IF_FAILED(made.Add(rows.Size(), target));
    if (onlyRefers) {
      // Only addresses are stored, so the memory of the facts and dimensions must live as long as
      // these rows; the view takes care of that.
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
  Matches& matches;
  const bool onlyRefers;
  std::vector<const char*> references;
  std::array<const char*, SelectedRows::kMost> found;
};

// The rows of a view, which are joined when they are read.
class StarRows final : public ViewRows {
 public:
  StarRows(std::shared_ptr<const Joiner> itsJoiner, std::shared_ptr<const TableFile> itsFacts)
      : joiner(std::move(itsJoiner)), facts(std::move(itsFacts)) {
    // Collected once, so that Fill needn't go through the blocks that aren't mapped.
    for (const TableFile::Place& place : facts->Blocks()) {
      if (place.block->stored.IsMapped()) inFiles.push_back(place.block->stored);
    }
  }

  void Fill(const FileBlock& block, std::byte* rows) const override {
    // The references point straight into the fact rows and bypass data(), so the files have to be
    // checked before the first one is followed.
    for (const RowMemory& memory : inFiles) (void)memory.data();  // fails if a file is no longer readable
    const auto* references = reinterpret_cast<const char* const*>(block.stored.data());
    for (std::int64_t i = 0; i < block.rows; ++i, references += joiner->References()) {
      joiner->Join(references, reinterpret_cast<char*>(rows));
      rows += joiner->RowLength();
    }
  }

 private:
  const std::shared_ptr<const Joiner> joiner;
  const std::shared_ptr<const TableFile> facts;  // keeps their memory alive
  std::vector<RowMemory> inFiles;                // of the facts
};

Status MakeView(RequestContext& ccx, const VisibleTable& visible, const std::shared_ptr<const Joiner>& joiner,
                Matches& matches, ServerTable& table) {
  // A copy with a file of its own, so that the rows of pointers don't get into the table that is
  // being made.
  ServerTable references = table;
  references.file = std::make_shared<TableFile>(joiner->References() * sizeof(char*), table.file->Limit());
  const auto newMaker = [&](PoolThread&) { return std::make_unique<JoinedRows>(*joiner, matches, true); };
  RETURN_IF_FAILED(MakeRows(ccx, visible, references, newMaker, RowDependency::None, RowYield::AtLeastOne));
  return Agreed(ccx, [&] {
    const auto view = std::make_shared<const StarRows>(joiner, visible.file);
    for (const TableFile::Place& place : references.file->Blocks()) {
      // The block stores pointers but states its joined size. With two dimensions, 8-byte pointers
      // and joined rows of 200 bytes, 1000 rows take 24,000 bytes in memory and count as 200,000.
      const std::size_t bytes = static_cast<std::size_t>(place.block->rows) * joiner->RowLength();
      const FileBlock joined{place.block->stored, place.block->rows, bytes, true, view};
      table.file->ShareBlock(std::make_shared<const FileBlock>(joined), nullptr, place.numbers);
    }
    // MakeRows has worked on the copy, so its partitions must be taken over.
    table.partitions = references.partitions;
    return Status();
  });
}

// Columns with a negative offset have no place in the stored row and are left out. The resulting
// row length is where the first dimension's columns begin in a joined row.
Status AddStored(const VisibleTable& visible, CopiedColumns& facts) {
  for (const qjVar& column : *visible.table->columns) {
    if (column.offset >= 0) RETURN_IF_FAILED(facts.AddAnyway(visible, column));
  }
  return {};
}

}  // namespace

// Each dimension appends one entry to `counts` before the rows are made and one after: three
// dimensions give three numbers of ignored rows, then three flags of 0 or 1. After a failure
// `counts` may be incomplete.
Status JoinRows(RequestContext& ccx, const VisibleTable& visible, const std::vector<Dimension>& dimensions,
                bool asView, TemporaryTable& made, std::vector<std::int64_t>& counts) {
  std::vector<DimensionRows> found(dimensions.size());
  for (std::size_t i = 0; i < dimensions.size(); ++i) {
    RETURN_IF_FAILED(found[i].Find(ccx, visible, dimensions[i]));
    // Read now, because `found` is moved into the Joiner below.
    counts.push_back(found[i].Ignored());
  }
  CopiedColumns facts(ccx);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return AddStored(visible, facts); }));

  ServerTable& table = *made.table;
  const auto joiner =
      std::make_shared<const Joiner>(RowMap(*table.columns, table.file->RowLength(), facts.Moves()),
                                     std::move(found), facts.Layout().RowLength());
  table.isView = asView;
  Matches matches(dimensions.size());
  const auto newMaker = [&](PoolThread&) { return std::make_unique<JoinedRows>(*joiner, matches, false); };
  RETURN_IF_FAILED(asView
                       ? MakeView(ccx, visible, joiner, matches, table)
                       : MakeRows(ccx, visible, table, newMaker, RowDependency::None, RowYield::AtLeastOne));
  for (const std::atomic<bool>& isMatched : matches) {
    // A flag covers only the facts of this process; the maximum is 1 as soon as one process has a
    // match.
    counts.push_back(ccx.Grid().Maximum(static_cast<std::int64_t>(isMatched)));
  }
  return {};
}

}  // namespace zolt
