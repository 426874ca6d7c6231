/*
 * Finds the groups with the largest and smallest scores by narrowing them down in rounds: a
 * partition first gives up a few candidates, these are merged across partitions and processes, and
 * the final lists are cut from the merged set. Groups dropped on the way are folded into a Rest,
 * so the aggregate of the others and the cut flags need no second pass. The rounds share one
 * CandidateOrder, so a group that loses within its partition can't belong in the final lists. A
 * single process selects while it scans; several processes scan first, then choose, merge and
 * finish, in that order.
 */
#include "groups/top_groups.h"

#include <algorithm>
#include <optional>

#include "host/api/interruption.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

// A group that may be among the top or bottom ones.
struct Candidate {
  double score;
  // Not owned. `number` is only meaningful together with these keys, so they must outlive the
  // candidate.
  const GroupKeys* keys;
  std::uint32_t number;
};

int CompareTexts(std::string_view a, std::string_view b, const LevelOrder& order) {
  return order.collator ? order.collator->Compare(a, b) : CompareBytes(a, b);
}

// Ascending by score, then by key. Missing scores are the smallest ones, unless they come last.
class CandidateOrder {
 public:
  CandidateOrder(const GroupBy& groupBy, bool missingLast)
      : orders(groupBy.orders), areMissingLast(missingLast) {}

  bool operator()(const Candidate& a, const Candidate& b) const {
    const int difference = CompareNumbers(a.score, b.score);
    // Equal scores fall back to the key, so the choice among them doesn't depend on the order in
    // which groups were inserted.
    if (difference == 0) return CompareKeys(a, b) < 0;
    // With missing scores last, the result is reversed only if exactly one score is missing:
    // missing against 5 compares as smaller, so "greater" is false and 5 comes first. Two known
    // scores keep their normal order.
    return areMissingLast && IsMissing(a.score) != IsMissing(b.score) ? difference > 0 : difference < 0;
  }

 private:
  int CompareKeys(const Candidate& a, const Candidate& b) const {
    for (std::size_t i = 0; i < orders.size(); ++i) {
      const Levels &left = a.keys->Column(i), &right = b.keys->Column(i);
      const std::uint32_t x = a.keys->Level(a.number, i), y = b.keys->Level(b.number, i);
      const int difference = left.IsByNumber(orders[i].byValue)
                                 ? CompareNumbers(left.Number(x), right.Number(y))
                                 : CompareTexts(left.Text(x), right.Text(y), orders[i]);
      if (difference != 0) return difference;
    }
    return 0;
  }

  const std::vector<LevelOrder>& orders;
  const bool areMissingLast;
};

// Aggregate of the groups that are in neither list.
struct Rest {
  Score score;
  double lowest = kMissing, highest = kMissing;  // of the known scores

  void Add(const ScoreRule& rule, const Score& left) {
    rule.Merge(left, score);
    // The ends are scores of single groups, not of the merged aggregate, because IsCut() later
    // asks whether some dropped group ties with the last one of a list.
    AddEnds(rule.Of(left), rule.Of(left));
  }
  void Merge(const ScoreRule& rule, const Rest& other) {
    rule.Merge(other.score, score);
    AddEnds(other.lowest, other.highest);
  }

 private:
  void AddEnds(double low, double high) {
    // A comparison with NaN is false, so the negated form lets the first known score replace a
    // NaN, which `low < lowest` would not.
    if (!IsMissing(low) && !(lowest <= low)) lowest = low;
    if (!IsMissing(high) && !(highest >= high)) highest = high;
  }
};

// The groups of a process that may get into a list, and the aggregate of its other groups.
struct Finalists {
  const ScoreRule* rule;
  GroupedStates<ScorePerGroup> groups;
  // Includes groups outside the bounds. Sizes are simply added, so a group that is present in two
  // processes would count twice.
  double count = 0;
  Rest rest{};

