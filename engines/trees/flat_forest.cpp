#include "engines/trees/flat_forest.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "groups/decimals.h"
#include "groups/serialization.h"
#include "host/api/formats.h"
#include "host/api/language.h"

namespace zolt {
namespace {

// The kinds of keys: texts, and columns with their properties.
constexpr std::uint32_t kText = 0, kColumn = 1, kNominal = 2, kNumeric = 4;

// Returns the least number that isn't below an edge.
double LeastAt(double edge) {
  if (!std::isfinite(edge)) return edge;
  double least = LeastAtEdge(edge);
  while (IsBelowEdge(least, edge)) least = std::nextafter(least, kLargest);
  for (double next; !IsBelowEdge(next = std::nextafter(least, FlatTree::kLowest), edge);) least = next;
  return least;
}

// The ranges of a column that lead to the children of a node.
class NumberBranches {
 public:
  explicit NumberBranches(std::int32_t child) : largest(child) {}

  void Add(double lower, double upper, std::int32_t child) {
    if (lower < low) low = lower, lowest = child;
    if (upper > high) high = upper, highest = child;
    ranges.push_back({lower, upper, child});
  }
  // Returns the branches between which the child changes.
  std::vector<FlatTree::Branch> Find() {
    std::ranges::stable_sort(
        ranges, [](const Range& a, const Range& b) { return CompareNumbers(a.lower, b.lower) < 0; });
    // It can only change at the ends of the ranges, and at the first number above the lowest one.
    std::vector<double> edges{FlatTree::kLowest, std::nextafter(-LeastAt(-low), kLargest)};
    for (const Range& range : ranges) {
      edges.push_back(LeastAt(range.lower));
      edges.push_back(LeastAt(range.upper));
    }
    std::erase_if(edges, IsMissing);
    std::ranges::sort(edges);
    std::vector<FlatTree::Branch> branches;
    for (const double edge : edges) FlatTree::AddBranch(edge, ChildOf(edge), branches);
    return branches;
  }

 private:
  struct Range {
    double lower, upper;
    std::int32_t child;
  };

  // Numbers beyond all ranges follow the nearest one, those between them the largest child.
  std::int32_t ChildOf(double value) const {
    const auto next = std::ranges::partition_point(
        ranges, [value](const Range& range) { return !IsBelowEdge(value, range.lower); });
    if (next != ranges.begin() && IsBelowEdge(value, std::prev(next)->upper)) return std::prev(next)->child;
    if (!IsBelowEdge(low, value)) return lowest;
    return IsBelowEdge(value, high) ? largest : highest;
  }

