/*
 * Gives equal keys one number, found by the process that owns their hash partition. Add only
 * appends the key to a list of its worker and partition; the ticket is its place there, index *
 * partitions + partition. Number then joins the workers' lists, sends each partition to its owner
 * and looks the keys up there. No step reorders keys, so a ticket shifted by InProcess finds its
 * number by position alone.
 */
#include "groups/owned_keys.h"

#include <array>
#include <bit>
#include <cstring>
#include <new>
#include <utility>

#include "groups/move_records.h"

namespace zolt {
namespace {

constexpr std::size_t kLongKey = 255;  // its length takes four more bytes

}  // namespace

OwnedKeys::OwnedKeys(Communicator& itsGrid, WorkerPool& workers)
    : grid(itsGrid),
      pool(workers),
      partitions(static_cast<std::uint32_t>(PartitionCount(grid))),
      lists(pool.Size(), std::vector<List>(partitions)),
      own(partitions) {
  for (std::size_t i = 0; i < partitions; ++i)
    owners.push_back(static_cast<std::size_t>(zolt::OwnerOf(grid, i)));
}

std::uint32_t OwnedKeys::Add(std::size_t worker, std::string_view key) {
  // Scales the upper half of the hash to 0 up to partitions - 1: 0x80000000 with 8 partitions
  // gives 4.
  const auto partition = static_cast<std::uint32_t>((HashOfKey(key, 0) >> 32) * partitions >> 32);
  List& list = lists[worker][partition];
  const std::size_t end = list.keys.size();
  AskForRoom(list.keys, end + 1 + sizeof(std::uint32_t) + key.size());
  list.keys.push_back(static_cast<char>(std::min(key.size(), kLongKey)));
  // The byte 255 announces the long form, so a key of exactly 255 bytes needs it too, while 254
  // bytes fit the short one.
  if (key.size() >= kLongKey) {
    const auto length = std::bit_cast<std::array<char, 4>>(static_cast<std::uint32_t>(key.size()));
    list.keys.insert(list.keys.end(), length.begin(), length.end());
  }
  list.keys.insert(list.keys.end(), key.begin(), key.end());
  // Keeps index * partitions + partition below kNone.
  if (list.size == TextKeys::kNone / partitions) throw std::bad_alloc();
  return list.size++ * partitions + partition;
}

// Those of one worker after the other.
Status OwnedKeys::Gather(std::uint32_t partition, std::vector<char>& keys) {
  std::uint64_t before = 0;
  for (std::vector<List>& ofWorker : lists) {
    List& list = ofWorker[partition];
    // Workers with 3, 2 and 4 keys get 0, 3 and 5. With 8 partitions, ticket 13 of the second
    // worker becomes 13 + 3 * 8 = 37.
    list.before = static_cast<std::uint32_t>(std::exchange(before, before + list.size));
    // The first list with keys is taken over without a copy; the insert below then adds nothing.
    if (keys.empty()) keys.swap(list.keys);
    AskForRoom(keys, keys.size() + list.keys.size());
    keys.insert(keys.end(), list.keys.begin(), list.keys.end());
    FreeRoom(list.keys);
  }
  return before < TextKeys::kNone / partitions ? Status() : ZOLT_E_NO_MEMORY;
}

void OwnedKeys::Partition::Number() {
  TextKeys known;
  Effort effort;
  for (std::vector<char>& ofSender : keys) {
    const std::vector<char> all = std::move(ofSender);
    std::vector<std::uint32_t>& found = numbers.emplace_back();
    for (const char* next = all.data(); next != all.data() + all.size();) {
      effort.Spend(5);
      std::uint32_t length = static_cast<std::uint8_t>(*next++);
      if (length == kLongKey) std::memcpy(&length, std::exchange(next, next + sizeof length), sizeof length);
      AskForRoom(found, found.size() + 1);
      // Repeated keys get an entry each, since NumberOf indexes by the key's position in what the
      // sender sent.
      found.push_back(known.FindOrAdd({{std::exchange(next, next + length), length}}));
    }
  }
  size = known.Size();
}

// Each owner gets one partition at a time, so that little is in two places.
Status OwnedKeys::Number() {
  const auto members = static_cast<std::size_t>(grid.Size());
  const auto takers = static_cast<std::uint32_t>(std::max(grid.Size() - 1, 1));
  const auto rank = static_cast<std::uint32_t>(grid.Rank());
  std::vector<std::vector<char>> gathered;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    gathered.resize(partitions);
    return RunJobs(pool, partitions, partitions,
                   [&](std::size_t i) { return Gather(static_cast<std::uint32_t>(i), gathered[i]); });
  }));
  for (std::uint32_t first = 0; first < partitions; first += takers) {
    std::vector<std::vector<char>> mail(members);
    for (std::uint32_t i = first; i < first + takers; ++i) mail[owners[i]] = std::move(gathered[i]);
    if (members > 1) RETURN_IF_FAILED(ExchangeLists(grid, mail));
    // With 4 processes, ranks 0 to 2 take one partition a round and rank 3 only sends.
    if (rank < takers) own[first + rank].keys = std::move(mail);
  }
  return Agreed(grid, [&]() -> Status {
    RETURN_IF_FAILED(
        RunJobs(pool, partitions, partitions, [&](std::size_t i) { return own[i].Number(), Status(); }));
    std::uint64_t all = 0;
    // Partitions of other owners have size 0 here, so the numbers of this process have no gaps:
    // sizes 4, 0 and 3 begin at 0, 4 and 4.
    for (Partition& each : own) each.first = static_cast<std::uint32_t>(std::exchange(all, all + each.size));
    count = static_cast<std::uint32_t>(all);
    return all < TextKeys::kNone ? Status() : ZOLT_E_NO_MEMORY;
  });
}

}  // namespace zolt
