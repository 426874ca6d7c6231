/*
 * Groups rows by sorting them by their packed keys. PartitionRows reads and encodes the rows, lets
 * the keys choose a packed format, derives splitters from a sample, partitions each chunk into
 * slices and, with several owners, sends the slices to the processes that own them. SortRanges
 * must come afterwards: it sorts the slices of each range, numbers the groups and hands the range
 * to a callback. The steps pass their data on through `chunks`, `edges`, `edgeBegins` and
 * `partitioned`, and most free their input as early as possible, since the rows exist in several
 * forms on the way.
 */
#include "groups/sort_aggregation.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "groups/hash_aggregation.h"
#include "groups/word_sort.h"

namespace zolt {
namespace {

using Word = std::uint64_t;
using Words = AreaVector<Word>;

// Ranges are large enough for their lists to use huge pages. Each is divided into slices that fit the L2
// cache.
constexpr std::size_t kRowsOfRange = 160'000, kSlicesOfRange = 8;
constexpr std::size_t kMinChunks = 16;  // with more rows, chunks are as large as ranges

// Calls job(i, thread) for each i below `count`, on all threads.
template <typename Job>
Status RunOnThreads(ThreadPool& pool, std::size_t count, Job job) {
  // A failed job ends the loop of its own thread. With a count of zero, one thread still runs and
  // finds nothing to do.
  std::atomic<std::size_t> next = 0;
  return pool.Run(std::clamp(count, std::size_t{1}, pool.Size()), [&](PoolThread& thread) -> Status {
    for (std::size_t i; (i = next++) < count && !thread.MustStop();) RETURN_IF_FAILED(job(i, thread));
    return {};
  });
}

// Enlarges a buffer without preserving its contents.
template <typename Vector>
auto* EnsureSize(Vector& buffer, std::size_t count) {
  // Clearing first means that resize has no old elements to move. The extra eighth avoids growing
  // again for slightly larger requests: 800 elements become 900. Pointers from earlier calls are
  // invalid after growth.
  if (buffer.size() < count) {
    buffer.clear();
    CheckCapacity(buffer, count);
    buffer.resize(count + count / 8);
  }
  return buffer.data();
}

RowMemory AllocateWords(std::size_t count) {
  constexpr std::size_t kMinBytesToCheck = std::size_t{1} << 20;  // in bytes
  // Checks from 131072 words on, before the memory is allocated; smaller requests skip the check.
  if (count * sizeof(Word) >= kMinBytesToCheck) CheckInterruption(count * sizeof(Word));
  return RowMemory(count * sizeof(Word));
}

// Rows have so few words that a call of memcpy would take longer.
Word* CopyWords(const Word* from, std::size_t count, Word* to) {
  // Returns the position behind the copy, so that calls can be chained. A count of zero gets to
  // copy_n, which copies nothing.
  if (count == 1) return *to = *from, to + 1;
  if (count == 2) return to[0] = from[0], to[1] = from[1], to + 2;
  return std::copy_n(from, count, to);
}

// Stable sort by the key words from `word` on; the entries contain the word `word`.
template <typename RowOf>
void SortByKeys(std::span<WordEntry> entries, WordEntry* buffer, RowOf rowOf, std::size_t word,
                std::size_t words) {
  // Rows that are equal so far form runs, which are sorted by their next word. The keys (1,5),
  // (2,0), (1,3) first become (1,5), (1,3), (2,0); then the run of ones is sorted by 5 and 3. The
  // calls share `buffer`, which must have room for all entries.
  SortByWord(entries, buffer);
  if (++word == words) return;
  ForEqualWords(entries, [&](std::span<WordEntry> alike) {
    for (WordEntry& entry : alike) entry.word = rowOf(entry)[word];
    SortByKeys(alike, buffer, rowOf, word, words);
  });
}

}  // namespace

// The rows of a chunk until their keys can be packed.
class SortAggregation::Chunk {
 public:
  // The keys of some rows and the values that the aggregate states need.
  struct Batch {
    SortKeys::EncodedKeys encoded;
    // Points into the memory of the chunk, with the encoded keys behind it, so a batch is valid
    // only as long as its chunk.
    const Word* buffered;
  };