  std::vector<Range> ranges;
  // Lower and upper end of all ranges, and the children there.
  double low = std::numeric_limits<double>::infinity(), high = -low;
  std::int32_t lowest = FlatTree::kNone, highest = FlatTree::kNone;
  const std::int32_t largest;
};

// Checks that a node has either texts or intervals, one for each share. Without any, the tree was grown from
// no rows, so that it can't predict anything.
bool HasLevels(const TreeNode& node, const TargetLevels& levels) {
  const TargetLevels& mine = *node.target;
  const std::size_t size = levels.Size();
  if (node.lower.size() != node.upper.size()) return false;
  if (size == 0) return node.parent < 0 && node.IsLeaf() && node.rows == 0 && node.shares.empty();
  return node.shares.size() == size && node.predicted >= 0 && std::cmp_less(node.predicted, size) &&
         mine.texts.size() == (levels.texts.empty() ? 0 : size) &&
         mine.lower.size() == size - mine.texts.size() && mine.upper.size() == mine.lower.size() &&
         mine.width == levels.width && node.text.empty() == levels.texts.empty() && node.rows >= 0;
}

void Save(const TargetLevels& target, std::vector<std::byte>& bytes) {
  Append(bytes, target.width);
  Append(bytes, target.lower);
  Append(bytes, target.upper);
  Append(bytes, std::uint64_t{target.texts.size()});
  for (const std::string& text : target.texts) Append(bytes, std::vector<char>(text.begin(), text.end()));
}
bool Load(std::span<const std::byte>& bytes, TargetLevels& target) {
  std::uint64_t count = 0;
  bool isWhole = TakeValue(bytes, target.width) && TakeValue(bytes, target.lower) &&
                 TakeValue(bytes, target.upper) && TakeValue(bytes, count);
  for (std::vector<char> text; isWhole && target.texts.size() < count;) {
    isWhole = TakeValue(bytes, text);
    target.texts.emplace_back(text.begin(), text.end());
  }
  return isWhole;
}

// `column` can also be the node that the column splits.
std::uint32_t KindOf(const auto& column) {
  return kColumn | (column.isNominal ? kNominal : 0) | (column.isNumeric ? kNumeric : 0);
}
FlatForest::Column ColumnOf(const TextKey& key) {
  const bool isNumeric = key.kind & kNumeric;
  return {.name = FromUtf8(key.text),
          .isNominal = (key.kind & kNominal) != 0,
          .isNumeric = isNumeric,
          .levels = LevelMap(!isNumeric)};
}

// Columns and classes in the outline of a forest, by their keys.
struct SavedColumn {
  std::uint32_t key, isSplit, hasDecimals;
};
struct SavedClass {
  std::uint32_t key;
  std::int32_t level;
};

}  // namespace

void ForestNodes::Add(std::int32_t tree, std::int32_t number, const TreeNode& node) {
  if (nodes.empty()) target = *node.target;
  areValid = areValid && HasLevels(node, target);
  if (!areValid) return;
  if (tree == 0 && number == 0) target = *node.target;
  const auto keyOf = [this](std::string_view text) { return keys.FindOrAdd({text, kText}); };
  children.insert(children.end(), node.children.begin(), node.children.end());
  for (const std::string& text : node.texts) texts.push_back(keyOf(text));
  const BinEdges joined = JoinedRanges(node);
  for (std::size_t i = 0; i < joined.lower.size(); ++i) ranges.push_back({joined.lower[i], joined.upper[i]});
  const bool isMixed =
      node.IsLeaf() && std::ranges::count_if(node.shares, [](double its) { return its > 0; }) > 1;
  for (std::size_t i = 0; isMixed && i < node.shares.size(); ++i) {
    if (node.shares[i] > 0) shares.push_back({static_cast<std::int32_t>(i), node.shares[i]});
  }
  nodes.push_back({.tree = tree,
                   .number = number,
                   .parent = node.parent,
                   .depth = node.level,
                   .column = keys.FindOrAdd({ToUtf8(node.name), KindOf(node)}),
                   .predicted = node.predicted,
                   .text = keyOf(node.text),
                   .children = static_cast<std::uint32_t>(children.size()),
                   .texts = static_cast<std::uint32_t>(texts.size()),
                   .ranges = static_cast<std::uint32_t>(ranges.size()),
                   .shares = static_cast<std::uint32_t>(shares.size()),
                   .rows = node.rows,
                   .mean = node.low});
}

void ForestNodes::Save(std::vector<std::byte>& bytes) const {
  std::vector<std::byte> savedKeys;
  keys.Save(savedKeys);
  Append(bytes, savedKeys);
  Append(bytes, nodes);
  Append(bytes, children);
  Append(bytes, texts);
  Append(bytes, ranges);
  Append(bytes, shares);
  Append(bytes, areValid);
  zolt::Save(target, bytes);
}

Status ForestNodes::Load(std::span<const std::byte>& bytes) {
  std::vector<std::byte> savedKeys;
  const bool isWhole = TakeValue(bytes, savedKeys) && TakeValue(bytes, nodes) && TakeValue(bytes, children) &&
                       TakeValue(bytes, texts) && TakeValue(bytes, ranges) && TakeValue(bytes, shares) &&
                       TakeValue(bytes, areValid) && zolt::Load(bytes, target);
  return isWhole ? keys.Merge(savedKeys) : ZOLT_E_INVALID_OPTION;
}

void FlatForest::SaveOutline(std::vector<std::byte>& bytes) const {
  std::vector<SavedColumn> savedColumns;
  for (const Column& column : columns) {
    const std::uint32_t key = texts.Find({ToUtf8(column.name), KindOf(column)});
    savedColumns.push_back({key, column.isSplit, column.hasDecimals});
  }
  std::vector<SavedClass> savedClasses;
  for (const Class& its : classes) savedClasses.push_back({texts.Find({its.text, kText}), its.level});
  Append(bytes, std::uint64_t{trees.size()});
  Append(bytes, targetColumn);
  Append(bytes, savedColumns);
  Append(bytes, savedClasses);
  Save(*target, bytes);
  texts.Save(bytes);
}

Status FlatForest::LoadOutline(std::span<const std::byte> bytes) {
  std::uint64_t count = 0;
  std::vector<SavedColumn> savedColumns;
  std::vector<SavedClass> savedClasses;
  TargetLevels levels;
  const bool isWhole = TakeValue(bytes, count) && TakeValue(bytes, targetColumn) &&
                       TakeValue(bytes, savedColumns) && TakeValue(bytes, savedClasses) &&
                       Load(bytes, levels);
  if (!isWhole) return ZOLT_E_INVALID_OPTION;
  RETURN_IF_FAILED(texts.Merge(bytes));
  trees.resize(count);
  target = std::make_shared<const TargetLevels>(std::move(levels));
  for (const auto& [key, isSplit, hasDecimals] : savedColumns) {
    Column& column = columns.emplace_back(ColumnOf(texts[key]));
    column.isSplit = isSplit != 0;
    column.hasDecimals = hasDecimals != 0;
  }
  for (const auto& [key, level] : savedClasses) classes.push_back({texts[key].text, level});
  return {};
}

// Sorts the nodes by tree and number, and converts the trees.
class ForestAssembly {
 public:
  ForestAssembly(std::vector<ForestNodes>& itsParts, FlatForest& itsForest)
      : parts(itsParts), forest(itsForest) {}