  // Adds the chosen groups of `others` and the aggregate of the remaining ones.
  void Add(const GroupedStates<ScorePerGroup>& others, const std::vector<Candidate>& chosen,
           const Rest& left) {
    count += static_cast<double>(others.keys.Size());
    rest.Merge(*rule, left);
    for (const Candidate& candidate : chosen) {
      const std::uint32_t mine = groups.keys.Take(others.keys, candidate.number);
      // The states must grow after Take(), which may have added a key, and before Merge(), which
      // accesses the state numbered `mine`.
      groups.states.Grow(groups.keys.Size());
      groups.states.Merge(mine, others.states, candidate.number);
    }
  }
  void Merge(const Finalists& other) {
    count += other.count;
    rest.Merge(*rule, other.rest);
    groups.Merge(other.groups);
  }

  // Merge() for bytes takes the values in exactly this order, so both must change together. The
  // rule isn't saved; the receiver applies its own.
  void Save(std::vector<std::byte>& bytes) const {
    Append(bytes, count);
    Append(bytes, rest);
    groups.Save(bytes);
  }
  Status Merge(std::span<const std::byte> bytes) {
    double more;
    Rest left;
    // Both values are taken before either is merged, so bytes that end too early for them leave
    // the count and the rest unchanged.
    if (!TakeValue(bytes, more) || !TakeValue(bytes, left)) return ZOLT_E_INVALID_OPTION;
    count += more;
    rest.Merge(*rule, left);
    return groups.Merge(bytes);
  }
};

// Checks whether groups are within the ScoreBounds of a query.
class Bounds {
 public:
  Bounds(const ScoreBounds& itsBounds, const GroupBy& groupBy, const ScoreRule& rule)
      : bounds(itsBounds), orders(groupBy.orders), haveScores(rule.kind != ScoreRule::None) {}

  bool Contain(const Candidate& group) const {
    // A missing score ranks below any known one, so a lower bound excludes it. The upper bound
    // below skips missing scores, so they pass if only that one is set. Without a score rule, both
    // score bounds are ignored.
    if (haveScores && !IsMissing(bounds.lowest)) {
      const int place = CompareNumbers(group.score, bounds.lowest);
      if (place < 0 || (place == 0 && !bounds.withLowest)) return false;
    }
    if (haveScores && !IsMissing(bounds.highest) && !IsMissing(group.score)) {
      const int place = CompareNumbers(group.score, bounds.highest);
      if (place > 0 || (place == 0 && !bounds.withHighest)) return false;
    }
    if (!bounds.lowestKey.empty()) {
      const int place = Compare(group, bounds.lowestKey);
      if (place < 0 || (place == 0 && !bounds.withLowestKey)) return false;
    }
    if (bounds.highestKey.empty()) return true;
    const int place = Compare(group, bounds.highestKey);
    return place < 0 || (place == 0 && bounds.withHighestKey);
  }

 private:
  int Compare(const Candidate& group, const std::vector<std::string>& key) const {
    // Only the columns that both sides have are compared, so a shorter key acts as a prefix: with
    // the bound ("B"), the group ("B", "x") compares as equal, and the inclusive flag decides.
    for (std::size_t i = 0; i < std::min(orders.size(), key.size()); ++i) {
      const int place = CompareTexts(group.keys->Text(group.number, i), key[i], orders[i]);
      if (place != 0) return place;
    }
    return 0;
  }

  const ScoreBounds& bounds;
  const std::vector<LevelOrder>& orders;
  const bool haveScores;
};

