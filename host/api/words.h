// Where words begin and end in any language, and which word a spelling dictionary has for one of its forms.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace zolt {

// Serves one thread.
class WordBreaker {
 public:
  virtual ~WordBreaker() = default;
  // Where the pieces of a text in UTF-8 end: words, numbers, signs, and blanks between them.
  virtual void Break(std::string_view text, std::vector<std::uint32_t>& ends) = 0;
};

// By the rules of a language such as "en", and with a dictionary where words aren't apart. Null when these
// can't be had.
std::unique_ptr<WordBreaker> CreateWordBreaker(const char* language);

// Serves any thread, one after the other.
class SpellingDictionary {
 public:
  virtual ~SpellingDictionary() = default;
  // All that a word could come from; none for one that the dictionary lacks. All in UTF-8.
  virtual std::vector<std::string> BaseForms(const std::string& word) const = 0;
};

// From files such as `de_DE.aff` and `de_DE.dic`, whose path is given without the ending. Null without them.
std::unique_ptr<const SpellingDictionary> OpenSpellingDictionary(const std::string& path);

}  // namespace zolt
