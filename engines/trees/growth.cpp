#include "engines/trees/growth.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <utility>

#include "groups/bytes.h"
#include "numeric/random/hash.h"
#include "numeric/random/stream.h"
#include "numeric/random/variates.h"
#include "request/tables.h"
#include "scan/team.h"

namespace zolt {
namespace {

constexpr double kLeastClassGain = 1.110223024625157e-12;

// A stream with a seed of its own, from which all processes draw the same.
class TreeRandom {
 public:
  TreeRandom(std::uint64_t seed, std::uint64_t key, std::uint64_t thread) {
    stream.seed = seed;
    stream.key = key;
    stream.thread = thread;
    (void)zmrsrnd(&stream);
  }
  double Next() {
    ++drawn;
    return GetOneVariateUNIFORM(&stream);
  }
  std::uint64_t Drawn() const { return drawn; }
  // Goes on to where another process is.
  void Follow(std::uint64_t itsDrawn) {
    while (drawn < itsDrawn) (void)Next();
  }
  std::size_t Below(std::size_t count) {
    return std::min(static_cast<std::size_t>(Next() * static_cast<double>(count)), count - 1);
  }
  // How many of `draws` from `all` rows fall among the first `some`.
  std::size_t Share(std::size_t draws, std::size_t some, std::size_t all) {
    if (some == all || draws == 0) return draws;
    const double share = static_cast<double>(some) / static_cast<double>(all);
    return static_cast<std::size_t>(GetOneVariateBINOMIAL(&stream, static_cast<std::int64_t>(draws), share));
  }

 private:
  MRStruct stream{};
  std::uint64_t drawn = 0;  // by Next
};

// Rows that are drawn with replacement, from those of all processes. These are drawn from block by block, so
// that nobody keeps more than a block in mind.
class RowDraws {
 public:
  RowDraws(double fraction, std::size_t rows, std::uint64_t itsSeed)
      : all(rows), seed(itsSeed), shares(seed, 0, 0) {
    left = static_cast<std::size_t>(fraction * static_cast<double>(all));
    if (left == 0) left = all;
  }

  // How often a row was drawn. Later calls ask for later rows.
  std::uint8_t Of(std::uint64_t row) {
    while (row >= begin + times.size()) DrawNext();
    return times[row - begin];
  }

 private:
  static constexpr std::size_t kBlock = 1 << 16;

  void DrawNext() {
    begin += times.size();
    times.assign(std::min(kBlock, all - begin), 0);
    const std::size_t draws = shares.Share(left, times.size(), all - begin);
    left -= draws;
    // Each process draws for all of them, so a stream would take too long.
    const std::uint64_t key = fmix64(seed ^ fmix64(begin + 1));
    for (std::size_t i = 0; i < draws; ++i) ++times[(fmix64(key + i) >> 32) * times.size() >> 32];
  }

  const std::size_t all;
  const std::uint64_t seed;
  TreeRandom shares;
  std::size_t left;
  std::size_t begin = 0;
  std::vector<std::uint8_t> times{};  // of the rows of a block
};

// The rows of one piece that are still in open nodes.
struct OpenRows {
  std::vector<std::uint32_t> rows;
  std::vector<std::int32_t> places;  // of their nodes among the open ones
  std::vector<std::uint8_t> drawn;   // how often; 255 times doesn't happen
};

class TreeGrower {
 public:
  TreeGrower(const TreeDesign& itsDesign, const TreeRules& itsRules, const CodedRows& itsRows)
      : design(itsDesign), rules(itsRules), coded(itsRows), pieces(itsRows.pieces.size()) {
    tree.nodes.emplace_back();
    open = {{.node = 0}};
  }

  void TakeAllRows() {
    for (std::size_t i = 0; i < pieces.size(); ++i) {
      pieces[i].rows.resize(coded.pieces[i].rows);
      std::iota(pieces[i].rows.begin(), pieces[i].rows.end(), 0);
      pieces[i].places.assign(pieces[i].rows.size(), 0);
      pieces[i].drawn.assign(pieces[i].rows.size(), 1);
    }
  }
  void DrawRows(const ForestRules& forest, std::uint64_t seed, DrawnRows& bits);
  void DrawColumns(const ForestRules& itsForest, std::uint64_t seed) {
    forest = &itsForest;
    random.emplace(seed, 1, 0);
  }

  // Gives each open node its cells and says how many there are. The nodes' own counts come first.
  std::size_t LayOut();
  std::size_t OwnCounts() const { return ownCounts; }
  // Moves rows to the open nodes and adds them to the counts.
  void Count(std::size_t piece, std::span<double> counts) {
    std::visit([&](const auto& codes) { CountRows(codes.data(), piece, counts); }, coded.pieces[piece].codes);
  }
  std::size_t OpenNodes() const { return open.size(); }

