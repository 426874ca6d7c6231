/*
 * Turns the key texts of a group into one string of fixed length, so that a selection can be
 * searched by whole keys and sent to other processes without separators.
 */
#include "groups/selected_groups.h"

#include <numeric>

#include "groups/serialization.h"

namespace zolt {

std::size_t SelectedGroups::SumOf(std::span<const std::size_t> numbers) {
  return std::accumulate(numbers.begin(), numbers.end(), std::size_t{0});
}

std::string SelectedGroups::KeyOf(const GroupKeys& groups, std::uint32_t group,
                                  const std::function<std::string(std::string_view)>& recode) const {
  std::string key;
  // Widths 4 and 2 turn "ab" and "xyz" into "ab  xy". Further key columns of the group are
  // ignored.
  for (std::size_t i = 0; i < widths.size(); ++i) {
    const std::string recoded = recode ? recode(groups.Text(group, i)) : std::string();
    const std::string_view text = (recode ? recoded : groups.Text(group, i)).substr(0, widths[i]);
    key.append(text).append(widths[i] - text.size(), ' ');
  }
  return key;
}

void SelectedGroups::Save(std::vector<std::byte>& bytes) const {
  for (std::uint32_t i = 0; i < keys.Size(); ++i) Append(bytes, keys[i]);
}

Status SelectedGroups::Merge(std::span<const std::byte> bytes) {
  // With keys of 6 bytes, 15 bytes add two keys, and the remaining 3 cause the error. A key length
  // of 0 would never shorten `bytes`.
  for (; bytes.size() >= keys.Length() && keys.Length() > 0; bytes = bytes.subspan(keys.Length())) {
    (void)keys.FindOrAdd(reinterpret_cast<const char*>(bytes.data()));
  }
  return bytes.empty() ? Status() : ZOLT_E_INVALID_OPTION;
}

}  // namespace zolt
