#include "engines/hadoop/blocks.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <utility>

#include "engines/hadoop/block_files.h"
#include "engines/hadoop/headerless_blocks.h"
#include "tables/columns/row_layout.h"
#include "tables/saved/table_file_names.h"

namespace zolt {
namespace {

// Names of a machine may include its domain or not.
bool IsSameHost(std::string_view a, std::string_view b) {
  std::string first(a.substr(0, a.find('.'))), second(b.substr(0, b.find('.')));
  LowerCaseText(first, kUtf8);
  LowerCaseText(second, kUtf8);
  return first == second;
}

// Assigns the replicas of blocks to processes. All processes know all replicas and compute the same
// assignment, so they only exchange which ones can't be read.
class ReplicaAssignment {
 public:
  ReplicaAssignment(const RequestContext& ccx, const std::vector<BlockReplica>& copies) : replicas(copies) {
    const auto hosts = std::span(ccx.instance.hosts).first(ccx.instance.hosts.size() - 1);
    for (std::size_t copy = 0; copy < replicas.size(); ++copy) {
      const auto process = std::ranges::find_if(
          hosts, [&](const std::string& host) { return IsSameHost(host, replicas[copy].host); });
      const bool isNear = process != hosts.end();
      readers.push_back(isNear ? static_cast<int>(process - hosts.begin()) : -1);
      std::vector<std::size_t>& ofBlock = blocks[replicas[copy].block];
      if (isNear) ofBlock.push_back(copy);
    }
  }

  // Chooses the replica whose process has the fewest blocks so far, unless one is preferred.
  Status Choose() {
    std::map<int, int> counts;  // of blocks, by process
    for (auto& [block, copies] : blocks) {
      if (copies.empty()) return ZOLT_E_HDFS_NO_LOCAL_COPY;
      const auto isBetter = [&](std::size_t a, std::size_t b) {
        const bool isPreferred = replicas[a].isPreferred, isOther = replicas[b].isPreferred;
        return isPreferred != isOther ? isPreferred : !isPreferred && counts[readers[a]] < counts[readers[b]];
      };
      std::iter_swap(copies.begin(), std::ranges::min_element(copies, isBetter));
      ++counts[readers[copies.front()]];
    }
    return {};
  }

  // The replicas that a process has to read.
  std::vector<std::size_t> Of(int process) const {
    std::vector<std::size_t> chosen;
    for (const auto& [block, copies] : blocks) {
      if (readers[copies.front()] == process) chosen.push_back(copies.front());
    }
    return chosen;
  }

  // Selects the next replica of each block whose current one has failed.
  Status Replace(const std::vector<char>& hasFailed) {
    for (auto& [block, copies] : blocks) {
      if (hasFailed[copies.front()]) copies.erase(copies.begin());
      if (copies.empty()) return ZOLT_E_HDFS_UNREACHABLE;
    }
    return {};
  }

