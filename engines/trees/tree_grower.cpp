#include "engines/trees/tree_grower.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <numeric>
#include <utility>

#include "engines/trees/pruning.h"

namespace zolt {
namespace {

constexpr double kLeastClassGain = 1.110223024625157e-12;

}  // namespace

std::vector<std::uint32_t> OpenRows::Sort(int shift, std::size_t groups) {
  std::vector<std::uint32_t> begins(groups + 2);
  for (const std::int32_t place : places) ++begins[static_cast<std::size_t>(place >> shift) + 2];
  std::partial_sum(begins.begin(), begins.end(), begins.begin());
  const OpenRows before = *this;
  for (std::size_t i = 0; i < rows.size(); ++i) {
    const std::uint32_t to = begins[static_cast<std::size_t>(before.places[i] >> shift) + 1]++;
    rows[to] = before.rows[i];
    places[to] = before.places[i];
    drawn[to] = before.drawn[i];
  }
  begins.pop_back();
  return begins;
}

void TreeGrower::UseAllRows() {
  for (std::size_t i = 0; i < chunks.size(); ++i) {
    chunks[i].rows.resize(coded.chunks[i].rows);
    std::iota(chunks[i].rows.begin(), chunks[i].rows.end(), 0);
    chunks[i].places.assign(chunks[i].rows.size(), 0);
    chunks[i].drawn.assign(chunks[i].rows.size(), 1);
  }
}

void TreeGrower::DrawRows(const ForestOptions& rulesOfForest, std::uint64_t seed, SampledRows& bits) {
  const auto times = CountDraws(coded, rulesOfForest.fraction, seed);
  for (std::size_t i = 0; i < chunks.size(); ++i) {
    const std::size_t size = coded.chunks[i].rows;
    std::vector<std::uint64_t>& known = bits.emplace_back(size / 64 + 1);
    const std::size_t some = size - static_cast<std::size_t>(std::ranges::count(times[i], 0));
    CheckInterruption(some * OpenRows::kBytesPerRow);
    chunks[i].rows.reserve(some);
    chunks[i].drawn.reserve(some);
    for (std::uint32_t row = 0; row < size; ++row) {
      if (times[i][row] == 0) continue;
      known[row / 64] |= std::uint64_t{1} << row % 64;
      chunks[i].rows.push_back(row);
      chunks[i].drawn.push_back(times[i][row]);
    }
    chunks[i].places.assign(chunks[i].rows.size(), 0);
  }
}

void TreeGrower::ChooseColumns(OpenNode& openNode) {
  const auto isUsedAbove = [&](std::uint32_t column) {
    std::int32_t above = tree.At(openNode.node).parent;
    while (above >= 0 && std::cmp_not_equal(tree.At(above).column, column)) above = tree.At(above).parent;
    return above >= 0;
  };
  std::vector<std::uint32_t> columns;
  for (std::uint32_t i = 0; i < design.columns.size(); ++i) {
    if (i != design.target && (rules.reusesColumns || !isUsedAbove(i))) columns.push_back(i);
  }
  if (forest)
    DrawSubset(KeyedRandom(openNode.key), static_cast<std::size_t>(forest->columnsPerNode), columns);
  const std::size_t width = openNode.classes ? openNode.classes->count : design.CellWidth();
  for (const std::uint32_t column : columns) {
    const auto present = openNode.present.find(column);
    openNode.tried.push_back(
        {column, width, 0, present == openNode.present.end() ? nullptr : present->second.get()});
  }
}

void TreeGrower::ChooseColumns() {
  if (IsLastLevel() && !rules.keepsLastGains) return;
  for (OpenNode& openNode : open) ChooseColumns(openNode);
}

std::size_t TreeGrower::LayOutMarks() {
  constexpr std::size_t kFewCells = std::size_t{1} << 16;
  std::size_t words = 0, cells = 0;
  marks.clear();
  for (OpenNode& openNode : open) {
    const std::int32_t parent = tree.At(openNode.node).parent;
    if (parent < 0) continue;
    const double rows = tree.At(parent).rows / static_cast<double>(tree.At(parent).children.size());
    for (TriedColumn& tried : openNode.tried) {
      const std::size_t levels = design.columns[tried.column].Levels();
      if (!design.HasRanges(tried.column) || rows > static_cast<double>(levels)) continue;
      tried.marks = words;
      words += WordsFor(levels);
      cells += CellsOf(tried);
    }
  }
  if (cells > kFewCells) return words;
  for (OpenNode& openNode : open) {
    for (TriedColumn& tried : openNode.tried) tried.marks = kUnmarked;
  }
  return 0;
}

void TreeGrower::Mark(std::size_t chunk, std::span<MarkedBins> all) {
  MoveRows(chunk, [&](const auto* code, std::size_t i) {
    for (const TriedColumn& tried : open[static_cast<std::size_t>(chunks[chunk].places[i])].tried) {
      if (tried.marks == kUnmarked) continue;
      const std::size_t bin = code[tried.column];
      const std::uint64_t bit = std::uint64_t{1} << bin % MarkedBins::kBins;
      const std::atomic_ref word(all[tried.marks + bin / MarkedBins::kBins].bits);
      if (!(word.load(std::memory_order_relaxed) & bit)) word.fetch_or(bit, std::memory_order_relaxed);
    }
  });
}

void TreeGrower::TakeMarks(std::span<const MarkedBins> all) {
  routings.clear();  // all rows have moved
  marks.assign(all.begin(), all.end());
  markedBefore.resize(marks.size());
  for (OpenNode& openNode : open) {
    for (TriedColumn& tried : openNode.tried) {
      if (tried.marks == kUnmarked) continue;
      const std::size_t end = tried.marks + WordsFor(design.columns[tried.column].Levels());
      for (std::size_t word = tried.marks; word < end; ++word) {
        markedBefore[word] = tried.marked;
        tried.marked += static_cast<std::uint32_t>(std::popcount(marks[word].bits));
      }
    }
  }
}

std::size_t TreeGrower::LayOut() {
  const std::size_t size = 1 + design.TargetLevels() + kSums;
  std::size_t next = nodeCounts = open.size() * size;
  for (OpenNode& openNode : open) {
    openNode.counts = static_cast<std::size_t>(&openNode - open.data()) * size;
    for (TriedColumn& tried : openNode.tried) {
      tried.cells = next;
      next += CellsOf(tried);
    }
  }
  return next;
}

// Calls use(code, i) for each row that is still in an open node. `i` is its new index in the open rows.
template <typename Use>
void TreeGrower::MoveRows(std::size_t chunk, Use use) {
  OpenRows& rows = chunks[chunk];
  std::size_t remaining = 0;
  const auto move = [&, width = coded.columns, count = rows.rows.size()](const auto& codes) {
    for (std::size_t i = 0; i < count; ++i) {
      if (i + kRowsAhead < count) __builtin_prefetch(&codes[rows.rows[i + kRowsAhead] * width]);
      const auto* const code = &codes[rows.rows[i] * width];
      std::int32_t place = rows.places[i];
      if (!routings.empty()) {
        const RowRouting& routing = routings[static_cast<std::size_t>(place)];
        place = routing.places[routing.column < 0 ? 0 : code[routing.column]];
        if (place < 0) continue;
      }
      rows.rows[remaining] = rows.rows[i];
      rows.places[remaining] = place;
      rows.drawn[remaining] = rows.drawn[i];
      use(code, remaining++);
    }
  };
  std::visit(move, coded.chunks[chunk].codes);
  rows.rows.resize(remaining);
  rows.places.resize(remaining);
  rows.drawn.resize(remaining);
}

void TreeGrower::MoveRows() {
  for (std::size_t chunk = 0; chunk < chunks.size(); ++chunk)
    MoveRows(chunk, [](const auto*, std::size_t) {});
  routings.clear();
}

template <typename Code>
[[gnu::always_inline]] inline void TreeGrower::AddRow(const Code* code, std::size_t chunk, std::size_t i,
                                                      std::span<double> counts) const {
  const OpenRows& rows = chunks[chunk];
  const std::vector<double>& numbers = coded.chunks[chunk].target;
  const std::size_t row = rows.rows[i], target = code[design.target];
  double weight = rows.drawn[i];
  if (forest && !forest->weights.empty()) weight *= forest->weights[target];
  const OpenNode& node = open[static_cast<std::size_t>(rows.places[i])];
  double* const own = &counts[node.counts];
  ++own[0];
  own[1 + target] += weight;
  if (!numbers.empty() && !IsMissing(numbers[row])) AddNumber(numbers[row], weight, own + 1 + targetLevels);
  if (!design.isRegression) {
    const std::size_t place = PlaceOf(node, target);
    for (const TriedColumn& tried : node.tried)
      counts[CellOf(tried, code[tried.column], tried.width) + place] += weight;
    return;
  }
  const double number = numbers.empty() ? static_cast<double>(target) : numbers[row];
  if (IsMissing(number)) return;
  for (const TriedColumn& tried : node.tried) {
    AddNumber(number, weight, &counts[CellOf(tried, code[tried.column], kSums)]);
  }
}

void TreeGrower::AddRows(std::size_t chunk, std::size_t begin, std::size_t end,
                         std::span<double> counts) const {
  const std::vector<std::uint32_t>& rows = chunks[chunk].rows;
  const auto add = [&, width = coded.columns](const auto& codes) {
    for (std::size_t i = begin; i < end; ++i) {
      if (i + kRowsAhead < end) __builtin_prefetch(&codes[rows[i + kRowsAhead] * width]);
      AddRow(&codes[rows[i] * width], chunk, i, counts);
    }
  };
  std::visit(add, coded.chunks[chunk].codes);
}

// If the counts exceed the cache, each row would cause cache misses. Then the rows are grouped by nodes. Each
// sum still has its terms in the same order.
void TreeGrower::Count(std::size_t begin, std::size_t end, std::span<double> counts) {
  constexpr std::size_t kInNearCache = std::size_t{1} << 16, kInFarCache = std::size_t{1} << 19;  // counts
  if (counts.size() <= kInFarCache) {
    for (std::size_t chunk = begin; chunk < end; ++chunk) {
      MoveRows(chunk, [&](const auto* code, std::size_t i) { AddRow(code, chunk, i, counts); });
    }
    return;
  }
  const auto shift = static_cast<int>(std::bit_width(open.size() * kInNearCache / counts.size() / 2));
  const std::size_t groups = ((open.size() - 1) >> shift) + 1;
  std::vector<std::vector<std::uint32_t>> begins;
  for (std::size_t chunk = begin; chunk < end; ++chunk) {
    MoveRows(chunk, [](const auto*, std::size_t) {});
    begins.push_back(chunks[chunk].Sort(shift, groups));
  }
  for (std::size_t group = 0; group < groups; ++group) {
    for (std::size_t chunk = begin; chunk < end; ++chunk) {
      AddRows(chunk, begins[chunk - begin][group], begins[chunk - begin][group + 1], counts);
    }
  }
}

void TreeGrower::Describe(const OpenNode& openNode, std::span<const double> counts) {
  GrownNode& node = tree.At(openNode.node);
  const TreeColumn& target = design.Target();
  const std::span<const double> classes = counts.subspan(openNode.counts + 1, design.TargetLevels());
  if (openNode.node == 0) tree.distinctRows = counts[openNode.counts];
  node.rows = std::accumulate(classes.begin(), classes.end(), 0.0);
  if (node.shares.empty()) node.shares = tree.AddShares(classes, node.rows);  // else it is tried again
  node.knownRows = node.rows;
  if (target.isNominal && target.key.place.isText && !design.isRegression) return;

  const double* const found = &counts[openNode.counts + 1 + classes.size()];
  double n = found[0], sum = found[1], squares = found[2];
  for (std::size_t i = 0; target.isNominal && i < classes.size(); ++i) {
    const bool isText = target.key.place.isText;
    const double number = isText ? static_cast<double>(i) : target.means[i];
    if (IsMissing(number)) continue;
    n += classes[i];
    sum += classes[i] * number;
    squares += classes[i] * (isText ? number * number : target.squares[i]);
  }
  node.knownRows = n;
  if (n <= 0) {
    if (node.rows > 0) node.mean = node.squares = kMissing;
    return;
  }
  const double left = squares - sum * sum / n;
  node.squares = left > RoundingOf(n, squares) ? left : 0;
  node.mean = sum / n + design.Shift();
}

// Merges the fine bins of a column into bins with about the same number of the node's rows. Sets the bin of
// each fine one, and returns the cells of the merged bins.
std::vector<double> TreeGrower::NodeBins(TriedColumn& tried, std::span<const double> cells) const {
  const BinEdges& fine = *design.columns[tried.column].bins;
  const std::size_t width = tried.width, count = fine.lower.size();
  std::vector<std::int32_t>& binOf = tried.binOf;
  const auto rowsOf = [&](std::size_t i) {
    const std::span<const double> cell = cells.subspan(i * width, design.isRegression ? 1 : width);
    return std::accumulate(cell.begin(), cell.end(), 0.0);
  };
  double total = 0;
  for (std::size_t i = 0; i < count; ++i) total += rowsOf(i);
  const auto most = static_cast<std::size_t>(design.inputBins);
  const double wanted = std::max(std::floor(total / static_cast<double>(most)), 1.0);
  BinEdges found{{fine.lower.front()}, {}};
  binOf.resize(count);
  double rows = 0;
  for (std::size_t i = 0; i < count; ++i) {
    if (rows >= wanted && found.lower.size() < most) {
      found.upper.push_back(fine.lower[i]);
      found.lower.push_back(fine.lower[i]);
      rows = 0;  // the first fine bin after an edge doesn't count
    } else {
      rows += rowsOf(i);
    }
    binOf[i] = static_cast<std::int32_t>(found.upper.size());
  }
  found.upper.push_back(fine.upper.back());
  std::vector<double> merged(found.lower.size() * width);
  for (std::size_t i = 0; i < cells.size(); ++i) {
    merged[static_cast<std::size_t>(binOf[i / width]) * width + i % width] += cells[i];
  }
  tried.bins = std::make_shared<const BinEdges>(std::move(found));
  return merged;
}

// Returns the bins of a column that have rows in a node, with their cells.
TreeGrower::SomeLevels TreeGrower::BinsWithRows(const TriedColumn& tried, std::span<const double> cells,
                                                std::vector<double>& ofThese) const {
  const std::size_t width = tried.width;
  SomeLevels found;
  const auto add = [&](std::size_t bin) {
    const std::span<const double> cell = cells.first(width);
    cells = cells.subspan(width);
    if (std::ranges::all_of(cell, [](double rows) { return rows == 0; })) return;
    found.push_back(static_cast<std::int32_t>(bin));
    ofThese.insert(ofThese.end(), cell.begin(), cell.end());
  };
  if (tried.marked == 0) {
    for (std::size_t bin = 0; !cells.empty(); ++bin) add(bin);
    return found;
  }
  const std::size_t words = WordsFor(design.columns[tried.column].Levels());
  for (std::size_t word = 0; word < words; ++word) {
    for (std::uint64_t bits = marks[tried.marks + word].bits; bits != 0; bits &= bits - 1) {
      add(word * MarkedBins::kBins + static_cast<std::size_t>(std::countr_zero(bits)));
    }
  }
  return found;
}

// Assigns empty bins between two branches to the nearer one.
TreeGrower::SomeLevels TreeGrower::SpreadBranches(const TriedColumn& tried) const {
  const BinEdges& edges = *design.columns[tried.column].bins;
  const SomeLevels &bins = tried.withRows, &branchOf = tried.branchOf;
  SomeLevels all(edges.lower.size(), branchOf.back());
  std::size_t next = 0;
  for (std::size_t i = 0; i < bins.size(); ++i) {
    std::size_t end = static_cast<std::size_t>(bins[i]) + 1;
    if (i + 1 == bins.size()) {
      end = all.size();
    } else if (branchOf[i] != branchOf[i + 1]) {
      const auto other = static_cast<std::size_t>(bins[i + 1]);
      const double middle = edges.upper[end - 1] / 2 + edges.lower[other] / 2;
      while (end < other && edges.upper[end] <= middle) ++end;
    }
    for (; next < end; ++next) all[next] = branchOf[i];
  }
  return all;
}

TreeGrower::SplitQuality TreeGrower::Evaluate(Candidate candidate, std::span<const double> counts) {
  OpenNode& openNode = open[candidate.place];
  TriedColumn& tried = openNode.tried[candidate.tried];
  const std::span<const double> cells = counts.subspan(tried.cells, CellsOf(tried));
  if (!design.HasRanges(tried.column)) return Evaluate(openNode, tried, cells);
  std::vector<double> merged;
  tried.withRows = BinsWithRows(tried, cells, merged);
  return Evaluate(openNode, tried, merged);
}

// For columns with ranges, `cells` contains only the bins with rows.
TreeGrower::SplitQuality TreeGrower::Evaluate(const OpenNode& openNode, TriedColumn& tried,
                                              std::span<const double> cells) const {
  if (std::ranges::all_of(cells, [](double rows) { return rows == 0; })) return {};
  const TreeColumn& column = design.columns[tried.column];
  std::vector<double> merged;
  if (design.hasNodeBins && !column.isNominal && !design.HasRanges(tried.column)) {
    cells = merged = NodeBins(tried, cells);
  }
  SplitColumn split{.rows = {tried.width, cells},
                    .isOrdered = !column.isNominal,
                    .hasRanges = design.HasRanges(tried.column)};
  KeyedRandom random(KeyedRandom::KeyOf(openNode.key, tried.column));
  if (column.isNominal) {
    split.text = [&](std::size_t i) { return std::string_view(column.texts[LevelOf(tried, i)]); };
    if (forest) split.random = [&] { return random.Next(); };
  }
  SplitRules how = rules.split;
  how.triesAll &= how.smoothsTexts || !HasManyLevels(tried.column);  // even if few remain in this node
  Branching found = design.isRegression ? FindMeanSplit(split, how) : FindClassSplit(split, how);
  SplitQuality qualities{
      .merit = found.merit,
      .branches = static_cast<std::uint32_t>(found.branches),
      .levels = static_cast<std::uint32_t>(column.isNominal ? column.Levels() : split.rows.Size())};
  if (rules.keepsStatistics) {
    qualities.statistics =
        design.isRegression ? SplitStats{.gain = found.merit.gain} : TestClassSplit(split, found);
  }
  tried.branchOf = std::move(found.branchOf);
  return qualities;
}

void TreeGrower::Choose(std::span<const double> counts, std::span<const SplitQuality> qualities) {
  for (OpenNode& openNode : open) {
    ChooseBest(openNode, counts, qualities.first(openNode.tried.size()));
    qualities = qualities.subspan(openNode.tried.size());
  }
}

void TreeGrower::ChooseBest(OpenNode& openNode, std::span<const double> counts,
                            std::span<const SplitQuality> qualities) {
  Describe(openNode, counts);
  GrownNode& node = tree.At(openNode.node);
  std::vector<SplitStats> statistics(rules.keepsStatistics ? design.columns.size() : 0);
  SplitQuality best{.merit = {0, 1}};
  for (std::uint32_t i = 0; i < openNode.tried.size(); ++i) {
    const SplitQuality& its = qualities[i];
    if (rules.keepsStatistics) statistics[openNode.tried[i].column] = its.statistics;
    // Among columns with the same gain, prefer the one with the simplest split.
    const bool isSame = std::abs(its.merit.gain - best.merit.gain) <= its.merit.noise &&
                        std::abs(its.merit.tie - best.merit.tie) < kRounding && node.column >= 0;
    const bool isSimpler =
        isSame && std::pair(its.branches, its.levels) < std::pair(best.branches, best.levels);
    if (its.merit.gain <= 0 || !(its.merit.IsBetterThan(best.merit) || isSimpler)) continue;
    best = its;
    openNode.best = i;
    node.column = static_cast<std::int32_t>(openNode.tried[i].column);
    node.gain = best.merit.gain;
  }
  if (!rules.keepsStatistics) return;
  tree.statistics.resize(tree.nodes.size());
  tree.statistics[static_cast<std::size_t>(openNode.node)] = std::move(statistics);
}

// Sets the split by the best column: the branch of each level and, if the node has its own bins, these and
// the bin of each fine bin.
void TreeGrower::ApplyBestSplit(OpenNode& openNode, SomeLevels branchOf, SomeLevels binOf,
                                std::shared_ptr<const BinEdges> bins) {
  const TriedColumn& tried = openNode.tried[openNode.best];
  const TreeColumn& column = design.columns[tried.column];
  openNode.binOf = std::move(binOf);
  if (!openNode.binOf.empty()) {
    tree.At(openNode.node).bins = static_cast<std::int32_t>(tree.ownBins.size());
    tree.ownBins.push_back(std::move(bins));
  }
  if (tried.present) {
    openNode.branchOf.assign(column.Levels(), -1);
    for (std::size_t i = 0; i < branchOf.size(); ++i) openNode.branchOf[LevelOf(tried, i)] = branchOf[i];
  } else {
    openNode.branchOf = std::move(branchOf);
  }
}

void TreeGrower::SerializeSplit(Candidate candidate, std::span<const double> counts,
                                std::vector<std::byte>& message) const {
  const OpenNode& openNode = open[candidate.place];
  const TriedColumn& tried = openNode.tried[candidate.tried];
  if (openNode.best == kNoColumn) return;
  if (HasManyLevels(tried.column)) Append(message, FindPresent(tried, counts));
  if (openNode.best != candidate.tried) return;
  Append(message, BranchesOf(tried));
  Append(message, tried.binOf);
  if (tried.bins) Append(message, tried.bins->lower), Append(message, tried.bins->upper);
}

bool TreeGrower::DeserializeSplit(Candidate candidate, std::span<const std::byte>& message) {
  OpenNode& openNode = open[candidate.place];
  TriedColumn& tried = openNode.tried[candidate.tried];
  if (openNode.best == kNoColumn) return true;
  if (HasManyLevels(tried.column)) {
    SomeLevels found;
    if (!TakeValue(message, found)) return false;
    tried.found = std::make_shared<const SomeLevels>(std::move(found));
  }
  if (openNode.best != candidate.tried) return true;
  SomeLevels branchOf, binOf;
  BinEdges bins;
  if (!TakeValue(message, branchOf) || !TakeValue(message, binOf)) return false;
  if (!binOf.empty() && !(TakeValue(message, bins.lower) && TakeValue(message, bins.upper))) return false;
  ApplyBestSplit(openNode, std::move(branchOf), std::move(binOf),
                 std::make_shared<const BinEdges>(std::move(bins)));
  return true;
}

// Returns whether a node has enough rows for a split, and different target values.
bool TreeGrower::IsDivisible(const GrownNode& node) const {
  if (IsLastLevel() || node.rows < 2 * rules.split.leastRows) return false;
  return design.isRegression ? node.squares > 0 : node.ErrorRate() > 0;
}

bool TreeGrower::MaySplit(const GrownNode& node) const {
  return IsDivisible(node) && (design.isRegression ? node.column >= 0 : node.gain > kLeastClassGain);
}

// Returns whether the children of a node have fewer predicted errors than the node itself, or not many more.
bool TreeGrower::IsWorthIt(const GrownNode& parent) const {
  const double mine = PredictedErrors(parent, rules.confidence);
  double ofChildren = 0;
  for (const std::int32_t child : parent.children) {
    ofChildren += PredictedErrors(tree.At(child), rules.confidence);
  }
  return !(ofChildren - mine > rules.confidence * ofChildren);
}

TreeGrower::SomeLevels TreeGrower::FindPresent(const TriedColumn& tried,
                                               std::span<const double> counts) const {
  const std::size_t width = tried.width;
  const std::span<const double> cells = counts.subspan(tried.cells, CellsOf(tried));
  SomeLevels found;
  for (std::size_t i = 0; i * width < cells.size(); ++i) {
    const auto isThere = [](double rows) { return rows != 0; };
    if (std::ranges::any_of(cells.subspan(i * width, width), isThere)) {
      found.push_back(static_cast<std::int32_t>(LevelOf(tried, i)));
    }
  }
  return found;
}

// Returns the classes for the cells of a node's children: those of its own rows. The bins of numbers all have
// cells, because the rounding of the sums depends on the number of cells.
std::shared_ptr<const TreeGrower::SomeClasses> TreeGrower::FindClasses(const OpenNode& openNode) const {
  if (!design.HasWholeCounts()) return nullptr;
  SomeClasses found;
  for (const double share : tree.At(openNode.node).shares) {
    found.placeOf.push_back(static_cast<std::uint32_t>(found.count));
    if (share > 0) ++found.count;
  }
  // The last class decides between splits with the same gain, so it always has a count.
  found.count = found.placeOf.back() + std::size_t{1};
  const bool hasFewer = found.count < (openNode.classes ? openNode.classes->count : targetLevels);
  return hasFewer ? std::make_shared<const SomeClasses>(std::move(found)) : openNode.classes;
}

// Returns the levels that lead to each branch; for ranges, the first and the last one. Only levels with rows
// are visited if these are known.
std::vector<TreeGrower::SomeLevels> TreeGrower::LevelsOfBranches(const SomeLevels& branchOf, bool areRanges,
                                                                 const SomeLevels* withRows) {
  std::vector<SomeLevels> levels;
  const auto add = [&](std::size_t level) {
    if (branchOf[level] < 0) return;
    const auto branch = static_cast<std::size_t>(branchOf[level]);
    if (branch >= levels.size()) levels.resize(branch + 1);
    levels[branch].push_back(static_cast<std::int32_t>(level));
  };
  if (withRows) {
    for (const std::int32_t level : *withRows) add(static_cast<std::size_t>(level));
    return levels;
  }
  for (std::size_t i = 0; i < branchOf.size(); ++i) {
    const bool isInside = areRanges && i > 0 && i + 1 < branchOf.size() && branchOf[i - 1] == branchOf[i] &&
                          branchOf[i] == branchOf[i + 1];
    if (!isInside) add(i);
  }
  return levels;
}

void TreeGrower::AddChildren(const OpenNode& openNode, std::vector<OpenNode>& next) {
  auto present = openNode.present;
  for (const TriedColumn& tried : openNode.tried) {
    if (HasManyLevels(tried.column)) present[tried.column] = tried.found;
  }
  const std::shared_ptr<const SomeClasses> classes = FindClasses(openNode);
  const auto column = static_cast<std::uint32_t>(tree.At(openNode.node).column);
  const SomeLevels* const withRows = HasManyLevels(column) ? present.at(column).get() : nullptr;
  const std::vector<SomeLevels> levels =
      LevelsOfBranches(openNode.branchOf, design.HasRanges(column), withRows);
  const auto first = static_cast<std::int32_t>(tree.nodes.size());
  CheckCapacity(tree.nodes, tree.nodes.size() + levels.size());
  for (std::size_t branch = 0; branch < levels.size(); ++branch) {
    const auto number = static_cast<std::int32_t>(tree.nodes.size());
    next.push_back({.node = number,
                    .key = KeyedRandom::KeyOf(~openNode.key, branch),
                    .classes = classes,
                    .present = present});
    GrownNode& child = tree.nodes.emplace_back();
    GrownNode& node = tree.At(openNode.node);
    node.children = NodeNumbers(first, number + 1);
    child.parent = openNode.node;
    child.depth = node.depth + 1;
    if (design.HasRanges(column)) {
      child.levels.range = {levels[branch].front(), levels[branch].back()};
    } else {
      child.levels.list = tree.AddLevels(levels[branch]);
    }
    if (HasManyLevels(column)) next.back().present[column] = std::make_shared<SomeLevels>(levels[branch]);
  }
}

void TreeGrower::Split() {
  const std::size_t before = tree.nodes.size();
  SplitNodes();
  if (tree.nodes.size() == before) open.clear();
  ++level;
}

void TreeGrower::SplitNodes() {
  const bool checksParents = rules.pruning == Pruning::WhileGrowing && !design.isRegression && level > 1 &&
                             rules.confidence > 0 && rules.confidence < 1;
  std::vector<OpenNode> next;
  routings.clear();
  for (OpenNode& openNode : open) {
    RowRouting& routing = routings.emplace_back();
    const auto first = static_cast<std::int32_t>(next.size());
    const GrownNode& node = tree.At(openNode.node);
    if ((checksParents && !IsWorthIt(tree.At(node.parent))) || !MaySplit(node)) {
      // Next time other columns may be drawn for it.
      const bool continues = forest && design.isRegression && node.column < 0 && IsDivisible(node);
      routing.places = {continues ? first : -1};
      if (continues) {
        next.push_back({.node = openNode.node,
                        .key = KeyedRandom::KeyOf(~openNode.key, 0),
                        .present = openNode.present});
      }
      continue;
    }
    routing.column = node.column;
    AddChildren(openNode, next);
    routing.places = std::move(openNode.branchOf);
    if (!openNode.binOf.empty()) {  // rows only contain the fine bins
      const SomeLevels branchOf = std::exchange(routing.places, std::move(openNode.binOf));
      for (std::int32_t& bin : routing.places) bin = branchOf[static_cast<std::size_t>(bin)];
    }
    for (std::int32_t& branch : routing.places) branch = branch < 0 ? -1 : first + branch;
  }
  open = std::move(next);
}
}  // namespace zolt
