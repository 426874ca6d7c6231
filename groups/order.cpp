#include "groups/order.h"

#include <algorithm>
#include <array>
#include <bit>
#include <numeric>

#include "host/api/missing.h"
#include "runtime/util/text_order.h"

namespace zolt {
namespace {

// A level of one column and the beginning of what it is ordered by, which decides most comparisons. Texts
// often begin alike: what all of them have in common is left out.
struct Entry {
  std::uint64_t beginning;
  std::uint32_t partition;
  std::uint32_t level;
};

// By their beginnings, byte by byte. Those that begin alike keep their order.
void SortByBeginning(std::vector<Entry>& entries) {
  constexpr int kBytes = sizeof(Entry::beginning);
  const auto byteOf = [](const Entry& entry, int byte) { return entry.beginning >> 8 * byte & 0xFF; };
  std::array<std::array<std::size_t, 256>, kBytes> places{};
  for (const Entry& entry : entries) {
    for (int byte = 0; byte < kBytes; ++byte) ++places[byte][byteOf(entry, byte)];
  }
  std::vector<Entry> sorted(entries.size());
  for (int byte = 0; byte < kBytes; ++byte) {
    auto& place = places[byte];
    if (place[byteOf(entries.front(), byte)] == entries.size()) continue;  // all have the same
    std::exclusive_scan(place.begin(), place.end(), place.begin(), std::size_t{0});
    for (const Entry& entry : entries) sorted[place[byteOf(entry, byte)]++] = entry;
    entries.swap(sorted);
  }
}

class ColumnOrder {
 public:
  ColumnOrder(std::span<const GroupKeys* const> itsPartitions, std::size_t itsColumn,
              const LevelOrder& itsOrder)
      : partitions(itsPartitions), column(itsColumn), order(itsOrder), common(FindCommon()) {}

  std::vector<Entry> Sort() const {
    std::vector<Entry> entries;
    for (std::uint32_t partition = 0; partition < partitions.size(); ++partition) {
      const Levels& levels = partitions[partition]->Column(column);
      for (std::uint32_t level = 0; level < levels.Size(); ++level) {
        entries.push_back({BeginningOf(levels, level), partition, level});
      }
    }
    if (entries.empty()) return entries;
    if (order.isDescending) FlipBeginnings(entries);
    SortByBeginning(entries);
    for (auto begin = entries.begin(), end = begin; begin != entries.end(); begin = end) {
      end = std::find_if(begin, entries.end(),
                         [=](const Entry& it) { return it.beginning != begin->beginning; });
      if (end - begin > 1)
        std::stable_sort(begin, end, [this](const Entry& a, const Entry& b) {
          const int difference = CompareEnds(a, b);
          return order.isDescending ? difference > 0 : difference < 0;
        });
    }
    if (order.isDescending) FlipBeginnings(entries);
    return entries;
  }

  int Compare(const Entry& a, const Entry& b) const {
    return a.beginning != b.beginning ? a.beginning < b.beginning ? -1 : 1 : CompareEnds(a, b);
  }

 private:
  static void FlipBeginnings(std::vector<Entry>& entries) {
    for (Entry& entry : entries) entry.beginning = ~entry.beginning;
  }
  // Of those that begin alike.
  int CompareEnds(const Entry& a, const Entry& b) const {
    const Levels &left = LevelsOf(a), &right = LevelsOf(b);
    if (left.IsByNumber(order.byValue)) return 0;
    const std::string_view x = TextOf(left, a.level), y = TextOf(right, b.level);
    return order.collator ? order.collator->Compare(x, y) : CompareBytes(x, y);
  }
  const Levels& LevelsOf(const Entry& entry) const { return partitions[entry.partition]->Column(column); }
  std::string_view TextOf(const Levels& levels, std::uint32_t level) const {
    return order.byValue ? levels.Raw(level) : levels.Text(level);
  }
  std::uint64_t BeginningOf(const Levels& levels, std::uint32_t level) const {
    if (levels.IsByNumber(order.byValue)) return OrderWord(levels.Number(level));
    return order.collator ? 0 : OrderWord(TextOf(levels, level).substr(common));
  }
  // How many bytes all texts begin with.
  std::size_t FindCommon() const {
    CommonBeginning shared;
    for (const GroupKeys* const keys : partitions) {
      const Levels& levels = keys->Column(column);
      if (levels.IsByNumber(order.byValue)) return 0;
      for (std::uint32_t level = 0; level < levels.Size(); ++level) {
        if (shared.Add(TextOf(levels, level)) == 0) return 0;
      }
    }
    return shared.Size();
  }

