// A client's selection of groups, identified by the texts of their keys. Its request sees only the rows of
// these groups.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "groups/keys.h"

namespace zolt {

class SelectedGroups {
 public:
  // For a key column of each width.
  explicit SelectedGroups(std::span<const std::size_t> textWidths)
      : widths(textWidths.begin(), textWidths.end()), keys(SumOf(widths)) {}

  // `from` and `to` are the encodings of the table of groups and of the rows.
  void Add(const GroupKeys& groups, std::uint32_t group, const Transcoder& from, const Transcoder& to) {
    const auto recode = [&](std::string_view text) { return to.EncodeToCompare(from.Decode(text)); };
    const std::string key = &from == &to ? KeyOf(groups, group) : KeyOf(groups, group, recode);
    (void)keys.FindOrAdd(key.data());
  }
  bool IsEmpty() const { return keys.Size() == 0; }
  // Compares the first key columns of the group, which may have more.
  bool Have(const GroupKeys& groups, std::uint32_t group) const {
    const std::string key = KeyOf(groups, group);
    return keys.Find(keys.Word(key.data()), key.data()) != Numbering::kNone;
  }

  // For MergeObjects.
  void Save(std::vector<std::byte>& bytes) const;
  Status Merge(std::span<const std::byte> bytes);

 private:
  static std::size_t SumOf(std::span<const std::size_t> numbers);
  std::string KeyOf(const GroupKeys& groups, std::uint32_t group,
                    const std::function<std::string(std::string_view)>& recode = {}) const;

  std::vector<std::size_t> widths;
  Numbering keys;
};

}  // namespace zolt