  Status Run(ThreadPool& threads) {
    if (!Arrange()) return ZOLT_E_DTREE_DAMAGED;
    const std::size_t trees = begins.size() - 1;
    RETURN_IF_FAILED(RunJobs(threads, trees, trees, [&](std::size_t tree) {
      return IsTree(tree) ? Status() : ZOLT_E_DTREE_DAMAGED;
    }));
    NumberColumns();
    NumberLevels();
    forest.trees.resize(trees);
    forest.results.resize(trees);
    forest.shares.resize(trees);
    return RunJobs(threads, trees, trees, [&](std::size_t tree) { return Build(tree), Status(); });
  }

 private:
  using Node = ForestNodes::Node;
  // A node, by its part and its index there.
  struct Place {
    ForestNodes* part = nullptr;
    std::size_t node = 0;

    Node* operator->() const { return &part->nodes[node]; }
    auto Children() const { return ListOf(part->children, &Node::children); }
    auto Texts() const { return ListOf(part->texts, &Node::texts); }
    auto Ranges() const { return ListOf(part->ranges, &Node::ranges); }
    auto Shares() const { return ListOf(part->shares, &Node::shares); }

   private:
    template <typename List>
    std::span<typename List::value_type> ListOf(List& list, std::uint32_t Node::*end) const {
      const std::size_t begin = node > 0 ? part->nodes[node - 1].*end : 0;
      return std::span(list).subspan(begin, part->nodes[node].*end - begin);
    }
  };

  std::span<const Place> Nodes(std::size_t tree) const {
    return std::span(places).subspan(begins[tree], begins[tree + 1] - begins[tree]);
  }
  const Place& At(std::size_t tree, std::int32_t node) const {
    return places[begins[tree] + static_cast<std::size_t>(node)];
  }

