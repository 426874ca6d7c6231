/*
 * Splits the work on one line of time so that the windows of each part can be evaluated from a
 * single list of items. Scan reads rows into parts, adds up parts that later windows may take
 * whole, exchanges items between processes and counts the steps of the answer. SectionOf needs all
 * of these results, so it comes after Scan. ItemsFor decides both what is sent and what a section
 * takes from earlier parts, and Walk gives counting and listing the same gaps.
 */
#include "engines/aggregates/cut_line.h"

#include <algorithm>
#include <limits>
#include <numeric>

namespace zolt {

CutLine::CutLine(RequestContext& request, const LineQuestion& itsQuestion)
    : ccx(request), question(itsQuestion), axis(*question.Time().axis), nothing(question.fresh.Fresh()) {
  // One group is enough, as all steps without rows share group 0.
  nothing.Grow(1);
}

Status CutLine::Scan() {
  constexpr std::int64_t kNone = std::numeric_limits<std::int64_t>::min();
  constexpr std::size_t kWorthAWorker = 4096;  // items
  RETURN_IF_FAILED(ScanLine(ccx, question, line));
  std::int64_t last = kNone;
  std::size_t items = 0;
  for (const LinePart& part : line.parts) {
    if (!part.Items().empty()) last = static_cast<std::int64_t>(part.Items().back().step);
    items += part.Items().size();
  }
  // A process without rows contributes the smallest value, so the result is kNone only if nobody
  // has rows. All processes then agree on hasRows and lastStep, on which gaps and reaches depend.
  last = ccx.Grid().Maximum(last);
  hasRows = last != kNone;
  lastStep = static_cast<double>(std::max(last, axis.Last()));
  const auto forParts = [&](auto job) {
    return RunJobs(ccx.Workers(), line.Count(), items / kWorthAWorker,
                   [&](std::size_t i) { return job(i), Status(); });
  };
  // Totals must exist before BringItems, which can then send one item instead of all steps of a
  // part.
  RETURN_IF_FAILED(Agreed(ccx, [&] { return forParts([&](std::size_t i) { AddUp(i); }); }));
  if (line.owners > 1) RETURN_IF_FAILED(BringItems());
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // Follows the exchange, so that parts filled from letters are considered too.
    for (const LinePart& part : line.parts) {
      if (part.parts.BytesPerGroup() > fullest->BytesPerGroup()) fullest = &part.parts;
    }
    stepCounts.resize(line.Count());
    return forParts([&](std::size_t i) { stepCounts[i] = line.IsMine(i) ? CountSteps(i) : 0; });
  }));
  // Sums only the parts of this process, as the others count as 0. The check comes before
  // SectionOf lists gaps, which can be far more numerous than rows.
  return CheckSteps(ccx, question.groupBy, std::accumulate(stepCounts.begin(), stepCounts.end(), 0.0),
                    question.fresh.BytesPerGroup());
}

// Of some parts.
CutLine::Reach CutLine::ReachOf(std::size_t begin, std::size_t end) const {
  // Edges are the first steps of parts: with edges 0, 10 and 20, part 0 reaches from 0 to 9. The
  // last part goes on to lastStep, so that rows behind the axis are included.
  return {line.edges[begin], end == line.Count() ? lastStep : line.edges[end] - 1};
}

// Whether one of the windows has a step before them.
bool CutLine::Has(const Reach& reach, double step) const {
  return IsInWindow(axis, question.window, step, reach.first);
}
// Whether it is there as long as any later one that is before them, too.
bool CutLine::Keeps(const Reach& reach, double step) const {
  const bool moves = question.window.kind == WindowRule::Moving;
  return IsInWindow(axis, question.window, step, moves ? reach.last : reach.first);
}

