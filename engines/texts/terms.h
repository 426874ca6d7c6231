// The terms of all texts, with their counts, weights and roots (the terms as which synonyms and inflected
// forms count). All processes have the same.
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

// Counts of a term over all texts. Integers, so that the order of addition doesn't matter.
struct TermCounts {
  std::uint64_t occurrences = 0;
  std::uint64_t texts = 0;
  std::uint64_t spread = 0;  // sum of n log2(n) for n occurrences in a text, in multiples of kUnit

  static constexpr double kUnit = 1.0 / (1 << 30);
  void Add(std::uint32_t inText);  // adds a text with this number of occurrences
  void Merge(const TermCounts& other) {
    occurrences += other.occurrences;
    texts += other.texts;
    spread += other.spread;
  }
};

// A row of a term list from a client, in UTF-8. Missing values are empty.
struct ListedTerm {
  std::string term, role, parent, parentRole;
};

class Terms {
 public:
  // A form that occurs `uses` times as a form of this base.
  struct Link {
    std::uint32_t form, base;
    std::uint64_t uses;
  };
  // What a form with several base forms counts as, such as "bit" in "a bit slow" and "the dog bit me".
  enum class SeveralBases {
    Merged,  // the shortest one, as which the others count, too
    Usual,   // the one that it nearly always has, otherwise itself
  };

  // The kinds of the keys are roles. The links are sorted by form.
  Terms(const TextKeys& keys, std::vector<TermCounts> itsCounts, std::span<const Link> links,
        SeveralBases several);

  // Call ApplySynonyms first, then ApplyList. A start list contains all terms to keep, a stop list those to
  // exclude. Roles in the list only matter if terms have roles.
  void ApplySynonyms(std::span<const ListedTerm> list);
  void ApplyList(std::span<const ListedTerm> list, bool isStart, bool withRoles);
  // Resolves chains of parents, so that RootOf and IsRoot are valid.
  void FindRoots();

  std::uint32_t Size() const { return keys.Size(); }
  std::string_view TextOf(std::uint32_t term) const { return keys[term].text; }
  std::string_view RoleOf(std::uint32_t term) const { return roles[keys[term].kind]; }
  Attribute AttributeOf(std::uint32_t term) const;
  std::uint32_t RootOf(std::uint32_t term) const { return parents[term]; }
  bool IsRoot(std::uint32_t term) const { return parents[term] == term; }

  // Returns whether other terms count as this one.
  bool HasForms(std::uint32_t term) const { return counts[term].occurrences < totals[term].occurrences; }

  // Excludes terms in fewer than `leastTexts` texts, and assigns keys to the others: first to roots, then to
  // their forms.
  void Number(std::uint64_t leastTexts);
  std::uint32_t KeyOf(std::uint32_t term) const { return numbers[term]; }  // 0: excluded
  std::uint32_t RootCount() const { return rootCount; }
  std::span<const std::uint32_t> ByKey() const { return byKey; }  // the terms with keys, from key 1 on

  std::vector<TermCounts> counts;  // of the term itself
  std::vector<TermCounts> totals;  // including the terms that count as it
  std::vector<double> weights;

 private:
  std::uint32_t FindRole(std::string_view name);
  void SetParent(std::uint32_t form, std::uint32_t base);
  void SetUsualParents(std::span<const Link> links);
  bool IsBetter(std::uint32_t parent, std::uint32_t than) const;
  std::uint32_t Add(std::string_view text, std::uint32_t role);

  TextKeys keys;
  std::vector<std::string> roles;
  std::vector<std::uint32_t> parents;  // a term without a parent is its own
  std::vector<bool> isIncluded;        // of roots
  std::vector<std::uint32_t> numbers, byKey;
  std::uint32_t rootCount = 0;
};

// Entropy weights: 1 for a term that occurs in a single text, 0 for one that is distributed evenly over all
// texts.
void WeighByEntropy(std::uint64_t texts, Terms& terms);

}  // namespace zolt
