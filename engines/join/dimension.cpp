/*
 * Brings the rows of a dimension to the processes whose facts refer to them and indexes them by
 * key. The collective Find comes first: it lays out the rows as key and columns, either copies all
 * of them to each process or fetches just the requested ones, and builds the index. The other Find
 * then turns a batch of facts into row pointers, and Write copies the columns from such a pointer.
 * The pointers lead into `rows` or `copies`, which must therefore stay unchanged while they are in
 * use.
 */
#include "engines/join/dimension.h"

#include <cstring>
#include <utility>

#include "engines/new_tables/copy.h"
#include "engines/new_tables/repartition.h"
#include "engines/new_tables/shuffle.h"
#include "host/api/interruption.h"
#include "host/api/missing.h"
#include "request/columns.h"
#include "request/tables.h"
#include "scan/scan.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

using Requester = std::uint32_t;  // rank of the requesting worker, appended to requests and replies

// Whether each process gets all rows. Large dimensions are distributed to save memory, unless there are far
// more facts. All processes return the same.
bool IsForAll(RequestContext& ccx, const VisibleTable& facts, const VisibleTable& table) {
  constexpr std::int64_t kLarge = std::int64_t{100} << 20;  // bytes
  const std::int64_t workers = ccx.Grid().Size() - 1;
  const std::int64_t rows = ccx.Grid().Sum(table.file->LocalLiveRows());
  const std::int64_t factRows = ccx.Grid().Sum(facts.file->LocalLiveRows());
  // Rows of 100 bytes make a dimension large from 1,048,576 rows.
  const bool isLarge = rows >= kLarge / static_cast<std::int64_t>(table.file->RowLength());
  // The first test also protects the division from zero workers. With 4 workers and 2 million
  // large rows, each process gets all rows only if there are more than about 16 million facts; up
  // to then, rows are fetched on request.
  return workers < 2 || !isLarge || factRows / workers > 2 * rows;
}

}  // namespace

// The distinct keys of the local facts.
struct DimensionRows::WantedKeys {
  const DimensionRows* dimension;
  Numbering found;

  void Add(const SelectedRows& facts) {
    for (std::size_t i = 0; i < facts.Size(); ++i) {
      Key room;
      found.FindOrAdd(dimension->BytesOf(dimension->KeyOf(facts, i), room));
    }
  }
  void Merge(const WantedKeys& others) {
    // Numbers in `others` mean nothing here, so the keys themselves are added again and duplicates
    // between the two sets disappear.
    for (std::uint32_t i = 0; i < others.found.Size(); ++i) found.FindOrAdd(others.found[i].data());
  }
};

DimensionRows::Key DimensionRows::KeyAt(const char* place) {
  double number;
  std::memcpy(&number, place, sizeof number);
  // Keys are hashed and compared by their bytes, so equal numbers need equal bits. Missing values
  // are reduced to one pattern for each rank for the same reason.
  return IsMissing(number) ? MissingOfRank(MissingRank(number)) : number + 0.0;  // + 0.0 turns -0 into 0
}

Status DimensionRows::Find(RequestContext& ccx, const VisibleTable& facts, const Dimension& dimension) {
  const VisibleTable& table = *dimension.table;
  CopiedColumns copied(ccx, facts.table->encoding);
  // The layout has to be complete before Map is called and the row length is used.
  RETURN_IF_FAILED(Agreed(ccx, [&] { return LayOut(dimension, copied); }));
  factKey = PlaceOf(*dimension.factKey);
  matchesMissing = !IsOurClient(ccx);
  const RowMap map = copied.Map();
  const Rows kind =
      RowsToDistribute(table.file->IsCompressed() ? Rows::Compressed : Rows::Plain, map.RowLength());
  // IsForAll is collective and is skipped for compressed rows, so `kind` must be the same in all
  // processes. Compressed rows are never fetched by key, on which FindRequested relies.
  const bool isForAll = kind == Rows::Compressed || IsForAll(ccx, facts, table);
  RETURN_IF_FAILED(isForAll ? GatherRows(ccx, table, map, rows, kind) : FetchRows(ccx, facts, table, map));
  // After FetchRows this is the second indexing: the first covered the rows that this process held
  // for others, this one covers the replies to its own requests.
  RETURN_IF_FAILED(Agreed(ccx, [&] { return Supervise(ccx, [&] { return Index(); }); }));
  // If all processes have all rows, each has counted the same duplicates, and a sum would multiply
  // them. In the distributed case each key was counted by just one process, and the replies
  // contain no duplicates.
  ignored = isForAll ? ccx.Grid().Maximum(ignored) : ccx.Grid().Sum(ignored);
  return {};
}