  // Allocates memory in steps, since a WHERE clause may exclude most rows. At most `most` words will be
  // needed in total.
  Word* Take(std::size_t words, std::size_t most) {
    constexpr std::size_t kAtOnce = std::size_t{1} << 18;
    if (words > left.size()) {
      // Allocates 262144 words at once, less if the chunk can't need that many, but no less than
      // requested. If `most` is 5000, a request for 1000 words allocates 5000. What was left of
      // the previous block stays unused.
      const RowMemory& more = memory.emplace_back(AllocateWords(std::max(std::min(most, kAtOnce), words)));
      left = {reinterpret_cast<Word*>(more.data()), more.size() / sizeof(Word)};
    }
    return std::exchange(left, left.subspan(words)).data();
  }

  std::vector<Batch> batches;
  std::size_t rows = 0;

 private:
  std::vector<RowMemory> memory;
  std::span<Word> left;
};

// Reusable buffers of a thread.
class SortAggregation::ThreadBuffers {
 public:
  // Copies the rows of some lists in key order and returns the end of the copy.
  Word* Sort(std::span<const std::span<const Word>> lists, std::size_t stride, std::size_t keyWords,
             Word* to) {
    std::size_t count = 0;
    for (const std::span<const Word> list : lists) count += list.size() / stride;
    WordEntry* next = EnsureSize(entries, count);
    for (std::uint32_t list = 0; list < lists.size(); ++list) {
      const Word* const end = lists[list].data() + lists[list].size();
      std::uint32_t number = 0;
      // A row starts with its key, so its first word is the first sort word. List and number are
      // enough to find the row again.
      for (const Word* row = lists[list].data(); row != end; row += stride) *next++ = {*row, list, number++};
    }
    const auto rowOf = [=](const WordEntry& entry) { return &lists[entry.partition][entry.number * stride]; };
    const std::span sorted(entries.data(), count);
    SortByKeys(sorted, EnsureSize(others, count), rowOf, 0, keyWords);
    // Sorting moved only the entries; each row is copied once, to its final place.
    for (const WordEntry& entry : sorted) to = CopyWords(rowOf(entry), stride, to);
    return to;
  }

  // Holds packed rows in Partition and sorted rows in SortRanges. Each use overwrites the previous
  // one.
  Words words;
  std::vector<std::uint16_t> slices;
  std::vector<std::uint32_t> groups;

 private:
  WordEntries entries, others;
};

Status PredictSortAggregation(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                              bool keepsValues, GroupForecast& forecast) {
  constexpr std::size_t kLongestLevel = 1024;  // bytes
  const std::vector<KeyColumn>& keys = groupBy.keys;
  const auto isLong = [](const KeyColumn& key) {
    return std::max(key.RawLength(), key.width) > kLongestLevel;
  };
  // The early returns below leave this default forecast.
  forecast = {};
  // A limit on levels or groups must be checked during the scan.
  if (groupBy.chosen || groupBy.mergeLimit > 0 || groupBy.IsTooMany(kNoGroup)) return {};
  if (keys.empty() || keys[0].axis || std::ranges::any_of(keys, isLong)) return {};
  RETURN_IF_FAILED(PredictGroups(ccx, visible, groupBy, keepsValues, forecast));
  for (std::size_t i = 0; forecast.areMany && i < keys.size(); ++i) {
    // For a single key, the levels are the groups, which aren't shared between partitions.
    forecast.haveFewLevels[i] = keys.size() > 1 && (forecast.haveFewLevels[i] || keys[i].IsDivided());
    // Each key must either have few levels or fit into value words. The first key that does
    // neither clears `areMany` and ends the loop.
    forecast.areMany = forecast.haveFewLevels[i] || ValueWords::CanHold(keys[i]);
  }
  return {};
}

// With several processes, the last one owns no ranges: 4 processes have 3 owners. A single process
// owns all.
SortAggregation::SortAggregation(RequestContext& request, const VisibleTable& itsVisible,
                                 const GroupBy& itsGroupBy, const GroupForecast& forecast)
    : ccx(request),
      pool(ccx.Threads()),
      visible(itsVisible),
      groupBy(itsGroupBy),
      owners(static_cast<std::size_t>(std::max(ccx.Grid().Size() - 1, 1))),
      keys(groupBy, forecast.haveFewLevels, pool) {}

// Defined here because destroying `chunks` needs the complete type Chunk.
SortAggregation::~SortAggregation() = default;

Status SortAggregation::PartitionRows(std::size_t bufferedLength, const BufferFunction& buffer) {
  // Rounds up to whole words: 12 bytes take 2.
  bufferedWords = (bufferedLength + sizeof(Word) - 1) / sizeof(Word);
  RETURN_IF_FAILED(Agreed(ccx, [&] { return ReadRows(buffer); }));
  // The format can only be chosen when all rows are encoded, and ChooseRanges already needs it to
  // pack its samples.
  RETURN_IF_FAILED(keys.ChooseFormat(ccx));
  RETURN_IF_FAILED(ChooseRanges());
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    partitioned.resize(chunks.size());
    PerThread<ThreadBuffers> buffers(pool);
    return RunOnThreads(pool, chunks.size(), [&](std::size_t i, PoolThread& thread) {
      partitioned[i] = Partition(chunks[i], buffers.Of(thread));
      return Status();
    });
  }));
  return owners > 1 ? SendToOwners() : Status();
}

