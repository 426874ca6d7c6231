/*
 * Sorts groups through 64-bit words whose order follows that of the keys, so that more than the
 * words is compared only where these are equal. A single column is sorted by its levels directly;
 * with several, the levels of each column are ranked first, and the ranks of a group are packed
 * into its word. Both ways end in the same sample sort, which cuts the words into ranges and hands
 * on each range with its position in the result. SortGroups is separate and works on numbers that
 * its caller supplies.
 */
#include "groups/order.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "groups/word_sort.h"
#include "host/api/missing.h"
#include "runtime/process/memory_cache.h"
#include "runtime/util/text_order.h"
#include "threads/pool.h"

namespace zolt {
namespace {

// A level or group with the first bytes of its sort key, which decide most comparisons. The common prefix of
// all texts is omitted.
using Entry = WordEntry;
using Entries = WordEntries;

// Calls job(i) for each i below `count`, in parallel if there is a pool.
template <typename Job>
void ForEach(ThreadPool* pool, std::size_t count, Job job) {
  if (!pool) {
    for (std::size_t i = 0; i < count; ++i) job(i);
    return;
  }
  const Status status = RunJobs(*pool, count, count, [&](std::size_t i) { return job(i), Status(); });
  // The callers return results rather than a Status, so a failed or interrupted job leaves them as
  // an exception.
  if (status.Failed()) throw Interrupted{status};
}

// Parallel sample sort of the entries of all partitions. Entries with equal words keep their order unless
// `sortAlike` changes it. Calls use(entries, first) for consecutive parts of the result, which begin at
// position `first`.
template <typename SortAlike, typename Use>
void SampleSort(ThreadPool* pool, std::span<Entries> lists, SortAlike sortAlike, Use use) {
  constexpr std::size_t kSamplesInRange = 16, kUsualSamples = 512, kShortestStep = 64, kLongestStep = 1024;
  ForEach(pool, lists.size(), [&](std::size_t i) { SortByWord(lists[i]); });

  // Ranges of similar size for parallel sorting.
  std::vector<std::uint64_t> samples, edges;
  std::size_t count = 0;
  for (const Entries& list : lists) count += list.size();
  // 100,000 entries give a step of 195, hence about 512 samples and 32 ranges. For 10,000 entries
  // the quotient 19 is raised to 64, which leaves some 156 samples and 10 ranges. With 16 samples
  // or fewer there is no edge and just one range.
  const std::size_t step = std::clamp(count / kUsualSamples, kShortestStep, kLongestStep);
  for (std::size_t list = 0; list < lists.size(); ++list) {
    // Start at different offsets, else all lists would yield similar samples.
    const Entries& its = lists[list];
    // With 4 lists and a step of 64, they start at 0, 16, 32 and 48.
    for (std::size_t i = list * step / lists.size(); i < its.size(); i += step)
      samples.push_back(its[i].word);
  }
  std::ranges::sort(samples);
  for (std::size_t i = kSamplesInRange; i < samples.size(); i += kSamplesInRange) edges.push_back(samples[i]);
  std::vector<std::vector<std::size_t>> begins(lists.size());  // of the ranges in each list
  ForEach(pool, lists.size(), [&](std::size_t i) {
    begins[i].push_back(0);
    for (const std::uint64_t edge : edges) {
      // The lower bound puts all entries with the same word on the same side of an edge in every
      // list, so equal words never end up in different ranges. A frequent word may yield the same
      // edge several times; the ranges between these are empty.
      const auto begin = std::ranges::lower_bound(lists[i], edge, {}, &Entry::word);
      begins[i].push_back(static_cast<std::size_t>(begin - lists[i].begin()));
    }
    begins[i].push_back(lists[i].size());
  });

  ForEach(pool, edges.size() + 1, [&](std::size_t range) {
    Entries entries;
    std::size_t first = 0;
    for (std::size_t i = 0; i < lists.size(); ++i) {
      // What precedes the range in each list adds up to its position in the result: with
      // beginnings 3 and 5 in two lists, it starts at 8. So ranges need not wait for each other.
      first += begins[i][range];
      const auto begin = lists[i].begin();
      entries.insert(entries.end(), begin + static_cast<std::ptrdiff_t>(begins[i][range]),
                     begin + static_cast<std::ptrdiff_t>(begins[i][range + 1]));
    }
    // If partitions are key ranges, the concatenated entries are already sorted.
    if (!std::ranges::is_sorted(entries, {}, &Entry::word)) SortByWord(entries);
    // Must follow the sort by words, as it works on neighbours with equal words.
    ForEqualWords(entries, sortAlike);
    use(entries, first);
  });
}

// Sorts the levels that a column has in all partitions.
class LevelSorter {
 public:
  LevelSorter(ThreadPool* itsPool, std::span<const GroupKeys* const> itsPartitions, std::size_t itsColumn,
              const LevelOrder& itsOrder)
      : pool(itsPool), partitions(itsPartitions), column(itsColumn), order(itsOrder), common(FindCommon()) {}