void DimensionRows::Find(const SelectedRows& facts,
                         std::array<const char*, SelectedRows::kMost>& values) const {
  // Facts without a matching row get a null pointer, which must not be passed to Write.
  const auto rowOf = [&](std::uint32_t key) { return key == Numbering::kNone ? nullptr : firstRows[key]; };
  if (longKeys) {
    for (std::size_t i = 0; i < facts.Size(); ++i) {
      values[i] = rowOf(longKeys->Find({LongKeyAt(KeyOf(facts, i))}));
    }
    return;
  }
  std::array<std::uint64_t, SelectedRows::kMost> words;
  std::array<Key, SelectedRows::kMost> rooms;
  const auto valueOf = [&](std::size_t i) { return BytesOf(KeyOf(facts, i), rooms[i]); };
  // Looking up in two passes lets the prefetched memory arrive while other keys are being hashed,
  // instead of waiting for each key in turn.
  for (std::size_t i = 0; i < facts.Size(); ++i) {
    words[i] = keys.Word(valueOf(i));
    keys.Prefetch(words[i]);
  }
  for (std::size_t i = 0; i < facts.Size(); ++i) {
    values[i] = rowOf(keys.Find(words[i], valueOf(i)));
  }
}

void DimensionRows::Write(const char* values, char* target) const {
  if (copies) {
    // Both branches skip the key, which takes the first `begin` bytes of a row.
    copies->Restore(reinterpret_cast<const std::byte*>(values), begin, reinterpret_cast<std::byte*>(target));
  } else {
    std::memcpy(target, values + begin, length);
  }
}

Status DimensionRows::LayOut(const Dimension& dimension, CopiedColumns& copied) {
  RETURN_IF_FAILED(copied.AddKey(*dimension.table, *dimension.key, *dimension.factKey));
  // Adding the key first puts it at offset 0, where Index and DistributeByKey expect it. If the
  // row has 8 bytes after the key and 36 after the last column, `begin` is 8 and `length` is 28.
  begin = copied.Layout().RowLength();
  for (const qjVar* const column : dimension.columns) {
    RETURN_IF_FAILED(copied.AddAnyway(*dimension.table, *column));
  }
  length = copied.Layout().RowLength() - begin;
  return {};
}

// Whether a row, which begins with its key, has none.
bool DimensionRows::IsMissingKey(const char* row) const {
  return factKey.isText ? LongKeyAt(row).empty() : IsMissing(KeyAt(row));
}

Status DimensionRows::Index() {
  // The index is emptied first because the distributed join builds it twice, over different rows.
  keys = Numbering(KeyLength());
  firstRows.clear();
  // Compressed rows are copied to `copies`, and the index points there. Other rows are not copied;
  // the index points right into the blocks of `rows`.
  if (rows->IsCompressed()) copies = std::make_shared<UnpaddedRows>(rows->RowLength());
  if (rows->IsCompressed() && factKey.isText) longKeys.emplace();
  BlockReader reader;
  std::vector<std::byte> references;
  for (const TableFile::Place& place : rows->Blocks()) {
    const FileBlock& block = *place.block;
    const std::byte* const plain = reader.ResolveView(block, rows->Limit());
    if (!plain) return ZOLT_E_NO_MEMORY;
    if (copies) {
      // One reference for each row of the current block, overwritten by the next block. CopyOf
      // turns them into lasting pointers below.
      references.resize(static_cast<std::size_t>(block.rows) * copies->kReferenceLength);
      RETURN_IF_FAILED(copies->Add({plain, block.bytes}, rows->Limit(), references.data()));
    }
    const char* row = reinterpret_cast<const char*>(plain);
    for (std::int64_t i = 0; i < block.rows; ++i, row += rows->RowLength()) {
      // Leaving these rows out of the index is enough to keep facts with a missing key from
      // matching; the lookup needs no test of its own.
      if (!matchesMissing && IsMissingKey(row)) continue;
      Key room;
      const std::uint32_t key =
          longKeys ? longKeys->FindOrAdd({LongKeyAt(row)}) : keys.FindOrAdd(BytesOf(row, room));
      // Keys are numbered in the order in which they first appear, in step with firstRows. For
      // keys A, B, A the numbers are 0, 1, 0, and the third is below the size 2: the key is known
      // and its first row stays.
      if (key < firstRows.size()) {
        // Counts the dropped duplicate, except for text keys that consist of nothing but
        // kSubstitute.
        ignored += !factKey.isText || std::string_view(row, KeyLength()).find_first_not_of(kSubstitute) !=
                                          std::string_view::npos;
        continue;
      }
      CheckCapacity(firstRows, firstRows.size() + 1);
      const std::byte* const copy =
          copies ? copies->CopyOf(&references[static_cast<std::size_t>(i) * copies->kReferenceLength])
                 : nullptr;
      firstRows.push_back(copy ? reinterpret_cast<const char*>(copy) : row);
    }
  }
  return {};
}