// Keeps the smallest and the largest candidates and calls `leave` for the remaining ones.
template <typename Leave>
void RetainExtremes(std::vector<Candidate>& candidates, std::size_t smallest, std::size_t largest,
                    const CandidateOrder& isBefore, Leave leave) {
  // Besides saving work, this ensures that `begin` doesn't pass `end` below.
  if (candidates.size() <= smallest + largest) return;
  const auto begin = candidates.begin() + static_cast<std::ptrdiff_t>(smallest);
  const auto end = candidates.end() - static_cast<std::ptrdiff_t>(largest);
  // Partitions in linear time instead of sorting. Of 10 candidates with 2 smallest and 3 largest,
  // the first call puts the 2 in front, the second one moves the 3 to the back of the other 8, and
  // the 5 between them leave. The retained ones are in no particular order.
  if (smallest > 0) std::nth_element(candidates.begin(), begin, candidates.end(), isBefore);
  if (largest > 0) std::nth_element(begin, end, candidates.end(), isBefore);
  std::for_each(begin, end, leave);
  candidates.erase(begin, end);
}

bool Tie(double a, double b, double tolerance) {
  if (IsMissing(a) || IsMissing(b)) return CompareNumbers(a, b) == 0;
  // The second test is for equal infinities, whose difference is NaN and thus never within the
  // tolerance.
  return std::abs(a - b) <= tolerance || a == b;
}

// Selects groups for a query: first candidates in each process, then the final ones among all candidates.
class TopGroupSelector {
 public:
  TopGroupSelector(const GroupBy& groupBy, const ScoreRule& itsRule, const TopGroupsQuery& itsRequests)
      : rule(itsRule),
        wanted(itsRequests),
        bounds(itsRequests.bounds, groupBy, itsRule),
        isBefore(groupBy, itsRequests.areMissingLast),
        top(Capacity(wanted.top)),
        bottom(Capacity(wanted.bottom)) {}

  // Selects the candidates among the groups of this process.
  Status Choose(ThreadPool& pool, const Groups<ScorePerGroup>& groups, Finalists& finalists) const {
    const std::size_t partitions = groups.partitions.size();
    std::vector<std::vector<Candidate>> found(partitions);
    std::vector<Rest> rests(partitions);
    // Jobs write only to their own elements of `found` and `rests`, so they need no lock. The
    // results are added to `finalists` afterwards, in one thread.
    RETURN_IF_FAILED(RunJobs(pool, partitions, groups.Size() / 1024, [&](std::size_t i) {
      const auto& [keys, scores] = groups.partitions[i];
      found[i] = SelectCandidates(keys, scores, rests[i]);
      return Status();
    }));
    for (std::size_t i = 0; i < partitions; ++i) finalists.Add(groups.partitions[i], found[i], rests[i]);
    return {};
  }
  // The result has its own groups, so the caller may discard the partition afterwards. The
  // candidates, which point to its keys, don't outlive this call.
  Finalists Choose(const GroupedStates<ScorePerGroup>& groups) const {
    Finalists finalists{&rule, groups.Fresh()};
    Rest rest;
    const std::vector<Candidate> found = SelectCandidates(groups.keys, groups.states, rest);
    finalists.Add(groups, found, rest);
    return finalists;
  }

  // Selects the final lists from the candidates of all processes.
  void Finish(Finalists finalists, TopGroups& best) const {
    const auto& [keys, scores] = finalists.groups;
    // Merging may have brought together more candidates than the lists can hold. Those dropped now
    // join the same rest as the earlier ones.
    std::vector<Candidate> left = SelectCandidates(keys, scores, finalists.rest);
    std::ranges::sort(left, isBefore);
    // If there are too few groups for both lists, the bottom one is served first: with 4 groups
    // and room for 3 in each, it gets 3 and the top one gets 1. No group is in both.
    std::size_t lowEnd = std::min(bottom, left.size()), highBegin = lowEnd;
    const auto leave = [&, &part = scores](const Candidate& group) {
      finalists.rest.Add(rule, part[group.number]);
    };
    // Must precede IsCut(), since the groups dropped here may be the ones that tie with the end of
    // a list.
    DropUntied(left, lowEnd, highBegin, leave);
    const std::span<const Candidate> low(left.data(), lowEnd), high = std::span(left).subspan(highBegin);
    if (!high.empty()) best.isTopCut = IsCut(high.size(), wanted.top, high.front().score, finalists.rest);
    if (!low.empty()) best.isBottomCut = IsCut(low.size(), wanted.bottom, low.back().score, finalists.rest);
    for (const Candidate& group : low) best.bottom.push_back(group.number);
    for (const Candidate& group : high) best.top.push_back(group.number);
    best.count = finalists.count;
    best.others = finalists.rest.score;
    // Moved last because `leave` reads the scores from here. The numbers in both lists refer to
    // these groups.
    best.found = std::move(finalists.groups);
  }