 private:
  const std::vector<BlockReplica>& replicas;
  std::vector<int> readers;                                 // by replica: a process on its machine, or -1
  std::map<std::int32_t, std::vector<std::size_t>> blocks;  // their replicas, the selected one first
};

// Queries the coordinator's helper for the description of the table and the locations of its blocks.
Status QueryHelper(RequestContext& ccx, const std::string& path, std::vector<std::byte>& description,
                   BlockLocations& locations) {
  if (!ccx.instance.TalksToClients()) return {};
  std::unique_ptr<HadoopChannel> channel;
  if (HadoopChannel::Open(ccx, channel).Failed()) return ccx.journal->Report(ZOLT_E_CONNECT_FAILED);
  const Status status = DescribeTable(*channel, path, description);
  if (status == ZOLT_E_FILE_COLUMNS_REFUSED)
    return ccx.journal->Report(status, {ccx.instance.grid.ProcessorName()});
  RETURN_IF_FAILED(status);
  EncodingId encoding;
  std::memcpy(&encoding, description.data(), sizeof encoding);
  channel.reset();
  if (encoding == 0) {
    RETURN_IF_FAILED(HadoopChannel::Open(ccx, channel));
    const bool isKnown = GetHadoopTableInfo(*channel, path, encoding).Ok();
    if (isKnown) std::memcpy(description.data(), &encoding, sizeof encoding);
    channel.reset();
  }
  RETURN_IF_FAILED(HadoopChannel::Open(ccx, channel));
  return FindBlocks(*channel, TableFileName(path), locations);
}

// Sends the description of the table and the locations of its blocks from the coordinator to all processes.
void BroadcastDescription(Communicator& grid, std::vector<std::byte>& description,
                          BlockLocations& locations) {
  const int coordinator = grid.Size() - 1;
  BroadcastWhole(grid, coordinator, description);
  BroadcastWhole(grid, coordinator, locations.replicas);
  BroadcastWhole(grid, coordinator, locations.directories);
  grid.Broadcast(locations.servicePort, coordinator);
}

// Opens the blocks of this process and reports the replicas that can't be opened.
Status OpenOwn(RequestContext& ccx, const BlockLocations& locations, const ReplicaAssignment& assignment,
               std::map<std::size_t, Descriptor>& open, std::vector<char>& hasFailed) {
  std::vector<std::size_t> wanted;
  std::vector<std::string> names;
  for (const std::size_t copy : assignment.Of(ccx.Grid().Rank())) {
    if (open.contains(copy)) continue;
    wanted.push_back(copy);
    names.emplace_back(locations.replicas[copy].file);
  }
  std::vector<Descriptor> files;
  RETURN_IF_FAILED(OpenFiles(ccx, locations, names, files));
  for (std::size_t i = 0; i < wanted.size(); ++i) {
    hasFailed[wanted[i]] = !files[i];
    if (files[i]) open.emplace(wanted[i], std::move(files[i]));
  }
  return {};
}

// Opens a replica of each block in a process on its machine. Collective.
Status OpenAll(RequestContext& ccx, const BlockLocations& locations,
               std::map<std::size_t, Descriptor>& open) {
  ReplicaAssignment assignment(ccx, locations.replicas);
  RETURN_IF_FAILED(assignment.Choose());
  for (;;) {
    std::vector<char> hasFailed(locations.replicas.size());
    RETURN_IF_FAILED(Agreed(ccx, [&] { return OpenOwn(ccx, locations, assignment, open, hasFailed); }));
    CombineOverGrid(ccx.Grid(), std::as_writable_bytes(std::span(hasFailed)));
    if (std::ranges::count(hasFailed, 0) == std::ssize(hasFailed)) return {};
    RETURN_IF_FAILED(assignment.Replace(hasFailed));
  }
}

// The row length if no block states it: each column takes a multiple of 8 bytes. Offsets are considered, too,
// since columns with several values are longer than their stated length.
std::int64_t DefaultRowLength(const qjVarList& columns) {
  const auto roundUp = [](std::int64_t bytes) { return (bytes + 7) / 8 * 8; };
  std::int64_t sum = 0, end = 8;
  for (const qjVar& column : columns) {
    sum += roundUp(column.length);
    end = std::max(end, roundUp(column.offset + column.length));
  }
  return std::max(sum, end);
}

// Numbers rows by their position in the table, whichever process reads them.
void NumberRows(Communicator& grid, const std::vector<BlockReplica>& copies,
                const std::map<std::size_t, Descriptor>& open, std::vector<BlockFile>& own) {
  std::vector<std::size_t> blocks;
  std::vector<double> rows(copies.size() + 1);  // block numbers are at most the number of replicas
  for (const auto& [copy, file] : open) blocks.push_back(static_cast<std::size_t>(copies[copy].block));
  for (std::size_t i = 0; i < own.size(); ++i) rows[blocks[i]] = static_cast<double>(own[i].RowCount());
  const std::vector<std::int64_t> begins = FindBegins(grid, std::move(rows));
  for (std::size_t i = 0; i < own.size(); ++i) own[i].NumberRows(begins[blocks[i]]);
}

}  // namespace

Status FindTable(RequestContext& ccx, const std::string& path, StoredTable& table,
                 std::vector<BlockFile>& own) {
  std::vector<std::byte> description;
  BlockLocations locations;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return QueryHelper(ccx, path, description, locations); }));
  BroadcastDescription(ccx.Grid(), description, locations);
  RETURN_IF_FAILED(Agreed(
      ccx, [&] { return ReadDescription(SourceOf(description), table) ? Status() : ZOLT_E_CLIENT_IO; }));
  std::map<std::size_t, Descriptor> open;
  RETURN_IF_FAILED(OpenAll(ccx, locations, open));

  const auto hasHeader = [&](const auto& block) { return HasHeader(block.second, table.columns.size()); };
  const bool areHeaderless = ccx.Grid().Maximum(std::ranges::any_of(open, hasHeader)) == 0;
  const std::int64_t defaultLength = DefaultRowLength(table.columns);
  if (areHeaderless && !locations.replicas.empty()) {
    table.recordLength = static_cast<std::size_t>(defaultLength);
    RETURN_IF_FAILED(
        Agreed(ccx, [&] { return FitInto(table.columns, defaultLength) ? Status() : ZOLT_E_FILE_DAMAGED; }));
    return FindHeaderlessRows(ccx, locations.replicas, open, table.recordLength, own);
  }

  std::int64_t longest = 0;
  const auto readHeads = [&]() -> Status {
    for (auto& [copy, file] : open) {
      RETURN_IF_FAILED(own.emplace_back().Open(std::move(file)));
      longest = std::max(longest, static_cast<std::int64_t>(own.back().RecordLength()));
      if (own.back().Has(BlockHead::kCompressed)) table.flags |= BlockHead::kCompressed;
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, readHeads));
  longest = ccx.Grid().Maximum(longest);
  const std::int64_t length = longest > 0 ? longest : defaultLength;
  table.recordLength = static_cast<std::size_t>(length);
  table.flags |= static_cast<std::uint32_t>(ccx.Grid().Maximum(table.flags));
  const auto isOther = [&](const BlockFile& block) {
    return std::cmp_not_equal(block.RecordLength(), length);
  };
  NumberRows(ccx.Grid(), locations.replicas, open, own);
  return Agreed(ccx, [&] {
    return std::ranges::any_of(own, isOther) || !FitInto(table.columns, length) ? ZOLT_E_FILE_DAMAGED
                                                                                : Status();
  });
}

}  // namespace zolt