Status SortAggregation::ReadRows(const BufferFunction& buffer) {
  // The accumulator of a row chunk: encodes the keys of its rows and buffers their values.
  struct Reading {
    SortAggregation& pass;
    const BufferFunction& buffer;
    const PoolThread& thread;
    Chunk& chunk;
    std::size_t rowsPerChunk;

    void Add(const SelectedRows& all) {
      std::uint16_t chosen[SelectedRows::kMost];
      const SelectedRows rows = pass.keys.WithKeys(thread, all, chosen);
      if (rows.Size() == 0) return;
      const auto wordsOf = [&](std::size_t count) {
        return count * pass.bufferedWords + pass.keys.EncodedWords(count);
      };
      // One block holds the buffered values of all rows, then their encoded keys. The second
      // argument is an upper bound for the rest of the chunk; `chunk.rows` must not include the
      // current rows yet.
      Word* const buffered =
          chunk.Take(wordsOf(rows.Size()), wordsOf(rowsPerChunk - chunk.rows + SelectedRows::kMost));
      char* places[SelectedRows::kMost];
      for (std::size_t i = 0; i < rows.Size(); ++i)
        places[i] = reinterpret_cast<char*>(buffered + i * pass.bufferedWords);
      buffer(rows, places);
      chunk.batches.push_back(
          {pass.keys.Encode(thread, rows, buffered + rows.Size() * pass.bufferedWords), buffered});
      chunk.rows += rows.Size();
    }
  };
  RowSource source;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, source));
  // Without rows `chunks` stays empty. The later steps then loop over nothing but still take part
  // in the collective calls.
  if (!source.file || source.file->LocalRows() == 0) return {};
  // At least this many rows are expected. If there is too little memory for them, fail early.
  constexpr std::size_t kLeastRows = 100'000;
  // With 4 owners and 2 buffered words this is 25,000 * 2 * 8 = 400,000 bytes.
  const std::size_t least = kLeastRows / owners * bufferedWords * sizeof(Word);
  RETURN_IF_FAILED(pool.Run(1, [=](PoolThread&) { return CheckInterruption(least), Status(); }));
  // 8 million rows give 50 chunks; up to 2.56 million rows give 16.
  const auto count = static_cast<std::size_t>(source.file->LocalRows()) / kRowsOfRange;
  const std::vector<RowChunk> rowRanges = zolt::DivideRowsEvenly(source, std::max(count, kMinChunks));
  chunks.resize(rowRanges.size());
  PerThread<RowReader> readers(pool);
  return RunOnThreads(pool, rowRanges.size(), [&](std::size_t i, PoolThread& thread) {
    Reading reading{*this, buffer, thread, chunks[i], RowsIn(rowRanges[i])};
    return AddRows(thread, readers.Of(thread, source), rowRanges[i], reading);
  });
}

