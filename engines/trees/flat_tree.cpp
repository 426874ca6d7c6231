#include "engines/trees/flat_tree.h"

#include "groups/serialization.h"

namespace zolt {

FlatTree::Node& FlatTree::Add(std::uint32_t column, std::int32_t largest) {
  largestChildren.push_back(largest);
  Node& node = nodes.emplace_back();
  node.column = column;
  return node;
}

void FlatTree::AddSplit(std::uint32_t column, std::int32_t largest, std::span<const Branch> its,
                        std::size_t levels) {
  Node& node = Add(column, largest);
  const auto [first, last] = std::ranges::minmax(its, {}, &Branch::child);
  const bool arePair = first.child != kNone && last.child == first.child + 1;
  const std::size_t wordCount = levels / 64 + 1;
  if (arePair && its.size() == 2) {
    node.kind = its.front().child == first.child ? Node::Kind::Cut : Node::Kind::Swap;
    node.next = first.child;
    node.cut = its.back().from;
  } else if (arePair && levels > 0 && wordCount * sizeof(std::uint64_t) <= its.size_bytes()) {
    node.kind = Node::Kind::Bits;
    node.next = first.child;
    node.first = words.size();
    CheckCapacity(words, words.size() + wordCount);
    words.resize(words.size() + wordCount);
    for (std::size_t level = 0, i = 0; level <= levels; ++level) {
      while (i + 1 < its.size() && its[i + 1].from <= static_cast<double>(level)) ++i;
      if (its[i].child == last.child) words[node.first + level / 64] |= std::uint64_t{1} << level % 64;
    }
  } else {
    node.kind = Node::Kind::Lists;
    node.list.begin = static_cast<std::uint32_t>(branches.size());
    CheckCapacity(branches, branches.size() + its.size());
    branches.insert(branches.end(), its.begin(), its.end());
    node.list.end = static_cast<std::uint32_t>(branches.size());
  }
}

void FlatTree::AddSplit(std::uint32_t column, std::int32_t largest, std::vector<LevelRange>& ranges,
                        std::size_t levels, bool hasOrder) {
  std::ranges::stable_sort(ranges, {}, &LevelRange::begin);
  std::vector<Branch> its;
  AddBranch(kLowest, hasOrder && !ranges.empty() ? ranges.front().child : largest, its);
  std::int32_t end = 0;
  for (const LevelRange& range : ranges) {
    if (range.begin < end) continue;  // the first child with a level gets it
    if (range.begin > end && end > 0) AddBranch(end, largest, its);
    AddBranch(range.begin, range.child, its);
    end = range.end;
  }
  if (!hasOrder) AddBranch(end, largest, its);
  AddSplit(column, largest, its, levels);
}

void FlatTree::Save(std::vector<std::byte>& bytes) const {
  Append(bytes, nodes);
  Append(bytes, largestChildren);
  Append(bytes, words);
  Append(bytes, branches);
}

bool FlatTree::Load(std::span<const std::byte>& bytes) {
  return TakeValue(bytes, nodes) && TakeValue(bytes, largestChildren) && TakeValue(bytes, words) &&
         TakeValue(bytes, branches);
}

std::int32_t FlatTree::FindBranch(const Node& node, double value) const {
  const std::span<const Branch> its =
      std::span(branches).subspan(node.list.begin, node.list.end - node.list.begin);
  return std::prev(std::ranges::upper_bound(its, value, {}, &Branch::from))->child;
}

}  // namespace zolt