// What some windows need of a part before them.
std::span<const WindowItem> CutLine::ItemsFor(const Reach& reach, std::size_t part) const {
  const std::span<const WindowItem> items = line.parts[part].Items();
  // Items ascend by step, so if the last one is too early for the first window, the others are as
  // well.
  if (items.empty() || reach.first > reach.last || !Has(reach, items.back().step)) return {};
  const std::optional<WindowItem>& total = line.parts[part].Total();
  // The total is right only if no window drops a step of it, and the first step is the one dropped
  // earliest.
  if (total && Keeps(reach, items.front().step)) return {&*total, 1};
  const auto isTooEarly = [&](const WindowItem& item) { return !Has(reach, item.step); };
  // With moving windows of 7 steps, windows from 10 to 19 need steps 4 to 9 of a part from 0 to 9.
  // Step 0 has left by then, so the total can't be used.
  return {std::ranges::partition_point(items, isTooEarly), items.end()};
}

// Where somebody may need that. Lists of values would only be copied.
void CutLine::AddUp(std::size_t part) {
  const std::span<const WindowItem> items = line.parts[part].Items();
  if (items.size() < 2 || part + 1 == line.Count() || question.fresh.KeepsValues()) return;
  // If the first item is already outside the window of the next part's first step, no later part
  // could use the total.
  if (Has({line.edges[part + 1], lastStep}, items.front().step)) line.parts[part].AddUp();
}

// The parts of others get what the windows of this process need of them. Much comes in several rounds, whose
// letters take the same memory. Collective.
Status CutLine::BringItems() {
  constexpr std::size_t kAtOnce = std::size_t{2} << 20;  // bytes
  const auto forLetters = [&](std::size_t first, std::size_t step, auto use) {
    // Windows only look back, so letters go only to processes with later parts.
    for (std::size_t owner = line.rank + 1; owner < line.owners; ++owner) {
      const Reach reach = ReachOf(line.FirstOf(owner), line.FirstOf(owner + 1));
      for (std::size_t i = line.FirstOf(line.rank) + first; i < line.FirstOf(line.rank + 1); i += step) {
        const std::span<const WindowItem> items = ItemsFor(reach, i);
        if (!items.empty()) use(owner, i, items);
      }
    }
  };
  std::size_t bytes = 0;
  forLetters(0, 1, [&](std::size_t, std::size_t, auto items) { bytes += LinePart::BytesOf(items); });
  const auto most = static_cast<std::size_t>(ccx.Grid().Maximum(static_cast<std::int64_t>(bytes)));
  // Everybody makes as many rounds as the process with the most bytes needs, since each exchange
  // is collective. If that is 5 MiB, there are 3 rounds, and round 1 sends this process's parts 1,
  // 4, 7 and so on. Without any bytes there are none.
  const std::size_t rounds = std::min((most + kAtOnce - 1) / kAtOnce, line.each);
  for (std::size_t round = 0; round < rounds; ++round) {
    PartitionMail mail;
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      mail.out.resize(line.owners + 1);
      forLetters(round, rounds, [&](std::size_t owner, std::size_t i, auto items) {
        mail.out[owner].push_back({i, {}});
        std::vector<std::byte>& letter = mail.out[owner].back().bytes;
        AskForRoom(letter, LinePart::BytesOf(items));
        letter.reserve(LinePart::BytesOf(items));
        LinePart::SaveSteps(items, letter);
      });
      return Status();
    }));
    RETURN_IF_FAILED(mail.Exchange(ccx.Grid(), line.Count()));
    RETURN_IF_FAILED(Agreed(ccx, [&] { return TakeItems(mail); }));
  }
  return {};
}

Status CutLine::TakeItems(const PartitionMail& mail) {
  const auto count = std::ranges::count_if(mail.in, [](const auto& letters) { return !letters.empty(); });
  return RunJobs(ccx.Workers(), line.Count(), static_cast<std::size_t>(count), [&](std::size_t i) -> Status {
    if (mail.in[i].empty()) return {};
    const std::span<const std::byte> letter = mail.in[i].front();
    const double width = line.edges[i + 1] - line.edges[i];
    if (width * sizeof(double) <= static_cast<double>(letter.size()))
      line.parts[i].ExpectSteps(line.edges[i], width);
    RETURN_IF_FAILED(line.parts[i].Merge(letter));
    line.parts[i].Finish();
    // The items are complete only after Finish. Their total then serves the sections of this
    // process.
    AddUp(i);
    return {};
  });
}