  // Calls visit(candidate, cells) for each column that may split an open node, with the place of its cells.
  struct Candidate {
    std::uint32_t place, tried;
  };
  template <typename Visit>
  void ForEachCandidate(Visit visit) const {
    for (std::uint32_t place = 0; place < open.size(); ++place) {
      for (std::uint32_t i = 0; i < open[place].tried.size(); ++i)
        visit({place, i}, open[place].tried[i].cells);
    }
  }
  // How well a column could split a node.
  struct Judged {
    Merit merit{};
    std::uint32_t branches = 0, levels = 0;
    SplitStats statistics{};
  };
  Judged Judge(Candidate candidate, std::span<const double> counts);
  // Takes the best column of each node. They are in the order of the candidates.
  void Choose(std::span<const double> counts, std::span<const Judged> judged);
  // What the others must know of a candidate that they haven't judged.
  void Tell(Candidate candidate, std::span<const double> counts, std::vector<std::byte>& told) const;
  bool Hear(Candidate candidate, std::span<const std::byte>& told);
  void TellRandom(std::vector<std::byte>& told) const { Append(told, random ? random->Drawn() : 0); }
  bool HearRandom(std::span<const std::byte>& told) {
    std::uint64_t drawn;
    if (!TakeValue(told, drawn)) return false;
    if (random) random->Follow(drawn);
    return true;
  }
  void Split();

  GrownTree tree;

 private:
  using SomeLevels = std::vector<std::int32_t>;  // ascending
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  struct Tried {
    std::uint32_t column;
    std::size_t cells = 0;                // where they begin
    const SomeLevels* present = nullptr;  // that have cells; null: all
    // The best split, where it was judged.
    std::vector<std::int32_t> branchOf{}, binOf{};
    std::shared_ptr<const BinEdges> bins{};
    std::shared_ptr<const SomeLevels> found{};  // that have rows, of many
  };
  struct OpenNode {
    std::int32_t node;
    // Where its own counts begin: distinct rows, then the levels of the target, then its sums.
    std::size_t counts = 0;
    std::vector<Tried> tried{};
    std::uint32_t best = kNone;  // of them
    // By columns with many levels: those that rows here can have. Most are in other nodes.
    std::map<std::uint32_t, std::shared_ptr<const SomeLevels>> present{};
    std::vector<std::int32_t> branchOf{};  // of each level of the best column
    std::vector<std::int32_t> binOf{};     // of its fine bins, where the node has bins of its own
  };
  // Where the rows of a node go that was open on the last level.
  struct Way {
    std::int32_t column = -1;  // -1: all go to the same place
    std::vector<std::int32_t> places{};
  };

  // Of numbers: how many, their sum and that of their squares.
  static constexpr std::size_t kSums = 3;
  static void AddNumber(double number, double weight, double* sums) {
    sums[0] += weight;
    sums[1] += weight * number;
    sums[2] += weight * number * number;
  }

  bool HasManyLevels(std::size_t column) const {
    return design.columns[column].isNominal && design.columns[column].Levels() >= kManyLevels;
  }
  std::size_t CellsOf(const Tried& tried) const {
    const std::size_t levels = tried.present ? tried.present->size() : design.columns[tried.column].Levels();
    return levels * design.CellWidth();
  }
  static std::size_t CellOf(const Tried& tried, std::size_t code, std::size_t width) {
    if (tried.present) {
      const auto place = std::ranges::lower_bound(*tried.present, static_cast<std::int32_t>(code));
      code = static_cast<std::size_t>(place - tried.present->begin());
    }
    return tried.cells + code * width;
  }
  static std::size_t LevelOf(const Tried& tried, std::size_t i) {
    return tried.present ? static_cast<std::size_t>((*tried.present)[i]) : i;
  }

  bool IsLastLevel() const { return level >= rules.mostLevels; }
  void ChooseColumns(OpenNode& node);
  template <typename Code>
  void CountRows(const Code* codes, std::size_t piece, std::span<double> counts);
  void Describe(const OpenNode& place, std::span<const double> counts);
  std::vector<double> NodeBins(std::size_t column, std::span<const double> cells,
                               std::shared_ptr<const BinEdges>& bins, std::vector<std::int32_t>& binOf) const;
  bool IsDivisible(const GrownNode& node) const;
  bool MaySplit(const GrownNode& node) const;
  bool IsWorthIt(const GrownNode& parent) const;
  SomeLevels FindPresent(const Tried& tried, std::span<const double> counts) const;
  void AddChildren(const OpenNode& place, std::vector<OpenNode>& next);

