// A trie (prefix tree) of key sequences, for example customers, the products that each has bought, and the
// dates. Sequences with a common prefix share its nodes, and each node has a payload.
//
//   struct Sold {
//     double units = 0;
//     void Merge(const Sold& other) { units += other.units; }
//   };
//   Trie<Sold> sold;
//   sold[sold.Add(sold.Add(kTrieRoot, customer), product)].units += 3;
//   sold.Sort();
//   for (std::uint32_t i = 0; i < sold.Size(2); ++i) Write(sold.KeyOf({2, i}), sold[{2, i}].units);
//
// Keys are integers, which can be found and sent quickly: the numbers of texts in their Levels, or the
// OrderWord of doubles. To change the sort order, merge the trie into another one with renumbered keys.
//
// Processes merge and broadcast tries with MergeObjects and BroadcastObject. Several threads may read a trie
// at once, but changing it requires exclusive access.
#pragma once

#include <algorithm>
#include <compare>
#include <concepts>
#include <optional>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "groups/aggregate_states.h"
#include "groups/serialization.h"
#include "runtime/util/numbering.h"

namespace zolt {

// The last node of a path with `level` keys.
struct TrieNode {
  std::uint32_t level;
  std::uint32_t number;  // within the level
  friend bool operator==(const TrieNode&, const TrieNode&) = default;
};
inline constexpr TrieNode kTrieRoot{0, 0};

// A new node has the payload Payload(); merging another one into it must copy that. Plain payloads are
// serialized as they are; other types need Save and Merge for bytes, too.
template <typename Payload, std::integral Key = std::uint32_t>
class Trie {
  static_assert(sizeof(Key) >= sizeof(std::uint32_t));

 public:
  Trie() : levels(1) { levels[0].payloads.resize(1); }

  TrieNode Add(TrieNode parent, Key key) {
    std::uint32_t number = parent.number;
    Add(parent.level + 1, {&number, 1}, {&key, 1});
    return {parent.level + 1, number};
  }
  // Adds many nodes at once, such as those of a batch of rows, which is several times faster. `numbers`
  // contains the parents on entry and the new nodes on return.
  void Add(std::uint32_t level, std::span<std::uint32_t> numbers, std::span<const Key> keys) {
    if (keys.empty()) return;  // a level has at least one node
    if (level == levels.size()) levels.emplace_back();
    levels[level].FindOrAdd(numbers, keys);
  }
  std::optional<TrieNode> Find(TrieNode parent, Key key) const {
    const std::uint32_t level = parent.level + 1;
    const std::uint32_t number =
        level < levels.size() ? levels[level].Find({parent.number, key}) : Numbering::kNone;
    return number == Numbering::kNone ? std::nullopt : std::optional(TrieNode{level, number});
  }

  Payload& operator[](TrieNode node) { return levels[node.level].payloads[node.number]; }
  const Payload& operator[](TrieNode node) const { return levels[node.level].payloads[node.number]; }
  Key KeyOf(TrieNode node) const { return levels[node.level][node.number].key; }
  TrieNode Parent(TrieNode node) const {
    return {node.level - 1, static_cast<std::uint32_t>(levels[node.level][node.number].parent)};
  }

  // Nodes of a level are numbered from 0 to below its size: in the order of insertion, or of their paths
  // after Sort().
  std::uint32_t Size(std::size_t level) const {
    return level < levels.size() ? static_cast<std::uint32_t>(levels[level].payloads.size()) : 0;
  }
  std::size_t Depth() const { return levels.size() - 1; }  // length of the longest path

