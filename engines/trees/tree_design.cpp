#include "engines/trees/tree_design.h"

#include <algorithm>
#include <cmath>

#include "engines/values/min_max.h"
#include "groups/scan_groups.h"

namespace zolt {
namespace {

// Count and sums of the numbers with the same text.
struct LevelNumbers {
  double count = 0, sum = 0, squares = 0;

  void Add(double number) {
    if (IsMissing(number)) return;
    ++count;
    sum += number;
    squares += number * number;
  }
  void Add(std::span<const double> numbers) {
    for (const double number : numbers) Add(number);
  }
  void Merge(const LevelNumbers& other) {
    count += other.count;
    sum += other.sum;
    squares += other.squares;
  }
};

// Separately for each column, because each is grouped like any other request.
Status FindTexts(RequestContext& ccx, const VisibleTable& rows, bool isTarget, TreeColumn& column) {
  GroupBy groupBy;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return groupBy.AddTexts(ccx, rows, column.source); }));
  groupBy.keys.front().keepsMissing = true;
  if (IsOurClient(ccx) && !isTarget) groupBy.DropTrailingBlanks();
  column.key = groupBy.keys.front();
  const std::vector<ValueLocation> places{column.key.place};
  using Numbers = ColumnsPerGroup<LevelNumbers>;
  Groups<Numbers> found;
  RETURN_IF_FAILED(ScanGroups(ccx, rows, groupBy, Numbers(places), found, GroupsAt::General));

  std::string texts;
  std::vector<std::size_t> lengths;
  std::vector<double>&means = column.means, &squares = column.squares;
  const std::size_t width = column.key.KeepsLengths() ? 0 : Levels(column.key).Width();
  const auto list = [&] {
    for (const GroupPlace place : OrderGroups(found, groupBy.orders)) {
      const std::string_view text = found.Text(place, 0);
      lengths.push_back(std::max(text.size(), width));
      texts.append(text).append(lengths.back() - text.size(), ' ');
      const LevelNumbers& numbers = found[place].front();
      means.push_back(numbers.count > 0 ? numbers.sum / numbers.count : kMissing);
      squares.push_back(numbers.count > 0 ? numbers.squares / numbers.count : kMissing);
    }
    return Status();
  };
  RETURN_IF_FAILED(Agreed(ccx, list));
  const int coordinator = ccx.Grid().Size() - 1;
  BroadcastWhole(ccx.Grid(), coordinator, texts);
  BroadcastWhole(ccx.Grid(), coordinator, lengths);
  BroadcastWhole(ccx.Grid(), coordinator, means);
  BroadcastWhole(ccx.Grid(), coordinator, squares);
  std::size_t begin = 0;
  for (const std::size_t length : lengths) {
    column.texts.push_back(texts.substr(begin, length));
    begin += length;
  }
  return {};
}

}  // namespace

std::size_t BinEdges::Find(double value) const {
  if (lower.size() < 2 || !(value > lower[0])) return 0;
  const double width = upper[0] - lower[0];
  const double guess = std::floor((value - lower[0]) / width);
  const auto last = static_cast<double>(lower.size() - 1);
  auto bin = static_cast<std::size_t>(guess < last ? std::max(guess, 0.0) : last);  // clients can send edges
  while (bin + 1 < lower.size() && !IsBelowEdge(value, lower[bin + 1])) ++bin;
  while (bin > 0 && IsBelowEdge(value, lower[bin])) --bin;
  return bin;
}

BinEdges EvenBins(double minimum, double maximum, std::size_t count) {
  BinEdges bins;
  const double width = (maximum - minimum) / static_cast<double>(count);
  for (std::size_t i = 0; i < count; ++i) {
    bins.lower.push_back(minimum + static_cast<double>(i) * width);
    // The same expression as the next lower edge.
    bins.upper.push_back(minimum + static_cast<double>(i + 1) * width);
  }
  return bins;
}

Status FindLevels(RequestContext& ccx, TreeDesign& design) {
  std::vector<const qjVar*> numbers;
  for (TreeColumn& column : design.columns) {
    if (column.isNominal) {
      RETURN_IF_FAILED(FindTexts(ccx, design.rows, &column == &design.Target(), column));
    } else {
      numbers.push_back(column.source.column);
    }
  }
  std::vector<SummaryStats> ranges;
  if (!numbers.empty()) RETURN_IF_FAILED(GetMinMax(ccx, design.rows, numbers, ranges));
  std::vector<BinEdges> frequencyBins;
  if (design.hasFrequencyBins) {
    RETURN_IF_FAILED(FindFrequencyBins(ccx, design, numbers, ranges, frequencyBins));
  }
  std::size_t next = 0;
  for (TreeColumn& column : design.columns) {
    if (column.isNominal) continue;
    const bool isTarget = &column == &design.Target();
    if (design.hasFrequencyBins && !isTarget) {
      column.bins = std::make_shared<const BinEdges>(std::move(frequencyBins[next++]));
      continue;
    }
    const SummaryStats& range = ranges[next++];
    const std::int32_t count = isTarget             ? design.targetBins
                               : design.hasNodeBins ? 100 * design.inputBins
                                                    : design.inputBins;
    const bool hasValues = range.n > 0;
    // A single interval of the target means that its mean is predicted.
    column.bins = std::make_shared<const BinEdges>(
        EvenBins(hasValues ? range.min : 0, hasValues ? range.max : 0,
                 hasValues || isTarget ? static_cast<std::size_t>(count) : 1));
  }
  const TreeColumn& target = design.Target();
  if (design.isRegression && target.isNominal && target.Levels() > 2) {
    return ccx.journal->Report(ZOLT_E_MODEL_RESPONSE_LEVELS,
                               {TextView(target.Column().name), std::int64_t{std::ssize(target.texts)}});
  }
  return {};
}

}  // namespace zolt
