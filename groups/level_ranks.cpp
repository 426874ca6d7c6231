#include "groups/level_ranks.h"

#include <algorithm>
#include <numeric>

#include "groups/word_sort.h"
#include "runtime/util/text_order.h"
#include "threads/pool.h"

namespace zolt {
namespace {

KeyColumn WithoutTexts(KeyColumn key) {
  key.byValue |= key.ShowsNumbers();
  return key;
}

// A deterministic order, independent of the order in which a process has encountered the levels.
std::vector<std::uint32_t> LevelsInOrder(const Levels& levels, const LevelOrder& order) {
  const bool isNumber = levels.IsByNumber(order.byValue);
  const auto textOf = [&](std::uint32_t i) { return order.byValue ? levels.Raw(i) : levels.Text(i); };
  CommonPrefix common;
  for (std::uint32_t i = 0; !isNumber && i < levels.Size() && common.Add(textOf(i)) > 0;) ++i;
  WordEntries entries(levels.Size());
  for (std::uint32_t i = 0; i < entries.size(); ++i) {
    entries[i] = {isNumber ? OrderWord(levels.Number(i)) : OrderWord(textOf(i).substr(common.Size())), 0, i};
  }
  SortByWord(entries);
  ForEqualWords(entries, [&](std::span<WordEntry> alike) {
    std::ranges::sort(alike, [&](const WordEntry& a, const WordEntry& b) {
      const int difference = isNumber ? 0 : CompareBytes(textOf(a.number), textOf(b.number));
      return difference != 0 ? difference < 0 : levels.Identity(a.number) < levels.Identity(b.number);
    });
  });
  std::vector<std::uint32_t> sorted;
  for (const WordEntry& entry : entries) sorted.push_back(entry.number);
  if (order.isDescending) std::ranges::reverse(sorted);
  return sorted;
}

// As long as each value has its own text, no duplicates need to be searched for.
bool ListLevels(const Levels& from, std::span<const std::uint32_t> order, Levels& to,
                std::span<std::uint32_t> moved) {
  if (!from.CanCopy()) return false;
  for (const std::uint32_t level : order) {
    moved[level] = static_cast<std::uint32_t>(to.Size());
    to.List(from.Raw(level).data());
    if (!to.AreValues() && !to.AreExact()) return false;
  }
  return true;
}

// Copies the levels to `to` in this order, for reading only, and translates `numbers` accordingly.
void MoveLevels(const Levels& from, std::span<const std::uint32_t> order, Levels& to,
                std::vector<std::uint32_t>& numbers) {
  std::vector<std::uint32_t> moved(order.size());
  if (!ListLevels(from, order, to, moved)) {
    to = Levels(to.Key());
    for (const std::uint32_t level : order) moved[level] = to.Take(from, level);
  }
  for (std::uint32_t& number : numbers) number = moved[number];
}

// Collects the levels of one key from all threads and determines their ranks.
class LevelRanker {
 public:
  explicit LevelRanker(const RankedKey& itsKey) : key(itsKey), known(WithoutTexts(key.all->Key())) {
    if (key.threads.empty()) return;
    // Most threads have encountered most levels, so lookups in the levels of one thread suffice mostly.
    first = *std::ranges::max_element(key.threads, {},
                                      [](const ThreadLevels* its) { return its->levels.Size(); });
    std::swap(known, first->levels);
    first->ranks.resize(known.Size());
    std::iota(first->ranks.begin(), first->ranks.end(), 0u);
  }

  // Called for all threads in parallel.
  void FindRanks(ThreadLevels& its) const {
    if (&its == first) return;
    its.ranks.assign(its.levels.Size(), Numbering::kNone);
    // For texts, AddMissing also looks for the smallest value that a thread has found.
    if (known.AreValues()) known.FindAll(its.levels, its.ranks.data());
  }
  void AddMissing() {
    for (ThreadLevels* const its : key.threads) {
      for (std::uint32_t level = 0; level < its->levels.Size(); ++level) {
        if (its->ranks[level] == Numbering::kNone) its->ranks[level] = known.Take(its->levels, level);
      }
      its->levels = Levels(known.Key());
    }
  }
  void Sort() {
    ranks.resize(known.Size());
    std::iota(ranks.begin(), ranks.end(), 0u);
    // Levels are sorted by text or by the smallest value of each text; numbers of different size may share a
    // text of asterisks.
    const bool needsTexts = !key.order->byValue || key.order->isDescending;
    if (needsTexts && known.Key().byValue != key.all->Key().byValue) {
      Levels texts(key.all->Key());
      MoveLevels(known, std::vector(ranks), texts, ranks);
      known = std::move(texts);
    }
    MoveLevels(known, LevelsInOrder(known, *key.order), *key.all, ranks);
  }
  void TranslateRanks(ThreadLevels& its) const {
    for (std::uint32_t& rank : its.ranks) rank = ranks[rank];
  }

  const RankedKey& key;
  Levels known;  // of all threads

 private:
  ThreadLevels* first = nullptr;
  std::vector<std::uint32_t> ranks;  // of `known`
};

// Collective.
Status AddLevelsOfOtherProcesses(RequestContext& ccx, Levels& levels) {
  std::vector<std::byte> mine;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return levels.Save(mine), Status(); }));
  const std::vector<std::vector<std::byte>> all = GatherLists(ccx.Grid(), mine);
  return Agreed(ccx, [&]() -> Status {
    for (std::size_t i = 0; i < all.size(); ++i) {
      if (std::cmp_not_equal(i, ccx.Grid().Rank())) RETURN_IF_FAILED(levels.Merge(all[i]));
    }
    return {};
  });
}

}  // namespace

ThreadLevels::ThreadLevels(const KeyColumn& key) : levels(WithoutTexts(key)) {}

Status RankLevelsGlobally(RequestContext& ccx, std::span<const RankedKey> keys) {
  if (keys.empty()) return {};
  ThreadPool& pool = ccx.Threads();
  std::vector<LevelRanker> rankings;
  const auto forKeys = [&](auto step) {
    return RunJobs(pool, keys.size(), keys.size(),
                   [&](std::size_t i) { return (rankings[i].*step)(), Status(); });
  };
  const auto forThreads = [&](auto step) {
    return RunJobs(pool, keys.size() * keys[0].threads.size(), pool.Size(), [&](std::size_t i) {
      const LevelRanker& ranking = rankings[i % keys.size()];
      return (ranking.*step)(*ranking.key.threads[i / keys.size()]), Status();
    });
  };
  const auto look = [&] {
    for (const RankedKey& key : keys) rankings.emplace_back(key);
    RETURN_IF_FAILED(forThreads(&LevelRanker::FindRanks));
    return forKeys(&LevelRanker::AddMissing);
  };
  RETURN_IF_FAILED(Agreed(ccx, look));
  for (LevelRanker& ranking : rankings) {
    if (ccx.Grid().Size() > 1) RETURN_IF_FAILED(AddLevelsOfOtherProcesses(ccx, ranking.known));
  }
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(forKeys(&LevelRanker::Sort));
    return forThreads(&LevelRanker::TranslateRanks);
  });
}

}  // namespace zolt