  const TreeDesign& design;
  const TreeRules& rules;
  const CodedRows& coded;
  const ForestRules* forest = nullptr;
  std::optional<TreeRandom> random;
  std::vector<OpenRows> pieces;
  std::vector<OpenNode> open;
  std::size_t ownCounts = 0;
  std::vector<Way> ways;  // none on the first level
  std::int32_t level = 1;
};

void TreeGrower::DrawRows(const ForestRules& rulesOfForest, std::uint64_t seed, DrawnRows& bits) {
  std::vector<std::vector<std::uint8_t>> times;
  for (const CodedPiece& piece : coded.pieces) times.emplace_back(piece.rows);
  RowDraws draws(rulesOfForest.fraction, coded.all, seed);
  for (const std::vector<RowNumber>& rows : coded.numbers) {
    for (const RowNumber& row : rows) times[row.piece][row.row] = draws.Of(row.number);
  }
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const std::size_t size = coded.pieces[i].rows;
    std::vector<std::uint64_t>& known = bits.emplace_back(size / 64 + 1);
    for (std::uint32_t row = 0; row < size; ++row) {
      if (times[i][row] == 0) continue;
      known[row / 64] |= std::uint64_t{1} << row % 64;
      pieces[i].rows.push_back(row);
      pieces[i].drawn.push_back(times[i][row]);
    }
    pieces[i].places.assign(pieces[i].rows.size(), 0);
  }
}

void TreeGrower::ChooseColumns(OpenNode& place) {
  const auto isUsedAbove = [&](std::uint32_t column) {
    std::int32_t above = tree.At(place.node).parent;
    while (above >= 0 && std::cmp_not_equal(tree.At(above).column, column)) above = tree.At(above).parent;
    return above >= 0;
  };
  std::vector<std::uint32_t> columns;
  for (std::uint32_t i = 0; i < design.columns.size(); ++i) {
    if (i != design.target && (rules.reusesColumns || !isUsedAbove(i))) columns.push_back(i);
  }
  if (forest) {
    const auto wanted = std::min(static_cast<std::size_t>(forest->columnsPerNode), columns.size());
    for (std::size_t i = 0; i < wanted; ++i)
      std::swap(columns[i], columns[i + random->Below(columns.size() - i)]);
    columns.resize(wanted);
    std::ranges::sort(columns);
  }
  for (const std::uint32_t column : columns) {
    const auto present = place.present.find(column);
    place.tried.push_back({column, 0, present == place.present.end() ? nullptr : present->second.get()});
  }
}

std::size_t TreeGrower::LayOut() {
  const std::size_t size = 1 + design.TargetLevels() + kSums;
  std::size_t next = ownCounts = open.size() * size;
  const bool isSplit = !IsLastLevel() || rules.keepsLastGains;
  for (OpenNode& place : open) {
    place.counts = static_cast<std::size_t>(&place - open.data()) * size;
    if (isSplit) ChooseColumns(place);
    for (Tried& tried : place.tried) {
      tried.cells = next;
      next += CellsOf(tried);
    }
  }
  return next;
}

template <typename Code>
void TreeGrower::CountRows(const Code* codes, std::size_t piece, std::span<double> counts) {
  const std::size_t width = coded.columns, targetLevels = design.TargetLevels();
  const std::vector<double>& numbers = coded.pieces[piece].target;
  OpenRows& rows = pieces[piece];
  std::size_t kept = 0;
  for (std::size_t i = 0; i < rows.rows.size(); ++i) {
    const std::uint32_t row = rows.rows[i];
    const Code* const code = codes + row * width;
    std::int32_t place = rows.places[i];
    if (!ways.empty()) {
      const Way& way = ways[static_cast<std::size_t>(place)];
      place = way.places[way.column < 0 ? 0 : code[way.column]];
      if (place < 0) continue;
    }
    rows.rows[kept] = row;
    rows.places[kept] = place;
    rows.drawn[kept++] = rows.drawn[i];

    const std::size_t target = code[design.target];
    double weight = rows.drawn[kept - 1];
    if (forest && !forest->weights.empty()) weight *= forest->weights[target];
    const OpenNode& node = open[static_cast<std::size_t>(place)];
    double* const own = &counts[node.counts];
    ++own[0];
    own[1 + target] += weight;
    if (!numbers.empty() && !IsMissing(numbers[row])) AddNumber(numbers[row], weight, own + 1 + targetLevels);
    if (!design.isRegression) {
      for (const Tried& tried : node.tried) {
        counts[CellOf(tried, code[tried.column], targetLevels) + target] += weight;
      }
      continue;
    }
    const double number = numbers.empty() ? static_cast<double>(target) : numbers[row];
    if (IsMissing(number)) continue;
    for (const Tried& tried : node.tried) {
      AddNumber(number, weight, &counts[CellOf(tried, code[tried.column], kSums)]);
    }
  }
  rows.rows.resize(kept);
  rows.places.resize(kept);
  rows.drawn.resize(kept);
}

void TreeGrower::Describe(const OpenNode& place, std::span<const double> counts) {
  GrownNode& node = tree.At(place.node);
  const TreeColumn& target = design.Target();
  const std::span<const double> classes = counts.subspan(place.counts + 1, design.TargetLevels());
  node.distinctRows = counts[place.counts];
  node.rows = std::accumulate(classes.begin(), classes.end(), 0.0);
  node.shares.assign(classes.begin(), classes.end());
  if (node.rows > 0) {
    for (double& share : node.shares) share /= node.rows;
  }
  if (target.isNominal && target.key.place.isText && !design.isRegression) return;

  const double* const found = &counts[place.counts + 1 + classes.size()];
  double n = found[0], sum = found[1], squares = found[2];
  for (std::size_t i = 0; target.isNominal && i < classes.size(); ++i) {
    const bool isText = target.key.place.isText;
    const double number = isText ? static_cast<double>(i) : target.means[i];
    if (IsMissing(number)) continue;
    n += classes[i];
    sum += classes[i] * number;
    squares += classes[i] * (isText ? number * number : target.squares[i]);
  }
  node.missingRows = node.rows - n;
  if (n <= 0) {
    if (node.rows > 0) node.mean = node.deviation = node.spread = node.squares = kMissing;
    return;
  }
  const double left = squares - sum * sum / n;
  node.squares = left > RoundingOf(n, squares) ? left : 0;
  node.mean = sum / n + design.Shift();
  node.deviation = n > 1 ? std::sqrt(node.squares / (n - 1)) : 0;
  node.spread = std::sqrt(node.squares / n);
}

// Divides the rows of a node evenly among the bins of a column. Says which bin each fine one belongs to, and
// returns the cells of the bins.
std::vector<double> TreeGrower::NodeBins(std::size_t column, std::span<const double> cells,
                                         std::shared_ptr<const BinEdges>& bins,
                                         std::vector<std::int32_t>& binOf) const {
  const BinEdges& fine = *design.columns[column].bins;
  const std::size_t width = design.CellWidth(), count = fine.lower.size();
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
      rows = 0;  // the fine bin after an edge counts for none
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
  bins = std::make_shared<const BinEdges>(std::move(found));
  return merged;
}

TreeGrower::Judged TreeGrower::Judge(Candidate candidate, std::span<const double> counts) {
  Tried& tried = open[candidate.place].tried[candidate.tried];
  const TreeColumn& column = design.columns[tried.column];
  std::span<const double> cells = counts.subspan(tried.cells, CellsOf(tried));
  if (std::ranges::all_of(cells, [](double rows) { return rows == 0; })) return {};
  std::vector<double> merged;
  if (design.hasNodeBins && !column.isNominal) {
    cells = merged = NodeBins(tried.column, cells, tried.bins, tried.binOf);
  }
  SplitColumn split{.rows = {design.CellWidth(), cells}, .isOrdered = !column.isNominal};
  if (column.isNominal) {
    split.text = [&](std::size_t i) { return std::string_view(column.texts[LevelOf(tried, i)]); };
    if (random) split.random = [&] { return random->Next(); };
  }
  SplitRules how = rules.split;
  how.triesAll &= !HasManyLevels(tried.column);  // however few are left here
  Branching found = design.isRegression ? FindMeanSplit(split, how) : FindClassSplit(split, how);
  Judged judged{.merit = found.merit,
                .branches = static_cast<std::uint32_t>(found.branches),
                .levels = static_cast<std::uint32_t>(column.isNominal ? column.Levels() : split.rows.Size())};
  if (rules.keepsStatistics) {
    judged.statistics =
        design.isRegression ? SplitStats{.gain = found.merit.gain} : TestClassSplit(split, found);
  }
  tried.branchOf = std::move(found.branchOf);
  return judged;
}

void TreeGrower::Choose(std::span<const double> counts, std::span<const Judged> judged) {
  for (OpenNode& place : open) {
    Describe(place, counts);
    GrownNode& node = tree.At(place.node);
    if (rules.keepsStatistics) node.statistics.assign(design.columns.size(), SplitStats());
    Judged best{.merit = {0, 1}};
    for (std::uint32_t i = 0; i < place.tried.size(); ++i) {
      const Judged& its = judged[i];
      if (rules.keepsStatistics) node.statistics[place.tried[i].column] = its.statistics;
      // Of columns with the same gain the one with the simplest split.
      const bool isSame = std::abs(its.merit.gain - best.merit.gain) <= its.merit.noise &&
                          std::abs(its.merit.tie - best.merit.tie) < kRounding && node.column >= 0;
      const bool isSimpler =
          isSame && std::pair(its.branches, its.levels) < std::pair(best.branches, best.levels);
      if (its.merit.gain <= 0 || !(its.merit.IsBetterThan(best.merit) || isSimpler)) continue;
      best = its;
      place.best = i;
      node.column = static_cast<std::int32_t>(place.tried[i].column);
      node.gain = best.merit.gain;
    }
    judged = judged.subspan(place.tried.size());
  }
}

void TreeGrower::Tell(Candidate candidate, std::span<const double> counts,
                      std::vector<std::byte>& told) const {
  const OpenNode& place = open[candidate.place];
  const Tried& tried = place.tried[candidate.tried];
  if (place.best == kNone) return;
  if (HasManyLevels(tried.column)) Append(told, FindPresent(tried, counts));
  if (place.best != candidate.tried) return;
  Append(told, tried.branchOf);
  Append(told, tried.binOf);
  if (tried.bins) Append(told, tried.bins->lower), Append(told, tried.bins->upper);
}

bool TreeGrower::Hear(Candidate candidate, std::span<const std::byte>& told) {
  OpenNode& place = open[candidate.place];
  Tried& tried = place.tried[candidate.tried];
  if (place.best == kNone) return true;
  if (HasManyLevels(tried.column)) {
    SomeLevels found;
    if (!TakeValue(told, found)) return false;
    tried.found = std::make_shared<const SomeLevels>(std::move(found));
  }
  if (place.best != candidate.tried) return true;
  const TreeColumn& column = design.columns[tried.column];
  SomeLevels branchOf;
  if (!TakeValue(told, branchOf) || !TakeValue(told, place.binOf)) return false;
  GrownNode& node = tree.At(place.node);
  node.bins = column.bins;
  if (!place.binOf.empty()) {
    BinEdges bins;
    if (!TakeValue(told, bins.lower) || !TakeValue(told, bins.upper)) return false;
    node.bins = std::make_shared<const BinEdges>(std::move(bins));
  }
  if (tried.present) {
    place.branchOf.assign(column.Levels(), -1);
    for (std::size_t i = 0; i < branchOf.size(); ++i) place.branchOf[LevelOf(tried, i)] = branchOf[i];
  } else {
    place.branchOf = std::move(branchOf);
  }
  return true;
}

// Whether there are enough rows for a split, and something that it could tell about them.
bool TreeGrower::IsDivisible(const GrownNode& node) const {
  if (IsLastLevel() || node.rows < 2 * rules.split.leastRows) return false;
  return design.isRegression ? node.squares > 0 : node.ErrorRate() > 0;
}

bool TreeGrower::MaySplit(const GrownNode& node) const {
  return IsDivisible(node) && (design.isRegression ? node.column >= 0 : node.gain > kLeastClassGain);
}

// Whether the children of a node are going to make fewer errors than it does, or not many more.
bool TreeGrower::IsWorthIt(const GrownNode& parent) const {
  const double mine = PredictedErrors(parent, rules.confidence);
  double ofChildren = 0;
  for (const std::int32_t child : parent.children) {
    ofChildren += PredictedErrors(tree.At(child), rules.confidence);
  }
  return !(ofChildren - mine > rules.confidence * ofChildren);
}

TreeGrower::SomeLevels TreeGrower::FindPresent(const Tried& tried, std::span<const double> counts) const {
  const std::size_t width = design.CellWidth();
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

void TreeGrower::AddChildren(const OpenNode& place, std::vector<OpenNode>& next) {
  auto present = place.present;
  for (const Tried& tried : place.tried) {
    if (HasManyLevels(tried.column)) present[tried.column] = tried.found;
  }
  const std::int32_t count = *std::ranges::max_element(place.branchOf) + 1;
  for (std::int32_t branch = 0; branch < count; ++branch) {
    const auto number = static_cast<std::int32_t>(tree.nodes.size());
    next.push_back({.node = number, .present = present});
    GrownNode& child = tree.nodes.emplace_back();
    GrownNode& node = tree.At(place.node);
    node.children.push_back(number);
    child.parent = place.node;
    child.depth = node.depth + 1;
    for (std::size_t i = 0; i < place.branchOf.size(); ++i) {
      if (place.branchOf[i] == branch) child.levels.push_back(static_cast<std::int32_t>(i));
    }
    const auto column = static_cast<std::uint32_t>(node.column);
    if (HasManyLevels(column)) next.back().present[column] = std::make_shared<SomeLevels>(child.levels);
  }
}

void TreeGrower::Split() {
  const bool checksParents = rules.pruning == Pruning::WhileGrowing && !design.isRegression && level > 1 &&
                             rules.confidence > 0 && rules.confidence < 1;
  const std::size_t before = tree.nodes.size();
  std::vector<OpenNode> next;
  ways.clear();
  for (const OpenNode& place : open) {
    Way& way = ways.emplace_back();
    const auto first = static_cast<std::int32_t>(next.size());
    const GrownNode& node = tree.At(place.node);
    if ((checksParents && !IsWorthIt(tree.At(node.parent))) || !MaySplit(node)) {
      // Other columns may be drawn for it the next time.
      const bool goesOn = forest && design.isRegression && node.column < 0 && IsDivisible(node);
      way.places = {goesOn ? first : -1};
      if (goesOn) next.push_back({.node = place.node, .present = place.present});
      continue;
    }
    way.column = node.column;
    way.places = place.branchOf;
    if (!place.binOf.empty()) {  // rows only know their fine bins
      way.places = place.binOf;
      for (std::int32_t& bin : way.places) bin = place.branchOf[static_cast<std::size_t>(bin)];
    }
    for (std::int32_t& branch : way.places) branch = branch < 0 ? -1 : first + branch;
    AddChildren(place, next);
  }
  open = tree.nodes.size() > before ? std::move(next) : std::vector<OpenNode>();
  ++level;
}

// Trees that grow side by side, so that one agreement of the processes does for all of them. Each process
// counts its rows for all columns of the open nodes, and judges some of these by the counts of all.
class Growth {
 public:
  Growth(RequestContext& request, const CodedRows& itsRows, std::span<TreeGrower> trees, std::size_t itsParts,
         bool hasRandom)
      : ccx(request),
        team(request.Workers(), &request.Grid()),
        rows(itsRows),
        mostParts(itsParts),
        isForest(hasRandom) {
    for (TreeGrower& tree : trees) growing.push_back(&tree);
  }

  Status Run() {
    while (!growing.empty()) {
      RETURN_IF_FAILED(Agreed(ccx, [this] { return team.Do([this] { return Grow(); }); }));
      std::erase_if(growing, [](const TreeGrower* tree) { return tree->OpenNodes() == 0; });
      RETURN_IF_FAILED(checkSocketConnection(ccx));
    }
    return {};
  }

 private:
  struct Candidate {
    std::size_t tree;
    TreeGrower::Candidate its;
  };

  Status Grow() {
    constexpr std::size_t kFew = 10'000;  // counts: to judge them takes less time than to tell others
    RETURN_IF_FAILED(Count());
    const Team alone(ccx.Workers());
    const Team& judges = sums.size() < kFew ? alone : team;
    Deal(static_cast<std::size_t>(judges.Size()));
    RETURN_IF_FAILED(AddUpOverGrid(judges));
    std::vector<TreeGrower::Judged> judged(candidates.size());
    RETURN_IF_FAILED(Judge(judges.Rank(), judged));
    RETURN_IF_FAILED(judges.Agree());
    judges.ShareFrom(std::span(judged), firstCandidates);
    for (std::size_t tree = 0, first = 0; tree < growing.size(); ++tree) {
      growing[tree]->Choose(counts[tree], std::span(judged).subspan(first));
      while (first < candidates.size() && candidates[first].tree == tree) ++first;
    }
    RETURN_IF_FAILED(TellOthers(judges));
    return RunJobs(ccx.Workers(), growing.size(), growing.size(), [this](std::size_t tree) {
      growing[tree]->Split();
      return Status();
    });
  }

  // Gives each judge the candidates in as many counts as the others have. A tree with random numbers, which
  // are drawn in its own order, has one judge.
  void Deal(std::size_t judges) {
    candidates.clear();
    firstCandidates.assign(1, 0);
    firstCounts.assign(1, 0);
    for (std::size_t tree = 0; tree < growing.size(); ++tree) {
      const auto first = static_cast<std::size_t>(counts[tree].data() - sums.data());
      growing[tree]->ForEachCandidate([&](TreeGrower::Candidate its, std::size_t cells) {
        const std::size_t begin = isForest ? first : first + cells,
                          middle = isForest ? first + counts[tree].size() / 2 : begin;
        while (firstCounts.size() <= middle * judges / sums.size()) {
          firstCandidates.push_back(candidates.size());
          firstCounts.push_back(begin);
        }
        candidates.push_back({tree, its});
      });
    }
    firstCandidates.resize(judges + 1, candidates.size());
    firstCounts.resize(judges + 1, sums.size());
  }

  // All know of the nodes themselves, and the judges of their columns.
  Status AddUpOverGrid(const Team& judges) {
    std::vector<double> own;
    for (std::size_t tree = 0; !judges.IsAlone() && tree < growing.size(); ++tree) {
      const std::span<double> its = counts[tree].first(growing[tree]->OwnCounts());
      own.insert(own.end(), its.begin(), its.end());
    }
    RETURN_IF_FAILED(team.Agree());
    if (judges.IsAlone()) return AddOverGrid(ccx.Grid(), sums), Status();
    AddOverGrid(ccx.Grid(), own);
    judges.AddFrom(sums, firstCounts);
    for (std::size_t tree = 0, first = 0; tree < growing.size(); ++tree) {
      const std::size_t size = growing[tree]->OwnCounts();
      std::ranges::copy(std::span(own).subspan(first, size), counts[tree].begin());
      first += size;
    }
    return {};
  }

  Status Judge(int rank, std::span<TreeGrower::Judged> judged) {
    const std::size_t begin = firstCandidates[static_cast<std::size_t>(rank)],
                      end = firstCandidates[static_cast<std::size_t>(rank) + 1];
    const auto judge = [&](std::size_t i) {
      const auto& [tree, its] = candidates[i];
      judged[i] = growing[tree]->Judge(its, counts[tree]);
    };
    if (!isForest) {
      return RunJobs(ccx.Workers(), end - begin, end - begin, [&](std::size_t i) {
        judge(begin + i);
        return Status();
      });
    }
    std::vector<std::size_t> begins;  // of the trees
    for (std::size_t i = begin; i < end; ++i) {
      if (i == begin || candidates[i].tree != candidates[i - 1].tree) begins.push_back(i);
    }
    begins.push_back(end);
    return RunJobs(ccx.Workers(), begins.size() - 1, begins.size() - 1, [&](std::size_t tree) {
      for (std::size_t i = begins[tree]; i < begins[tree + 1]; ++i) judge(i);
      return Status();
    });
  }

  // How the best columns split their nodes.
  Status TellOthers(const Team& judges) {
    const auto isLast = [&](std::size_t i) {
      return i + 1 == candidates.size() || candidates[i].tree != candidates[i + 1].tree;
    };
    std::vector<std::byte> told;
    const auto rank = static_cast<std::size_t>(judges.Rank());
    for (std::size_t i = firstCandidates[rank]; i < firstCandidates[rank + 1]; ++i) {
      const auto& [tree, its] = candidates[i];
      growing[tree]->Tell(its, counts[tree], told);
      if (isForest && isLast(i)) growing[tree]->TellRandom(told);
    }
    RETURN_IF_FAILED(judges.Gather(told));
    std::span<const std::byte> rest = told;
    for (std::size_t i = 0; i < candidates.size(); ++i) {
      const auto& [tree, its] = candidates[i];
      const bool isHeard =
          growing[tree]->Hear(its, rest) && (!isForest || !isLast(i) || growing[tree]->HearRandom(rest));
      if (!isHeard) return ZOLT_E_INVALID_OPTION;
    }
    return {};
  }

  // Parts of the rows are counted for themselves. Their number doesn't depend on who does that, and neither
  // does any sum.
  Status Count() {
    constexpr std::size_t kMostCells = 0x7FFFFFFF, kMuch = std::size_t{1} << 25;
    std::vector<std::size_t> cells;
    for (TreeGrower* const tree : growing) cells.push_back(tree->LayOut());
    const std::size_t most = *std::ranges::max_element(cells);
    if (most >= kMostCells) return ZOLT_E_DTREE_LEVEL_TOO_LARGE;
    const std::size_t parts = std::clamp(kMuch / most, std::size_t{1}, mostParts);
    const auto bytes = static_cast<double>(parts * growing.size() * most * sizeof(double));
    RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckForWork(bytes));
    MakeRoom(cells);
    // The first part is counted where the others are added to it.
    const std::size_t trees = growing.size();
    std::vector<std::vector<double>> further((parts - 1) * trees);
    const auto count = [&](std::size_t job) {
      const std::size_t tree = job % trees, part = job / trees, pieces = rows.pieces.size();
      if (part > 0) further[job - trees].resize(cells[tree]);
      const std::span<double> into = part > 0 ? further[job - trees] : counts[tree];
      if (part == 0) std::ranges::fill(into, 0);
      for (std::size_t i = pieces * part / parts; i < pieces * (part + 1) / parts; ++i) {
        growing[tree]->Count(i, into);
      }
      return Status();
    };
    RETURN_IF_FAILED(RunJobs(ccx.Workers(), parts * trees, parts * trees, count));
    return parts > 1 ? AddUp(further) : Status();
  }

  // For the trees one behind the other. What a level has had does for the next one, too.
  void MakeRoom(std::span<const std::size_t> cells) {
    const std::size_t size = std::accumulate(cells.begin(), cells.end(), std::size_t{0});
    if (size > roomSize) {
      room.reset();
      room = std::make_unique_for_overwrite<double[]>(size);
      roomSize = size;
    }
    sums = {room.get(), size};
    counts.clear();
    for (std::span<double> rest = sums; const std::size_t its : cells) {
      counts.push_back(rest.first(its));
      rest = rest.subspan(its);
    }
  }

  Status AddUp(std::span<const std::vector<double>> further) {
    const std::size_t trees = growing.size(), slices = ccx.Workers().Size();
    return RunJobs(ccx.Workers(), slices * trees, slices, [&](std::size_t job) {
      const std::size_t tree = job / slices, slice = job % slices, size = counts[tree].size();
      for (std::size_t i = size * slice / slices; i < size * (slice + 1) / slices; ++i) {
        double sum = counts[tree][i];
        for (std::size_t list = tree; list < further.size(); list += trees) sum += further[list][i];
        counts[tree][i] = sum;
      }
      return Status();
    });
  }

  RequestContext& ccx;
  const Team team;
  const CodedRows& rows;
  const std::size_t mostParts;
  const bool isForest;
  std::vector<TreeGrower*> growing;
  std::unique_ptr<double[]> room;
  std::size_t roomSize = 0;
  std::span<double> sums;                 // over the rows
  std::vector<std::span<double>> counts;  // of each tree, among them
  std::vector<Candidate> candidates;
  std::vector<std::size_t> firstCandidates, firstCounts;  // of each judge, then the end
};

// Into how many parts the rows are counted. Sums of whole numbers are the same in any order, so for these it
// may depend on the workers: each part takes memory and time.
std::size_t CountParts(RequestContext& ccx, const TreeDesign& design, std::size_t most, bool areWeighted) {
  const bool areWhole = !design.isRegression && !design.HasNumbers() && !areWeighted;
  return areWhole ? std::min(most, 2 * ccx.Workers().Size() - 1) : most;
}

}  // namespace