 private:
  std::size_t Capacity(std::size_t length) const {
    // For example, a list of 10 with 5 ties needs room for 15. Without scores the order is by key
    // alone, so there are no ties to keep.
    return length > 0 && rule.kind != ScoreRule::None ? length + wanted.ties : length;
  }

  // Groups that may get into a list. The remaining ones are added to `rest` whenever the buffer is full.
  std::vector<Candidate> SelectCandidates(const GroupKeys& keys, const ScorePerGroup& scores,
                                          Rest& rest) const {
    // At most `bottom + top` groups survive a cut, so many more must arrive before the next one,
    // which keeps the cost per group constant. With 15 in total, the buffer holds 1084, and 1069
    // new groups fit after a cut.
    const std::size_t most = 4 * (bottom + top) + 1024;
    const auto leave = [&](const Candidate& group) { rest.Add(rule, scores[group.number]); };
    std::vector<Candidate> groups;
    for (std::uint32_t i = 0; i < keys.Size(); ++i) {
      const Candidate group{rule.Of(scores[i]), &keys, i};
      // Such a group gets into neither a list nor the rest.
      if (!bounds.Contain(group)) continue;
      CheckCapacity(groups, groups.size() + 1);
      groups.push_back(group);
      if (groups.size() == most) RetainExtremes(groups, bottom, top, isBefore, leave);
    }
    RetainExtremes(groups, bottom, top, isBefore, leave);
    return groups;
  }

  // Removes groups that were retained as possible ties but aren't tied. `lowEnd` and `highBegin` delimit the
  // two lists within the sorted groups.
  template <typename Leave>
  void DropUntied(const std::vector<Candidate>& groups, std::size_t& lowEnd, std::size_t& highBegin,
                  Leave leave) const {
    const auto areTied = [&](std::size_t a, std::size_t b) {
      return Tie(groups[a].score, groups[b].score, wanted.tolerance);
    };
    // The groups are sorted, so if the outermost one ties with the last regular one, those between
    // them do too, and the loop can stop.
    while (lowEnd > wanted.bottom && !areTied(lowEnd - 1, wanted.bottom - 1)) {
      --lowEnd;
      // A group that leaves the bottom list may still belong to the top one. With scores 1, 2, 3
      // and one group plus one tie wanted on each side, 2 moves from the bottom to the top list,
      // where the next loop drops it as untied with 3. Hence the bottom list comes first.
      const bool fits = groups.size() - highBegin < top;
      fits ? void(--highBegin) : leave(groups[lowEnd]);
    }
    while (groups.size() - highBegin > wanted.top && !areTied(highBegin, groups.size() - wanted.top)) {
      leave(groups[highBegin++]);
    }
  }

  // Whether a full list excludes further groups with the same score as its last one.
  bool IsCut(std::size_t length, std::size_t wantedLength, double last, const Rest& rest) const {
    // A list that hasn't used up its ties ended because no further group was tied. With 3 wanted
    // and 2 ties, the scores 9, 8, 7, 7, 7, 7 fill all 5 places, and the remaining 7 makes the
    // list cut.
    if (rule.kind == ScoreRule::None || length != wantedLength + wanted.ties) return false;
    const auto isTied = [&](double score) { return !IsMissing(score) && Tie(score, last, wanted.tolerance); };
    return isTied(rest.lowest) || isTied(rest.highest);
  }

