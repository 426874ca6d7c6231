/*
 * Turns the keys of selected rows into 64-bit words for sorting, and such words back into stored
 * values. Words that identify the level come first and carry the inversion for descending order;
 * words of the value follow where different values may share a text. The same word of all rows is
 * stored together, so the words of one row are `count` apart. Numbers take a path of their own in
 * both directions, while other keys are converted bytewise.
 */
#include "groups/value_words.h"

#include <cstring>

#include "host/api/value_ranks.h"

namespace zolt {
namespace {

std::size_t WordsFor(std::size_t bytes) { return (bytes + kWordLength - 1) / kWordLength; }

void BytesToWords(std::string_view bytes, std::uint64_t inversion, std::uint64_t* words, std::size_t stride) {
  for (std::size_t at = 0; at < bytes.size(); at += kWordLength, words += stride) {
    *words = OrderWord(bytes.substr(at)) ^ inversion;
  }
}

void WordsToBytes(const std::uint64_t* words, std::size_t stride, std::uint64_t inversion,
                  std::span<char> bytes) {
  // The byte swap brings the highest byte of a word to the front again. The last word gives only
  // the bytes still left, so nothing is written past the end of `bytes`.
  for (std::size_t at = 0; at < bytes.size(); at += kWordLength, words += stride) {
    const std::uint64_t word = __builtin_bswap64(*words ^ inversion);
    std::memcpy(&bytes[at], &word, std::min(kWordLength, bytes.size() - at));
  }
}

bool IsOrderedByNumber(const KeyColumn& key, const LevelOrder& order) {
  constexpr std::size_t kWideEnough = 8;  // for any number, so that none is replaced by asterisks
  if (key.byValue) return !key.place.isText;
  return key.ShowsNumbers() && key.width >= kWideEnough && order.byValue;
}

}  // namespace

// The initializers rely on the order of declaration in the class: isNumber reads key and order,
// and both lengths read key and isNumber.
ValueWords::ValueWords(const KeyColumn& itsKey, const LevelOrder& itsOrder)
    : key(itsKey),
      order(itsOrder),
      isNumber(IsOrderedByNumber(key, order)),
      ofLevel(WordsFor(isNumber || key.ShowsRaw() ? key.RawLength() : key.width)),
      ofValue(key.ShowsRaw() ? 0 : WordsFor(key.RawLength())),
      inversion(order.isDescending ? ~std::uint64_t{0} : 0) {}

// Must hold before Read is used, because its text buffer has just kLongest bytes.
bool ValueWords::CanHold(const KeyColumn& key) {
  return !key.IsDivided() && key.RawLength() <= kLongest && key.width <= kLongest;
}

bool ValueWords::IsInOrder() const {
  // Words made from bytes can follow neither a collator nor the order of values behind formatted
  // texts.
  return isNumber ? order.byValue : !order.collator && (key.ShowsRaw() || !order.byValue);
}

void ValueWords::Read(const SelectedRows& rows, std::uint64_t* words) const {
  if (isNumber) return ReadNumbers(rows, words);
  const ColumnValues values = rows.Values(key.place);
  const std::size_t count = rows.Size();
  char text[kLongest];
  for (std::size_t row = 0; row < count; ++row) {
    const std::string_view value(values.Of(rows.Place(row)), key.RawLength());
    if (ofValue > 0) {
      key.Write(value.data(), {text, key.width});
      // Not inverted, because these words only separate and restore values; Restore passes 0 for
      // them too.
      BytesToWords(value, 0, &words[ofLevel * count + row], count);
    }
    BytesToWords(ofValue > 0 ? std::string_view(text, key.width) : value, inversion, &words[row], count);
  }
}

// The value word is the difference between a number and its text. Usually there is none, and packing omits
// the word.
void ValueWords::ReadNumbers(const SelectedRows& rows, std::uint64_t* words) const {
  double buffer[SelectedRows::kMost];
  const std::span<const double> values = rows.Numbers(key.place, buffer);
  for (std::size_t row = 0; row < values.size(); ++row) {
    const std::uint64_t word = OrderWord(values[row]);
    const std::uint64_t shown = ofValue > 0 ? OrderWord(key.Shown(values[row])) : word;
    words[row] = shown ^ inversion;
    if (ofValue > 0) words[values.size() + row] = shown ^ word;
  }
}

void ValueWords::Restore(const std::uint64_t* words, std::size_t count, std::size_t row, char* value) const {
  constexpr std::uint64_t kOfMissing = 32;  // in words
  words += row;
  if (!isNumber) {
    const std::span bytes(value, key.RawLength());
    return ofValue > 0 ? WordsToBytes(words + ofLevel * count, count, 0, bytes)
                       : WordsToBytes(words, count, inversion, bytes);
  }
  // Undoing the inversion gives `shown`, and shown ^ (shown ^ word) is the word of the number.
  // With 3 rows, row 1 has its words at 1 and 4.
  const std::uint64_t word = *words ^ inversion ^ (ofValue > 0 ? words[count] : 0);
  const double number = word < kOfMissing ? MissingOfRank(static_cast<int>(word)) : NumberOfWord(word);
  std::memcpy(value, &number, sizeof number);
}

}  // namespace zolt
