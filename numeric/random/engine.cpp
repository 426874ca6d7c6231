/*
 * Handles engine states as plain memory: reports their size, writes their words to the journal and
 * fills them from a caller's bytes. The templates of engine.h supply the sizes, so one copy of
 * this code serves engines of different types.
 */
#include "numeric/random/engine.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "numeric/random/hash.h"
#include "numeric/random/messages.h"

namespace zolt {

void ReportStateSize(const char* engine, std::uint64_t size) {
  zrngmsg(StatusLevel::Trace, QJRNG_E_RNG_852, {std::string_view(engine), static_cast<std::int64_t>(size)});
}

void DumpWords(const void* state, std::size_t wordSize, std::size_t size, std::int32_t count) {
  if (Exported_QJHandle == nullptr || size == 0) return;
  QJJournal& journal = Exported_QJHandle->Journal();
  const std::size_t words = size / wordSize;
  const std::size_t shown = std::min(words, static_cast<std::size_t>(std::max(count, 0)));
  std::string line;
  for (std::size_t i = 0; i < shown; ++i) {
    // Cleared because a 4-byte word overwrites only half of it.
    unsigned long long word = 0;
    std::memcpy(&word, static_cast<const std::byte*>(state) + i * wordSize, wordSize);
    char item[48];
    std::snprintf(item, sizeof item, "  %3d: %*llx", static_cast<int>(i), static_cast<int>(2 * wordSize),
                  word);
    line += item;
    // Collects four words per line; the last line may be shorter.
    if (i % 4 != 3 && i + 1 != shown) continue;
    journal.Message(StatusLevel::Plain, FromAscii(" " + line));
    line.clear();
  }
  if (shown < words) journal.Message(StatusLevel::Plain, U"        Further elements omitted.");
}

// The result tells how the state was filled: 2 from the bytes alone, 3 by repeating them, 1 with
// the old rest kept, 4 by hashing. kRepeatBytes takes precedence over kKeepRest. The length must
// not be negative, since the cast would make it huge; zrng_state checks this.
std::int32_t LoadState(void* state, std::size_t stateBytes, const void* bytes, std::int32_t length,
                       std::uint64_t mode) {
  auto* to = static_cast<std::byte*>(state);
  const std::size_t given = std::min(static_cast<std::size_t>(length), stateBytes);
  std::memcpy(to, bytes, given);
  if (given == stateBytes) return 2;
  if ((mode & kRepeatBytes) != 0) {
    // Reads bytes that this loop has already written, so a pattern of 3 bytes continues to the
    // end.
    for (std::size_t i = given; i < stateBytes; ++i) to[i] = to[i - given];
    return 3;
  }
  if ((mode & kKeepRest) != 0) return 1;

  if (given < 8) std::memset(to + given, 0, std::min<std::size_t>(8, stateBytes) - given);
  const std::size_t whole = std::max<std::size_t>(given / 8, 1);
  // Each further word is the hash of the one `whole` places before: with 16 bytes given, word 2
  // comes from word 0 and word 3 from word 1.
  for (std::size_t i = whole; i < stateBytes / 8; ++i) {
    std::uint64_t word;
    std::memcpy(&word, to + 8 * (i - whole), 8);
    word = fmix64(word);
    std::memcpy(to + 8 * i, &word, 8);
  }
  return 4;
}

}  // namespace zolt
