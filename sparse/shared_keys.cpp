/*
 * Turns the keys that threads and processes found separately into one shared numbering and
 * rewrites each list's numbers to match. While keys arrive, Number or NumberByOwners looks up
 * buffered keys partition by partition and hands out provisional numbers. Agree or Distribute then
 * makes them final: AgreeOnIntegers first tries a bitmap for dense integers, and otherwise the
 * distinct keys are sorted and numbered, either in full on each process or split into key ranges
 * with one owner each. The result is left in `all`, `distributed` and the `numbers` of the lists.
 * Communication is collective, so the processes must make the same calls in the same order; local
 * work that can fail runs inside Agreed between them.
 */
#include "sparse/shared_keys.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include "groups/serialization.h"
#include "host/api/interruption.h"
#include "runtime/process/agree.h"
#include "runtime/util/free_memory.h"
#include "runtime/util/text_order.h"
#include "sparse/move_records.h"
#include "threads/sort.h"

namespace zolt {
namespace {

constexpr std::size_t kWorthAJob = 4096;  // keys per job
constexpr std::uint32_t kPartitions = BufferedKeys::kPartitions;
constexpr std::uint32_t kAhead = 16;         // prefetch distance in keys
constexpr std::uint64_t kSampleSize = 1024;  // sample size per process for choosing splitters

// Merges lists of keys without duplicates, partitioned by hash so that threads work independently. `places`
// contains the new location of each key of each list.
Status FindDistinct(ThreadPool& pool, std::span<const TextKeys> lists, std::vector<TextKeys>& parts,
                    std::vector<AreaVector<KeyPlace>>& places) {
  constexpr std::size_t kMostParts = 64;
  std::size_t count = 0;
  for (const TextKeys& keys : lists) count += keys.Size();
  // One job per 4096 keys, within 1 and 64: 10000 keys give 2 jobs, and an empty input still gives
  // one part.
  const std::size_t jobs = std::clamp(count / kWorthAJob, std::size_t{1}, kMostParts);
  // A key of a list, with its hash.
  struct Known {
    std::uint64_t word;
    // Index of the key in its list. The upper half of the hash picks the part, and equal keys have
    // equal hashes, so all copies of a key meet in the same part.
    std::uint32_t number;
  };
  // Indexed by list, then by part. The first pass writes one list per job and the second takes one
  // part per job, so neither pass needs a lock.
  std::vector<std::vector<std::vector<Known>>> byPart(lists.size());  // by list
  places.assign(lists.size(), {});
  RETURN_IF_FAILED(RunJobs(pool, lists.size(), jobs, [&](std::size_t i) {
    byPart[i].resize(jobs);
    CheckCapacity(places[i], lists[i].Size());
    places[i].resize(lists[i].Size());
    Effort effort;
    for (std::uint32_t number = 0; number < lists[i].Size(); ++number) {
      effort.Spend(5);
      // Multiplying the upper 32 bits by the number of jobs and dropping 32 bits scales the hash
      // to 0 to jobs - 1. With 4 jobs, an upper half of 0xC0000000 gives part 3.
      const std::uint64_t word = TextKeys::WordOf(lists[i][number]);
      // Buffered keys are partitioned by the same hash, so most keys of a thread are adjacent.
      byPart[i][(word >> 32) * jobs >> 32].push_back({word, number});
    }
    return Status();
  }));
  // Discards the old contents of `parts`, so `lists` must not refer to them.
  parts.assign(jobs, {});
  return RunJobs(pool, jobs, jobs, [&](std::size_t part) {
    Effort effort;
    for (std::size_t i = 0; i < lists.size(); ++i) {
      // Moving the entries into a local frees their memory as soon as this list is done, instead
      // of keeping all of them until the end.
      const std::vector<Known> known = std::move(byPart[i][part]);
      for (std::size_t k = 0; k < known.size(); ++k) {
        effort.Spend(10);
        if (k + kAhead < known.size()) parts[part].Prefetch(known[k + kAhead].word);
        // Jobs write to the same `places[i]` without a lock because each number of a list lies in
        // only one part.
        places[i][known[k].number] = {static_cast<std::uint32_t>(part),
                                      parts[part].FindOrAdd(known[k].word, lists[i][known[k].number])};
      }
    }
    return Status();
  });
}

// All-gather of byte sequences of any length.
Status GatherWhole(Communicator& grid, std::span<const std::byte> mine,
                   std::vector<AreaVector<std::byte>>& all) {
  // The receivers need the sizes before they can allocate, so these travel in a first exchange.
  const std::vector<std::uint64_t> sizes = GatherOverGrid(grid, std::uint64_t{mine.size()});
  RETURN_IF_FAILED(Agreed(grid, [&] {
    all.clear();
    for (const std::uint64_t size : sizes) {
      CheckCapacity(all.emplace_back(), size);
      all.back().resize(size);
    }
    return Status();
  }));
  // The same bytes go to each process, including this one, so `all` holds one entry per process in
  // rank order.
  const std::vector<Communicator::Bytes> out(sizes.size(), mine);
  // These views point into the buffers, so they may only be made once all buffers have their final
  // size.
  const std::vector<Communicator::Room> in(all.begin(), all.end());
  grid.AllToAll(out, in);
  return {};
}

// Merges the distinct keys of all processes. `places` contains the new location of each key in `parts`.
Status GatherDistinct(Communicator& grid, ThreadPool& pool, std::vector<TextKeys>& parts,
                      std::vector<AreaVector<KeyPlace>>& places) {
  std::vector<std::byte> mine;
  RETURN_IF_FAILED(Agreed(grid, [&] {
    for (const TextKeys& part : parts) {
      std::vector<std::byte> bytes;
      part.Save(bytes);
      // Each part becomes a separate block. The receiving loop expects a 64-bit length in front of
      // its bytes.
      Append(mine, bytes);
    }
    return Status();
  }));
  std::vector<AreaVector<std::byte>> gathered;
  RETURN_IF_FAILED(GatherWhole(grid, mine, gathered));
  return Agreed(grid, [&]() -> Status {
    std::vector<std::span<const std::byte>> saved;
    std::ptrdiff_t mineBegin = 0;
    // Has to be read before FindDistinct replaces `parts` with the merged ones.
    const auto own = static_cast<std::ptrdiff_t>(parts.size());
    for (std::size_t member = 0; member < gathered.size(); ++member) {
      // Finds where the blocks of this process start among all blocks. If three processes send 2,
      // 3 and 1 parts, process 1 gets mineBegin = 2 and own = 3, and keeps places 2 to 4.
      if (std::cmp_equal(member, grid.Rank())) mineBegin = std::ssize(saved);
      std::span<const std::byte> rest = gathered[member];
      std::uint64_t length;
      while (TakeValue(rest, length) && length <= rest.size()) saved.push_back(TakeBytes(rest, length));
      // Bytes that remain after the last block are an error.
      if (!rest.empty()) return ZOLT_E_INVALID_OPTION;
    }
    std::vector<TextKeys> lists(saved.size());
    RETURN_IF_FAILED(
        RunJobs(pool, saved.size(), saved.size(), [&](std::size_t i) { return lists[i].Merge(saved[i]); }));
    RETURN_IF_FAILED(FindDistinct(pool, lists, parts, places));
    // The tail goes first because erasing the front shifts the positions. Afterwards entry i
    // belongs to the part i that this process had before the merge.
    places.erase(places.begin() + mineBegin + own, places.end());
    places.erase(places.begin(), places.begin() + mineBegin);
    return {};
  });
}

// Length of the common prefix of all texts.
template <typename Keys>
std::size_t FindCommon(std::span<const Keys> parts) {
  CommonPrefix shared;
  for (const Keys& keys : parts) {
    for (std::uint32_t i = 0; i < keys.Size(); ++i) {
      // The prefix can only shrink, so the search ends as soon as nothing is shared.
      if (shared.Add(keys[i].text) == 0) return 0;
    }
  }
  return shared.Size();
}

// A key of a part, for sorting.
struct PartKey {
  std::uint64_t beginning;  // the first bytes of the text, which decide most comparisons
  // Where the full key is found: the index of its part and its index within that part.
  std::uint32_t part, number;
};

// LSD radix sort that skips bytes which are equal in all entries. Needs a second array.
void SortByBeginnings(AreaVector<PartKey>& entries) {
  // Collects the bits in which some entry differs from the first one. A byte that stays 0 is equal
  // everywhere and needs no pass. Without entries the loop does not run, so entries[0] is not
  // read.
  std::uint64_t differing = 0;
  for (const PartKey& entry : entries) differing |= entry.beginning ^ entries[0].beginning;
  AreaVector<PartKey> sorted;
  CheckCapacity(sorted, entries.size());
  sorted.resize(entries.size());
  for (int shift = 0; shift < 64; shift += 8) {
    if ((differing >> shift & 255) == 0) continue;
    // Counts are stored one slot higher, so that after the running sum next[b] is the number of
    // entries with a smaller byte, which is the first position for b. For bytes 2, 1, 2 this gives
    // next[1] = 0 and next[2] = 1.
    std::array<std::size_t, 257> next{};
    for (const PartKey& entry : entries) ++next[(entry.beginning >> shift & 255) + 1];
    std::partial_sum(next.begin(), next.end(), next.begin());
    // Entries with equal bytes keep their order. The passes from the lowest to the highest byte
    // depend on this, since each must preserve the result of those before it.
    for (const PartKey& entry : entries) sorted[next[entry.beginning >> shift & 255]++] = entry;
    // After each pass `entries` holds the latest order, so the result ends up there however many
    // passes were skipped.
    entries.swap(sorted);
  }
}

// Numbers the distinct keys of all parts in sorted order; `numbers` contains the new number of each key of
// each part.
template <typename Keys>
Status NumberInOrder(ThreadPool& pool, std::span<const Keys> parts, TextKeys& all,
                     std::vector<AreaVector<std::uint32_t>>& numbers) {
  // Leaving out the shared prefix lets the 8 bytes of `beginning` cover the part where the texts
  // differ. Otherwise keys with a long common start would all tie.
  const std::size_t common = FindCommon(parts);
  std::size_t count = 0;
  for (const Keys& part : parts) count += part.Size();
  AreaVector<PartKey> entries;
  ReserveMemory(entries, count);
  bool areWhole = true;  // the first bytes distinguish all keys
  for (std::uint32_t part = 0; part < parts.size(); ++part) {
    for (std::uint32_t i = 0; i < parts[part].Size(); ++i) {
      const TextKey key = parts[part][i];
      entries.push_back({OrderWord(key.text.substr(common)), part, i});
      // A single key with another kind, a longer rest or a trailing space makes the whole list
      // fall back to comparing full keys on ties. With a common prefix of 3 bytes, a text of 11
      // bytes still qualifies and one of 12 does not.
      areWhole &=
          key.kind == 0 && key.text.size() <= common + sizeof(std::uint64_t) && !key.text.ends_with(' ');
    }
  }
  const auto keyOf = [&](const PartKey& entry) { return parts[entry.part][entry.number]; };
  constexpr std::size_t kMostAlone = std::size_t{1} << 20;  // larger lists are sorted in parallel
  // The radix sort looks at nothing but `beginning`, so it is allowed only if that decides the
  // order completely.
  if (areWhole && count <= kMostAlone) {
    SortByBeginnings(entries);
  } else {
    // The full keys, which cost a memory access each, are read only if the beginnings tie and do
    // not tell everything. This relies on OrderWord ordering texts in the same way as the key
    // comparison.
    RETURN_IF_FAILED(ParallelSort(pool, entries, [&, areWhole](const PartKey& a, const PartKey& b) {
      return areWhole || a.beginning != b.beginning ? a.beginning < b.beginning : keyOf(a) < keyOf(b);
    }));
  }
  // Equal keys from different parts are neighbours after sorting. If `areWhole` holds, equal
  // beginnings prove equality without reading the texts; otherwise FindOrAdd detects the
  // repetition.
  const auto isRepeated = [&](std::size_t i) {
    return areWhole && i > 0 && entries[i].beginning == entries[i - 1].beginning;
  };
  // Appends one array per part, so `numbers` must be empty on entry to be indexed by part.
  for (const Keys& part : parts) numbers.emplace_back(part.Size());
  // Keys have random memory locations. Short branch-free loops let many cache misses overlap.
  constexpr std::size_t kAtOnce = 128;
  Effort effort;
  for (std::size_t begin = 0; begin < entries.size(); begin += kAtOnce) {
    effort.Spend(20 * kAtOnce);
    const std::size_t end = std::min(begin + kAtOnce, entries.size());
    std::size_t firsts[kAtOnce], size = 0;
    // Each index is written, but `size` advances only for a new key, so a repeated one is
    // overwritten by the next. The slot used is at most i - begin and stays within the array.
    for (std::size_t i = begin; i < end; ++i) firsts[size] = i, size += !isRepeated(i);
    TextKey keys[kAtOnce];
    for (std::size_t k = 0; k < size; ++k) keys[k] = keyOf(entries[firsts[k]]);
    for (std::size_t k = 0; k < size; ++k) __builtin_prefetch(keys[k].text.data());
    // Comes after the prefetch of the texts, because computing the hash reads them.
    for (std::size_t k = 0; k < size; ++k) all.Prefetch(TextKeys::WordOf(keys[k]));
    for (std::size_t i = begin, k = 0; i < end; ++i) {
      // Keys are added in sorted order, so a repeated key has the number added last. This also
      // holds for a repetition at the start of a batch. The sorted keys a, a, b get 0, 0, 1,
      // provided that `all` was empty before.
      numbers[entries[i].part][entries[i].number] = isRepeated(i) ? all.Size() - 1 : all.FindOrAdd(keys[k++]);
    }
  }
  return {};
}

// Serialization of keys for other processes.
std::size_t PackedSize(const TextKey& key) { return 2 * sizeof(std::uint32_t) + key.text.size(); }
// Appends the length, the kind and then the text without padding: "abc" takes 4 + 4 + 3 = 11
// bytes. PackedKeys::Read parses this layout, so both must change together.
void Pack(const TextKey& key, AreaVector<std::byte>& bytes) {
  const std::uint32_t head[] = {static_cast<std::uint32_t>(key.text.size()), key.kind};
  const std::size_t begin = bytes.size();
  CheckCapacity(bytes, begin + PackedSize(key));
  bytes.resize(begin + PackedSize(key));
  // The previous text can end at any byte, so the head may be unaligned and is copied rather than
  // stored through a pointer.
  std::memcpy(&bytes[begin], head, sizeof head);
  std::ranges::copy(std::as_bytes(std::span(key.text)), bytes.data() + begin + sizeof head);
}

// Chooses splitters for range partitioning so that each owner gets about the same number of rows. The keys of
// an owner begin with its splitter; those of the first one have no lower bound. `rows` are the numbers of
// rows per key. Uses a sample of the keys of each process.
template <typename Keys>
Status FindCuts(Communicator& grid, std::span<const Keys> parts,
                std::span<const AreaVector<std::uint32_t>> rows, KeyOwners owners, TextKeys& cuts) {
  // A key of the sample.
  struct SampledKey {
    // Refers to the bytes held by `lists`, which must therefore outlive the sample.
    TextKey key;
    std::uint64_t rows;  // the number of rows that it represents
  };
  std::uint64_t count = 0;
  for (const AreaVector<std::uint32_t>& its : rows) count = std::accumulate(its.begin(), its.end(), count);
  // The added 1 keeps the step above zero and the sample below 1024 steps per process. For 10240
  // rows the step is 11, which gives 930 of them.
  const std::uint64_t step = count / kSampleSize + 1;
  AreaVector<std::byte> bytes;
  std::vector<std::uint64_t> rowsOfSample;
  std::vector<AreaVector<std::byte>> gathered;
  const auto takeSample = [&] {  // samples keys in proportion to their rows
    std::uint64_t before = 0;
    for (std::size_t part = 0; part < parts.size(); ++part) {
      for (std::uint32_t i = 0; i < parts[part].Size(); ++i) {
        const std::uint64_t next = before + rows[part][i];
        // Counts the multiples of `step` passed by the rows of this key. With a step of 10, a key
        // covering rows 8 to 31 passes three and is sampled once with weight 30, while a key with
        // few rows is often left out.
        if (const std::uint64_t times = next / step - before / step; times > 0) {
          Pack(parts[part][i], bytes);
          rowsOfSample.push_back(times * step);
        }
        before = next;
      }
    }
    return Status();
  };
  RETURN_IF_FAILED(Agreed(grid, takeSample));
  RETURN_IF_FAILED(GatherWhole(grid, bytes, gathered));
  const std::vector<std::vector<std::uint64_t>> rowsOfAll = GatherLists(grid, rowsOfSample);
  return Agreed(grid, [&]() -> Status {
    std::vector<PackedKeys> lists(gathered.size());
    std::vector<SampledKey> sample;
    std::uint64_t all = 0, before = 0;
    for (std::size_t i = 0; i < lists.size(); ++i) {
      RETURN_IF_FAILED(lists[i].Read(std::move(gathered[i])));
      // Keys and weights arrive through separate exchanges and are matched by position, so their
      // counts must agree.
      if (lists[i].Size() != rowsOfAll[i].size()) return ZOLT_E_INVALID_OPTION;
      for (std::uint32_t k = 0; k < lists[i].Size(); ++k) {
        sample.push_back({lists[i][k], rowsOfAll[i][k]});
        all += rowsOfAll[i][k];
      }
    }
    std::ranges::sort(sample, [](const SampledKey& a, const SampledKey& b) { return a.key < b.key; });
    // Unless all processes own keys, one fewer is counted, which leaves the last process without a
    // range.
    const auto ownerCount = static_cast<std::uint64_t>(grid.Size() - (owners == KeyOwners::All ? 0 : 1));
    for (const SampledKey& each : sample) {
      // `before` is the weight of the smaller keys. With 3 owners and nine keys of weight 10, the
      // cuts fall where it reaches 30 and 60, at the fourth and seventh key. As `before` stays
      // below `all`, there are fewer cuts than owners. A key sampled by several processes is added
      // once, so the cuts are distinct and ascending.
      if (before * ownerCount >= all * (cuts.Size() + 1)) (void)cuts.FindOrAdd(each.key);
      before += each.rows;
    }
    return {};
  });
}

// The same for integers; `sample` is the sample of this process.
std::vector<std::uint32_t> FindCuts(Communicator& grid, const std::vector<std::uint32_t>& sample,
                                    std::size_t ownerCount) {
  std::vector<std::uint32_t> all, cuts;
  for (const std::vector<std::uint32_t>& its : GatherLists(grid, sample)) {
    all.insert(all.end(), its.begin(), its.end());
  }
  std::ranges::sort(all);
  // Values are repeated in proportion to their weight, so the position i takes the place of the
  // accumulated rows. For 1, 1, 1, 5, 6, 7 and two owners, i = 3 is the first with 2i >= 6, and
  // the cut is 5.
  for (std::size_t i = 0; i < all.size(); ++i) {
    const bool isNew = cuts.empty() || cuts.back() != all[i];
    if (isNew && i * ownerCount >= all.size() * (cuts.size() + 1)) cuts.push_back(all[i]);
  }
  return cuts;
}

// For keys that keep their location.
AreaVector<KeyPlace> PlacesIn(std::uint32_t part, std::uint32_t count) {
  AreaVector<KeyPlace> places;
  ReserveMemory(places, count);
  for (std::uint32_t i = 0; i < count; ++i) places.push_back({part, i});
  return places;
}

}  // namespace

std::uint32_t PackedKeys::Add(const TextKey& key) {
  CheckCapacity(begins, begins.size() + 1);
  // The current end of `bytes` is where the record will start, so it has to be noted before Pack
  // appends.
  begins.push_back(bytes.size());
  Pack(key, bytes);
  return Size() - 1;
}

// Takes over the buffer and finds the start of each record again. `begins` is not cleared, so the
// object must be new. An empty buffer gives no keys.
Status PackedKeys::Read(AreaVector<std::byte> packed) {
  bytes = std::move(packed);
  Effort effort;
  for (std::span<const std::byte> rest = bytes; !rest.empty();) {
    effort.Spend(2);
    std::uint32_t length, kind;
    // Must be computed before TakeValue consumes the head, because `begins` refers to the start of
    // the whole record.
    const std::size_t begin = bytes.size() - rest.size();
    const bool isWhole = TakeValue(rest, length) && TakeValue(rest, kind) && length <= rest.size();
    // Fails on a cut-off record, and also when the count would reach kNone, so that valid indices
    // stay below that value.
    if (!isWhole || begins.size() >= TextKeys::kNone) return ZOLT_E_INVALID_OPTION;
    CheckCapacity(begins, begins.size() + 1);
    begins.push_back(begin);
    rest = rest.subspan(length);
  }
  return {};
}

Status SharedKeys::NumberPartition(std::size_t partition, std::span<const char> texts,
                                   std::vector<std::uint32_t>& numbers) {
  // The table is changed without a lock, so only one job at a time may work on a partition.
  TextKeys& keys = partitions[partition].keys.texts;
  Effort effort;
  for (std::size_t at = 0; at < texts.size();) {
    BufferedKeys::Header header;
    std::memcpy(&header, &texts[at], sizeof header);
    at += sizeof header;
    effort.Spend(2);
    // The hash comes with the record and is not computed again. Each record yields one number,
    // even for a repeated key, because replies are matched to keys by position.
    numbers.push_back(keys.FindOrAdd(header.word, {{texts.data() + at, header.length}, header.kind}));
    at += header.length;
  }
  // TakeNumbers multiplies these numbers by kPartitions and adds the partition. With this limit
  // the results stay below kNone.
  return keys.Size() < TextKeys::kNone / kPartitions ? Status() : ZOLT_E_NO_MEMORY;
}

Status SharedKeys::Number(std::span<BufferedKeys> waiting) {
  // One job per partition lets each table be used by a single thread. Emptying the text buffers in
  // passing releases their memory once they are numbered.
  RETURN_IF_FAILED(RunJobs(pool, kPartitions, kPartitions, [&](std::size_t partition) {
    Status status;
    for (BufferedKeys& list : waiting) {
      KeepFirst(status,
                NumberPartition(partition, std::exchange(list.texts[partition], {}), list.found[partition]));
    }
    return status;
  }));
  return TakeNumbers(waiting);
}

// A request contains the keys of each partition that its receiver owns, each preceded by the size of all keys
// in bytes.
Status SharedKeys::NumberByOwners(Communicator& grid, std::span<BufferedKeys> waiting) {
  const auto members = static_cast<std::size_t>(grid.Size());
  if (members == 1) return Agreed(grid, [&] { return Number(waiting); });
  // From here on only the owner of a partition knows its keys. DistributeParts checks this flag to
  // decide whether the final numbers have to be sent to the other processes.
  haveOwners = true;
  std::vector<std::vector<char>> requests(members);
  const auto ask = [&] {
    std::vector<std::size_t> sizes(members);
    std::uint64_t bytes[kPartitions]{};
    for (std::size_t partition = 0; partition < kPartitions; ++partition) {
      for (const BufferedKeys& list : waiting) bytes[partition] += list.texts[partition].size();
      // Partition p belongs to process p % members: with 3 processes, process 1 owns 1, 4, 7 and
      // so on. The size field is counted for empty partitions too, since the receiver expects one
      // for each.
      sizes[partition % members] += sizeof bytes[partition] + bytes[partition];
    }
    for (std::size_t i = 0; i < members; ++i) ReserveMemory(requests[i], sizes[i]);
    for (std::size_t partition = 0; partition < kPartitions; ++partition) {
      const auto append = [&to = requests[partition % members]](const auto& some) {
        to.insert(to.end(), some.begin(), some.end());
      };
      append(std::bit_cast<std::array<char, sizeof bytes[partition]>>(bytes[partition]));
      // Partitions go in ascending order and the lists in the order of `waiting`. The replies keep
      // this order, and the code that splits them up depends on it.
      for (BufferedKeys& list : waiting) append(std::exchange(list.texts[partition], {}));
    }
    return Status();
  };
  RETURN_IF_FAILED(Agreed(grid, ask));
  RETURN_IF_FAILED(ExchangeLists(grid, requests));
  std::vector<std::vector<std::uint32_t>> replies(members);
  RETURN_IF_FAILED(Agreed(
      grid, [&] { return NumberRequested(static_cast<std::size_t>(grid.Rank()), requests, replies); }));
  RETURN_IF_FAILED(ExchangeLists(grid, replies));
  return Agreed(grid, [&] {
    // The texts are gone by now, but `partitions` still has one entry per buffered key, which
    // tells how many replies belong to each list and partition.
    std::vector<std::array<std::uint32_t, kPartitions>> counts(waiting.size());
    for (std::size_t i = 0; i < waiting.size(); ++i) {
      for (const std::uint8_t partition : waiting[i].partitions) ++counts[i][partition];
    }
    std::vector<std::span<const std::uint32_t>> rests(replies.begin(), replies.end());
    for (std::size_t partition = 0; partition < kPartitions; ++partition) {
      std::span<const std::uint32_t>& rest = rests[partition % members];
      // `rest` is the unread remainder of one owner's reply. It moves on by the count of the list
      // just served, and i is advanced within the same expression.
      for (std::size_t i = 0; i < waiting.size(); rest = rest.subspan(counts[i++][partition])) {
        waiting[i].found[partition].assign(rest.begin(), rest.begin() + counts[i][partition]);
      }
    }
    return TakeNumbers(waiting);
  });
}

Status SharedKeys::NumberRequested(std::size_t rank, std::span<const std::vector<char>> requests,
                                   std::vector<std::vector<std::uint32_t>>& replies) {
  // Rounds (kPartitions - rank) / members up. With 8 partitions and 3 processes, ranks 0, 1 and 2
  // would own 3, 3 and 2. If it is 0, `texts` stays empty and the division by `own` below is not
  // reached.
  const std::size_t members = requests.size(), own = (kPartitions + members - 1 - rank) / members;
  std::vector<std::span<const char>> texts;  // by process and partition
  for (std::span<const char> rest : requests) {
    for (std::size_t i = 0; i < own; ++i) {
      std::uint64_t bytes;
      std::memcpy(&bytes, rest.data(), sizeof bytes);
      texts.push_back(rest.subspan(sizeof bytes, bytes));
      rest = rest.subspan(sizeof bytes + bytes);
    }
  }
  std::vector<std::vector<std::uint32_t>> numbers(texts.size());
  RETURN_IF_FAILED(RunJobs(pool, own, own, [&](std::size_t i) {
    Status status;
    // Entry k belongs to process k / own and to its partition number k % own. Stepping by `own`
    // stays within one partition, so no two jobs share a table.
    for (std::size_t k = i; k < texts.size(); k += own)
      KeepFirst(status, NumberPartition(rank + i * members, texts[k], numbers[k]));
    return status;
  }));
  for (std::size_t k = 0; k < numbers.size(); ++k) {
    // Appends in ascending order of partition for each process, as the requester expects.
    replies[k / own].insert(replies[k / own].end(), numbers[k].begin(), numbers[k].end());
  }
  return {};
}

// Sends the final numbers of the keys of each partition from their owner to all processes.
Status SharedKeys::ShareNumbers(Communicator& grid) {
  const auto members = static_cast<std::size_t>(grid.Size());
  std::array<std::uint64_t, kPartitions> sizes;
  // A process has no keys in partitions that it does not own and contributes 0 there, so combining
  // leaves the size known to the owner.
  for (std::size_t partition = 0; partition < kPartitions; ++partition)
    sizes[partition] = partitions[partition].numbers.size();
  CombineOverGrid(grid, std::as_writable_bytes(std::span(sizes)));
  RETURN_IF_FAILED(Agreed(grid, [&] {
    CheckInterruption(Total() * sizeof(std::uint32_t));
    for (std::size_t partition = 0; partition < kPartitions; ++partition)
      partitions[partition].numbers.resize(sizes[partition]);
    return Status();
  }));
  for (std::size_t partition = 0; partition < kPartitions; ++partition) {
    // The combined sizes are equal on all processes, so they skip the same partitions and their
    // broadcasts stay matched.
    if (sizes[partition] == 0) continue;
    grid.Broadcast(std::as_writable_bytes(std::span(partitions[partition].numbers)),
                   static_cast<int>(partition % members));
  }
  return {};
}

Status SharedKeys::TakeNumbers(std::span<BufferedKeys> waiting) {
  return RunJobs(pool, waiting.size(), waiting.size(), [&](std::size_t i) {
    BufferedKeys& list = waiting[i];
    const std::uint32_t* next[kPartitions];
    for (std::uint32_t partition = 0; partition < kPartitions; ++partition)
      next[partition] = list.found[partition].data();
    list.numbers.reserve(list.partitions.size());
    // `partitions` preserves the original sequence of the keys. Each entry takes the next unread
    // number of its partition, which restores that sequence from the separate answers.
    for (const std::uint8_t partition : std::exchange(list.partitions, {})) {
      // Interleaves the partitions so that numbers are unique across them and the remainder tells
      // the partition. With 8 partitions, number 5 of partition 3 would become 43.
      list.numbers.push_back(*next[partition]++ * kPartitions + partition);
    }
    for (std::vector<std::uint32_t>& numbers : list.found) FreeMemory(numbers);
    return Status();
  });
}

// The thread lists come first, then the partitions. `places` is indexed in this order, and `rows`
// covers its beginning, so the order must not change. The pointers are valid until either vector
// is resized.
std::vector<SharedKeys::Found*> SharedKeys::Lists() {
  std::vector<Found*> lists;
  for (std::vector<Found>* const some : {&found, &partitions}) {
    for (Found& each : *some) lists.push_back(&each);
  }
  return lists;
}

// Buffered keys are in exactly one partition, and the keys of a single thread are distinct, so both need no
// further lookup.
Status SharedKeys::TakeDistinct(std::vector<TextKeys>& parts, std::vector<AreaVector<KeyPlace>>& places) {
  std::vector<TextKeys> keys;
  for (Found* const list : Lists()) keys.push_back(std::exchange(list->keys.texts, {}));
  const auto areSome = [](const TextKeys& its) { return its.Size() > 0; };
  const bool isFromThreads = std::ranges::any_of(std::span(keys).first(found.size()), areSome);
  // Duplicates are possible only if a thread list has keys and some other list does too. One
  // filled thread list alone, or partitions alone, take the cheaper way below.
  if (isFromThreads && std::ranges::count_if(keys, areSome) > 1) {
    return FindDistinct(pool, keys, parts, places);
  }
  places.resize(keys.size());
  for (std::uint32_t part = 0; part < keys.size(); ++part) {
    // No lookups follow, so the hash index can be released before the memory-hungry sorting.
    keys[part].FreeIndex();
    places[part] = PlacesIn(part, keys[part].Size());
  }
  parts = std::move(keys);
  return {};
}

Status SharedKeys::AgreeOnIntegers(Communicator& grid, std::span<const AreaVector<std::uint32_t>> rows,
                                   std::optional<KeyOwners> owners, bool& areDone) {
  // Summary of the keys of a process, then of all processes.
  struct Seen {
    std::uint64_t texts = 0, integers = 0, end = 0, rows = 0;
  } seen;
  for (const Found* const list : Lists()) {
    seen.texts += list->keys.HasTexts();
    seen.integers += list->keys.integers.size();
    for (const std::uint64_t integer : list->keys.integers) seen.end = std::max(seen.end, integer + 1);
  }
  for (const AreaVector<std::uint32_t>& its : rows)
    seen.rows = std::accumulate(its.begin(), its.end(), seen.rows);
  // The own summary comes back with the gathered ones, so `seen` is reset first to avoid counting
  // it twice.
  for (const Seen& its : GatherOverGrid(grid, std::exchange(seen, {}))) {
    seen = {seen.texts + its.texts, seen.integers + its.integers, std::max(seen.end, its.end),
            seen.rows + its.rows};
  }
  constexpr std::uint64_t kMaxGap = 16;
  // Limits the bitmap to 16 numbers per key found. 1000 integers up to 15999 give end = 16000 and
  // qualify; a largest value of 16000 does not. The summary is the same everywhere, so all
  // processes take the same branch.
  areDone = seen.texts == 0 && seen.integers > 0 && seen.end <= kMaxGap * seen.integers;
  if (!areDone) {
    return Agreed(grid, [&] {
      // The callers continue with texts, so integers have to become texts before the keys are
      // compared.
      for (Found& each : found) each.keys.ConvertIntegers();
      return Status();
    });
  }

  constexpr std::uint64_t kOfKey = 3, kOfRow = 2;  // weights for load balancing
  constexpr std::uint32_t kBits = 64;
  std::vector<std::uint64_t> areThere;  // bitmap of the existing numbers
  std::vector<std::uint32_t> sample;    // samples in proportion to their rows
  RETURN_IF_FAILED(Agreed(grid, [&] {
    areThere.resize(seen.end / kBits + 1);
    AreaVector<std::uint64_t> weights(owners ? seen.end : 0);
    for (std::size_t i = 0; i < found.size(); ++i) {
      const AreaVector<std::uint32_t>& integers = found[i].keys.integers;
      for (std::size_t k = 0; k < integers.size(); ++k) {
        areThere[integers[k] / kBits] |= std::uint64_t{1} << integers[k] % kBits;
        // Lists beyond `rows` count only as keys. A key with 10 rows in one list weighs 3 + 2 * 10
        // = 23.
        if (owners) weights[integers[k]] += kOfKey + kOfRow * (i < rows.size() ? rows[i][k] : 0);
      }
    }
    // Uses the totals of all processes, so a sample stands for the same weight wherever it was
    // taken and the lists can simply be joined.
    const std::uint64_t step = (kOfRow * seen.rows + kOfKey * seen.integers) / kSampleSize + 1;
    std::uint64_t before = 0;
    for (std::uint32_t integer = 0; integer < weights.size(); ++integer) {
      const std::uint64_t next = before + weights[integer];
      // Inserts the integer once per step that its weight passes, possibly not at all. Without
      // owners there are no weights, hence no sample and no cuts.
      sample.insert(sample.end(), next / step - before / step, integer);
      before = next;
    }
    return Status();
  }));
  // Merges the bitmaps of all processes. They have equal lengths because `end` is the global
  // maximum.
  CombineOverGrid(grid, std::as_writable_bytes(std::span(areThere)));
  const auto members = static_cast<std::size_t>(grid.Size());
  const std::vector<std::uint32_t> cuts =
      FindCuts(grid, sample, members - (owners == KeyOwners::WorkerProcesses));
  return Agreed(grid, [&] {
    AreaVector<std::uint32_t> numbers(seen.end);
    std::uint32_t count = 0;
    all = {};
    distributed = {{}, owners ? static_cast<std::size_t>(grid.Rank()) : 0};
    // Walking the bitmap upwards numbers the existing integers without gaps in numeric order,
    // identically on all processes.
    for (std::uint32_t integer = 0; integer < seen.end; ++integer) {
      if ((areThere[integer / kBits] >> integer % kBits & 1) == 0) continue;
      // A cut at or below the integer ends the range before it. For the cut 5 and integers 2, 5,
      // 9, the first range ends at 1 and the last at 3. Several cuts can pass at once, which
      // leaves empty ranges.
      while (distributed.ends.size() < cuts.size() && cuts[distributed.ends.size()] <= integer)
        distributed.ends.push_back(count);
      // Only the keys of this process's own range are stored. Without owners there is a single
      // range, so each process stores all keys.
      if (distributed.ends.size() == distributed.own) (void)all.FindOrAdd({found[0].keys.TextOf(integer)});
      numbers[integer] = count++;
    }
    // Closes the remaining ranges at the total, so owners without a cut get empty ones.
    distributed.ends.resize(owners ? members : 1, count);
    return RunJobs(pool, found.size(), found.size(), [&](std::size_t i) {
      // The integers are replaced in place by their new numbers, which needs no second array.
      found[i].numbers = std::exchange(found[i].keys.integers, {});
      for (std::uint32_t& number : found[i].numbers) number = numbers[number];
      return Status();
    });
  });
}

Status SharedKeys::Agree(Communicator& grid) {
  bool areDone = false;
  RETURN_IF_FAILED(AgreeOnIntegers(grid, {}, {}, areDone));
  if (areDone) return {};
  std::vector<TextKeys> parts;
  std::vector<AreaVector<KeyPlace>> places, placesOfAll;  // in this process, and among those of all processes
  RETURN_IF_FAILED(Agreed(grid, [&] { return TakeDistinct(parts, places); }));
  // Replaces `parts` by the merged keys, so `places` refers to the former parts from now on and
  // must be translated through `placesOfAll`.
  if (grid.Size() > 1) RETURN_IF_FAILED(GatherDistinct(grid, pool, parts, placesOfAll));
  return Agreed(grid, [&]() -> Status {
    all = {};
    std::vector<AreaVector<std::uint32_t>> numbers;
    // Each process sorts the same merged keys and thus arrives at the same numbers without another
    // exchange.
    RETURN_IF_FAILED(NumberInOrder<TextKeys>(pool, parts, all, numbers));
    distributed = {{all.Size()}, 0};
    const std::vector<Found*> lists = Lists();
    return RunJobs(pool, lists.size(), all.Size() / kWorthAJob, [&](std::size_t i) {
      lists[i]->numbers.clear();
      CheckCapacity(lists[i]->numbers, places[i].size());
      for (KeyPlace place : places[i]) {
        // First from the former part to the merged one, then to the number. If placesOfAll[2][7]
        // is {0, 4}, a key at {2, 7} gets numbers[0][4].
        if (!placesOfAll.empty()) place = placesOfAll[place.part][place.number];
        lists[i]->numbers.push_back(numbers[place.part][place.number]);
      }
      return Status();
    });
  });
}

Status SharedKeys::Distribute(Communicator& grid, std::span<const AreaVector<std::uint32_t>> rows,
                              KeyOwners owners) {
  if (grid.Size() == 1) return Agree(grid);
  bool areDone = false;
  RETURN_IF_FAILED(AgreeOnIntegers(grid, rows, owners, areDone));
  if (areDone) return {};
  std::vector<TextKeys> parts;
  std::vector<PackedKeys> listed;
  std::vector<AreaVector<KeyPlace>> places;  // of the keys of each list within `parts` or `listed`
  RETURN_IF_FAILED(Agreed(grid, [&] {
    // The processes may decide differently here. Both kinds of parts are packed into the same
    // format and lead to the same collective calls.
    if (std::ranges::none_of(found, [](const Found& each) { return each.keys.listed.Size() > 0; })) {
      return TakeDistinct(parts, places);
    }
    for (Found* const list : Lists()) {
      // `listed.size()` is the index that the list is about to get, so the places must be made
      // before it is added. Keys may repeat between these lists; the owners merge them.
      places.push_back(PlacesIn(static_cast<std::uint32_t>(listed.size()), list->keys.listed.Size()));
      listed.push_back(std::exchange(list->keys.listed, {}));
    }
    return Status();
  }));
  return listed.empty() ? DistributeParts(grid, parts, places, rows, owners)
                        : DistributeParts(grid, listed, places, rows, owners);
}

// Each process sends the keys to the owners of their ranges. The owners number the keys of all processes and
// return the numbers.
template <typename Keys>
Status SharedKeys::DistributeParts(Communicator& grid, std::vector<Keys>& parts,
                                   std::span<const AreaVector<KeyPlace>> places,
                                   std::span<const AreaVector<std::uint32_t>> rows, KeyOwners owners) {
  const auto members = static_cast<std::size_t>(grid.Size());
  std::vector<AreaVector<std::uint32_t>> rowsOf;  // rows per key of each part
  const Status weighed = Agreed(grid, [&] {
    constexpr std::uint32_t kOfKey = 3;  // numbering a key takes as long as processing so many rows
    for (const Keys& part : parts) rowsOf.emplace_back(part.Size(), kOfKey);
    for (std::size_t list = 0; list < places.size(); ++list) {
      for (std::size_t i = 0; i < places[list].size(); ++i) {
        // Adds up the rows of a key over all lists that contain it; lists without row counts add
        // 1. A key with 10 and 4 rows in two lists weighs 3 + 10 + 4 = 17.
        rowsOf[places[list][i].part][places[list][i].number] += list < rows.size() ? rows[list][i] : 1;
      }
    }
    return Status();
  });
  RETURN_IF_FAILED(weighed);

  TextKeys cuts;
  RETURN_IF_FAILED(FindCuts<Keys>(grid, parts, rowsOf, owners, cuts));
  std::vector<AreaVector<std::byte>> requests(members);
  // For each key, its owner and its index in the request.
  std::vector<AreaVector<KeyPlace>> requested(parts.size());
  RETURN_IF_FAILED(Agreed(grid, [&] {
    std::vector<TextKey> begins;
    for (std::uint32_t i = 0; i < cuts.Size(); ++i) begins.push_back(cuts[i]);
    std::vector<std::uint32_t> counts(members);
    std::vector<std::size_t> bytes(members);
    Effort effort;
    for (std::size_t part = 0; part < parts.size(); ++part) {
      ReserveMemory(requested[part], parts[part].Size());
      for (std::uint32_t i = 0; i < parts[part].Size(); ++i) {
        effort.Spend(5);
        const TextKey key = parts[part][i];
        // The number of cuts not above the key is its owner. For the cuts "f" and "p", "c" goes to
        // 0, "f" to 1 and "z" to 2. Equal keys from different processes thus reach the same owner.
        const auto owner =
            static_cast<std::uint32_t>(std::upper_bound(begins.begin(), begins.end(), key) - begins.begin());
        // The index is right only if the packing loop below visits parts and keys in the same
        // order as this one.
        requested[part].push_back({owner, counts[owner]++});
        bytes[owner] += PackedSize(key);
      }
    }
    for (std::size_t i = 0; i < members; ++i) {
      ReserveMemory(requests[i], bytes[i]);
    }
    for (std::size_t part = 0; part < parts.size(); ++part) {
      // Each part is released once it is packed, so keys and requests are not both held in full.
      const Keys keys = std::move(parts[part]);
      for (std::uint32_t i = 0; i < keys.Size(); ++i) Pack(keys[i], requests[requested[part][i].part]);
    }
    return Status();
  }));
  RETURN_IF_FAILED(ExchangeLists(grid, requests));

  std::vector<AreaVector<std::uint32_t>> replies;  // for the requesting processes
  const Status numbered = Agreed(grid, [&] {
    std::vector<PackedKeys> sent(members);
    RETURN_IF_FAILED(
        RunJobs(pool, members, members, [&](std::size_t i) { return sent[i].Read(std::move(requests[i])); }));
    all = {};
    // `replies[i]` gets one number per key sent by process i, in the order sent, so no keys need
    // to travel back.
    return NumberInOrder<PackedKeys>(pool, sent, all, replies);
  });
  RETURN_IF_FAILED(numbered);

  // Has 64 bits so that the sum cannot wrap before it is checked against kNone.
  std::uint64_t end = 0;
  distributed = {{}, static_cast<std::size_t>(grid.Rank())};
  for (const std::uint32_t size : GatherOverGrid(grid, all.Size())) {
    distributed.ends.push_back(static_cast<std::uint32_t>(end += size));
  }
  // Can return without Agreed because each process computes the same sum.
  if (end >= TextKeys::kNone) return ZOLT_E_NO_MEMORY;

  for (AreaVector<std::uint32_t>& its : replies) {
    // Each owner has numbered its keys from 0. With 4, 6 and 5 keys, process 1 adds 4, and as the
    // key ranges ascend with the rank, the numbers follow the key order across processes.
    for (std::uint32_t& number : its) number += First();
  }
  RETURN_IF_FAILED(ExchangeLists(grid, replies));
  const Status replied = Agreed(grid, [&] {
    const std::vector<Found*> lists = Lists();
    return RunJobs(pool, lists.size(), lists.size(), [&](std::size_t i) {
      lists[i]->numbers.clear();
      CheckCapacity(lists[i]->numbers, places[i].size());
      for (const KeyPlace place : places[i]) {
        // `replies` is now indexed by owner, and the index noted while building the request finds
        // the answer.
        const auto [owner, number] = requested[place.part][place.number];
        lists[i]->numbers.push_back(replies[owner][number]);
      }
      return Status();
    });
  });
  // After NumberByOwners, the final numbers of a partition's keys exist only at its owner, but
  // other processes hold provisional numbers that refer to them.
  return replied.Ok() && haveOwners ? ShareNumbers(grid) : replied;
}

}  // namespace zolt
