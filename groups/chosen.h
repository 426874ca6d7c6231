// Groups that a client has chosen, by the texts of their keys. A request for them sees no other rows.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "groups/keys.h"

namespace zolt {

class ChosenGroups {
 public:
  // By so many columns, whose texts have these widths.
  explicit ChosenGroups(std::span<const std::size_t> textWidths)
      : widths(textWidths.begin(), textWidths.end()), keys(SumOf(widths)) {}

  void Add(const GroupKeys& groups, std::uint32_t group) {
    (void)keys.FindOrAdd(KeyOf(groups, group).data());
  }
  bool IsEmpty() const { return keys.Size() == 0; }
  // By the first columns of a group, which may have more.
  bool Have(const GroupKeys& groups, std::uint32_t group) const {
    const std::string key = KeyOf(groups, group);
    return keys.Find(keys.Word(key.data()), key.data()) != Numbering::kNone;
  }

  // As for MergeObjects.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);

 private:
  static std::size_t SumOf(std::span<const std::size_t> numbers);
  std::string KeyOf(const GroupKeys& groups, std::uint32_t group) const;

  std::vector<std::size_t> widths;
  Numbering keys;
};

}  // namespace zolt
