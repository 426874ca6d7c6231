/*
 * Reads the host's named values as typed settings. Without a host, or if a value is missing or has
 * the wrong type, the caller gets a default instead. The host holds all state: a word that isn't
 * recognized is replaced there by empty text, and a countdown stores its new count at each call.
 */
#include "numeric/random/options.h"

#include <algorithm>
#include <string>

namespace zolt {
namespace {

NamedValue Read(TextView name, NamedValue fallback) {
  NamedValue value;
  const bool found = Exported_QJHandle != nullptr && Exported_QJHandle->GetNamedValue(name, value).Ok();
  return found ? value : fallback;
}

// stoll skips leading blanks and ignores what follows the digits, so "12x" gives 12. Empty,
// non-numeric or overflowing text throws and gives the fallback.
std::int64_t ToInteger(const Text& text, std::int64_t fallback) {
  try {
    return std::stoll(std::string(text.begin(), text.end()));
  } catch (const std::exception&) {
    return fallback;
  }
}

}  // namespace

Text TextOption(TextView name) {
  const NamedValue value = Read(name, Text());
  const Text* text = std::get_if<Text>(&value);
  return text != nullptr ? *text : Text();
}

double NumberOption(TextView name, double fallback) {
  const NamedValue value = Read(name, fallback);
  const double* number = std::get_if<double>(&value);
  return number != nullptr ? *number : fallback;
}

int WordOption(TextView name, int fallback, std::initializer_list<std::pair<TextView, int>> words) {
  Text given = TextOption(name);
  // For blanks alone, find_last_not_of returns npos, and npos + 1 wraps to 0, so everything is
  // erased.
  given.erase(given.find_last_not_of(U' ') + 1);
  if (given.empty()) return fallback;
  // Only a to z are changed, so the listed words must be in capitals to match.
  for (QJChar& c : given) c = c >= U'a' && c <= U'z' ? c - U'a' + U'A' : c;
  const auto* word = std::ranges::find(words, TextView(given), &std::pair<TextView, int>::first);
  // Past this line the host can't be null: without one, the text would have been empty.
  if (word != words.end()) return word->second;

  (void)Exported_QJHandle->Journal().Report(QJRNG_E_NAMEVALUE_8C9, {TextView(given), name});
  (void)Exported_QJHandle->SetNamedValue(name, Text());  // else every message would complain again
  return fallback;
}

std::int64_t CountDownOption(TextView name, std::int64_t limit) {
  if (Exported_QJHandle == nullptr) return limit;
  std::int64_t left = limit;
  if (Exported_QJHandle->NamedValueExists(name)) {
    const NamedValue value = Read(name, Text());
    const std::int64_t* number = std::get_if<std::int64_t>(&value);
    const Text* text = std::get_if<Text>(&value);
    const std::int64_t before = number != nullptr ? *number : text != nullptr ? ToInteger(*text, 100) : 100;
    // Stopping at -1 lets 0 occur only once, and with it the message: a limit of 2 gives 2, 1, 0,
    // -1, -1.
    left = std::max<std::int64_t>(before - 1, -1);
    if (left == 0) (void)Exported_QJHandle->Journal().Report(QJRNG_E_NAMEVALUE_8CA, {name});
  }
  (void)Exported_QJHandle->SetNamedValue(name, left);  // a limit that can't be kept is no reason to be silent
  return left;
}

}  // namespace zolt
