// How the rows of a table are spread over the processes.
#include <algorithm>
#include <vector>

#include "actions/tables/actions.h"
#include "actions/tables/wire.h"
#include "threads/reply.h"
#include "threads/tables.h"

namespace zolt {
namespace {

constexpr std::int32_t kNoPartitions = -1;

QJPLIM_DISTRIBUTIONINFO DescribeProcess(const RequestContext& ccx) {
  QJPLIM_DISTRIBUTIONINFO info{};
  const std::string name = ccx.instance.grid.ProcessorName();
  std::copy_n(name.begin(), std::min(name.size(), sizeof info.host - 1), info.host);
  info.partitions = kNoPartitions;
  info.rows = CountLiveRows(*ccx.work.file);
  return info;
}

// Of the processes that hold rows.
std::vector<QJPLIM_DISTRIBUTIONINFO> DescribeProcesses(RequestContext& ccx) {
  const QJPLIM_DISTRIBUTIONINFO mine = DescribeProcess(ccx);
  std::vector<QJPLIM_DISTRIBUTIONINFO> all(static_cast<std::size_t>(ccx.Grid().Size()));
  ccx.Grid().AllGather(std::as_bytes(std::span(&mine, 1)), std::as_writable_bytes(std::span(all)));
  if (all.size() > 1) all.pop_back();  // the General
  return all;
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
  const auto processes = DescribeProcesses(ccx);
  SendRCAndMessages(ccx, {});
  ccx.client.Write(static_cast<std::int32_t>(processes.size()));
  for (const QJPLIM_DISTRIBUTIONINFO& process : processes) {
    QJPLIM_PARTITIONINFO all{};
    all.rows = process.rows;
    all.bytes = process.rows * static_cast<std::int64_t>(ccx.work.file->RowLength());
    ccx.client.Write(process.partitions);
    ccx.client.Write(process.host);
    ccx.client.Write(all);
  }
  return {};
}

}  // namespace zolt