  // Sorts all levels; see SampleSort for `use`.
  template <typename Use>
  void Sort(Use use) const {
    std::vector<Entries> lists(partitions.size());
    ForEach(pool, lists.size(), [&](std::size_t partition) {
      const Levels& levels = partitions[partition]->Column(column);
      lists[partition].reserve(levels.Size());
      for (std::uint32_t level = 0; level < levels.Size(); ++level) {
        const std::uint64_t beginning = BeginningOf(levels, level);
        // The complement reverses the order of the words, so the sort itself can stay ascending.
        lists[partition].push_back(
            {order.isDescending ? ~beginning : beginning, static_cast<std::uint32_t>(partition), level});
      }
    });
    const auto sortAlike = [this](std::span<Entry> entries) {
      // Stable also when descending: levels that compare as equal stay in the order of partitions
      // and levels, which is why the comparison is turned around and not the result.
      std::ranges::stable_sort(entries, [this](const Entry& a, const Entry& b) {
        const int difference = CompareEnds(a, b);
        return order.isDescending ? difference > 0 : difference < 0;
      });
    };
    SampleSort(pool, lists, sortAlike, use);
  }

  bool AreSame(const Entry& a, const Entry& b) const { return a.word == b.word && CompareEnds(a, b) == 0; }

 private:
  // Compares levels whose first bytes are equal.
  int CompareEnds(const Entry& a, const Entry& b) const {
    const Levels &left = LevelsOf(a), &right = LevelsOf(b);
    // The word was made from the whole number, so nothing is left to compare.
    if (left.IsByNumber(order.byValue)) return 0;
    const std::string_view x = TextOf(left, a.number), y = TextOf(right, b.number);
    return order.collator ? order.collator->Compare(x, y) : CompareBytes(x, y);
  }
  const Levels& LevelsOf(const Entry& entry) const { return partitions[entry.partition]->Column(column); }
  std::string_view TextOf(const Levels& levels, std::uint32_t level) const {
    return order.byValue ? levels.Raw(level) : levels.Text(level);
  }
  std::uint64_t BeginningOf(const Levels& levels, std::uint32_t level) const {
    if (levels.IsByNumber(order.byValue)) return OrderWord(levels.Number(level));
    // Bytes say nothing about a collator's order, so all words are equal then, all entries fall
    // into the last range, and CompareEnds alone decides. Otherwise "item-100" and "item-205"
    // share 5 bytes, and their words begin at "100" and "205". No text is shorter than the common
    // prefix, so substr can't throw.
    return order.collator ? 0 : OrderWord(TextOf(levels, level).substr(common));
  }
  // Length of the common prefix of all texts.
  std::size_t FindCommon() const {
    std::vector<std::string_view> beginnings(partitions.size());
    ForEach(pool, partitions.size(), [&](std::size_t partition) {
      const Levels& levels = partitions[partition]->Column(column);
      if (levels.Size() == 0 || levels.IsByNumber(order.byValue)) return;
      CommonPrefix shared;
      // The condition does the work and stops at the first text that leaves nothing in common.
      for (std::uint32_t level = 0; level < levels.Size() && shared.Add(TextOf(levels, level)) > 0; ++level) {
      }
      beginnings[partition] = TextOf(levels, 0).substr(0, shared.Size());
    });
    CommonPrefix all;
    for (std::size_t i = 0; i < partitions.size(); ++i) {
      // Partitions without levels are left out, since their empty beginning would reduce the
      // common prefix to nothing.
      if (partitions[i]->Column(column).Size() > 0) all.Add(beginnings[i]);
    }
    return all.Size();
  }

