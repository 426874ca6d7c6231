/*
 * Keeps variables in list order, with one index by name hash and one by tag. AddVar and DropVar
 * change all three together. Each entry carries an ascending order number, by which searches pick
 * the first match from the unordered indexes and DropVar finds its place in the list. FindVar,
 * FindName and FinalizeTheList return pointers to the list's own entries, which a later drop
 * invalidates.
 */
#include "runtime/varlist/varlist.h"

#include <algorithm>
#include <iterator>
#include <tuple>

#include "host/api/interruption.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// The entry must be indexed under this key; otherwise `last` would be extracted, which is another
// node or the end.
template <typename Index, typename Entry>
typename Index::node_type Extract(Index& index, const typename Index::key_type& key, const Entry& entry) {
  const auto [first, last] = index.equal_range(key);
  return index.extract(std::find_if(first, last, [&](const auto& node) { return node.second == &entry; }));
}

bool Matches(const qjVar& var, const VarKey& key) {
  return (!key.name || var.name == *key.name) && (!key.role || var.role == *key.role) &&
         (!key.tag || var.tag == *key.tag);
}

// Among the entries accepted by `matches`, the one with the smallest `rank`.
template <typename Range, typename Matcher, typename Rank>
const qjVar* FindFirst(const Range& range, Matcher matches, Rank rank) {
  auto* best = decltype(range.first->second)();
  for (auto node = range.first; node != range.second; ++node) {
    if (matches(*node->second) && (!best || rank(*node->second) < rank(*best))) best = node->second;
  }
  return best;
}

}  // namespace

// IsSameName ignores trailing blanks, so the lengths are compared as well.
bool isSameVar(const qjVar& a, const qjVar& b) {
  return &a == &b || (a.name.size() == b.name.size() && IsSameName(a.name, b.name));
}

bool hasSameFormatVS(const qjVar& var, const FormatText& format) {
  return var.formatW == format.width && var.formatD == format.decimals &&
         var.format.size() == format.name.size() && IsSameName(var.format, format.name);
}

bool hasSameFormatVV(const qjVar& a, const qjVar& b) {
  return hasSameFormatVS(a, {b.format, b.formatW, b.formatD});
}

const qjVar& qjVarList::AddVar(qjVar var) {
  constexpr std::size_t kMany = 4096;  // enough variables to check the memory limit
  // True at sizes 4095, 8191 and so on, before the list grows further.
  if (vars.size() % kMany == kMany - 1) CheckInterruption(2 * kMany * sizeof(Entry));
  for (Text* const text : {&var.name, &var.label, &var.format}) ReplaceNonCharacters(*text);
  // Searched before the insertion, after which the new variable would match itself, and before
  // `var` is moved away.
  const qjVar* const namesake =
      namesakes == Namesakes::Replace ? FindVar({.name = var.name, .role = var.role}) : nullptr;
  vars.push_back(std::make_unique<Entry>(Entry{std::move(var), nextOrder}));
  Entry* const entry = vars.back().get();
  try {
    byName.emplace(HashName(entry->name), entry);
    byTag.emplace(entry->tag, entry);
  } catch (...) {
    // The insertion into `byTag` comes last, so if it fails, only `byName` can hold the entry.
    std::erase_if(byName, [&](const auto& node) { return node.second == entry; });
    vars.pop_back();
    throw;
  }
  ++nextOrder;
  // Dropped last, so a failed insertion leaves the old variable in place. The new one stands at
  // the end of the list, not in the old position.
  if (namesake) DropVar(*namesake);
  return *entry;
}

void qjVarList::DropVar(const qjVar& var) {
  Extract(byTag, var.tag, var);
  // The node handle still gives access to the entry's order, which `var` lacks as a qjVar.
  const auto inNames = Extract(byName, HashName(var.name), var);
  const auto order = [](const auto& entry) { return entry->order; };
  vars.erase(std::ranges::lower_bound(vars, inNames.mapped()->order, {}, order));
}

const qjVar* qjVarList::FindVar(const VarKey& key) const {
  const auto matches = [&](const Entry& entry) { return Matches(entry, key); };
  const auto rank = [](const Entry& entry) { return std::tuple(entry.role, entry.order); };
  if (key.name) return FindFirst(byName.equal_range(HashName(*key.name)), matches, rank);
  if (key.tag) return FindFirst(byTag.equal_range(*key.tag), matches, rank);
  const auto found = std::find_if(begin(), end(), [&](const qjVar& var) { return Matches(var, key); });
  return found != end() ? &*found : nullptr;
}

const qjVar* qjVarList::FindName(TextView name) const {
  return FindFirst(
      byName.equal_range(HashName(name)), [&](const Entry& entry) { return IsSameName(entry.name, name); },
      [](const Entry& entry) { return entry.order; });
}

std::optional<VarGroups> qjVarList::FinalizeTheList() const {
  VarGroups groups;
  for (const qjVar& var : *this) {
    groups.ofRole[var.role].push_back(&var);
    if (var.role > 1) continue;
    const bool isClass = var.measure == 1;
    groups.ofRoleAndMeasure[var.role][isClass].push_back(&var);
    groups.ofMeasure[isClass].push_back(&var);
  }
  const auto hasTwo = [](const VarGroups::Vars& group) { return group.size() > 1; };
  // Checks roles 2 to 5; the second pointer is the end of the range.
  if (std::any_of(&groups.ofRole[2], &groups.ofRole[6], hasTwo)) return std::nullopt;
  return groups;
}

}  // namespace zolt
