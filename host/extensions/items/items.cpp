#include "host/api/items.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "host/api/file_names.h"
#include "host/api/files.h"
#include "host/api/folder.h"

namespace zolt {
namespace {

constexpr mode_t kOwnerOnly = 0600;

int CreateExclusively(const std::string& name) {
  return open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, kOwnerOnly);
}

std::string ToHexadecimal(std::span<const std::byte> bytes) {
  constexpr std::string_view kDigits = "0123456789abcdef";
  std::string digits;
  for (const std::byte byte : bytes) {
    digits += kDigits[std::to_integer<std::size_t>(byte >> 4)];
    digits += kDigits[std::to_integer<std::size_t>(byte & std::byte{15})];
  }
  return digits;
}

bool FromHexadecimal(std::string_view digits, std::span<std::byte> bytes) {
  if (digits.size() != 2 * bytes.size()) return false;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const char* const pair = digits.data() + 2 * i;
    std::uint8_t value = 0;
    if (std::from_chars(pair, pair + 2, value, 16).ptr != pair + 2) return false;
    bytes[i] = std::byte{value};
  }
  return true;
}

}  // namespace

std::string NewFileName(std::string_view stem) {
  std::random_device random;
  const std::uint64_t number = std::uint64_t{random()} << 32 | random();
  return std::string(stem) + "." + std::to_string(number) + "." + std::to_string(getpid()) + ".ulbzolt";
}

Status CreateItemStore(TextView path) {
  const int created = CreateExclusively(ToSystemPath(path));
  if (created < 0) return QJ_E_SERVICE_MISSING;
  close(created);
  return {};
}

Status WriteItemStore(TextView path, unsigned rights, std::initializer_list<Item> items) {
  std::string text;
  for (const Item& item : items) text.append(item.name) += '\t' + ToHexadecimal(item.value) + '\n';

  const std::string target = ToSystemPath(path);
  // Its name doesn't reveal that of the target.
  const std::string draft = std::filesystem::path(target).replace_filename(NewFileName("NEW"));
  const int created = CreateExclusively(draft);
  if (created < 0) return QJ_E_SERVICE_MISSING;
  const bool isWritten = fchmod(created, rights) == 0 &&
                         write(created, text.data(), text.size()) == static_cast<ssize_t>(text.size());
  if (close(created) == 0 && isWritten && rename(draft.c_str(), target.c_str()) == 0) return {};
  unlink(draft.c_str());
  return QJ_E_SERVICE_MISSING;
}

ItemStore::ItemStore(TextView path) {
  constexpr std::int64_t kLongest = 4096;  // enough for a few items
  const Descriptor file = OpenFile(ToSystemPath(path));
  struct stat found {};
  if (!file || fstat(file.Number(), &found) != 0 || !S_ISREG(found.st_mode)) return;
  text.resize(static_cast<std::size_t>(std::min(file.Size(), kLongest)));
  if (file.ReadAt(0, std::as_writable_bytes(std::span(text))).Ok()) owner = found.st_uid;
}

Status ItemStore::Read(std::string_view name, std::span<std::byte> value) const {
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line);) {
    const std::size_t tab = line.find('\t');
    if (std::string_view(line).substr(0, tab) != name || tab == std::string::npos) continue;
    return FromHexadecimal(std::string_view(line).substr(tab + 1), value) ? Status() : QJ_E_SERVICE_MISSING;
  }
  return QJ_E_SERVICE_MISSING;
}

}  // namespace zolt