double GrownNode::LargestShare() const { return shares.empty() ? 0 : *std::ranges::max_element(shares); }

std::int32_t GrownTree::Levels() const {
  std::int32_t deepest = 0;
  for (const GrownNode& node : nodes) deepest = std::max(deepest, node.depth);
  return deepest + 1;
}

Status BuildDecisionTree(RequestContext& ccx, const TreeDesign& design, const CodedRows& rows,
                         const TreeRules& rules, GrownTree& tree) {
  std::vector<TreeGrower> growing;
  RETURN_IF_FAILED(
      Agreed(ccx, [&] { return growing.emplace_back(design, rules, rows).TakeAllRows(), Status(); }));
  const std::size_t parts = CountParts(ccx, design, rows.pieces.size(), false);
  RETURN_IF_FAILED(Growth(ccx, rows, growing, parts, false).Run());
  return Agreed(ccx, [&] {
    tree = std::move(growing.front().tree);
    PruneDTree(design, rules, tree);
    return Status();
  });
}

Status BuildRandomForest(RequestContext& ccx, const TreeDesign& design, CodedRows& rows,
                         const TreeRules& rules, const ForestRules& forest, std::vector<GrownTree>& trees,
                         std::vector<DrawnRows>& drawn) {
  const auto count = static_cast<std::size_t>(forest.trees);
  // Trees that grow together share each pass, and all their counts must fit into memory.
  const auto together = static_cast<std::size_t>(
      ccx.Grid().Maximum(static_cast<std::int64_t>(std::max(2 * ccx.Workers().Size(), std::size_t{16}))));
  const std::size_t parts =
      CountParts(ccx, design, std::max(rows.pieces.size() / count, std::size_t{1}), !forest.weights.empty());
  trees.resize(count);
  drawn.resize(forest.fraction > 0 ? count : 0);
  if (!drawn.empty()) RETURN_IF_FAILED(NumberRows(ccx, design, rows));
  for (std::size_t begin = 0; begin < count; begin += together) {
    const std::size_t size = std::min(together, count - begin);
    std::vector<TreeGrower> growing;
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      for (std::size_t i = 0; i < size; ++i) growing.emplace_back(design, rules, rows);
      return RunJobs(ccx.Workers(), size, size, [&](std::size_t i) {
        const std::uint64_t seed = forest.seed + begin + i;
        if (drawn.empty() || rows.Size() == 0) {
          growing[i].TakeAllRows();
        } else {
          growing[i].DrawRows(forest, seed, drawn[begin + i]);
        }
        growing[i].DrawColumns(forest, seed);
        return Status();
      });
    }));
    RETURN_IF_FAILED(Growth(ccx, rows, growing, parts, true).Run());
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      return RunJobs(ccx.Workers(), size, size, [&](std::size_t i) {
        trees[begin + i] = std::move(growing[i].tree);
        PruneDTree(design, rules, trees[begin + i]);
        return Status();
      });
    }));
  }
  return {};
}

}  // namespace zolt
