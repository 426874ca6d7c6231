/*
 * Decides which term each term counts as, which terms are kept and how much they weigh. Parents
 * first come from the links of word forms, then from synonyms, which replace them; FindRoots
 * flattens the chains, after which a parent is a root. Number assigns keys and WeighByEntropy
 * computes weights, and both read `totals`, which must be filled by then. The vectors are indexed
 * by a term's number in `keys`, so they have to grow along with it.
 */
#include "engines/texts/terms.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "host/api/language.h"

namespace zolt {

void TermCounts::Add(std::uint32_t inText) {
  occurrences += inText;
  ++texts;
  // A single occurrence adds 1 * log2(1) = 0. Four add 4 * 2 = 8, stored as 8 * 2^30.
  if (inText > 1) spread += static_cast<std::uint64_t>(std::llround(inText * std::log2(inText) / kUnit));
}

Terms::Terms(const TextKeys& itsKeys, std::vector<TermCounts> itsCounts, std::span<const Link> links,
             SeveralBases several)
    : counts(std::move(itsCounts)),
      keys(itsKeys),
      roles(kRoleNames.begin(), kRoleNames.end()),
      parents(keys.Size()) {
  std::iota(parents.begin(), parents.end(), 0);
  if (several == SeveralBases::Usual) {
    SetUsualParents(links);
  } else {
    for (const auto& [form, base, uses] : links) SetParent(form, base);
  }
}

// Reads the links in runs of the same form, so they must be sorted by form. A form whose links are
// 60 uses of itself and 40 of another base stays its own parent, as 60 is less than 90% of 100.
void Terms::SetUsualParents(std::span<const Link> links) {
  constexpr double kNearlyAlways = 0.9;
  // Participles such as "closed" are adjectives or nouns, too, but the same word.
  const auto isParticiple = [this](const Link& link) {
    const std::string_view form = TextOf(link.form), base = TextOf(link.base);
    // The base is compared without its last letter because it may be dropped: "closed" starts with
    // "clos", not always with the whole base.
    return link.form != link.base && (form.ends_with("ed") || form.ends_with("ing")) &&
           form.starts_with(base.substr(0, base.size() - 1));
  };
  for (auto next = links.begin(); next != links.end();) {
    const Link* usual = &*next;
    double all = 0;
    for (const std::uint32_t form = usual->form; next != links.end() && next->form == form; ++next) {
      all += static_cast<double>(next->uses);
      // A participle wins over any other link regardless of uses; uses decide only between links
      // of the same sort, and the first one wins a tie. With 80 uses as "closed" itself and 20 of
      // "close", "close" is chosen.
      if (std::pair(isParticiple(*next), next->uses) > std::pair(isParticiple(*usual), usual->uses))
        usual = &*next;
    }
    const bool isClear = static_cast<double>(usual->uses) >= kNearlyAlways * all;
    if (isParticiple(*usual) || isClear) parents[usual->form] = usual->base;
  }
}

// Connects all bases of a form with each other through the form's current parent. If "leaves" has
// the parent "leave" and "leaf" follows, the shorter "leaf" becomes the parent of both. The links
// can form chains and cycles, which FindRoots resolves.
void Terms::SetParent(std::uint32_t form, std::uint32_t base) {
  const std::uint32_t other = parents[form];
  if (form == base || other == base) return;
  if (other == form) {
    parents[form] = base;
  } else if (IsBetter(base, other)) {
    parents[other] = parents[form] = base;
  } else {
    parents[base] = other;
  }
}

// Prefers the text with fewer bytes, then the one with the smaller hash, so that the choice
// doesn't depend on term numbers. With equal hashes it is true in both directions.
bool Terms::IsBetter(std::uint32_t parent, std::uint32_t than) const {
  const auto hash = [](std::string_view text) {
    std::uint32_t sum = 0;
    for (const char byte : text) sum = sum * 33 + static_cast<unsigned char>(byte);
    return sum + (sum >> 5);
  };
  const std::string_view a = TextOf(parent), b = TextOf(than);
  return a.size() != b.size() ? a.size() < b.size() : hash(a) <= hash(b);
}

std::uint32_t Terms::FindRole(std::string_view name) {
  const auto found = std::ranges::find(roles, name);
  const auto role = static_cast<std::uint32_t>(found - roles.begin());
  if (found == roles.end()) roles.emplace_back(name);
  return role;
}

std::uint32_t Terms::Add(std::string_view text, std::uint32_t role) {
  const std::uint32_t term = keys.FindOrAdd({text, role});
  // A new key gets the next free number, which equals the old size of the vectors. Both must grow
  // now to stay aligned with the keys.
  if (term == parents.size()) {
    parents.push_back(term);
    counts.emplace_back();
  }
  return term;
}

void Terms::ApplySynonyms(std::span<const ListedTerm> list) {
  constexpr std::uint32_t kAnyRole = TextKeys::kNone;
  TextKeys listed;
  std::vector<const ListedTerm*> rows;  // the first one for each key
  for (const ListedTerm& row : list) {
    if (row.term.empty() || row.parent.empty()) continue;
    // Each row is filed under its own role and under any role. The number of a key in `listed` is
    // its index in `rows`, and as only new keys add a row, the first of several rows wins.
    for (const std::uint32_t role : {FindRole(row.role), kAnyRole}) {
      if (listed.FindOrAdd({row.term, role}) == rows.size()) rows.push_back(&row);
    }
  }
  // Adding parents enlarges the vocabulary; new terms are not looked up themselves.
  const std::uint32_t before = Size();
  for (std::uint32_t term = 0; term < before; ++term) {
    const std::uint32_t role = keys[term].kind;
    std::uint32_t found = listed.Find({TextOf(term), role});
    // The exact role is tried first. Then a term without a role accepts a row with any role,
    // whereas a term with a role accepts only a row without one: a row for a noun never applies to
    // a verb.
    if (found == TextKeys::kNone) found = listed.Find({TextOf(term), role == 0 ? kAnyRole : 0});
    if (found == TextKeys::kNone) continue;
    const ListedTerm& row = *rows[found];
    parents[term] = Add(row.parent, role == 0 || row.parentRole.empty() ? role : FindRole(row.parentRole));
  }
}

void Terms::ApplyList(std::span<const ListedTerm> list, bool isStart, bool withRoles) {
  TextKeys listed;
  for (const ListedTerm& row : list) {
    if (!row.term.empty()) (void)listed.FindOrAdd({row.term, withRoles ? FindRole(row.role) : 0});
  }
  isIncluded.resize(Size());
  for (std::uint32_t term = 0; term < Size(); ++term) {
    const bool isListed =
        listed.Find(keys[term]) != TextKeys::kNone || listed.Find({TextOf(term), 0}) != TextKeys::kNone;
    const Attribute attribute = AttributeOf(term);
    const bool isWord = attribute != Attribute::Punct && attribute != Attribute::Num;
    // A start list alone decides what is kept, even for numbers. With a stop list, punctuation and
    // numbers are dropped although they aren't listed. Number reads the result only for roots.
    isIncluded[term] = isStart ? isListed : isWord && !isListed;
  }
}

// Follows parents until it meets a finished term or one on the current path, then gives the whole
// path the same root. Each term joins a path only once, so the time is linear even with long
// chains.
void Terms::FindRoots() {
  enum : std::uint8_t { kNew, kOnPath, kDone };
  std::vector<std::uint8_t> states(Size(), kNew);
  std::vector<std::uint32_t> path;
  for (std::uint32_t term = 0; term < Size(); ++term) {
    path.clear();
    std::uint32_t at = term;
    while (states[at] == kNew) {
      states[at] = kOnPath;
      path.push_back(at);
      at = parents[at];
    }
    std::uint32_t root = parents[at];
    if (states[at] == kOnPath) {  // in a cycle, perhaps of one term
      root = at;
      // Walks around the cycle to find its best term, which must happen before the parents on the
      // path are overwritten. A term that is its own parent ends this at once.
      for (std::uint32_t other = parents[at]; other != at; other = parents[other]) {
        if (IsBetter(other, root)) root = other;
      }
    }
    for (const std::uint32_t each : path) {
      parents[each] = root;
      states[each] = kDone;
    }
  }
}

Attribute Terms::AttributeOf(std::uint32_t term) const {
  const TextKey key = keys[term];
  if (key.kind < kRoleNames.size() && IsEntity(static_cast<WordRole>(key.kind))) return Attribute::Entity;
  const Transcoder& utf8 = *CreateTranscoder(kUtf8);
  bool hasLetters = false, hasDigits = false;
  for (std::string_view rest = key.text; !rest.empty();) {
    const QJChar character = utf8.Next(rest);
    hasLetters |= IsInClass(character, character::alpha);
    hasDigits |= IsInClass(character, character::digit);
  }
  // Tested before the final period, so "a1." is mixed, while "etc." is an abbreviation and "3.5" a
  // number.
  if (hasLetters && hasDigits) return Attribute::Mixed;
  if (hasLetters) return key.text.ends_with('.') ? Attribute::Abbr : Attribute::Alpha;
  return hasDigits ? Attribute::Num : Attribute::Punct;
}

// Needs FindRoots, ApplyList and the totals. Key k belongs to the term at index k - 1 of `byKey`.
void Terms::Number(std::uint64_t leastTexts) {
  numbers.assign(Size(), 0);
  byKey.clear();
  const auto assignKey = [&](std::uint32_t term) {
    byKey.push_back(term);
    numbers[term] = static_cast<std::uint32_t>(byKey.size());
  };
  for (std::uint32_t term = 0; term < Size(); ++term) {
    const std::uint64_t texts = totals[term].texts;
    // The totals count here, so a synonym's parent gets a key even if it occurs in no text itself.
    // The test for 0 matters when `leastTexts` is 0.
    if (IsRoot(term) && isIncluded[term] && texts > 0 && texts >= leastTexts) assignKey(term);
  }
  rootCount = static_cast<std::uint32_t>(byKey.size());
  for (std::uint32_t term = 0; term < Size(); ++term) {
    // Forms follow their root: neither the list nor the minimum is applied to them separately, but
    // they must occur themselves.
    if (!IsRoot(term) && numbers[RootOf(term)] > 0 && counts[term].texts > 0) assignKey(term);
  }
}

void WeighByEntropy(std::uint64_t texts, Terms& terms) {
  const double scale = texts > 1 ? std::log2(static_cast<double>(texts)) : 1;
  terms.weights.assign(terms.Size(), 0);
  for (std::uint32_t term = 0; term < terms.Size(); ++term) {
    const TermCounts& total = terms.totals[term];
    const auto all = static_cast<double>(total.occurrences);
    if (all == 0) continue;
    const double spread = static_cast<double>(total.spread) * TermCounts::kUnit;
    // Equals 1 + sum(p * log2(p)) / log2(texts), where p is a text's share of the occurrences. In
    // 4 texts, a term that occurs once in each of two has 1 + 0 - 1 / 2 = 0.5, and one that occurs
    // once in all four has 1 - 2 / 2 = 0.
    const double weight = all == 1 ? 1 : 1 + spread / (all * scale) - std::log2(all) / scale;
    terms.weights[term] = weight < TermCounts::kUnit ? 0 : weight;  // the precision of `spread`
  }
}

}  // namespace zolt
