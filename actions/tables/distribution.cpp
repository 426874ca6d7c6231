// Describes the distribution of a table's rows over the processes.
#include <algorithm>
#include <vector>

#include "actions/tables/wire.h"
#include "request/columns.h"
#include "request/reply.h"
#include "request/tables.h"

namespace zolt {
namespace {

constexpr std::int32_t kNoPartitions = -1;

QJPLIM_DISTRIBUTIONINFO DescribeProcess(const RequestContext& ccx) {
  QJPLIM_DISTRIBUTIONINFO info{};
  FillField(info.host, ccx.instance.grid.ProcessorName().substr(0, sizeof info.host - 1));
  const PartitionIndex* const index = ccx.visible.table->partitions.get();
  info.partitions = index ? static_cast<std::int32_t>(index->partitions.size()) : kNoPartitions;
  info.rows = ccx.visible.file->LocalLiveRows();
  return info;
}

// Describes the processes with rows.
std::vector<QJPLIM_DISTRIBUTIONINFO> DescribeProcesses(RequestContext& ccx) {
  std::vector<QJPLIM_DISTRIBUTIONINFO> all = GatherOverGrid(ccx.Grid(), DescribeProcess(ccx));
  if (all.size() > 1) all.pop_back();  // the coordinator
  return all;
}

void Append(std::string& result, const void* bytes, std::size_t size) {
  result.append(static_cast<const char*>(bytes), size);
}

void AppendPartition(std::string& result, const TableFile& rows, std::string_view key) {
  const std::int64_t count = rows.LocalLiveRows();
  const QJPLIM_PARTITIONINFO info{.keyLength = static_cast<std::int32_t>(key.size()),
                                  .reserved1 = 0,
                                  .rows = count,
                                  .bytes = count * static_cast<std::int64_t>(rows.RowLength()),
                                  .reserved2 = 0};
  Append(result, &info, sizeof info);
  result += key;
}

// Describes the partitions in this process, for the whole table even if the request names a partition.
std::string DescribePartitions(RequestContext& ccx) {
  const QJPLIM_DISTRIBUTIONINFO process = DescribeProcess(ccx);
  const TableFile& file = *ccx.visible.table->file;
  std::string result;
  Append(result, &process.partitions, sizeof process.partitions);
  Append(result, process.host, sizeof process.host);
  const PartitionIndex* const index = ccx.visible.table->partitions.get();
  if (!index) {
    AppendPartition(result, file, {});
    return result;
  }
  for (const Partition& partition : index->partitions) {
    AppendPartition(result, *RowsOf(&partition, file), partition.key);
  }
  return result;
}

}  // namespace

Status DistributionInfo(RequestContext& ccx) {
  const auto processes = DescribeProcesses(ccx);
  SendRCAndMessages(ccx, {});
  ccx.client.Write(static_cast<std::int32_t>(processes.size()));
  ccx.client.Write(std::as_bytes(std::span(processes)));
  return {};
}

Status PartitionInfo(RequestContext& ccx) {
  RETURN_IF_FAILED(CheckPartitionColumns(ccx));
  std::string result = DescribePartitions(ccx);
  Communicator& grid = ccx.Grid();
  const int workerProcesses = grid.Size() - 1;
  if (grid.Rank() < workerProcesses) {
    grid.Send(std::as_bytes(std::span(result)), workerProcesses, 0);
    return {};
  }
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::max(workerProcesses, 1));
  if (workerProcesses == 0) ccx.client.WriteBytes(result);
  for (int rank = 0; rank < workerProcesses; ++rank) {
    result.resize(grid.Probe(rank, 0).bytes);
    grid.Receive(std::as_writable_bytes(std::span(result)), rank, 0);
    ccx.client.WriteBytes(result);
  }
  return {};
}

}  // namespace zolt
