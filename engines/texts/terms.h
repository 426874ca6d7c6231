// The terms of all texts: which of them count as others, which are left out, and how much each tells. All
// processes know the same.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engines/texts/roles.h"
#include "groups/text_keys.h"

namespace zolt {

// Of a term in all texts. Whole numbers, so that it doesn't matter who adds them first.
struct TermCounts {
  std::uint64_t occurrences = 0;
  std::uint64_t texts = 0;
  std::uint64_t spread = 0;  // the sum of n log2(n) for n occurrences in a text, in units

  static constexpr double kUnit = 1.0 / (1 << 30);
  void Add(std::uint32_t inText);  // so many in one more text
  void Merge(const TermCounts& other) {
    occurrences += other.occurrences;
    texts += other.texts;
    spread += other.spread;
  }
};

// A row of a list that a client has brought, in UTF-8. What it doesn't say is empty.
struct ListedTerm {
  std::string term, role, parent, parentRole;
};

class Terms {
 public:
  using Link = std::pair<std::uint32_t, std::uint32_t>;  // of a form to its base form

  // The kinds of the keys are roles.
  Terms(const TextKeys& keys, std::vector<TermCounts> itsCounts, std::span<const Link> links);

  // Synonyms first, then what to keep: a start list names all of that, a stop list what to leave out. Its
  // roles count when terms have them.
  void ApplySynonyms(std::span<const ListedTerm> list);
  void ApplyList(std::span<const ListedTerm> list, bool isStart, bool withRoles);
  // From now on each term knows what it counts as.
  void FindRoots();

  std::uint32_t Size() const { return keys.Size(); }
  std::string_view TextOf(std::uint32_t term) const { return keys[term].text; }
  std::string_view RoleOf(std::uint32_t term) const { return roles[keys[term].kind]; }
  Attribute AttributeOf(std::uint32_t term) const;
  std::uint32_t RootOf(std::uint32_t term) const { return parents[term]; }
  bool IsRoot(std::uint32_t term) const { return parents[term] == term; }

  // Whether others count as this one.
  bool HasForms(std::uint32_t term) const { return counts[term].occurrences < totals[term].occurrences; }

  // Leaves out what too few texts have, and numbers the others: first roots, then what counts as these.
  void Number(std::uint64_t leastTexts);
  std::uint32_t KeyOf(std::uint32_t term) const { return numbers[term]; }  // 0: left out
  std::uint32_t RootCount() const { return rootCount; }
  std::span<const std::uint32_t> ByKey() const { return byKey; }  // the terms with keys, from 1 on

  std::vector<TermCounts> counts;  // as itself
  std::vector<TermCounts> totals;  // with what counts as it
  std::vector<double> weights;

 private:
  std::uint32_t FindRole(std::string_view name);
  void SetParent(std::uint32_t form, std::uint32_t base);
  bool IsBetter(std::uint32_t parent, std::uint32_t than) const;
  std::uint32_t Add(std::string_view text, std::uint32_t role);

  TextKeys keys;
  std::vector<std::string> roles;
  std::vector<std::uint32_t> parents;  // a term without one is its own
  std::vector<bool> isKept;            // of roots
  std::vector<std::uint32_t> numbers, byKey;
  std::uint32_t rootCount = 0;
};

// How much terms tell by how evenly they are spread over the texts: 1 for one that a single text has, 0 for
// one that all have alike.
void WeighByEntropy(std::uint64_t texts, Terms& terms);

}  // namespace zolt
