#include "actions/files/load_rows.h"

#include <atomic>
#include <optional>
#include <vector>

#include "engines/deal_rows.h"
#include "request/tables.h"
#include "runtime/process/named_values.h"
#include "workers/pool.h"

namespace zolt {
namespace {

SavedFile::Sums SumsToCheck(const RequestContext& ccx) {
  const Text setting = Option(ccx.instance.host, U"OSENV.QJMPI_CRYPTCHECKSUM");
  return qjnrstol(setting) == 0 ? SavedFile::Sums::Ignore : SavedFile::Sums::Check;
}

// The blocks of a file from one place on, in their order, on all processors.
Status ReadBlocks(RequestContext& ccx, const SavedFile& file, const Secret& key, std::size_t begin,
                  std::size_t end, TableFile& target) {
  const SavedFile::Sums sums = SumsToCheck(ccx);
  std::vector<std::unique_ptr<TableFile>> found(end - begin);
  std::atomic<std::size_t> next = 0;
  const auto read = [&](Worker& worker) -> Status {
    for (std::size_t i; (i = next++) < found.size() && !worker.MustStop();) {
      found[i] = std::make_unique<TableFile>(target.RowLength(), target.Limit(), target.IsCompressed());
      RETURN_IF_FAILED(file.Read(begin + i, key, sums, *found[i]));
    }
    return {};
  };
  RETURN_IF_FAILED(ccx.Workers().Run(std::clamp(found.size(), std::size_t{1}, ccx.Workers().Size()), read));
  for (const auto& part : found) {
    for (const TableFile::Place& place : part->Blocks()) target.ShareBlock(place.block);
  }
  return {};
}

// Each worker reads a part of its own, one behind the other.
Status ReadShare(RequestContext& ccx, const SavedFile& file, const Secret& key, TableFile& target) {
  const auto rank = static_cast<std::size_t>(ccx.Grid().Rank());
  const auto workers = static_cast<std::size_t>(ccx.Grid().Size() - 1);
  if (rank == workers) return {};
  const std::size_t count = file.BlockCount();
  return ReadBlocks(ccx, file, key, count * rank / workers, count * (rank + 1) / workers, target);
}

// The General reads all and deals the rows out.
Status DealAll(RequestContext& ccx, const SavedFile& file, const Secret& key, const ServerTable& table) {
  if (!ccx.instance.TalksToClients()) return TakeDealtRows(ccx.Grid(), *table.file);
  const auto deal = [&]() -> Status {
    RowDealer dealer(ccx.Grid(), table);
    const std::size_t atOnce = ccx.Workers().Size();
    for (std::size_t begin = 0; begin < file.BlockCount(); begin += atOnce) {
      TableFile some(table.file->RowLength(), table.file->Limit());
      RETURN_IF_FAILED(ReadBlocks(ccx, file, key, begin, std::min(begin + atOnce, file.BlockCount()), some));
      for (const TableFile::Place& place : some.Blocks()) {
        RETURN_IF_FAILED(dealer.Add({place.block->stored.data(), place.block->bytes}));
      }
    }
    return {};
  };
  return Attempt(deal);  // the others have gone on
}

}  // namespace

Status OpenSavedFile(RequestContext& ccx, const Folder& folder, const std::string& name, SavedFile& file) {
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    Descriptor opened = folder.Open(name);
    return opened ? file.Open(std::move(opened)) : ccx.journal->Report(ZOLT_E_HDFS_9F1, {name});
  }));
  for (const std::int64_t mark : file.File().Identity()) {
    if (ccx.Grid().Minimum(mark) != ccx.Grid().Maximum(mark)) {
      return ccx.journal->Report(ZOLT_E_HDFS_9F1, {name});
    }
  }
  return {};
}

Status FillFromHadoop(RequestContext& ccx, const SavedFile& file, const Secret& key, bool compress,
                      ServerTable& table) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return file.CheckSecret(key); }));
  const bool isPartitioned = !table.partitionBy.empty();
  table.file = std::make_shared<TableFile>(file.Table().recordLength, TablesOf(ccx).Limit(),
                                           compress && !isPartitioned);
  if (!isPartitioned) return Agreed(ccx, [&] { return ReadShare(ccx, file, key, *table.file); });
  RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionKey(table).Check(ccx.journal.get()); }));
  RETURN_IF_FAILED(Agreed(ccx, [&] { return DealAll(ccx, file, key, table); }));
  return Agreed(ccx, [&] { return PartitionTable(ccx, table, compress); });
}

}  // namespace zolt
