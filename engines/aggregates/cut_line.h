// A line of time without other keys, on which all workers of all processes work: each on a part of it.
//
// The windows of a part reach back into those before. Where all steps of such a part stay in these windows as
// long as any of them does, one item stands for them. So a part needs about as many items of others as it has
// itself, however long windows are, unless they keep all values. Those of other processes come for a few
// parts at a time.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "engines/aggregates/line_pass.h"

namespace zolt {

class CutLine {
 public:
  // The steps of a part that the answer has.
  struct Section {
    GroupKeys keys;     // in their order, for those who only read them
    WindowItems items;  // what their windows reach, and from `begin` on their own
    std::size_t begin;
    const LinePart& part;
    const Aggregates& fullest;  // of those that items are in
  };

  CutLine(RequestContext& request, const LineQuestion& itsQuestion);

  // Fails with ZOLT_W_GROUP_LIMIT or ZOLT_E_MEMORY_LIMIT before it takes the memory for too many steps
  // without rows. Collective.
  Status Scan();

  // Parts are dealt as partitions of groups are. Those of a process follow each other, and so do the
  // processes.
  std::size_t Partitions() const { return line.Count(); }
  // For those that this process owns, on several threads. Collective.
  using UseSection = std::function<void(std::size_t partition, Section& section)>;
  Status ForSections(const UseSection& use);

 private:
  // The windows of the steps from `first` to `last`.
  struct Reach {
    double first, last;
  };

  // What all processes know of a part that has rows.
  struct Outline {
    double first, last;               // steps
    std::optional<WindowItem> total;  // all its items in one, where somebody may need that
  };

  void SaveOutline(std::size_t part, std::vector<std::byte>& bytes) const;
  Status TakeOutlines(std::span<const std::byte> bytes);
  Status ShareOutlines();
  Reach ReachOf(std::size_t begin, std::size_t end) const;
  bool Has(const Reach& reach, double step) const;
  bool Keeps(const Reach& reach, double step) const;
  bool IsTotalEnough(const Reach& reach, std::size_t part) const;
  std::span<const WindowItem> ItemsFor(const Reach& reach, std::size_t part) const;
  template <typename Use>
  void ForLetters(std::size_t begin, std::size_t end, Use use) const;
  std::size_t CountLoads(std::size_t begin, std::size_t end) const;
  Status BringItems(std::size_t begin, std::size_t end);
  Status TakeItems(const PartitionMail& mail);
  template <typename UseItem, typename UseGap>
  void Walk(std::size_t part, UseItem useItem, UseGap useGap) const;
  double CountSteps(std::size_t part) const;
  Section SectionOf(std::size_t part, const Aggregates& fullest);

  RequestContext& ccx;
  const LineQuestion question;
  const Axis& axis;
  LineParts line;
  Aggregates nothing;                            // what steps without rows have
  std::vector<std::optional<Outline>> outlines;  // by part
  Aggregates totals;                             // the same
  std::vector<std::optional<LinePart>> brought;  // the same: some steps of those of other processes
  std::size_t workers = 1;                       // that are worth their while
  bool hasRows = false;
  double lastStep = 0;             // of the axis, or of rows behind it
  std::vector<double> stepCounts;  // by part
};

}  // namespace zolt
