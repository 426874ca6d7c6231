#include <algorithm>
#include <utility>
#include <vector>

#include "host/api/grid.h"

namespace zolt {
namespace {

constexpr std::size_t kChunk = std::size_t{32} << 20;  // bytes that are merged at a time
constexpr std::size_t kSmall = 64 << 10;  // total size up to which merging is faster than further messages

// Every receiver merges the records of all members itself, so that each record is sent only once.
void ReduceSmall(Communicator& grid, Communicator::Room records, std::size_t recordSize,
                 const Communicator::Merge& merge, int receiver) {
  const auto size = static_cast<std::size_t>(grid.Size());
  const auto receives = [&](std::size_t member) {
    return receiver == Communicator::kAllMembers || std::cmp_equal(receiver, member);
  };
  std::vector<std::byte> all(receives(static_cast<std::size_t>(grid.Rank())) ? size * records.size() : 0);
  std::vector<Communicator::Bytes> out(size);
  std::vector<Communicator::Room> in(size);
  for (std::size_t i = 0; i < size; ++i) {
    if (receives(i)) out[i] = records;
    if (!all.empty()) in[i] = std::span(all).subspan(i * records.size(), records.size());
  }
  grid.AllToAll(out, in);
  if (all.empty()) return;
  for (std::size_t i = 1; i < size; ++i) merge(in[i].data(), all.data(), records.size() / recordSize);
  std::copy_n(all.begin(), records.size(), records.begin());
}

}  // namespace

void Communicator::AllGather(Bytes mine, Room all) {
  const std::vector<Bytes> out(static_cast<std::size_t>(Size()), mine);
  std::vector<Room> in;
  for (std::size_t i = 0; i < out.size(); ++i) in.push_back(all.subspan(i * mine.size(), mine.size()));
  AllToAll(out, in);
}

void Communicator::Reduce(Room records, std::size_t recordSize, const Merge& merge, int receiver) {
  if (Size() == 1 || records.empty()) return;
  const std::size_t ofAll = records.size() * static_cast<std::size_t>(Size());
  if (ofAll <= kSmall) return ReduceSmall(*this, records, recordSize, merge, receiver);
  const std::size_t chunk = std::max(kChunk / recordSize, std::size_t{1}) * recordSize;
  while (!records.empty()) {
    const std::size_t bytes = std::min(chunk, records.size());
    ReduceChunk(records.first(bytes), recordSize, merge, receiver);
    records = records.subspan(bytes);
  }
}

// Each member merges a part of the records for all others.
void Communicator::ReduceChunk(Room records, std::size_t recordSize, const Merge& merge, int receiver) {
  const auto size = static_cast<std::size_t>(Size());
  const std::size_t count = records.size() / recordSize;
  std::vector<Room> shares;
  for (std::size_t i = 0; i < size; ++i) {
    const std::size_t from = count * i / size, to = count * (i + 1) / size;
    shares.push_back(records.subspan(from * recordSize, (to - from) * recordSize));
  }

  const std::size_t bytes = shares[static_cast<std::size_t>(Rank())].size();
  std::vector<std::byte> mine(bytes * size);
  std::vector<Room> parts;
  for (std::size_t i = 0; i < size; ++i) parts.push_back(std::span(mine).subspan(i * bytes, bytes));
  AllToAll(std::vector<Bytes>(shares.begin(), shares.end()), parts);
  for (std::size_t i = 1; i < size; ++i) merge(parts[i].data(), mine.data(), bytes / recordSize);

  const auto receives = [receiver](int member) { return receiver == kAllMembers || receiver == member; };
  std::vector<Bytes> merged(size);
  for (int i = 0; i < Size(); ++i) {
    if (receives(i)) merged[static_cast<std::size_t>(i)] = parts[0];
  }
  if (!receives(Rank())) std::ranges::fill(shares, Room());
  AllToAll(merged, shares);
}

}  // namespace zolt