// Chooses splitters from a sample of the keys of all processes, so that ranges have about the same number of
// rows.
Status SortAggregation::ChooseRanges() {
  constexpr std::size_t kFewest = 32, kMost = 1024, kSamplesOfRange = 128;
  std::int64_t mine = 0;
  for (const Chunk& chunk : chunks) mine += static_cast<std::int64_t>(chunk.rows);
  const auto rows = static_cast<std::size_t>(ccx.Grid().Sum(mine));
  // A multiple of `owners`, so that each gets the same number of ranges. 16 million rows give 100,
  // rounded up to 128; with 3 owners this becomes 42 * 3 = 126.
  rangeCount =
      std::max(std::clamp(std::bit_ceil(rows / kRowsOfRange), kFewest, kMost) / owners, std::size_t{1}) *
      owners;
  // Setting the lowest bit keeps the step above zero when there are few rows. In the example
  // above, 16,000,000 / (126 * 128) = 992 becomes 993.
  const std::size_t step = rows / (rangeCount * kSamplesOfRange) | 1, length = keys.Words();
  std::vector<Word> samples;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    std::vector<std::size_t> begins{0};
    // The jobs write to separate parts of `samples`. A chunk with 1000 rows and a step of 993 gets
    // room for 2 keys.
    for (const Chunk& chunk : chunks)
      begins.push_back(begins.back() + (chunk.rows + step - 1) / step * length);
    samples.resize(begins.back());
    return RunJobs(pool, chunks.size(), chunks.size(), [&](std::size_t i) {
      std::size_t row = 0, next = begins[i];
      for (const Chunk::Batch& batch : chunks[i].batches) {
        for (; row < batch.encoded.rows; row += step, next += length) {
          keys.Pack(batch.encoded, row, 1, &samples[next], SortKeys::Steps::Without);
        }
        // Carries the distance to the next sample over to the next batch. With a step of 993 and
        // batches of 600 rows, row 0 of the first batch is followed by row 393 of the second.
        row -= batch.encoded.rows;
      }
      return Status();
    });
  }));
  // Each process computes the splitters from the same samples in the same order. They must be
  // identical, or equal keys could be sent to different owners.
  const std::vector<std::vector<Word>> all = GatherLists(ccx.Grid(), samples);
  return Agreed(ccx, [&] {
    WordEntries entries;
    for (std::uint32_t from = 0; from < all.size(); ++from) {
      for (std::uint32_t at = 0; at < all[from].size(); at += static_cast<std::uint32_t>(length)) {
        // Here `number` is the position of a word, not of a row, unlike in ThreadBuffers::Sort.
        entries.push_back({all[from][at], from, at});
      }
    }
    const auto rowOf = [&](const WordEntry& entry) { return &all[entry.partition][entry.number]; };
    SortByKeys(entries, WordEntries(entries.size()).data(), rowOf, 0, keys.KeyWords());
    const std::size_t slices = rangeCount * kSlicesOfRange;
    // Padded with the largest word to a power of two, as the search in FindSlices halves its step.
    // 1008 slices have 1007 splitters and 1024 entries.
    edgeBegins.assign(std::bit_ceil(slices), ~Word{0});
    for (std::size_t i = 1; i < slices && !entries.empty(); ++i) {
      // Takes splitters at equal distances in the sorted sample. A frequent key can become several
      // splitters; the slices between them stay empty.
      const Word* const key = rowOf(entries[i * entries.size() / slices]);
      edges.insert(edges.end(), key, key + keys.KeyWords());
      edgeBegins[i - 1] = *key;
    }
    return Status();
  });
}