  // Members are initialized in this order, and Capacity() reads `rule` and `wanted`, so these must
  // stay ahead of `top` and `bottom`. Both are references that must outlive the selector.
  const ScoreRule& rule;
  const TopGroupsQuery& wanted;
  const Bounds bounds;
  const CandidateOrder isBefore;
  const std::size_t top, bottom;  // including ties
};

// A single process has all rows, so it needs only the candidates of each partition and can free the other
// groups early.
Status ScanBestInOneProcess(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                            const ScoreRule& rule, const TopGroupsQuery& wanted, TopGroups& best) {
  const TopGroupSelector chooser(groupBy, rule, wanted);
  const ScorePerGroup fresh(rule);
  Groups<ScorePerGroup> groups(groupBy.keys, fresh, PartitionCount(ccx.Grid()));
  std::vector<std::optional<Finalists>> chosen(groups.partitions.size());
  const auto choose = [&](std::size_t i) {
    GroupedStates<ScorePerGroup>& partition = groups.partitions[i];
    // The candidates must be copied out before the partition is replaced by an empty one, which
    // releases its groups.
    chosen[i].emplace(chooser.Choose(partition));
    partition = partition.Fresh();
  };
  RowSource rows;
  RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, rows));
  HashAggregation<ScorePerGroup> pass(ccx.Threads(), rows, groupBy.keys);
  RETURN_IF_FAILED(pass.Run(
      groups, fresh, [](const GroupKeys&) { return true; }, choose));
  Finalists finalists{&rule, {GroupKeys(groupBy.keys), fresh}};
  for (const std::optional<Finalists>& each : chosen) {
    // A slot is empty if `choose` wasn't called for its partition.
    if (each) finalists.Merge(*each);
  }
  chooser.Finish(std::move(finalists), best);
  return {};
}

}  // namespace

// Bounds and ranks are applied to the scores as they are in `groups`, so each group must be
// complete in one process beforehand; partial scores could drop it too early.
Status SelectTopGroups(RequestContext& ccx, const GroupBy& groupBy, const ScoreRule& rule,
                       const TopGroupsQuery& wanted, const Groups<ScorePerGroup>& groups, TopGroups& best) {
  const TopGroupSelector chooser(groupBy, rule, wanted);
  Finalists finalists{&rule, {GroupKeys(groupBy.keys), ScorePerGroup(rule)}};
  RETURN_IF_FAILED(Agreed(ccx, [&] { return chooser.Choose(ccx.Threads(), groups, finalists); }));
  // A process that is interrupted still takes part in the merge.
  RETURN_IF_FAILED(Supervise(ccx, [&] { return MergeObjects(ccx.Grid(), finalists); }));
  return Agreed(ccx, [&] {
    // The last rank is the coordinator. In the other processes `best` remains as it was passed.
    if (ccx.Grid().Rank() == ccx.Grid().Size() - 1) chooser.Finish(std::move(finalists), best);
    return Status();
  });
}

Status ScanTopGroups(RequestContext& ccx, const VisibleTable& visible, GroupBy& groupBy,
                     const ScoreRule& rule, const TopGroupsQuery& wanted, TopGroups& best) {
  // No other process can add rows to a group here, so partitions can be narrowed down during the
  // scan.
  if (ccx.Grid().Size() == 1) {
    return Agreed(ccx, [&] { return ScanBestInOneProcess(ccx, visible, groupBy, rule, wanted, best); });
  }
  Groups<ScorePerGroup> groups;
  RETURN_IF_FAILED(ScanGroups(ccx, visible, groupBy, ScorePerGroup(rule), groups, GroupsAt::Owners));
  return SelectTopGroups(ccx, groupBy, rule, wanted, groups, best);
}

}  // namespace zolt
