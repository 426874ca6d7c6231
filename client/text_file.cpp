#include "client/text_file.h"

#include <sys/stat.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <stdexcept>
#include <vector>

#include "client/csv_values.h"

namespace zolt {
namespace {

// Returns the first byte that isn't valid UTF-8, or null.
const char* FindInvalidByte(std::string_view text) {
  const char* at = text.data();
  for (std::size_t left = text.size(); left > 0;) {
    if (left >= sizeof(Word) && !(ReadWord(at) & Repeat('\x80'))) {
      at += sizeof(Word);
      left -= sizeof(Word);
      continue;
    }
    int length = 0;
    UChar32 character;
    U8_NEXT(at, length, static_cast<int>(std::min<std::size_t>(left, U8_MAX_LENGTH)), character);
    if (character < 0) return at;
    at += length;
    left -= static_cast<std::size_t>(length);
  }
  return nullptr;
}

}  // namespace

void CheckIsTheSame(bool isTheSame) {
  if (!isTheSame) throw std::runtime_error("The file changed while it was being read.");
}

void TextFile::Open(const std::string& path) {
  file = OpenFile(path);
  if (file) identity = file.Identity();
  struct stat status;
  if (!file || fstat(file.Number(), &status) != 0) {
    throw std::runtime_error("Can't read " + path + ": " + std::strerror(errno) + ".");
  }
  if (!S_ISREG(status.st_mode)) {
    throw std::runtime_error(path + " isn't a regular file.");
  }
  size = static_cast<std::size_t>(status.st_size);
  if (size == 0) throw std::runtime_error(path + " is empty.");
  CheckIsUnchanged();  // the size must belong to the same version of the file
}

void TextFile::CheckIsUnchanged() const { CheckIsTheSame(file.Identity() == identity); }

void TextFile::ReadAt(std::size_t begin, std::span<char> target) const {
  CheckIsTheSame(file.ReadAt(static_cast<std::int64_t>(begin), std::as_writable_bytes(target)).Ok());
}

TextFile::Part TextFile::Read(std::size_t begin, std::size_t length) const {
  thread_local std::vector<char> memory;
  length = std::min(length, size - begin);
  memory.resize(length + 2 * sizeof(Word));
  const std::span text = std::span(memory).subspan(sizeof(Word), length);
  ReadAt(begin, text);
  return {{text.data(), length}, begin};
}

std::string TextFile::LineOf(const Part& part, const char* place) const {
  std::int64_t number = 1 + std::count(part.text.data(), place, '\n');
  std::vector<char> before(std::size_t{1} << 19);
  for (std::size_t at = 0; at < part.begin; at += before.size()) {
    before.resize(std::min(before.size(), part.begin - at));
    ReadAt(at, before);
    number += std::ranges::count(before, '\n');
  }
  return "Line " + std::to_string(number);
}

void TextFile::CheckIsUtf8(const Part& part) const {
  const char* invalid = FindInvalidByte(part.text);
  const std::size_t nul = part.text.find('\0');
  const bool hasNul = nul != part.text.npos;
  if (!invalid && !hasNul) return;
  if (!invalid) invalid = &part.text[nul];
  std::string beginning(std::min(size, std::size_t{2}), '\0');
  ReadAt(0, beginning);
  const bool isWide = beginning == "\xFF\xFE" || beginning == "\xFE\xFF";
  if (hasNul && !isWide) throw std::runtime_error("This isn't a CSV file: it contains NUL bytes.");
  throw std::runtime_error(LineOf(part, invalid) + " isn't encoded in UTF-8. Convert the file: iconv -f " +
                           (isWide ? "UTF-16" : "WINDOWS-1252") + " -t UTF-8 FILE > NEW");
}

}  // namespace zolt
