#include "groups/level_ranks.h"

#include <algorithm>
#include <numeric>

#include "groups/word_order.h"
#include "runtime/util/text_order.h"
#include "workers/pool.h"

namespace zolt {
namespace {

KeyColumn WithoutTexts(KeyColumn key) {
  key.byValue |= key.ShowsNumbers();
  return key;
}

// The same in all processes, in whatever order each has met them.
std::vector<std::uint32_t> LevelsInOrder(const Levels& levels, const LevelOrder& order) {
  const bool isNumber = levels.IsByNumber(order.byValue);
  const auto textOf = [&](std::uint32_t i) { return order.byValue ? levels.Raw(i) : levels.Text(i); };
  CommonBeginning common;
  for (std::uint32_t i = 0; !isNumber && i < levels.Size() && common.Add(textOf(i)) > 0;) ++i;
  WordEntries entries(levels.Size());
  for (std::uint32_t i = 0; i < entries.size(); ++i) {
    entries[i] = {isNumber ? OrderWord(levels.Number(i)) : OrderWord(textOf(i).substr(common.Size())), 0, i};
  }
  SortByWord(entries);
  ForAlike(entries, [&](std::span<WordEntry> alike) {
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

// As long as values have texts of their own, nobody has to look whether these are there already.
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

// Gives `to` the levels in this order, for those who only read them, and turns numbers into theirs.
void MoveLevels(const Levels& from, std::span<const std::uint32_t> order, Levels& to,
                std::vector<std::uint32_t>& numbers) {
  std::vector<std::uint32_t> moved(order.size());
  if (!ListLevels(from, order, to, moved)) {
    to = Levels(to.Key());
    for (const std::uint32_t level : order) moved[level] = to.Take(from, level);
  }
  for (std::uint32_t& number : numbers) number = moved[number];
}

// The levels of one key on their way from the workers to their ranks.
class LevelRanking {
 public:
  explicit LevelRanking(const KeyToRank& itsKey) : key(itsKey), met(WithoutTexts(key.all->Key())) {
    if (key.workers.empty()) return;
    // Most workers have met most levels: the others only look among those of one.
    first =
        *std::ranges::max_element(key.workers, {}, [](const MetLevels* its) { return its->levels.Size(); });
    std::swap(met, first->levels);
    first->ranks.resize(met.Size());
    std::iota(first->ranks.begin(), first->ranks.end(), 0u);
  }

  // All workers at once.
  void Look(MetLevels& its) const {
    if (&its == first) return;
    its.ranks.assign(its.levels.Size(), Numbering::kNone);
    if (met.AreValues()) met.FindAll(its.levels, its.ranks.data());  // others may know a smaller value
  }
  void AddOthers() {
    for (MetLevels* const its : key.workers) {
      for (std::uint32_t level = 0; level < its->levels.Size(); ++level) {
        if (its->ranks[level] == Numbering::kNone) its->ranks[level] = met.Take(its->levels, level);
      }
      its->levels = Levels(met.Key());
    }
  }
  void Sort() {
    ranks.resize(met.Size());
    std::iota(ranks.begin(), ranks.end(), 0u);
    // Texts order them, or the smallest value of each: asterisks stand for some at both ends.
    const bool needsTexts = !key.order->byValue || key.order->isDescending;
    if (needsTexts && met.Key().byValue != key.all->Key().byValue) {
      Levels texts(key.all->Key());
      MoveLevels(met, std::vector(ranks), texts, ranks);
      met = std::move(texts);
    }
    MoveLevels(met, LevelsInOrder(met, *key.order), *key.all, ranks);
  }
  void Tell(MetLevels& its) const {
    for (std::uint32_t& rank : its.ranks) rank = ranks[rank];
  }

  const KeyToRank& key;
  Levels met;  // by all

 private:
  MetLevels* first = nullptr;
  std::vector<std::uint32_t> ranks;  // of these
};

// Collective.
Status AddThoseOfOthers(RequestContext& ccx, Levels& levels) {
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

MetLevels::MetLevels(const KeyColumn& key) : levels(WithoutTexts(key)) {}

Status RankLevelsOfAll(RequestContext& ccx, std::span<const KeyToRank> keys) {
  if (keys.empty()) return {};
  WorkerPool& pool = ccx.Workers();
  std::vector<LevelRanking> rankings;
  const auto forKeys = [&](auto step) {
    return RunJobs(pool, keys.size(), keys.size(),
                   [&](std::size_t i) { return (rankings[i].*step)(), Status(); });
  };
  const auto forWorkers = [&](auto step) {
    return RunJobs(pool, keys.size() * keys[0].workers.size(), pool.Size(), [&](std::size_t i) {
      const LevelRanking& ranking = rankings[i % keys.size()];
      return (ranking.*step)(*ranking.key.workers[i / keys.size()]), Status();
    });
  };
  const auto look = [&] {
    for (const KeyToRank& key : keys) rankings.emplace_back(key);
    RETURN_IF_FAILED(forWorkers(&LevelRanking::Look));
    return forKeys(&LevelRanking::AddOthers);
  };
  RETURN_IF_FAILED(Agreed(ccx, look));
  for (LevelRanking& ranking : rankings) {
    if (ccx.Grid().Size() > 1) RETURN_IF_FAILED(AddThoseOfOthers(ccx, ranking.met));
  }
  return Agreed(ccx, [&] {
    RETURN_IF_FAILED(forKeys(&LevelRanking::Sort));
    return forWorkers(&LevelRanking::Tell);
  });
}

}  // namespace zolt
