// Names and short texts. Trailing blanks carry no meaning anywhere.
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

// Puts U+FFFD in the place of numbers that are no characters, which strict readers wouldn't take.
void ReplaceNonCharacters(std::span<QJChar> text);

// Changes a name to the one by which a table is known: in upper case, with "?" for what is no character.
void SettleTableName(std::span<char> name, EncodingId encoding);

bool IsSpace(QJChar character);  // blanks of any width, tabs and ends of lines

// Names, and other texts, make lists in which each ends with a NUL; the last one may lack it. These take the
// first one off.
TextView TakeName(TextView& list);
std::string_view TakeText(std::string_view& list);

std::string JoinTexts(std::span<const std::string> texts);
std::vector<std::string> SplitTexts(std::string_view list);

// The order of names: 0 when they are the same, -1 or 1 when they differ in case only, -2 or 2 when they are
// different names.
int qjzsncmp(TextView a, TextView b);
inline bool IsSameName(TextView a, TextView b) { return std::abs(qjzsncmp(a, b)) < 2; }

// Whether `list`, names that each end with a NUL, has one of the same length that IsSameName takes for
// `name`.
bool CheckNameInList(TextView name, TextView list);

// The same for all names that IsSameName takes for one.
std::size_t HashName(TextView name);

struct NameHash {
  std::size_t operator()(TextView name) const { return HashName(name); }
};
struct NameEqual {
  bool operator()(TextView a, TextView b) const { return IsSameName(a, b); }
};
using NameSet = std::unordered_set<Text, NameHash, NameEqual>;

}  // namespace zolt