// Branch-free binary search for all rows at once, so that their cache misses overlap.
void SortAggregation::FindSlices(const Word* words, std::span<std::uint16_t> ofRows) const {
  // Sets the slice of a row to the number of splitters that aren't greater than its key. Equal
  // keys thus share a slice, and no group is split between ranges.
  const std::size_t length = keys.Words(), keyWords = keys.KeyWords();
  const Word* const begins = edgeBegins.data();
  std::ranges::fill(ofRows, 0);
  for (std::size_t step = edgeBegins.size() / 2; step > 0; step /= 2) {
    for (std::size_t i = 0; i < ofRows.size(); ++i) {
      // With the first words 10, 20, 30 and the padding, a row with 25 passes 20 at step 2 and
      // stops before 30 at step 1, which gives slice 2. The negated flag is a mask of all ones or
      // zeros.
      const std::size_t isBehind = begins[ofRows[i] + step - 1] < words[i * length];
      ofRows[i] = static_cast<std::uint16_t>(ofRows[i] + (step & -isBehind));
    }
  }
  for (std::size_t i = 0; i < ofRows.size(); ++i, words += length) {
    if (begins[ofRows[i]] != *words) continue;
    std::size_t slice = ofRows[i];  // binary search among the splitters with the same first word
    // Ends at the number of real splitters, so the padding isn't compared, even if the row's first
    // word is the largest one.
    for (std::size_t end = rangeCount * kSlicesOfRange - 1; slice < end;) {
      const std::size_t middle = (slice + end) / 2;
      const Word* const edge = &edges[middle * keyWords];
      std::lexicographical_compare(words, words + keyWords, edge, edge + keyWords) ? end = middle
                                                                                   : slice = middle + 1;
    }
    ofRows[i] = static_cast<std::uint16_t>(slice);
  }
}

// Partitions the rows of a chunk by slice and frees the chunk.
SortAggregation::PartitionedRows SortAggregation::Partition(Chunk& itsChunk, ThreadBuffers& buffer) const {
  // Takes over the chunk, so that its memory is freed on return, while other chunks are still
  // waiting.
  const Chunk chunk = std::exchange(itsChunk, {});
  const std::size_t length = keys.Words(), buffered = bufferedWords, stride = Stride(),
                    slices = rangeCount * kSlicesOfRange;
  Word* words = EnsureSize(buffer.words, chunk.rows * length);
  std::uint16_t* ofRows = EnsureSize(buffer.slices, chunk.rows);
  std::size_t row = 0;
  for (const Chunk::Batch& batch : chunk.batches) {
    keys.Pack(batch.encoded, 0, batch.encoded.rows, words + row * length);
    FindSlices(words + row * length, {ofRows + row, batch.encoded.rows});
    row += batch.encoded.rows;
  }
  PartitionedRows rowList{AllocateWords(chunk.rows * stride), std::vector<Word>(slices + 1)};
  // Counts words one place further on, so that the sums become the begins. With a stride of 3 and
  // rows in slices 0, 2, 2, the entries 0, 3, 0, 6 become 0, 3, 3, 9.
  for (const std::uint16_t slice : std::span(ofRows, chunk.rows)) rowList.begins[slice + 1u] += stride;
  std::partial_sum(rowList.begins.begin(), rowList.begins.end(), rowList.begins.begin());
  std::vector<Word*> next(slices);
  for (std::size_t i = 0; i < slices; ++i) next[i] = rowList.Of(i, i + 1).data();
  for (const Chunk::Batch& batch : chunk.batches) {
    // Visits the rows in the same order as the first loop, which `words` and `ofRows` rely on.
    // Within a slice, rows keep their order.
    for (std::size_t i = 0; i < batch.encoded.rows; ++i, words += length) {
      Word*& place = next[*ofRows++];
      place = CopyWords(batch.buffered + i * buffered, buffered, CopyWords(words, length, place));
    }
  }
  return rowList;
}

