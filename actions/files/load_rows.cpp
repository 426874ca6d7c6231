#include "actions/files/load_rows.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <utility>
#include <vector>

#include "actions/files/storage.h"
#include "engines/hadoop/blocks.h"
#include "engines/new_tables/filter_rows.h"
#include "engines/new_tables/row_distributor.h"
#include "host/api/messages.h"
#include "request/tables.h"
#include "runtime/process/named_values.h"
#include "runtime/process/process_items.h"
#include "tables/saved/table_file_names.h"
#include "threads/pool.h"

namespace zolt {
namespace {

Sums SumsToCheck(const RequestContext& ccx) {
  const Text setting = Option(ccx.instance.host, U"OSENV.QJMPI_CRYPTCHECKSUM");
  return qjnrstol(setting) == 0 ? Sums::Ignore : Sums::Check;
}

// Tells our own client where the server looks for the file.
Status ReportMissingFile(RequestContext& ccx, const std::string& name) {
  if (!IsOurClient(ccx)) return ccx.journal->Report(ZOLT_E_FILE_NOT_OPENED, {name});
  ccx.journal->Message(StatusLevel::Error, RenderMessage(ZOLT_E_FILE_NOT_OPENED, {name}) +
                                               U" Names are relative to the folder of --files.");
  return ZOLT_E_FILE_NOT_OPENED;
}

// Opens the same file in all processes, and returns an error if it is replaced meanwhile.
Status OpenSavedFile(RequestContext& ccx, const Folder& folder, const std::string& name, SavedFile& file) {
  Descriptor opened;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return opened = folder.Open(name), Status(); }));
  const bool isSomewhere = ccx.Grid().Maximum(opened ? 1 : 0) > 0;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    if (opened) return file.Open(std::move(opened));
    return isSomewhere ? ReportOtherFolder(ccx, ZOLT_E_FILE_NOT_OPENED) : ReportMissingFile(ccx, name);
  }));
  for (const std::int64_t mark : file.File().Identity()) {
    if (ccx.Grid().Minimum(mark) != ccx.Grid().Maximum(mark)) {
      return ccx.journal->Report(ZOLT_E_FILE_NOT_OPENED, {name});
    }
  }
  return {};
}

// Reads rows in their original order, or in the order of blocks if the file doesn't contain their numbers.
// Blocks are split, so that all processors are busy even if there are few.
Status ReadBlocks(RequestContext& ccx, const WhereClause* where, std::size_t count, TableFile& target,
                  const std::function<Status(std::size_t block, std::vector<StoredChunk>& chunks)>& find) {
  std::vector<std::vector<StoredChunk>> ofBlocks(count);
  RETURN_IF_FAILED(
      RunJobs(ccx.Threads(), count, count, [&](std::size_t block) { return find(block, ofBlocks[block]); }));
  std::vector<StoredChunk> chunks;
  for (auto& some : ofBlocks) std::ranges::move(some, std::back_inserter(chunks));
  std::ranges::stable_sort(chunks, {}, &StoredChunk::number);
  return AddFilteredRows(ccx.Threads(), where, chunks.size(), target, [&](std::size_t i, TableFile& rows) {
    const StoredChunk chunk = std::move(chunks[i]);  // frees its memory at the end
    RETURN_IF_FAILED(chunk.Read(rows));
    std::int64_t next = chunk.number;
    for (std::size_t block = 0; next >= 0 && block < rows.Blocks().size(); ++block) {
      rows.NumberBlock(block, std::exchange(next, next + rows.Blocks()[block].block->rows));
    }
    return Status();
  });
}

}  // namespace

Status StoredRows::Open(RequestContext& ccx, const std::optional<Folder>& folder, const std::string& path) {
  if (!folder) return FindTable(ccx, path, table, blocks);
  return OpenSavedFile(ccx, *folder, TableFileName(path), folderFile.emplace());
}

bool StoredRows::IsEncrypted() const {
  const auto isIt = [](const BlockFile& block) { return block.Has(BlockHead::kEncrypted); };
  return Table().Has(BlockHead::kEncrypted) || std::ranges::any_of(blocks, isIt);
}

Status StoredRows::CheckSecret(const Secret& key) const {
  if (folderFile) return folderFile->CheckSecret(key);
  for (const BlockFile& block : blocks) RETURN_IF_FAILED(block.CheckSecret(key));
  return {};
}

// In a folder, each worker process reads a range of successive blocks.
Status StoredRows::ReadOwn(RequestContext& ccx, const Secret& key, const WhereClause* where,
                           TableFile& target) {
  const Sums sums = SumsToCheck(ccx);
  if (!folderFile) {
    return ReadBlocks(ccx, where, blocks.size(), target,
                      [&](std::size_t block, std::vector<StoredChunk>& chunks) {
                        return blocks[block].FindChunks(key, sums, target.Limit(), chunks);
                      });
  }
  const auto [begin, end] = ItemsOfProcess(ccx.Grid(), folderFile->BlockCount());
  if (begin == end) return {};
  folderFile->Hold(begin, end, target.Limit());
  const auto find = [&, first = begin](std::size_t block, std::vector<StoredChunk>& chunks) {
    return folderFile->FindChunks(first + block, key, sums, target.Limit(), chunks);
  };
  return ReadBlocks(ccx, where, end - begin, target, find);
}

Status StoredRows::FillFromHadoop(RequestContext& ccx, const Secret& key, const WhereClause* where,
                                  bool compress, ServerTable& target) {
  RETURN_IF_FAILED(Agreed(ccx, [&] { return CheckSecret(key); }));
  const bool isPartitioned = !target.partitionBy.empty();
  if (isPartitioned) {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return PartitionKey(target).Check(ccx.journal.get()); }));
  }
  target.file =
      std::make_shared<TableFile>(Table().recordLength, TablesOf(ccx).Limit(), compress && !isPartitioned);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ReadOwn(ccx, key, where, *target.file); }));
  if (folderFile && !folderFile->HasRows(ccx.Grid().Sum(folderFile->FoundRows()))) return ZOLT_E_FILE_DAMAGED;
  if (!isPartitioned) return {};
  RETURN_IF_FAILED(SendToPartitionOwners(ccx, target, target.file));
  return Agreed(ccx, [&] { return PartitionTable(ccx, target, compress); });
}

}  // namespace zolt
