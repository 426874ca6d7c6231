// What people write who know other languages, with the line that says the same here.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "host/api/text.h"

namespace zolt::programs {

// What should stand in the place of some characters.
struct Correction {
  std::size_t begin, end;
  Text text;
};

// The line or the statement that has this place, as it should be written. People can copy it.
Text Correct(TextView text, std::size_t place, const std::vector<Correction>& corrections);
// Words need blanks around them, which signs don't.
Correction Replace(TextView text, std::size_t begin, std::size_t end, TextView word);

// A sentence about the first sign or word that isn't known here, if there is one.
std::optional<Text> ExplainForeignSigns(TextView text);
std::optional<Text> ExplainForeignWords(TextView text);  // of a text that doesn't compile

// What a function, or a value without quotes, is called here: length for len, a point for null. Empty for
// others.
TextView OwnWord(TextView foreign);

}  // namespace zolt::programs
