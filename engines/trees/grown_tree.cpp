#include "engines/trees/grown_tree.h"

#include <algorithm>
#include <cmath>

#include "groups/serialization.h"

namespace zolt {
namespace {

// A class of the rows in a node.
struct ClassShare {
  std::uint64_t number;
  double share;
};

}  // namespace

double GrownNode::LargestShare() const { return shares.empty() ? 0 : *std::ranges::max_element(shares); }

// Without known rows, `squares` is 0 or missing.
double GrownNode::Deviation() const {
  if (knownRows <= 0) return squares;
  return knownRows > 1 ? std::sqrt(squares / (knownRows - 1)) : 0;
}
double GrownNode::Spread() const { return knownRows <= 0 ? squares : std::sqrt(squares / knownRows); }

const std::int32_t* GrownTree::AddLevels(std::span<const std::int32_t> levels) {
  const std::span<std::int32_t> list = MakeList<std::int32_t>(1 + levels.size());
  list.front() = static_cast<std::int32_t>(levels.size());
  std::ranges::copy(levels, list.begin() + 1);
  return list.data();
}

std::span<const double> GrownTree::AddShares(std::span<const double> classes, double rows) {
  const auto isThere = [](double its) { return its != 0; };
  const std::size_t size = classes.size();
  if (std::ranges::count_if(classes, isThere) == 1) {
    if (certainty.empty()) {
      certainty = MakeList<double>(2 * size - 1);
      std::ranges::fill(certainty, 0);
      certainty[size - 1] = 1;
    }
    const auto only = static_cast<std::size_t>(std::ranges::find_if(classes, isThere) - classes.begin());
    return certainty.subspan(size - 1 - only, size);
  }
  const std::span<double> shares = MakeList<double>(size);
  std::ranges::transform(classes, shares.begin(), [rows](double its) { return rows > 0 ? its / rows : its; });
  return shares;
}

std::int32_t GrownTree::Levels() const {
  std::int32_t deepest = 0;
  for (const GrownNode& node : nodes) deepest = std::max(deepest, node.depth);
  return deepest + 1;
}

void GrownTree::Save(const TreeDesign& design, std::vector<std::byte>& bytes) const {
  Append(bytes, distinctRows);
  Append(bytes, nodes);  // their lists follow, because pointers aren't valid elsewhere
  std::vector<ClassShare> shares;
  for (const GrownNode& node : nodes) {
    const std::span<const std::int32_t> levels = LevelsOf(design, node);
    if (!HasRange(design, node)) Append(bytes, std::vector(levels.begin(), levels.end()));
    shares.clear();
    for (std::size_t i = 0; i < node.shares.size(); ++i) {
      if (node.shares[i] != 0) shares.push_back({i, node.shares[i]});
    }
    Append(bytes, shares);
  }
}

bool GrownTree::Load(const TreeDesign& design, std::span<const std::byte>& bytes) {
  if (!TakeValue(bytes, distinctRows) || !TakeValue(bytes, nodes)) return false;
  std::vector<std::int32_t> levels;
  std::vector<ClassShare> shares;
  std::vector<double> classes;
  for (GrownNode& node : nodes) {
    if (!HasRange(design, node)) {
      if (!TakeValue(bytes, levels)) return false;
      node.levels.list = AddLevels(levels);
    }
    if (!TakeValue(bytes, shares)) return false;
    classes.assign(design.TargetLevels(), 0);
    for (const auto& [number, share] : shares) classes.at(number) = share;
    node.shares = AddShares(classes, 1);
  }
  return true;
}

}  // namespace zolt