  ThreadPool* const pool;
  const std::span<const GroupKeys* const> partitions;
  const std::size_t column;
  // Only a reference: the order must outlive the sorter.
  const LevelOrder& order;
  // Stays the last member, because FindCommon already uses the ones above.
  const std::size_t common;
};

// The ranks of the levels of a column, by partition and level. Equal levels have the same rank.
struct Ranks {
  std::vector<std::vector<std::uint32_t>> places;
  std::uint32_t count = 0;  // number of ranks

  std::uint32_t Of(std::span<const GroupKeys* const> partitions, GroupPlace group, std::size_t column) const {
    const std::size_t its = places.size() == 1 ? 0 : group.partition;  // partitions may share their levels
    // The level's number comes from the group's own partition even if the ranks are shared.
    return places[its][partitions[group.partition]->Level(group.number, column)];
  }
};

Ranks RankLevels(ThreadPool* pool, std::span<const GroupKeys* const> partitions, std::size_t column,
                 const LevelOrder& order) {
  if (HaveSameLevels(partitions, column)) partitions = partitions.first(1);
  Ranks ranks;
  std::size_t size = 0;
  for (const GroupKeys* const keys : partitions) {
    size += ranks.places.emplace_back(keys->Column(column).Size()).size();
  }
  if (size == 0) return ranks;
  // Descending ranks are made by reversal at the end. Sorting must be ascending here, so that the
  // smallest value of a text is met first.
  const LevelOrder ascending{order.byValue, false, order.collator};
  const LevelSorter levels(pool, partitions, column, ascending);
  Entries sorted(size);
  // Parts may come from several threads at once; each writes only its own section, so no lock is
  // needed.
  levels.Sort([&](std::span<const Entry> some, std::size_t first) {
    std::ranges::copy(some, sorted.begin() + static_cast<std::ptrdiff_t>(first));
  });
  // If several values have the same text, partitions may know different values; the smallest one counts.
  const Levels& any = partitions.front()->Column(column);
  const auto areExact = [&](const GroupKeys* keys) { return keys->Column(column).AreExact(); };
  const bool mayDiffer = order.byValue && !any.AreValues() && !std::ranges::all_of(partitions, areExact);
  Numbering texts(any.IdentityLength());
  std::uint32_t rank = 0;
  std::uint32_t& count = ranks.count;
  const Entry* last = nullptr;
  for (const Entry& entry : sorted) {
    if (!last || !levels.AreSame(*last, entry)) {
      const Levels& its = partitions[entry.partition]->Column(column);
      // If "a" has the value 1.0 in one partition and 1.1 in another, and "b" has 1.05, the
      // entries come as a, b, a and get the ranks 0, 1, 0. The rank can thus be an older one, and
      // `count` must not shrink with it.
      rank = mayDiffer ? texts.FindOrAdd(its.Identity(entry.number).data()) : count;
      count = std::max(count, rank + 1);
    }
    ranks.places[entry.partition][entry.number] = rank;
    last = &entry;
  }
  if (!order.isDescending) return ranks;
  for (std::vector<std::uint32_t>& all : ranks.places) {
    // With 3 ranks, 0, 1, 2 become 2, 1, 0.
    for (std::uint32_t& place : all) place = count - 1 - place;
  }
  return ranks;
}

}  // namespace

std::vector<GroupPlace> OrderGroups(std::span<const GroupKeys* const> partitions,
                                    std::span<const LevelOrder> columns, ThreadPool* pool) {
  constexpr std::size_t kWorthAPool = 4096;  // in groups
  constexpr int kMostBits = 64;
  std::size_t size = 0;
  for (const GroupKeys* const keys : partitions) size += keys->Size();
  if (size < kWorthAPool) pool = nullptr;
  std::vector<GroupPlace> places;
  places.reserve(size);
  // Between reserve and resize: the memory exists, but resize is what first writes to it, and
  // doesn't move it any more.
  UseHugePages(places.data(), size * sizeof(GroupPlace));
  places.resize(size);
  const auto use = [&](std::span<const Entry> some, std::size_t first) {
    for (const Entry& entry : some) places[first++] = {entry.partition, entry.number};
  };
  if (AreSorted(partitions, columns)) {
    std::vector<std::size_t> begins{0};
    // Sizes 3 and 2 give 0, 3, 5, so group 1 of partition 1 goes to place 4.
    for (const GroupKeys* const keys : partitions) begins.push_back(begins.back() + keys->Size());
    ForEach(pool, partitions.size(), [&](std::size_t i) {
      for (std::uint32_t group = 0; begins[i] + group < begins[i + 1]; ++group)
        places[begins[i] + group] = {static_cast<std::uint32_t>(i), group};
    });
    return places;
  }
  // With a single key, the number of a level serves as the number of its group, so ranks aren't
  // needed.
  if (columns.size() == 1) {
    LevelSorter(pool, partitions, 0, columns[0]).Sort(use);
    return places;
  }
  std::vector<Ranks> ranks;
  int bits = 0;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    // Ranks end at count - 1, so the width of the count suffices for them.
    bits += std::bit_width(ranks.emplace_back(RankLevels(pool, partitions, i, columns[i])).count);
  }
  std::vector<Entries> groups(partitions.size());
  ForEach(pool, partitions.size(), [&](std::size_t i) {
    const auto partition = static_cast<std::uint32_t>(i);
    groups[i].reserve(partitions[i]->Size());
    for (std::uint32_t group = 0; group < partitions[i]->Size(); ++group) {
      // The word consists of the ranks of all columns. If they don't fit, all words are 0.
      std::uint64_t word = 0;
      for (std::size_t column = 0; column < columns.size() && bits <= kMostBits; ++column) {
        const std::uint32_t rank = ranks[column].Of(partitions, {partition, group}, column);
        // Earlier columns get the higher bits and so decide first. With 5 and 300 ranks the widths
        // are 3 and 9, and the ranks 4 and 17 become 4 * 512 + 17 = 2065.
        word = word << std::bit_width(ranks[column].count) | rank;
      }
      groups[i].push_back({word, partition, group});
    }
  });
  const auto sortAlike = [&](std::span<Entry> entries) {
    // If the ranks fit, equal words mean equal ranks in all columns, and nothing is left to
    // decide.
    if (bits <= kMostBits) return;
    std::ranges::stable_sort(entries, [&](const Entry& a, const Entry& b) {
      for (std::size_t column = 0; column < columns.size(); ++column) {
        const auto x = ranks[column].Of(partitions, {a.partition, a.number}, column);
        const auto y = ranks[column].Of(partitions, {b.partition, b.number}, column);
        if (x != y) return x < y;
      }
      return false;
    });
  };
  SampleSort(pool, groups, sortAlike, use);
  return places;
}