  void Sort() {
    Rearrange([](std::size_t, std::vector<Entry>& nodes) { std::ranges::sort(nodes); });
  }
  // The range of the node's children in the next level: the first one, and the end. The trie must be sorted.
  std::pair<std::uint32_t, std::uint32_t> Children(TrieNode node) const {
    const std::uint32_t level = node.level + 1;
    const auto firstBelow = [&](std::uint32_t parent) {
      std::uint32_t begin = 0, end = Size(level);
      while (begin < end) {
        const std::uint32_t middle = begin + (end - begin) / 2;
        Parent({level, middle}).number < parent ? begin = middle + 1 : end = middle;
      }
      return begin;
    };
    return {firstBelow(node.number), firstBelow(node.number + 1)};
  }

  enum class Parents { Stay, GoWithTheLast };  // whether parents are removed with their last child

  // Removes the nodes of a level for which isKept(number) is false, with all their descendants. The remaining
  // nodes are renumbered in the same order. Takes time proportional to the whole trie, so remove many nodes
  // at once.
  template <typename IsKept>
  void KeepIf(std::size_t level, IsKept isKept, Parents parents = Parents::Stay) {
    if (level == 0) {  // the root itself stays
      if (!isKept(0)) levels.erase(levels.begin() + 1, levels.end());
      return;
    }
    std::vector<std::vector<bool>> remains;
    for (std::size_t i = 0; i < levels.size(); ++i) remains.emplace_back(Size(i), true);
    for (std::uint32_t i = 0; i < Size(level); ++i) remains[level][i] = isKept(i);
    for (std::size_t i = level; parents == Parents::GoWithTheLast && i > 1; --i) {
      const auto mark = [&](std::uint32_t node, bool stays) {
        remains[i - 1][static_cast<std::size_t>(levels[i][node].parent)] = stays;
      };
      for (std::uint32_t node = 0; node < Size(i); ++node) mark(node, false);
      for (std::uint32_t node = 0; node < Size(i); ++node) {
        if (remains[i][node]) mark(node, true);
      }
    }
    Rearrange([&](std::size_t i, std::vector<Entry>& nodes) {
      std::erase_if(nodes, [&](const Entry& node) { return !remains[i][node.number]; });
    });
  }

  // Merges all paths of another trie, whose keys are translated by `keyHere(level, key)`.
  template <typename KeyHere>
  void Merge(const Trie& other, KeyHere keyHere) {
    (*this)[kTrieRoot].Merge(other[kTrieRoot]);
    std::vector<std::uint32_t> places{0};  // numbers of the previous level's nodes in this trie
    for (std::uint32_t level = 1; level < other.levels.size(); ++level) {
      auto [numbers, keys] = other.levels[level].Steps();
      for (std::uint32_t& number : numbers) number = places[number];
      for (Key& key : keys) key = keyHere(level, key);
      Add(level, numbers, keys);
      for (std::uint32_t i = 0; i < numbers.size(); ++i)
        (*this)[{level, numbers[i]}].Merge(other[{level, i}]);
      places = std::move(numbers);
    }
  }
  void Merge(const Trie& other) {
    Merge(other, [](std::uint32_t, Key key) { return key; });
  }

  void Save(std::vector<std::byte>& bytes) const {
    states::Save((*this)[kTrieRoot], bytes);
    Effort effort;
    for (std::size_t level = 1; level < levels.size(); ++level) {
      const auto [parents, keys] = levels[level].Steps();
      Append(bytes, parents);
      Append(bytes, keys);
      for (const Payload& payload : levels[level].payloads) {
        effort.Spend(1);
        states::Save(payload, bytes);
      }
    }
  }
  Status Merge(std::span<const std::byte> bytes) {
    RETURN_IF_FAILED(states::Merge(bytes, (*this)[kTrieRoot]));
    std::vector<std::uint32_t> places{0}, numbers;
    std::vector<Key> keys;
    for (std::uint32_t level = 1; !bytes.empty(); ++level) {
      const bool isWhole = TakeValue(bytes, numbers) && TakeValue(bytes, keys) && !keys.empty() &&
                           numbers.size() == keys.size() && std::ranges::max(numbers) < places.size();
      if (!isWhole) return ZOLT_E_INVALID_OPTION;
      for (std::uint32_t& number : numbers) number = places[number];
      Add(level, numbers, keys);
      for (const std::uint32_t number : numbers) {
        RETURN_IF_FAILED(states::Merge(bytes, (*this)[{level, number}]));
      }
      places.swap(numbers);
    }
    return {};
  }

