#include "client/hand_over.h"

#include <memory>
#include <optional>
#include <vector>

#include "client/tables.h"
#include "request/action_codes.h"
#include "runtime/process/agree.h"
#include "runtime/varlist/blob.h"

namespace zolt {
namespace {

// Runs a step in all processes and ends them all when one has failed, each with its own reason.
template <typename Step>
void Together(Communicator& grid, Step step) {
  std::exception_ptr reason;
  try {
    step();
  } catch (...) {
    reason = std::current_exception();
  }
  const bool isDone = grid.Maximum(reason != nullptr) == 0;
  if (reason) std::rethrow_exception(reason);
  if (!isDone) throw std::runtime_error("Another process has failed.");
}

void Check(Status status) {
  if (status.Failed()) throw RequestFailed({.status = status, .message = {}});
}

// Tables that are put together from several connections have no partitions.
void Describe(Connection& feed, const StoredTable& table) {
  const std::vector<std::byte> columns = zqjvCreateBlobFromVarList(table.columns);
  feed.Write(static_cast<std::int64_t>(columns.size()));
  feed.Write(std::span(columns));
  feed.Write(std::int64_t{0});  // no second list
  feed.Write(table.encoding);
  feed.Write(static_cast<std::int32_t>(table.recordLength));
  feed.Write(table.Has(BlockHead::kCompressed) ? upload::compress : 0u);
  feed.Write(static_cast<std::int32_t>(table.label.size()));
  feed.Write(std::as_bytes(std::span(table.label)));
  feed.Write(std::int32_t{0});  // no formats
}

Status SendRows(Connection& feed, const SavedFile& file, const Secret& key, std::size_t begin,
                std::size_t end) {
  for (; begin < end; ++begin) {
    std::vector<RowPiece> pieces;
    TableFile rows(file.Table().recordLength, {});
    RETURN_IF_FAILED(file.FindPieces(begin, key, Sums::Check, rows.Limit(), pieces));
    RETURN_IF_FAILED(ReadPieces(pieces, rows));
    for (const TableFile::Place& place : rows.Blocks()) {
      feed.Write(static_cast<std::int64_t>(place.block->bytes));
      feed.Write(std::span<const std::byte>(place.block->stored.data(), place.block->bytes));
    }
  }
  return {};
}

}  // namespace

void HandOver(Communicator& grid, const ServerAddress& server, const SavedFile& file, const Secret& key,
              std::string_view table) {
  if (grid.Size() < 2) throw std::runtime_error("Only grids can do this: run it under mpiexec.");
  const auto workers = static_cast<std::size_t>(grid.Size() - 1),
             rank = static_cast<std::size_t>(grid.Rank());
  const bool isGeneral = rank == workers;
  std::optional<Connection> feed;  // to the server process of the same rank
  std::vector<std::int32_t> ports(workers + 1);
  Together(grid, [&] {
    Check(file.CheckSecret(key));
    if (!isGeneral) return;
    QJPLIM_ACTION header = MakeHeader(action::addTable, table);
    header.flags = upload::plainTexts;
    feed.emplace(server).Write(header);
    const auto count = feed->Read<std::int32_t>();
    if (std::cmp_not_equal(count, workers)) {
      throw std::runtime_error("The server has " + std::to_string(count) + " workers, this grid " +
                               std::to_string(workers) + ".");
    }
    ports = feed->Read<std::vector<std::int32_t>>(count + 1);
  });
  grid.Broadcast(std::as_writable_bytes(std::span(ports)), static_cast<int>(workers));
  Together(grid, [&] {
    if (isGeneral) return feed->ProveRight();
    feed = Connection::ToWorker({server.host, static_cast<std::uint16_t>(ports[rank])});
    Check(feed->Read<Status>());
  });
  Together(grid, [&] {
    if (isGeneral) return Check(ReceiveKeys(*feed));
    for (int right = 0; right < 3; ++right) {
      (void)feed->Read<std::int32_t>();  // the length of no name
      (void)feed->Read<std::uint64_t>();
    }
  });
  Together(grid, [&] {
    feed->Write(std::int32_t{0});
    Describe(*feed, file.Table());
    const std::size_t blocks = isGeneral ? 0 : file.BlockCount();
    const Status sent = SendRows(*feed, file, key, blocks * rank / workers, blocks * (rank + 1) / workers);
    feed->Write(std::int64_t{0});
    feed->Write(sent.Code());
    const auto kept = feed->Read<Status>();
    Check(sent);
    Check(kept);
  });
}

}  // namespace zolt
