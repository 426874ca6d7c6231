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
  const PartitionIndex* const index = ccx.work.table->partitions.get();
  info.partitions = index ? static_cast<std::int32_t>(index->partitions.size()) : kNoPartitions;
  info.rows = ccx.work.file->LocalLiveRows();
  return info;
}

// Describes the processes with rows.
std::vector<QJPLIM_DISTRIBUTIONINFO> DescribeProcesses(RequestContext& ccx) {
  std::vector<QJPLIM_DISTRIBUTIONINFO> all = GatherOverGrid(ccx.Grid(), DescribeProcess(ccx));
  if (all.size() > 1) all.pop_back();  // the coordinator
  return all;
}

void Append(std::string& answer, const void* bytes, std::size_t size) {
  answer.append(static_cast<const char*>(bytes), size);
}

void AppendPartition(std::string& answer, const TableFile& rows, std::string_view key) {
  const std::int64_t count = rows.LocalLiveRows();
  const QJPLIM_PARTITIONINFO info{.keyLength = static_cast<std::int32_t>(key.size()),
                                  .reserved1 = 0,
                                  .rows = count,
                                  .bytes = count * static_cast<std::int64_t>(rows.RowLength()),
                                  .reserved2 = 0};
  Append(answer, &info, sizeof info);
  answer += key;
}

// Describes the partitions in this process, for the whole table even if the request names a partition.
std::string DescribePartitions(RequestContext& ccx) {
  const QJPLIM_DISTRIBUTIONINFO process = DescribeProcess(ccx);
  const TableFile& file = *ccx.work.table->file;
  std::string answer;
  Append(answer, &process.partitions, sizeof process.partitions);
  Append(answer, process.host, sizeof process.host);
  const PartitionIndex* const index = ccx.work.table->partitions.get();
  if (!index) {
    AppendPartition(answer, file, {});
    return answer;
  }
  for (const Partition& partition : index->partitions) {
    AppendPartition(answer, *RowsOf(&partition, file), partition.key);
  }
  return answer;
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
  std::string answer = DescribePartitions(ccx);
  Communicator& grid = ccx.Grid();
  const int workers = grid.Size() - 1;
  if (grid.Rank() < workers) {
    grid.Send(std::as_bytes(std::span(answer)), workers, 0);
    return {};
  }
  SendRCAndMessages(ccx, {});
  ccx.client.Write(std::max(workers, 1));
  if (workers == 0) ccx.client.WriteBytes(answer);
  for (int worker = 0; worker < workers; ++worker) {
    answer.resize(grid.Probe(worker, 0).bytes);
    grid.Receive(std::as_writable_bytes(std::span(answer)), worker, 0);
    ccx.client.WriteBytes(answer);
  }
  return {};
}

}  // namespace zolt
