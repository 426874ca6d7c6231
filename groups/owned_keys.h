// Numbers for very many keys whose names and order nobody asks for, such as those of baskets. A key is looked
// for once only, by the owner that its hash chooses; until then it has a ticket.
//
//   OwnedKeys baskets(grid, pool);
//   std::uint32_t ticket = baskets.Add(worker.Index(), "anna");  // each key as often as it may come
//   RETURN_IF_FAILED(baskets.Number());
//   ticket = baskets.InProcess(worker.Index(), ticket);
//   ...                                                            // goes to baskets.OwnerOf(ticket)
//   baskets.NumberOf(sender, ticket);                              // there
#pragma once

#include <cstdint>
#include <vector>

#include "groups/over_grid.h"
#include "groups/text_keys.h"

namespace zolt {

class OwnedKeys {
 public:
  OwnedKeys(Communicator& itsGrid, WorkerPool& workers);

  std::uint32_t Add(std::size_t worker, std::string_view key);
  Status Number();  // collective

  std::uint32_t InProcess(std::size_t worker, std::uint32_t ticket) const {
    return ticket + lists[worker][ticket % partitions].before * partitions;
  }
  std::size_t OwnerOf(std::uint32_t ticket) const { return owners[ticket % partitions]; }
  // From 0 on in each process.
  std::uint32_t NumberOf(std::size_t sender, std::uint32_t ticket) const {
    const Partition& its = own[ticket % partitions];
    return its.first + its.numbers[sender][ticket / partitions];
  }
  std::uint32_t Count() const { return count; }  // of this process

 private:
  struct List {
    std::vector<char> keys;  // each behind its length
    std::uint32_t size = 0, before = 0;
  };
  struct Partition {
    std::vector<std::vector<char>> keys;  // by their senders
    std::vector<std::vector<std::uint32_t>> numbers;
    std::uint32_t size = 0, first = 0;

    void Number();
  };

  Status Gather(std::uint32_t partition, std::vector<char>& keys);

  Communicator& grid;
  WorkerPool& pool;
  const std::uint32_t partitions;
  std::vector<std::size_t> owners;
  std::vector<std::vector<List>> lists;  // by workers and partitions
  std::vector<Partition> own;
  std::uint32_t count = 0;
};

}  // namespace zolt