// Distributed hash join: rows and requests for them are sent to the process that the hash of their key
// determines.
Status DimensionRows::FetchRows(RequestContext& ccx, const VisibleTable& facts, const VisibleTable& table,
                                const RowMap& map) {
  std::shared_ptr<TableFile> requests, results;
  const Status collected = Agreed(ccx, [&] {
    // Created before ListRequests runs, which takes its memory limit from `rows`.
    rows = std::make_shared<TableFile>(map.RowLength(), TablesOf(ccx).Limit());
    const Status status = CollectRows(ccx, table, map, *rows);
    return status.Ok() ? ListRequests(ccx, facts, requests) : status;
  });
  RETURN_IF_FAILED(collected);
  // Rows and requests go through the same function, so both end up in the same process if their
  // keys are equal.
  RETURN_IF_FAILED(DistributeByKey(ccx, rows));
  RETURN_IF_FAILED(DistributeByKey(ccx, requests));
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return Supervise(ccx, [&] { return FindRequested(*requests, results); }); }));
  // The rows held for other processes are given up here. Pointers in firstRows still refer to them
  // and must not be used until Find has built the index again.
  rows = std::move(results);
  const std::size_t rowLength = rows->RowLength();
  const ChooseProcesses choose = [rowLength](std::int64_t, const std::byte* row,
                                             std::span<Requester> workers) {
    for (Requester& worker : workers) {
      // The rank is at the end of a reply: with 40 bytes per reply, it is read from offset 36. It
      // stays there after the exchange, but Write never copies it.
      row += rowLength;
      std::memcpy(&worker, row - sizeof worker, sizeof worker);
    }
  };
  return ExchangeRows(
      ccx, [&] { return choose; }, rows);
}

Status DimensionRows::ListRequests(RequestContext& ccx, const VisibleTable& facts,
                                   std::shared_ptr<TableFile>& requests) const {
  RowSource source;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, facts, source));
  // Collecting distinct keys first means that each process asks for a key once, however many facts
  // have it, and gets at most one row for it.
  WantedKeys wanted{this, Numbering(KeyLength())};
  RETURN_IF_FAILED(ScanRows(ccx.Threads(), source, wanted));
  requests = std::make_shared<TableFile>(KeyLength() + sizeof(Requester), rows->Limit());
  NewRows made(*requests);
  const auto me = static_cast<Requester>(ccx.Grid().Rank());
  for (std::uint32_t i = 0; i < wanted.found.Size(); ++i) {
    std::byte* target;
    RETURN_IF_FAILED(made.Add(1, target));
    // A request is the key followed by the rank of this process, which FindRequested copies to the
    // end of its reply.
    std::memcpy(target, wanted.found[i].data(), KeyLength());
    std::memcpy(target + KeyLength(), &me, sizeof me);
  }
  return requests->AddBufToFile(made.Bytes());
}

Status DimensionRows::DistributeByKey(RequestContext& ccx, std::shared_ptr<TableFile>& some) const {
  const auto workers = static_cast<std::size_t>(ccx.Grid().Size() - 1);
  const std::size_t rowLength = some->RowLength();
  const ChooseProcesses choose = [&](std::int64_t, const std::byte* row, std::span<std::uint32_t> chosen) {
    for (std::uint32_t& worker : chosen) {
      Key room;
      // Hashing the normalized form sends 0 and -0 to the same process. The keys in requests
      // already have this form, and converting them again doesn't change them.
      const std::string_view key(BytesOf(reinterpret_cast<const char*>(row), room), KeyLength());
      // The last rank is never chosen. IsForAll rules out this path for fewer than two workers, so
      // the divisor isn't 0.
      worker = static_cast<std::uint32_t>(HashOfKey(key, 0) % workers);
      row += rowLength;
    }
  };
  return ExchangeRows(
      ccx, [&] { return choose; }, some);
}

Status DimensionRows::FindRequested(const TableFile& requests, std::shared_ptr<TableFile>& results) {
  constexpr std::size_t kEnough = std::size_t{4} << 20;  // bytes of a block
  // Indexes the rows whose keys hash to this process; this must precede the lookups below.
  RETURN_IF_FAILED(Index());
  results = std::make_shared<TableFile>(rows->RowLength() + sizeof(Requester), rows->Limit());
  NewRows made(*results);
  for (const TableFile::Place& place : requests.Blocks()) {
    // ListRequests stores plain rows, so the stored bytes can be read directly.
    const char* query = reinterpret_cast<const char*>(place.block->stored.data());
    for (std::int64_t i = 0; i < place.block->rows; ++i, query += requests.RowLength()) {
      const std::uint32_t row = keys.Find({query, KeyLength()});
      // No reply is sent for an unknown key. It is then also absent from the index of the
      // requester, whose facts get a null pointer.
      if (row == Numbering::kNone) continue;
      std::byte* target;
      RETURN_IF_FAILED(made.Add(1, target));
      std::memcpy(target, firstRows[row], rows->RowLength());
      std::memcpy(target + rows->RowLength(), query + KeyLength(), sizeof(Requester));
      // Storing replies whenever 4 MiB have accumulated limits the buffer; the call after the
      // loops stores the rest.
      if (made.Bytes().size() < kEnough) continue;
      RETURN_IF_FAILED(results->AddBufToFile(made.Bytes()));
      made.Clear();
    }
  }
  return results->AddBufToFile(made.Bytes());
}

}  // namespace zolt