  // Returns false if a node is missing or duplicate, or has other levels of the target.
  bool Arrange() {
    if (!std::ranges::all_of(parts, &ForestNodes::areValid)) return false;
    std::erase_if(parts, [](const ForestNodes& part) { return part.nodes.empty(); });
    std::size_t count = 0;
    for (const ForestNodes& part : parts) count += part.nodes.size();
    std::vector<std::size_t> sizes;
    for (const ForestNodes& part : parts) {
      for (const Node& node : part.nodes) {
        if (std::cmp_greater_equal(node.tree, count)) return false;
        const auto tree = static_cast<std::size_t>(node.tree);
        if (tree >= sizes.size()) sizes.resize(tree + 1);
        ++sizes[tree];
      }
    }
    if (sizes.empty() || std::ranges::count(sizes, 0U) > 0) return false;
    begins.assign(1, 0);
    for (const std::size_t size : sizes) begins.push_back(begins.back() + size);
    places.resize(count);
    for (ForestNodes& part : parts) {
      for (std::size_t i = 0; i < part.nodes.size(); ++i) {
        const Node& node = part.nodes[i];
        const auto tree = static_cast<std::size_t>(node.tree);
        if (std::cmp_greater_equal(node.number, sizes[tree])) return false;
        Place& place = places[begins[tree] + static_cast<std::size_t>(node.number)];
        if (std::exchange(place, {&part, i}).part) return false;
      }
    }
    const TargetLevels& target = places.front().part->target;
    forest.target = std::make_shared<const TargetLevels>(target);
    return std::ranges::all_of(parts, [&](const ForestNodes& part) {
      return part.target.width == target.width && part.target.texts.size() == target.texts.size() &&
             part.target.lower.size() == target.lower.size();
    });
  }

  // Each node except the root must be the child of its parent, exactly once, on the next level.
  bool IsTree(std::size_t tree) const {
    const Place& root = At(tree, 0);
    if (root->parent != -1 || root->depth != 0) return false;
    std::vector<bool> isChild(Nodes(tree).size());
    std::size_t children = 0;
    for (std::int32_t i = 0; std::cmp_less(i, isChild.size()); ++i) {
      const Place& node = At(tree, i);
      for (const std::int32_t child : node.Children()) {
        if (child <= 0 || std::cmp_greater_equal(child, isChild.size())) return false;
        if (At(tree, child)->parent != i || At(tree, child)->depth != node->depth + 1) return false;
        if (isChild[static_cast<std::size_t>(child)]) return false;
        isChild[static_cast<std::size_t>(child)] = true;
        ++children;
      }
    }
    return children == isChild.size() - 1;
  }

