/*
 * Filters the rows of a new table by the request's clause and joins them from parts that are read
 * in parallel. ChooseNewRows must run first, because it leaves the clause in the request, where
 * the other two functions look for it; while that is null, all rows are kept.
 */
#include "engines/new_tables/choose.h"

#include <utility>
#include <vector>

#include "engines/new_tables/copy.h"
#include "request/columns.h"
#include "request/tables.h"
#include "scan/row_reader.h"
#include "workers/pool.h"

namespace zolt {
namespace {

// Few rows of many don't get a block for each place where some were.
Status CopyChosen(const RowSource& rows, TableFile& target) {
  constexpr std::size_t kBlock = std::size_t{1} << 20;  // bytes
  RowReader reader(rows);
  NewRows chosen(target);
  for (const RowRun& run : CutBlocks(*rows.file)) {
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* some = reader.Next()) {
      std::byte* room;
      RETURN_IF_FAILED(chosen.Add(some->Size(), room));
      some->Copy(room);
    }
    // Chosen rows gather across runs until there is 1 MiB of them. If each run leaves 100 KiB, the
    // buffer is written after the eleventh, with 1100 KiB.
    if (chosen.Bytes().size() < kBlock) continue;
    RETURN_IF_FAILED(target.AddBufToFile(chosen.Bytes()));
    chosen.Clear();
  }
  return target.AddBufToFile(chosen.Bytes());
}

}  // namespace

Status ChooseNewRows(RequestContext& ccx, const SharedTable& table) {
  Work work = WholeTable(table);
  RETURN_IF_FAILED(ChooseRows(ccx, work, ccx.work.where));
  ccx.work.clause = std::move(work.clause);
  return {};
}

Status AddParts(RequestContext& ccx, std::size_t count, TableFile& target,
                const std::function<Status(std::size_t part, TableFile& rows)>& read) {
  const WhereClause* const where = ccx.work.clause.get();
  std::vector<std::unique_ptr<TableFile>> parts(count);
  const auto readOne = [&](std::size_t i) -> Status {
    parts[i] = std::make_unique<TableFile>(target.RowLength(), target.Limit(), target.IsCompressed());
    if (!where) return read(i, *parts[i]);
    TableFile all(target.RowLength(), target.Limit());
    RETURN_IF_FAILED(read(i, all));
    return CopyChosen({&all, where}, *parts[i]);
  };
  RETURN_IF_FAILED(RunJobs(ccx.Workers(), count, count, readOne));
  // Parts may finish in any order; joining them here, after all jobs, restores the order of the
  // parts.
  for (const auto& part : parts) {
    for (const TableFile::Place& place : part->Blocks()) target.ShareBlock(place.block);
  }
  return {};
}

Status KeepChosenRows(RequestContext& ccx, std::shared_ptr<TableFile>& rows) {
  if (!ccx.work.clause) return {};
  // The arguments are evaluated before the exchange, so the new file takes its layout from the old
  // one. `all` keeps the old blocks alive while the jobs read them.
  const std::shared_ptr<TableFile> all = std::exchange(
      rows, std::make_shared<TableFile>(rows->RowLength(), rows->Limit(), rows->IsCompressed()));
  return AddParts(ccx, all->Blocks().size(), *rows, [&](std::size_t i, TableFile& part) {
    part.ShareBlock(all->Blocks()[i].block);
    return Status();
  });
}

}  // namespace zolt
