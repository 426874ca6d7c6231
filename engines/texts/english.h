// Lexicon of English from the files of WordNet, with the function words that these lack.
#pragma once

#include <memory>
#include <string>

#include "engines/texts/lexicon.h"

namespace zolt {

// The folder contains `index.noun`, `noun.exc` and so on. Without it only function words are known.
std::shared_ptr<const Lexicon> LoadEnglish(const std::string& folder);

std::vector<std::string_view> EnglishFunctionWords();

// Splits at blanks.
std::vector<std::string_view> SplitWords(std::string_view text);

}  // namespace zolt
