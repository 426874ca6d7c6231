#include "engines/new_tables/filter_rows.h"

#include <utility>
#include <vector>

#include "engines/new_tables/copy.h"
#include "scan/row_reader.h"

namespace zolt {
namespace {

// Copies the selected rows to as few blocks as possible.
Status CopyChosen(const RowSource& rows, TableFile& target) {
  constexpr std::size_t kBlock = std::size_t{1} << 20;  // bytes
  RowReader reader(rows);
  NewRows chosen(target);
  std::int64_t number = -1;  // of the first row that may be selected
  for (const BlockRowRange& run : SplitBlocks(*rows.file)) {
    if (chosen.Bytes().empty()) number = run.place->NumbersOf(run.begin, run.end).begin;
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* some = reader.Next()) {
      std::byte* room;
      RETURN_IF_FAILED(chosen.Add(some->Size(), room));
      some->Copy(room);
    }
    if (chosen.Bytes().size() < kBlock) continue;
    RETURN_IF_FAILED(target.AddBufToFile(chosen.Bytes(), number));
    chosen.Clear();
  }
  return target.AddBufToFile(chosen.Bytes(), number);
}

}  // namespace

Status AddFilteredRows(ThreadPool& pool, const WhereClause* where, std::size_t count, TableFile& target,
                       const std::function<Status(std::size_t part, TableFile& rows)>& read) {
  std::vector<std::unique_ptr<TableFile>> parts(count);
  const auto readOne = [&](std::size_t i) -> Status {
    parts[i] = std::make_unique<TableFile>(target.RowLength(), target.Limit(), target.IsCompressed());
    if (!where) return read(i, *parts[i]);
    TableFile all(target.RowLength(), target.Limit());
    RETURN_IF_FAILED(read(i, all));
    return CopyChosen({&all, where}, *parts[i]);
  };
  RETURN_IF_FAILED(RunJobs(pool, count, count, readOne));
  for (const auto& part : parts) {
    for (const TableFile::Place& place : part->Blocks())
      target.ShareBlock(place.block, nullptr, place.numbers);
  }
  return {};
}

Status FilterRows(ThreadPool& pool, const WhereClause* where, std::shared_ptr<TableFile>& rows) {
  if (!where) return {};
  const std::shared_ptr<TableFile> all = std::exchange(
      rows, std::make_shared<TableFile>(rows->RowLength(), rows->Limit(), rows->IsCompressed()));
  return AddFilteredRows(pool, where, all->Blocks().size(), *rows, [&](std::size_t i, TableFile& part) {
    part.ShareBlock(all->Blocks()[i].block, nullptr, all->Blocks()[i].numbers);
    return Status();
  });
}

}  // namespace zolt
