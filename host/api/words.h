// Word segmentation for all languages, and base forms of words from spelling dictionaries.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace zolt {

// Not thread-safe.
class WordBreaker {
 public:
  virtual ~WordBreaker() = default;
  // Returns the end positions of all segments of a UTF-8 text: words, numbers, punctuation and the blanks
  // between them.
  virtual void Break(std::string_view text, std::vector<std::uint32_t>& ends) = 0;
};

// Uses the rules of a language such as "en", and a dictionary for languages that don't separate words.
// Returns null if these aren't available.
std::unique_ptr<WordBreaker> CreateWordBreaker(const char* language);

// May be used by different threads, but not concurrently.
class SpellingDictionary {
 public:
  virtual ~SpellingDictionary() = default;
  // All words that `word` may be derived from, in UTF-8; none if the dictionary doesn't contain it.
  virtual std::vector<std::string> BaseForms(const std::string& word) const = 0;
};

// Opens files such as `de_DE.aff` and `de_DE.dic`; `path` has no extension. Returns null if they don't exist.
std::unique_ptr<const SpellingDictionary> OpenSpellingDictionary(const std::string& path);

}  // namespace zolt