  // Gives the columns and the predicted texts of the nodes their numbers in the forest.
  void NumberColumns() {
    for (const ForestNodes& part : parts) {
      std::vector<std::uint32_t>& its = keys.emplace_back();
      for (std::uint32_t key = 0; key < part.keys.Size(); ++key) {
        its.push_back(forest.texts.FindOrAdd(part.keys[key]));
      }
    }
    std::vector<std::int32_t> columns(forest.texts.Size(), -1);  // by key
    std::vector<bool> isKnown(columns.size());                   // whether a class has this text
    for (const Place& node : places) {
      const std::uint32_t key = KeyOf(node, node->column);
      if (columns[key] < 0) {
        columns[key] = static_cast<std::int32_t>(forest.columns.size());
        forest.columns.push_back(ColumnOf(forest.texts[key]));
      }
      node->column = static_cast<std::uint32_t>(columns[key]);
      node->text = KeyOf(node, node->text);
      if (!isKnown[node->text]) forest.classes.push_back({forest.texts[node->text].text, node->predicted});
      isKnown[node->text] = true;
    }
  }
  // Gives the texts of the branches the numbers of the levels of their column.
  void NumberLevels() {
    std::vector<std::vector<std::int32_t>> levels(forest.columns.size());  // by column and key
    const auto levelOf = [&](std::uint32_t column, std::uint32_t key) {
      if (key >= levels[column].size()) levels[column].resize(key + 1, -1);
      std::int32_t& level = levels[column][key];
      if (level < 0) level = AddLevel(forest.columns[column], forest.texts[key].text);
      return static_cast<std::uint32_t>(level);
    };
    for (std::size_t tree = 0; tree + 1 < begins.size(); ++tree) {
      for (const Place& node : Nodes(tree)) {
        if (node.Children().empty()) {
          forest.targetColumn = node->column;
          levelOf(node->column, node->text);
        } else {
          forest.columns[node->column].isSplit = true;
        }
        if (node->parent < 0) continue;
        const std::uint32_t column = At(tree, node->parent)->column;
        if (!forest.columns[column].isNominal) continue;
        for (std::uint32_t& text : node.Texts()) text = levelOf(column, KeyOf(node, text));
      }
    }
  }
  std::uint32_t KeyOf(const Place& node, std::uint32_t key) const {
    return keys[static_cast<std::size_t>(node.part - parts.data())][key];
  }
  // If another format wrote a number, it is the same level.
  static std::int32_t AddLevel(FlatForest::Column& column, std::string_view text) {
    const std::string copy(text);
    column.hasDecimals |= column.isNumeric && HaveDecimals({&copy, 1});
    const std::optional<double> number = column.isNumeric ? TextToNumber(text) : std::nullopt;
    const std::int32_t known = column.levels.Find(text, number, column.levelCount);
    if (known == column.levelCount) column.levels.Add(text, column.levelCount++);
    return known;
  }

  void Build(std::size_t tree) {
    FlatTree& flat = forest.trees[tree];
    std::vector<FlatForest::Result>& results = forest.results[tree];
    std::vector<LevelShare>& shares = forest.shares[tree];
    flat.Reserve(Nodes(tree).size());
    results.reserve(Nodes(tree).size());
    std::vector<FlatTree::LevelRange> levels;
    for (const Place& node : Nodes(tree)) {
      const auto its = node.Shares();
      shares.insert(shares.end(), its.begin(), its.end());
      results.push_back({node->mean, node->predicted, node->text, static_cast<std::uint32_t>(shares.size())});
      const auto children = node.Children();
      if (children.empty()) {
        flat.AddLeaf();
        continue;
      }
      std::int32_t largest = FlatTree::kNone;
      double most = 0;
      for (const std::int32_t child : children) {
        if (const double rows = At(tree, child)->rows; rows > most) most = rows, largest = child;
      }
      const FlatForest::Column& column = forest.columns[node->column];
      if (column.isNominal) {
        levels.clear();
        for (const std::int32_t child : children) {
          for (const std::uint32_t text : At(tree, child).Texts()) {
            const auto level = static_cast<std::int32_t>(text);
            levels.push_back({level, level + 1, child});
          }
        }
        flat.AddSplit(node->column, largest, levels, static_cast<std::size_t>(column.levelCount));
        continue;
      }
      NumberBranches branches(largest);
      for (const std::int32_t child : children) {
        for (const auto& range : At(tree, child).Ranges()) branches.Add(range.lower, range.upper, child);
      }
      flat.AddSplit(node->column, largest, branches.Find());
    }
  }

  std::vector<ForestNodes>& parts;
  FlatForest& forest;
  std::vector<std::size_t> begins;  // of the trees in `places`
  AreaVector<Place> places;
  std::vector<std::vector<std::uint32_t>> keys;  // in the forest, by those of the parts
};

Status AssembleForest(ThreadPool& threads, std::vector<ForestNodes> parts, FlatForest& forest) {
  return ForestAssembly(parts, forest).Run(threads);
}

Status AssembleTree(ThreadPool& threads, const TreeModel& tree, FlatForest& forest) {
  std::vector<ForestNodes> parts(1);
  for (std::size_t i = 0; i < tree.nodes.size(); ++i) {
    parts.front().Add(0, static_cast<std::int32_t>(i), tree.nodes[i]);
  }
  return AssembleForest(threads, std::move(parts), forest);
}

}  // namespace zolt