Status SortAggregation::SendToOwners() {
  Communicator& grid = ccx.Grid();
  const std::size_t members = owners + 1, each = rangeCount / owners * kSlicesOfRange;
  std::vector<PartitionedRows> out, in;  // by process; the coordinator gets nothing
  std::vector<Communicator::Bytes> from;
  std::vector<Communicator::Room> to;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    in = out = std::vector(members, PartitionedRows{{}, std::vector<Word>(each + 1)});
    from.resize(members);
    to.resize(members);
    // Each owner gets adjacent slices. Its message joins the lists of all chunks slice by slice,
    // so that one array of begins describes it.
    return RunJobs(pool, owners, owners, [&](std::size_t owner) {
      PartitionedRows& its = out[owner];
      for (std::size_t i = 0; i < each; ++i) {
        its.begins[i + 1] = its.begins[i];
        for (const PartitionedRows& rowList : partitioned)
          its.begins[i + 1] += rowList.Of(owner * each + i, owner * each + i + 1).size();
      }
      its.rows = AllocateWords(its.begins.back());
      Word* next = its.Of(0, each).data();
      for (std::size_t slice = owner * each; slice < (owner + 1) * each; ++slice) {
        for (const PartitionedRows& rowList : partitioned)
          next = std::ranges::copy(rowList.Of(slice, slice + 1), next).out;
      }
      return Status();
    });
  }));
  // The rows are now in `out`; this frees them here before memory for the incoming ones is
  // allocated.
  partitioned.clear();
  const auto exchange = [&](auto wordsOf) {
    for (std::size_t i = 0; i < members; ++i) {
      from[i] = std::as_bytes(wordsOf(out[i]));
      to[i] = std::as_writable_bytes(wordsOf(in[i]));
    }
    grid.AllToAll(from, to);
  };
  // The begins have the same length everywhere, so they can be exchanged first. Their last entry
  // tells how much memory the rows need.
  exchange([](PartitionedRows& rowList) { return std::span(rowList.begins); });
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    for (PartitionedRows& rowList : in) rowList.rows = AllocateWords(rowList.begins.back());
    return Status();
  }));
  exchange([&](PartitionedRows& rowList) { return rowList.Of(0, each); });
  // From here on there is one list for each sending process, and slices are numbered from 0 within
  // this owner.
  partitioned = std::move(in);
  return {};
}

// Partitions are distributed round-robin over their owners.
Status SortAggregation::SortRanges(const UseRange& use) {
  const auto rank = static_cast<std::size_t>(ccx.Grid().Rank());
  if (rank >= owners) return {};
  PerThread<ThreadBuffers> buffers(pool);
  return RunOnThreads(pool, rangeCount / owners, [&](std::size_t i, PoolThread& thread) {
    Range range = Sort(i, buffers.Of(thread));
    // With 3 owners, range 2 of process 1 gets the number 7. The range points into the thread's
    // buffers, which its next range overwrites, so `use` must be done with it on return. Several
    // threads may call `use` at once.
    use(i * owners + rank, range);
    return Status();
  });
}

SortAggregation::Range SortAggregation::Sort(std::size_t range, ThreadBuffers& buffer) const {
  const std::size_t stride = Stride(), first = range * kSlicesOfRange, end = first + kSlicesOfRange;
  std::size_t count = 0;
  for (const PartitionedRows& rowList : partitioned) count += rowList.Of(first, end).size() / stride;
  // Group numbers have 32 bits and kNoGroup is reserved, so a range must have fewer rows than
  // that.
  if (count >= kNoGroup) throw std::bad_alloc();
  // The spare row keeps the buffer from being empty, so that the address of the values below is
  // inside it even without rows.
  Word* const rows = EnsureSize(buffer.words, count * stride + stride);
  Word* next = rows;
  std::vector<std::span<const Word>> lists(partitioned.size());
  for (std::size_t slice = first; slice < end; ++slice) {
    CheckInterruption();
    for (std::size_t i = 0; i < partitioned.size(); ++i) lists[i] = partitioned[i].Of(slice, slice + 1);
    // Slices are in key order, so appending them one after another sorts the whole range without a
    // merge.
    next = buffer.Sort(lists, stride, keys.KeyWords(), next);
  }
  const std::span groups(EnsureSize(buffer.groups, count), count);
  // The values of a row follow its key words. The caller gets the address of the first row's
  // values and the distance between rows in bytes.
  return {keys.List(rows, stride, groups), reinterpret_cast<const char*>(rows + keys.Words()),
          stride * sizeof(Word), groups};
}

}  // namespace zolt