  const std::span<const GroupKeys* const> partitions;
  const std::size_t column;
  const LevelOrder& order;
  const std::size_t common;
};

// The places of levels among all of their column, by partition and level. One place for all that are the
// same.
using Ranks = std::vector<std::vector<std::uint32_t>>;

Ranks RankLevels(std::span<const GroupKeys* const> partitions, std::size_t column, const LevelOrder& order) {
  Ranks ranks;
  for (const GroupKeys* const keys : partitions) ranks.emplace_back(keys->Column(column).Size());
  const LevelOrder ascending{order.byValue, false, order.collator};
  const ColumnOrder levels(partitions, column, ascending);
  const std::vector<Entry> sorted = levels.Sort();
  if (sorted.empty()) return ranks;
  // Where many values have one text, partitions may know different ones: the smallest of all decides.
  const Levels& any = partitions.front()->Column(column);
  const bool mayDiffer = order.byValue && !any.AreValues();
  Numbering texts(any.IdentityLength());
  std::uint32_t rank = 0, count = 0;
  const Entry* last = nullptr;
  for (const Entry& entry : sorted) {
    if (!last || levels.Compare(*last, entry) != 0) {
      const Levels& its = partitions[entry.partition]->Column(column);
      rank = mayDiffer ? texts.FindOrAdd(its.Identity(entry.level).data()) : count;
      count = std::max(count, rank + 1);
    }
    ranks[entry.partition][entry.level] = rank;
    last = &entry;
  }
  if (!order.isDescending) return ranks;
  for (std::vector<std::uint32_t>& all : ranks) {
    for (std::uint32_t& place : all) place = count - 1 - place;
  }
  return ranks;
}

}  // namespace

std::vector<GroupPlace> OrderGroups(std::span<const GroupKeys* const> partitions,
                                    std::span<const LevelOrder> columns) {
  std::vector<GroupPlace> places;
  if (columns.size() == 1) {
    for (const Entry& entry : ColumnOrder(partitions, 0, columns[0]).Sort()) {
      places.push_back({entry.partition, entry.level});
    }
    return places;
  }
  for (std::uint32_t partition = 0; partition < partitions.size(); ++partition) {
    for (std::uint32_t group = 0; group < partitions[partition]->Size(); ++group) {
      places.push_back({partition, group});
    }
  }
  std::vector<GroupRanking> rankings;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    rankings.push_back({RankGroups(partitions, places, i, columns[i])});
  }
  SortGroups(places, rankings, places.size());
  return places;
}

std::vector<double> RankGroups(std::span<const GroupKeys* const> partitions,
                               std::span<const GroupPlace> groups, std::size_t column,
                               const LevelOrder& order) {
  const Ranks ranks = RankLevels(partitions, column, order);
  std::vector<double> places;
  for (const auto& [partition, number] : groups) {
    places.push_back(ranks[partition][partitions[partition]->Level(number, column)]);
  }
  return places;
}

void SortGroups(std::vector<GroupPlace>& groups, std::span<const GroupRanking> rankings, std::size_t most) {
  std::vector<std::uint32_t> order(groups.size());
  std::iota(order.begin(), order.end(), 0u);
  const auto isBefore = [&](std::uint32_t a, std::uint32_t b) {
    for (const GroupRanking& ranking : rankings) {
      const int difference = CompareNumbers(ranking.values[a], ranking.values[b]);
      if (difference != 0) return (difference < 0) != ranking.isDescending;
    }
    return a < b;
  };
  most = std::min(most, groups.size());
  const auto middle = order.begin() + static_cast<std::ptrdiff_t>(most);
  if (most < groups.size()) std::nth_element(order.begin(), middle, order.end(), isBefore);
  std::sort(order.begin(), middle, isBefore);
  std::vector<GroupPlace> sorted;
  for (std::size_t i = 0; i < most; ++i) sorted.push_back(groups[order[i]]);
  groups = std::move(sorted);
}

}  // namespace zolt
