// Plain records that go to the processes of a grid that work on them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "host/api/interruption.h"
#include "runtime/process/agree.h"
#include "runtime/util/free_room.h"

namespace zolt {

// List i goes to process i; the lists that come are in the order of the processes. Collective.
template <typename Record>
Status ExchangeLists(Communicator& grid, std::vector<std::vector<Record>>& lists) {
  const std::size_t members = lists.size();
  std::vector<std::uint64_t> sent, received(members);
  std::vector<Communicator::Bytes> out;
  std::vector<Communicator::Room> in;
  for (const std::vector<Record>& list : lists) sent.push_back(list.size());
  for (std::size_t i = 0; i < members; ++i) {
    out.push_back(std::as_bytes(std::span(sent).subspan(i, 1)));
    in.push_back(std::as_writable_bytes(std::span(received).subspan(i, 1)));
  }
  grid.AllToAll(out, in);
  std::vector<std::vector<Record>> come(members);
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (std::size_t i = 0; i < members; ++i) {
      AskForRoom(come[i], received[i]);
      come[i].resize(received[i]);
      out[i] = std::as_bytes(std::span(lists[i]));
      in[i] = std::as_writable_bytes(std::span(come[i]));
    }
    return Status();
  }));
  grid.AllToAll(out, in);
  lists = std::move(come);
  return {};
}

// Each record of any lists goes to the process that `ownerOf` tells. Collective.
template <typename Record, typename OwnerOf>
Status MoveRecords(Communicator& grid, OwnerOf ownerOf, std::vector<std::vector<Record>>& lists) {
  if (grid.Size() == 1) return {};
  std::vector<std::vector<Record>> out(static_cast<std::size_t>(grid.Size()));
  RETURN_IF_FAILED(Agreed(grid, [&] {
    std::vector<std::size_t> counts(out.size());
    for (const std::vector<Record>& list : lists) {
      for (const Record& record : list) ++counts[ownerOf(record)];
    }
    for (std::size_t i = 0; i < out.size(); ++i) {
      AskForRoom(out[i], counts[i]);
      out[i].reserve(counts[i]);
    }
    for (std::vector<Record>& list : lists) {
      for (const Record& record : std::exchange(list, {})) out[ownerOf(record)].push_back(record);
    }
    return Status();
  }));
  lists = std::move(out);
  return ExchangeLists(grid, lists);
}

// The last process gets what all have, one after the other, and nobody else keeps anything. Collective.
template <typename Record>
Status MoveToLast(Communicator& grid, std::vector<Record>& records) {
  if (grid.Size() == 1) return {};
  std::vector<std::vector<Record>> lists(static_cast<std::size_t>(grid.Size()));
  lists.back() = std::exchange(records, {});
  RETURN_IF_FAILED(ExchangeLists(grid, lists));
  return Agreed(grid, [&] {
    std::size_t count = 0;
    for (const std::vector<Record>& list : lists) count += list.size();
    AskForRoom(records, count);
    records.reserve(count);
    for (std::vector<Record>& list : lists) {
      records.insert(records.end(), list.begin(), list.end());
      FreeRoom(list);
    }
    return Status();
  });
}

}  // namespace zolt
