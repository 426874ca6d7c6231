// Redistribution of plain records over the processes of a grid.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "runtime/process/agree.h"
#include "runtime/process/memory_cache.h"
#include "runtime/util/free_memory.h"

namespace zolt {

// Sends list i to process i. Afterwards `lists` contains the received lists in rank order. Collective.
template <typename List>
Status ExchangeLists(Communicator& grid, std::vector<List>& lists) {
  const std::size_t members = lists.size();
  std::vector<std::uint64_t> sent, received(members);
  std::vector<Communicator::Bytes> out;
  std::vector<Communicator::Room> in;
  for (const List& list : lists) sent.push_back(list.size());
  for (std::size_t i = 0; i < members; ++i) {
    out.push_back(std::as_bytes(std::span(sent).subspan(i, 1)));
    in.push_back(std::as_writable_bytes(std::span(received).subspan(i, 1)));
  }
  grid.AllToAll(out, in);
  const auto own = static_cast<std::size_t>(grid.Rank());
  std::vector<List> incoming(members);
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (std::size_t i = 0; i < members; ++i) {
      const std::size_t count = i == own ? 0 : received[i];
      ReserveMemory(incoming[i], count);
      UseHugePages(incoming[i].data(), count * sizeof(typename List::value_type));
      incoming[i].resize(count);
      out[i] = std::as_bytes(std::span(lists[i]));
      in[i] = std::as_writable_bytes(std::span(incoming[i]));
    }
    return Status();
  }));
  out[own] = {};  // not sent
  grid.AllToAll(out, in);
  incoming[own] = std::move(lists[own]);
  lists = std::move(incoming);
  return {};
}

// Sends each record to the process `ownerOf(record)`. Afterwards `lists` contains the same number of lists
// from each process, in rank order. Sends in batches to limit the memory for buffers. Collective.
template <typename Record, typename OwnerOf>
Status MoveRecords(Communicator& grid, OwnerOf ownerOf, std::vector<std::vector<Record>>& lists) {
  constexpr std::size_t kAtOnce = (std::size_t{8} << 20) / sizeof(Record);
  if (grid.Size() == 1) return {};
  const auto members = static_cast<std::size_t>(grid.Size());
  std::vector<std::size_t> ends;  // of the lists of each batch
  for (std::size_t i = 0, count = 0; i < lists.size(); ++i) {
    count += lists[i].size();
    if (count < kAtOnce && i + 1 < lists.size()) continue;
    ends.push_back(i + 1);
    count = 0;
  }
  const auto turns = static_cast<std::size_t>(grid.Maximum(std::ssize(ends)));
  ends.resize(turns, lists.size());
  std::vector<std::vector<std::vector<Record>>> incoming(turns);
  for (std::size_t turn = 0; turn < turns; ++turn) {
    const std::size_t begin = turn == 0 ? 0 : ends[turn - 1];
    RETURN_IF_FAILED(Agreed(grid, [&] {
      const std::span<std::vector<Record>> some = std::span(lists).subspan(begin, ends[turn] - begin);
      std::vector<std::size_t> counts(members);
      for (const std::vector<Record>& list : some) {
        for (const Record& record : list) ++counts[ownerOf(record)];
      }
      incoming[turn].resize(members);
      for (std::size_t i = 0; i < members; ++i) {
        ReserveMemory(incoming[turn][i], counts[i]);
      }
      for (std::vector<Record>& list : some) {
        for (const Record& record : std::exchange(list, {}))
          incoming[turn][ownerOf(record)].push_back(record);
      }
      return Status();
    }));
    RETURN_IF_FAILED(ExchangeLists(grid, incoming[turn]));
  }
  lists.clear();
  for (std::size_t i = 0; i < members; ++i) {
    for (std::vector<std::vector<Record>>& its : incoming) lists.push_back(std::move(its[i]));
  }
  return {};
}

// Moves the records of all processes to the last one, in rank order. Collective.
template <typename Record>
Status MoveToLast(Communicator& grid, std::vector<Record>& records) {
  if (grid.Size() == 1) return {};
  std::vector<std::vector<Record>> lists(static_cast<std::size_t>(grid.Size()));
  lists.back() = std::exchange(records, {});
  RETURN_IF_FAILED(ExchangeLists(grid, lists));
  return Agreed(grid, [&] {
    std::size_t count = 0;
    for (const std::vector<Record>& list : lists) count += list.size();
    ReserveMemory(records, count);
    for (std::vector<Record>& list : lists) {
      records.insert(records.end(), list.begin(), list.end());
      FreeMemory(list);
    }
    return Status();
  });
}

}  // namespace zolt