std::vector<double> RankGroups(std::span<const GroupKeys* const> partitions,
                               std::span<const GroupPlace> groups, std::size_t column,
                               const LevelOrder& order) {
  // The direction of `order` is already in these ranks: a descending order gives the greatest
  // level rank 0. As doubles, which hold them exactly, they can serve as values of a GroupRanking.
  const Ranks ranks = RankLevels(nullptr, partitions, column, order);
  std::vector<double> places;
  for (const GroupPlace group : groups) places.push_back(ranks.Of(partitions, group, column));
  return places;
}

void SortGroups(std::vector<GroupPlace>& groups, std::span<const GroupRanking> rankings, std::size_t most) {
  // Indices are sorted rather than groups, because the values of each ranking belong to the
  // original positions.
  std::vector<std::uint32_t> order(groups.size());
  std::iota(order.begin(), order.end(), 0u);
  const auto isBefore = [&](std::uint32_t a, std::uint32_t b) {
    for (const GroupRanking& ranking : rankings) {
      const int difference = CompareNumbers(ranking.values[a], ranking.values[b]);
      // For 2 and 5 the difference is negative: true if ascending, false if descending.
      if (difference != 0) return (difference < 0) != ranking.isDescending;
    }
    // Neither nth_element nor sort is stable; the original position as the last criterion makes
    // the result so.
    return a < b;
  };
  most = std::min(most, groups.size());
  const auto middle = order.begin() + static_cast<std::ptrdiff_t>(most);
  // Brings the first `most` groups to the front unsorted, so that only these need the full sort.
  if (most < groups.size()) std::nth_element(order.begin(), middle, order.end(), isBefore);
  std::sort(order.begin(), middle, isBefore);
  std::vector<GroupPlace> sorted;
  for (std::size_t i = 0; i < most; ++i) sorted.push_back(groups[order[i]]);
  groups = std::move(sorted);
}

}  // namespace zolt
