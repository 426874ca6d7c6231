/*
 * Writes the blocks of a process as one part and afterwards settles the parts of all processes.
 * Blocks go from Put through the reorder buffer to Send, which starts the helper for the first
 * one; End completes the part and obtains its name. JoinOrDelete then has to be called in all
 * processes, even after failures, because it exchanges their statuses and part names.
 */
#include "engines/hadoop/table_part.h"

#include <algorithm>
#include <utility>

namespace zolt {
namespace {

// Returns the parts of all processes that have written one.
std::vector<HadoopPart> GatherParts(Communicator& grid, const HadoopPart& mine) {
  std::vector<HadoopPart> parts;
  for (int rank = 0; rank + 1 < grid.Size(); ++rank) {
    // The broadcast replaces this copy in all processes but the sender. The result is the same
    // everywhere, in order of rank, and the last rank contributes nothing.
    HadoopPart part = mine;
    BroadcastWhole(grid, rank, part.name);
    grid.Broadcast(part.value, rank);
    if (!part.name.empty()) parts.push_back(std::move(part));
  }
  return parts;
}

}  // namespace

Status CheckHelper(RequestContext& ccx, const StoredTable& table) {
  if (!(table.flags & (BlockHead::kCompressed | BlockHead::kEncrypted))) return {};
  std::unique_ptr<HadoopChannel> channel;
  RETURN_IF_FAILED(HadoopChannel::Open(ccx, channel));
  return CheckHelper(*channel, table);
}

Status TablePart::Put(BlockWriter::Finished& block) {
  return blocks.Add(block.place, {std::move(block.bytes), block.used, block.rows, block.encryption});
}

Status TablePart::Send(const Block& block) {
  if (!channel) {
    RETURN_IF_FAILED(HadoopChannel::Open(ccx, channel));
    const Status status = BeginTable(*channel, file, table);
    // Without a part there is no place for the rows of this process, so the refusal that End
    // accepts is a failure here.
    if (status.Failed()) return status == ZOLT_E_FILE_NOT_CREATED ? ZOLT_E_FILE_HEADER_REFUSED : status;
  }
  channel->Write(static_cast<std::uint64_t>(block.used));
  // Length, row count, check value, salt and bytes must keep this order. Which of them are sent
  // depends on the flags that the helper received in BeginTable.
  if (table.flags & (BlockHead::kCompressed | BlockHead::kEncrypted)) channel->Write(block.rows);
  if (table.Has(BlockHead::kEncrypted)) {
    channel->Write(block.encryption.checkValue);
    channel->Write(std::span<const std::byte>(block.encryption.salt));
  }
  channel->Write(std::span(block.bytes.data(), block.used));
  return channel->State();
}

// A process without rows may omit its part.
Status TablePart::End(HadoopPart& part) {
  if (!channel) {
    RETURN_IF_FAILED(HadoopChannel::Open(ccx, channel));
    const Status status = BeginTable(*channel, file, table);
    // The name stays empty, so GatherParts skips this process.
    if (status == ZOLT_E_FILE_NOT_CREATED) return {};
    RETURN_IF_FAILED(status);
  }
  return EndPart(*channel, part);
}

Status JoinOrDelete(RequestContext& ccx, const HadoopFile& file, std::uint32_t flags, Status mine,
                    const HadoopPart& part) {
  const Status written = ReconcileStatus(ccx, mine);
  // Needed after a failure as well, since the parts that were written must be deleted.
  const std::vector<HadoopPart> parts = GatherParts(ccx.Grid(), part);
  const auto finish = [&]() -> Status {
    if (!ccx.instance.TalksToClients()) return written;
    std::unique_ptr<HadoopChannel> channel;
    Status status = written;
    if (status.Ok()) {
      RETURN_IF_FAILED(HadoopChannel::Open(ccx, channel));
      status = JoinParts(*channel, file, flags, parts);
    }
    if (status.Ok() || parts.empty()) return status;
    // A helper serves a single task, so deleting takes a new one. Its result is ignored in order
    // to return the original failure.
    channel.reset();
    if (HadoopChannel::Open(ccx, channel).Ok()) (void)DeleteParts(*channel, parts);
    return status;
  };
  return Agreed(ccx, finish);
}

}  // namespace zolt
