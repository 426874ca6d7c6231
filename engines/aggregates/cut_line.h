// A line of time without other keys, on which all workers of all processes work: each on a part of it.
//
// The windows of a part reach back into those before. Where all steps of such a part stay in these windows as
// long as any of them does, one item stands for them. So a part needs about as many items of others as it has
// itself, however long windows are, unless they keep all values.
#pragma once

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
  // Of one that this process owns. Several threads may ask.
  Section SectionOf(std::size_t partition);

 private:
  // The windows of the steps from `first` to `last`.
  struct Reach {
    double first, last;
  };

  Reach ReachOf(std::size_t begin, std::size_t end) const;
  bool Has(const Reach& reach, double step) const;
  bool Keeps(const Reach& reach, double step) const;
  std::span<const WindowItem> ItemsFor(const Reach& reach, std::size_t part) const;
  void AddUp(std::size_t part);
  Status BringItems();
  Status TakeItems(const PartitionMail& mail);
  template <typename UseItem, typename UseGap>
  void Walk(std::size_t part, UseItem useItem, UseGap useGap) const;
  double CountSteps(std::size_t part) const;

  RequestContext& ccx;
  const LineQuestion question;
  const Axis& axis;
  LineParts line;
  Aggregates nothing;  // what steps without rows have
  bool hasRows = false;
  double lastStep = 0;             // of the axis, or of rows behind it
  std::vector<double> stepCounts;  // by part
  const Aggregates* fullest = &nothing;
};

}  // namespace zolt
