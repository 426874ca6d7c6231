/*
 * Compares, hashes and cleans names, and packs texts into lists with NUL after each. FoldInName
 * and TrimRight define when two names are the same; qjzsncmp and HashName both apply them, which
 * NameSet needs because equal names must have equal hashes. TakeName and TakeText share TakeFirst,
 * and the views they return point into the caller's memory.
 */
#include "runtime/text/strings.h"

#include <algorithm>
#include <cstdint>
#include <random>

namespace zolt {
namespace {

template <typename View>
View TakeFirst(View& list) {
  // Without a NUL, find returns npos and the whole rest is the element; the minimum then keeps the
  // next line from removing more than there is.
  const View first = list.substr(0, list.find(typename View::value_type()));
  list.remove_prefix(std::min(list.size(), first.size() + 1));
  return first;
}

// Headings from spreadsheets may have line breaks. People see blanks there, and programs can't tell them
// apart.
QJChar FoldInName(QJChar character) { return character == U'\n' ? U' ' : FoldCase(character); }

}  // namespace

void ReplaceNonCharacters(std::span<QJChar> text) {
  constexpr QJChar kReplacement = 0xFFFD;
  for (QJChar& c : text) {
    if (c > 0x10FFFF || (c >= 0xD800 && c < 0xE000)) c = kReplacement;
  }
}

void CanonicalizeTableName(std::span<char> name, EncodingId encoding) {
  const Transcoder& transcoder = *CreateTranscoder(encoding);
  for (std::string_view rest(name.data(), name.size()); !rest.empty();) {
    const std::string_view from = rest;
    const QJChar character = transcoder.Next(rest);
    const std::string_view bytes = from.substr(0, from.size() - rest.size());
    // A character that doesn't encode back to the bytes it came from is invalid. Each of its bytes
    // becomes "?", since the name can't change its length.
    const bool isOne = character < 0x80 || transcoder.Encode({&character, 1}) == bytes;
    if (!isOne) std::ranges::fill(name.subspan(name.size() - from.size(), bytes.size()), '?');
  }
  UpperCaseText(name, encoding);
}

bool IsSpace(QJChar character) {
  constexpr std::uint32_t kSeparators = 0xE00;
  constexpr QJChar kNextLine = 0x85;
  return (character >= '\t' && character <= '\r') || character == kNextLine ||
         IsInClass(character, kSeparators);
}

int qjzsncmp(TextView a, TextView b) {
  a = TrimRight(a);
  b = TrimRight(b);
  int inCase = 0;
  for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
    if (a[i] == b[i]) continue;
    const QJChar first = FoldInName(a[i]), second = FoldInName(b[i]);
    if (first != second) return first < second ? -2 : 2;
    // Just the first difference in case counts, and only if no real one follows: "abc" against
    // "ABD" gives -2, but against "ABC" 1.
    if (inCase == 0) inCase = a[i] < b[i] ? -1 : 1;
  }
  if (a.size() == b.size()) return inCase;
  return a.size() < b.size() ? -2 : 2;
}

TextView TakeName(TextView& list) { return TakeFirst(list); }
std::string_view TakeText(std::string_view& list) { return TakeFirst(list); }

std::string JoinTexts(std::span<const std::string> texts) {
  std::string list;
  for (const std::string& text : texts) (list += text) += '\0';
  return list;
}

std::vector<std::string> SplitTexts(std::string_view list) {
  std::vector<std::string> texts;
  while (!list.empty()) texts.emplace_back(TakeText(list));
  return texts;
}

bool CheckNameInList(TextView name, TextView list) {
  while (!list.empty()) {
    const TextView entry = TakeName(list);
    // The sizes are compared because IsSameName ignores trailing blanks.
    if (entry.size() == name.size() && IsSameName(entry, name)) return true;
  }
  return false;
}

std::size_t HashName(TextView name) {
  // With a fixed seed, clients could choose names with colliding hashes.
  static const std::uint64_t seed = [] {
    std::random_device random;
    return std::uint64_t{random()} << 32 | random();
  }();
  // The seed differs between processes, so hashes have no meaning outside the one that made them.
  std::uint64_t hash = seed;
  for (const QJChar character : TrimRight(name)) hash = (hash ^ FoldInName(character)) * 0x100000001B3;
  return hash ^ hash >> 32;
}

}  // namespace zolt