 private:
  // The edge from a node to a child.
  struct Edge {
    // Number of the parent, as wide as the key because edges are compared bytewise.
    std::make_unsigned_t<Key> parent;
    Key key;
    friend auto operator<=>(const Edge&, const Edge&) = default;
  };
  // A node that is being sorted.
  struct Entry {
    Edge step;
    std::uint32_t number;
    friend auto operator<=>(const Entry&, const Entry&) = default;
  };

  // All nodes with paths of one length.
  struct Level {
    std::uint32_t Find(const Edge& step) const { return steps.Find({Bytes(step), sizeof step}); }
    void FindOrAdd(std::span<std::uint32_t> numbers, std::span<const Key> keys) {
      constexpr std::size_t kAhead = 16;
      Effort effort;
      for (std::size_t i = 0; i < keys.size(); ++i) {
        effort.Spend(10);
        if (i + kAhead < keys.size()) {
          const Edge later{numbers[i + kAhead], keys[i + kAhead]};
          steps.Prefetch(steps.Word(Bytes(later)));
        }
        const Edge step{numbers[i], keys[i]};
        numbers[i] = steps.FindOrAdd(Bytes(step));
        if (numbers[i] < payloads.size()) continue;
        CheckCapacity(payloads, steps.Size());
        payloads.resize(steps.Size());
      }
    }
    Edge operator[](std::uint32_t number) const {
      Edge step;
      std::memcpy(&step, steps[number].data(), sizeof step);
      return step;
    }
    // The parents and the keys of all nodes.
    std::pair<std::vector<std::uint32_t>, std::vector<Key>> Steps() const {
      std::pair<std::vector<std::uint32_t>, std::vector<Key>> all;
      for (std::uint32_t i = 0; i < payloads.size(); ++i) {
        const Edge step = (*this)[i];
        all.first.push_back(static_cast<std::uint32_t>(step.parent));
        all.second.push_back(step.key);
      }
      return all;
    }
    static const char* Bytes(const Edge& step) { return reinterpret_cast<const char*>(&step); }

    Numbering steps{sizeof(Edge)};
    std::vector<Payload> payloads;
  };

  // Calls `choose(level, nodes)` for each level to remove or reorder nodes. It gets the nodes in their old
  // order, with the new numbers of their parents.
  template <typename Choose>
  void Rearrange(Choose choose) {
    std::vector<std::uint32_t> places{0};
    for (std::size_t i = 1; i < levels.size(); ++i) {
      Level &before = levels[i], after;
      std::vector<Entry> nodes;
      for (std::uint32_t node = 0; node < before.payloads.size(); ++node) {
        const auto [parent, key] = before[node];
        if (places[parent] != Numbering::kNone) nodes.push_back({{places[parent], key}, node});
      }
      choose(i, nodes);
      std::vector<std::uint32_t> numbers;
      std::vector<Key> keys;
      for (const Entry& node : nodes) {
        numbers.push_back(static_cast<std::uint32_t>(node.step.parent));
        keys.push_back(node.step.key);
      }
      after.FindOrAdd(numbers, keys);
      places.assign(before.payloads.size(), Numbering::kNone);
      for (std::uint32_t place = 0; place < nodes.size(); ++place) {
        places[nodes[place].number] = place;
        after.payloads[place] = std::move(before.payloads[nodes[place].number]);
      }
      before = std::move(after);
    }
    while (levels.size() > 1 && levels.back().payloads.empty()) levels.pop_back();
  }

  std::vector<Level> levels;  // the first one contains only the root
};

}  // namespace zolt
