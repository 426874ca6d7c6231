#include "tables/columns/match_columns.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "runtime/text/strings.h"
#include "tables/columns/column_name.h"

namespace zolt {

TextView LabelledName::Whole() const { return IsShortenedFrom(name, label) ? label : name; }

std::vector<std::size_t> MatchColumns(const std::vector<LabelledName>& columns,
                                      const std::vector<LabelledName>& others) {
  const std::size_t none = others.size();
  std::vector<std::size_t> found(columns.size(), none);
  std::vector<bool> isTaken(others.size());
  std::unordered_map<TextView, std::size_t> byName;
  for (std::size_t i = 0; i < others.size(); ++i) byName.emplace(others[i].name, i);
  // Applies the criteria one after the other to all columns, beginning with the surest one.
  const auto match = [&](auto find) {
    for (std::size_t i = 0; i < columns.size(); ++i) {
      const std::size_t other = found[i] == none ? find(columns[i]) : none;
      if (other == none || isTaken[other]) continue;
      found[i] = other;
      isTaken[other] = true;
    }
  };
  const auto named = [&](TextView name) {
    const auto at = byName.find(name);
    return at == byName.end() ? none : at->second;
  };
  const auto search = [&](auto isIt) {
    std::size_t i = 0;
    while (i < none && (isTaken[i] || !isIt(others[i]))) ++i;
    return i;
  };
  match([&](const LabelledName& column) {
    const std::size_t other = named(column.name);
    return other != none && others[other].Whole() == column.Whole() ? other : none;
  });
  // The names a, a and a_2 of a file have become a, a_2 and a_2_2. If no name repeats and none of them was
  // replaced, the file may have been written from the table and contain its names.
  NameSet requested;
  for (const LabelledName& column : columns) requested.emplace(column.Whole());
  std::unordered_set<TextView> changed;
  for (const LabelledName& other : others) {
    if (other.Whole() != other.name) changed.insert(other.Whole());
  }
  const auto isReplaced = [&](const LabelledName& column) {
    return changed.contains(column.Whole()) && !byName.contains(column.Whole());
  };
  if (requested.size() == columns.size() && std::ranges::none_of(columns, isReplaced)) {
    match([&](const LabelledName& column) { return named(column.Whole()); });
  }
  match([&](const LabelledName& column) {
    const TextView whole = column.Whole();
    return search([&](const LabelledName& other) { return other.label == whole && other.Whole() == whole; });
  });
  match([&](const LabelledName& column) {
    const TextView whole = column.Whole();
    return search([&](const LabelledName& other) { return IsSameName(other.name, whole); });
  });
  match([&](const LabelledName& column) {
    const bool isChanged = column.Whole() != column.name;
    return search([&](const LabelledName& other) {
      return IsSameName(other.name, column.name) && !(isChanged && other.Whole() != other.name);
    });
  });
  return found;
}

}  // namespace zolt