// Calls useItem(item) for those of a part, and in their order useGap(begin, end) for the steps without rows
// that the answer has there: all of them, or those whose windows have some.
template <typename UseItem, typename UseGap>
void CutLine::Walk(std::size_t part, UseItem useItem, UseGap useGap) const {
  const bool fills = question.gaps == Gaps::Fill && hasRows;
  const bool reaches = !question.ofEachRow && question.window.kind != WindowRule::None;
  const double first = line.edges[part], end = line.edges[part + 1];
  double before = -HUGE_VAL;  // the last step that has rows
  for (std::size_t i = 0; i < part; ++i) {
    if (!line.parts[i].Items().empty()) before = line.parts[i].Items().back().step;
  }
  // Fills the space between the last step with rows and `next`. When filling, a part with edges 10
  // and 20 and rows at 12 and 15 gets the gaps 10 to 11, 13 to 14 and 16 to 19. Otherwise a gap
  // ends where windows lose the last row: with moving windows of 3 steps, a row at 5 adds only 6
  // and 7. Items that share a step leave no gap.
  const auto useGapUntil = [&](double next) {
    if (before + 1 >= next) return;
    const double begin = part == 0 && !fills ? before + 1 : std::max(before + 1, first);
    if (fills) {
      next = std::min(next, end);
    } else {
      next = reaches && before > -HUGE_VAL ? EndOfReach(axis, question.window, before + 1, next) : begin;
    }
    if (begin < next) useGap(begin, next);
  };
  for (const WindowItem& item : line.parts[part].Items()) {
    useGapUntil(item.step);
    useItem(item);
    before = item.step;
  }
  useGapUntil(end);
}

double CutLine::CountSteps(std::size_t part) const {
  double count = 0, last = kMissing;
  // Several items can have the same step, which counts once: items at 3, 3 and 5 are two steps,
  // and a filled gap at 4 makes three.
  Walk(
      part, [&](const WindowItem& item) { count += std::exchange(last, item.step) != item.step; },
      [&](double begin, double end) { count += end - begin; });
  return count;
}

CutLine::Section CutLine::SectionOf(std::size_t partition) {
  // Partitions are dealt in turn, but the parts of a process are adjacent. With 3 processes,
  // partition 7 is the third part of process 1.
  const std::size_t part = line.FirstOf(line.rank) + partition / line.owners;
  const auto steps = static_cast<std::size_t>(stepCounts[part]);
  WindowItems items;
  for (std::size_t i = 0; steps > 0 && i < part; ++i) {
    const std::span<const WindowItem> reached = ItemsFor(ReachOf(part, part + 1), i);
    items.insert(items.end(), reached.begin(), reached.end());
  }
  const std::size_t begin = items.size(), all = begin + std::max(steps, line.parts[part].Items().size());
  AskForRoom(items, all);
  items.reserve(all);
  std::vector<Levels> levels{Levels(question.Time())};
  Effort effort;
  const auto add = [&](const WindowItem& item) {
    effort.Spend(5);
    // Keys list a step once, even if it has several items. The first own item is always new,
    // whatever the reached items before it are.
    const bool isNew = items.size() == begin || items.back().step != item.step;
    if (isNew) levels.front().List(reinterpret_cast<const char*>(&item.step));
    items.push_back(item);
  };
  Walk(part, add, [&](double step, double end) {
    for (; step < end; ++step) add({step, 0, &nothing});
  });
  // The section refers to parts and to `nothing` rather than copying their statistics, so it must
  // not outlive this object.
  return {GroupKeys(std::move(levels), nullptr, question.groupBy.orders), std::move(items), begin,
          line.parts[part], *fullest};
}

}  // namespace zolt
