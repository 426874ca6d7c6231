// Names and short texts. Trailing blanks are never significant.
#pragma once

#include <cstdlib>
#include <span>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "host/api/language.h"
#include "host/api/text.h"

namespace zolt {

// Replaces invalid code points by U+FFFD, since strict readers wouldn't accept them.
void ReplaceNonCharacters(std::span<QJChar> text);

// Converts a table name to its canonical form: upper case, with "?" for invalid characters.
void CanonicalizeTableName(std::span<char> name, EncodingId encoding);

bool IsSpace(QJChar character);  // blanks of any width, tabs and line ends

// Lists of names or texts are terminated by NUL after each element; it may be missing after the last one.
// These functions remove the first element.
TextView TakeName(TextView& list);
std::string_view TakeText(std::string_view& list);

std::string JoinTexts(std::span<const std::string> texts);
std::vector<std::string> SplitTexts(std::string_view list);

// Compares names: returns 0 if they are equal, -1 or 1 if they differ only in case, and -2 or 2 if they are
// different names.
int qjzsncmp(TextView a, TextView b);
inline bool IsSameName(TextView a, TextView b) { return std::abs(qjzsncmp(a, b)) < 2; }

// Whether `list`, which contains NUL-terminated names, has one of the same length that equals `name`
// according to IsSameName.
bool CheckNameInList(TextView name, TextView list);

// Equal for all names that are the same according to IsSameName.
std::size_t HashName(TextView name);

struct NameHash {
  std::size_t operator()(TextView name) const { return HashName(name); }
};
struct NameEqual {
  bool operator()(TextView a, TextView b) const { return IsSameName(a, b); }
};
using NameSet = std::unordered_set<Text, NameHash, NameEqual>;

}  // namespace zolt
