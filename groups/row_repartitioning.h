// Repartitioning of rows: sends each row to the process that owns its group.
//
// If the processes of a grid have hardly more than one row of each group, finding the groups in each of them
// and merging the states takes several times as long as in a single process. So each row is sent as its key
// and the values that the aggregate states need, and only the owner looks up the group:
//
//   Groups<States> found(keys, fresh, PartitionCount(grid));
//   RETURN_IF_FAILED(RowRepartitioning<States>(ccx, rows, keys, fresh).Send(found));
#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "groups/buffered_rows.h"
#include "groups/grouped_states.h"
#include "groups/hash_aggregation.h"
#include "groups/merge_groups.h"
#include "scan/scan.h"

namespace zolt {

template <typename States>
class RowRepartitioning {
 public:
  // Requires groups distinguished by value and states that support buffered rows. The caller owns all
  // arguments.
  RowRepartitioning(RequestContext& request, const RowSource& rows, std::span<const KeyColumn> columns,
                    const States& states)
      : ccx(request),
        source(rows),
        keyColumns(columns),
        keys(columns),
        fresh(states),
        chunks(SplitForAggregation(rows)) {}

  // The states get the rows in a different order than in the table, but always in the same one. Collective.
  Status Send(Groups<States>& found) {
    constexpr std::size_t kMostAtOnce = std::size_t{12} << 20;  // bytes per process, in reused memory
    const std::size_t partitions = found.partitions.size();
    const auto rounds = static_cast<std::size_t>(
        ccx.Grid().Maximum(static_cast<std::int64_t>(rowCount * stride / kMostAtOnce + 1)));
    for (std::size_t i = 0; i < rounds; ++i) {
      const std::size_t begin = i * chunks.size() / rounds, end = (i + 1) * chunks.size() / rounds;
      ChunkBuffers buffered{this, partitions, rowCount / std::max(chunks.size(), std::size_t{1})};
      PartitionExchange exchange;
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        return WriteMessages(std::span(chunks).subspan(begin, end - begin), buffered, exchange);
      }));
      RETURN_IF_FAILED(exchange.Exchange(ccx.Grid(), partitions));
      RETURN_IF_FAILED(Agreed(ccx, [&] {
        if (i == 0 && keyColumns.size() > 1) ShareLevels(exchange, found);
        return ReadMessages(exchange, found);
      }));
    }
    return {};
  }

 private:
  // Buffered rows of some chunks, by partition.
  struct ChunkBuffers {
    const RowRepartitioning* pass;
    std::size_t partitions, rowsPerChunk;
    std::vector<std::vector<BufferedRows>> chunks{};
    std::vector<char> discarded{};  // destination for rows without a group

    void Add(const SelectedRows& rows) {
      if (chunks.empty()) {
        chunks.push_back(BufferedRows::CreateMany(partitions, rowsPerChunk, pass->stride));
        discarded.resize(pass->stride);
      }
      std::uint16_t ofRows[SelectedRows::kMost];
      char* places[SelectedRows::kMost];
      pass->keys.FindPartitions(rows, partitions, ofRows);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        places[i] = ofRows[i] == kNoPartition ? discarded.data() : chunks[0][ofRows[i]].Add(pass->stride);
      }
      pass->keys.Copy(rows, places);
      pass->fresh.BufferRows(rows, places);
    }
    void Merge(ChunkBuffers& other) {
      for (std::vector<BufferedRows>& chunk : other.chunks) chunks.push_back(std::move(chunk));
    }
  };

  // Buffers the rows of some chunks and addresses them to the owners of their groups.
  Status WriteMessages(std::span<const RowChunk> some, ChunkBuffers& buffered, PartitionExchange& exchange) {
    exchange.out.resize(static_cast<std::size_t>(ccx.Grid().Size()));
    if (some.empty() || rowCount == 0) return {};
    RETURN_IF_FAILED(RowScan(pool, source, {some.begin(), some.end()}).Run(buffered));
    for (std::size_t i = 0; i < buffered.partitions; ++i) {
      const auto owner = static_cast<std::size_t>(OwnerOf(ccx.Grid(), i));
      for (const std::vector<BufferedRows>& chunk : buffered.chunks) exchange.Lend(owner, i, chunk[i]);
    }
    return {};
  }

  using Messages = std::vector<std::span<const std::byte>>;

  std::size_t CountRows(const Messages& messages) const {
    std::size_t bytes = 0;
    for (const std::span<const std::byte> message : messages) bytes += message.size();
    return bytes / stride;
  }
  // Calls use(rows, count, place) for batches of rows; the first row of a batch has the number `place`.
  template <typename Use>
  void ForRows(const Messages& messages, Use use) const {
    std::size_t place = 0;
    for (const std::span<const std::byte> message : messages) {
      const char* rows = reinterpret_cast<const char*>(message.data());
      for (std::size_t left = message.size() / stride, many; left > 0; left -= many) {
        many = std::min(left, SelectedRows::kMost);
        use(rows, many, place);
        rows += many * stride;
        place += many;
      }
    }
  }

  // If columns have few levels, one thread numbers those of each column for all partitions.
  void ShareLevels(const PartitionExchange& exchange, Groups<States>& found) {
    constexpr std::size_t kSeen = 4096;  // in rows
    constexpr std::size_t kMostSharedLevels = 500'000;
    std::vector<Levels> some(keyColumns.begin(), keyColumns.end());
    std::size_t seen = 0;
    for (const Messages& messages : exchange.in) {
      ForRows(messages, [&](const char* rows, std::size_t count, std::size_t) {
        if (seen >= kSeen) return;
        seen += count;
        std::uint32_t ofRows[SelectedRows::kMost];
        for (Levels& column : some) {
          column.FindCopied(rows, stride, count, ofRows);
          rows += column.RawLength();
        }
      });
      if (seen >= kSeen) break;
    }
    const auto areFew = [&](const Levels& column) {
      return EstimateDistinctCount(column.Size(), seen) <= kMostSharedLevels;
    };
    if (seen < kSeen || !std::ranges::all_of(some, areFew)) return;
    levels = std::make_shared<std::vector<Levels>>(keyColumns.begin(), keyColumns.end());
    for (GroupedStates<States>& partition : found.partitions) partition.keys.UseSharedLevels(levels);
  }

  // The shared levels of all rows, by column and partition; empty without shared levels.
  using RowLevels = std::vector<std::vector<std::vector<std::uint32_t>>>;
  Status FindLevels(const PartitionExchange& exchange, RowLevels& ofRows) {
    if (!levels) return {};
    ofRows.assign(levels->size(), std::vector<std::vector<std::uint32_t>>(exchange.in.size()));
    return RunJobs(pool, levels->size(), levels->size(), [&](std::size_t column) {
      std::size_t offset = 0;
      for (std::size_t i = 0; i < column; ++i) offset += (*levels)[i].RawLength();
      for (std::size_t partition = 0; partition < exchange.in.size(); ++partition) {
        std::vector<std::uint32_t>& its = ofRows[column][partition];
        its.resize(CountRows(exchange.in[partition]));
        ForRows(exchange.in[partition], [&](const char* rows, std::size_t count, std::size_t place) {
          (*levels)[column].FindCopied(rows + offset, stride, count, &its[place]);
        });
      }
      return Status();
    });
  }

  // Adds the received rows to their groups.
  Status ReadMessages(const PartitionExchange& exchange, Groups<States>& found) {
    RowLevels ofRows;
    RETURN_IF_FAILED(FindLevels(exchange, ofRows));
    return RunJobs(pool, exchange.in.size(), exchange.in.size(), [&](std::size_t partition) {
      const Messages& messages = exchange.in[partition];
      GroupedStates<States>& target = found.partitions[partition];
      std::vector<std::uint32_t> groups;
      CheckCapacity(groups, CountRows(messages));
      groups.resize(CountRows(messages));
      // Finds all groups before adding rows, so that the states are allocated with their final size.
      ForRows(messages, [&](const char* rows, std::size_t count, std::size_t place) {
        if (!levels) return target.keys.FindCopied(rows, stride, count, &groups[place]);
        const auto levelOf = [&](std::size_t i, std::size_t column) {
          return ofRows[column][partition][place + i];
        };
        target.keys.FindByLevels(count, levelOf, &groups[place]);
      });
      target.states.Grow(target.keys.Size());
      ForRows(messages, [&](const char* rows, std::size_t count, std::size_t place) {
        target.states.AddBuffered(rows + keyLength, stride, std::span(groups).subspan(place, count));
      });
      return Status();
    });
  }

  RequestContext& ccx;
  ThreadPool& pool = ccx.Threads();
  const RowSource& source;
  const std::span<const KeyColumn> keyColumns;
  const GroupKeys keys;
  const States& fresh;
  const std::size_t rowCount = static_cast<std::size_t>(source.file ? source.file->LocalRows() : 0);
  const std::vector<RowChunk> chunks;
  const std::size_t keyLength = keys.CopiedLength();
  const std::size_t stride = (keyLength + fresh.BufferedLength() + 7) / 8 * 8;
  std::shared_ptr<std::vector<Levels>> levels;  // shared by the partitions; null if each has its own
};

}  // namespace zolt
