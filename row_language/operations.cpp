#include "row_language/operations.h"

#include "row_language/special_functions.h"

namespace zolt::programs::operations {
namespace {

// Changes the case of non-ASCII letters in single-byte encodings.
void ChangeOthers(std::span<char> text, const Transcoder& encoding, QJChar (*change)(QJChar)) {
  if (encoding.Id() == kUtf8 || IsAscii({text.data(), text.size()})) return;
  for (char& letter : text) {
    const QJChar changed = change(encoding.Decode({&letter, 1}).front());
    if (static_cast<signed char>(letter) < 0 && encoding.Has({&changed, 1})) {
      (void)encoding.Encode({&changed, 1}, {&letter, 1});
    }
  }
}

// A count given by a program; missing and negative ones are 0.
std::size_t CountOf(double number) {
  constexpr double kMost = 1e9;
  return number >= 1 ? static_cast<std::size_t>(std::min(number, kMost)) : 0;
}

}  // namespace

double NormalProbability(double x) { return Finite(zprbnrm(x)); }
double LogGamma(double x) { return x > 0 ? Finite(zlgamma(x)) : kMissing; }

double Digamma(double x) {
  double result = kMissing;
  return x > 0 && zdigama(x, &result) == 0 ? Finite(result) : kMissing;
}

double Trigamma(double x) {
  std::int32_t status = 0;
  const double result = x > 0 ? ztigama(x, &status) : kMissing;
  return status == 0 ? Finite(result) : kMissing;
}

Slice KeepText(Slice x, Buffer variable, const Transcoder& encoding) {
  if (x.empty()) return x;
  const Slice kept = encoding.Cut(x, variable.size);
  if (!kept.empty()) std::memmove(variable.data, kept.data(), kept.size());
  return TrimRight({variable.data, kept.size()});
}

void StoreText(Cell cell, Slice value, const Transcoder& encoding) {
  const Slice kept = encoding.Cut(value, cell.length);
  if (!kept.empty()) std::memmove(cell.data, kept.data(), kept.size());
  std::memset(cell.data + kept.size(), ' ', cell.length - kept.size());
}

Slice Join(Slice x, Slice y, Buffer result, const Transcoder& encoding) {
  if (x.empty() && y.empty()) return x.data() ? y : x;
  const Slice start = encoding.Cut(x, result.size);
  const Slice rest = encoding.Cut(y, result.size - start.size());
  if (start.data() != result.data) std::copy(start.begin(), start.end(), result.data);
  std::copy(rest.begin(), rest.end(), result.data + start.size());
  return {result.data, start.size() + rest.size()};
}

Slice Upper(Slice x, Buffer result, const Transcoder& encoding) {
  if (x.empty()) return x;
  std::copy(x.begin(), x.end(), result.data);
  UpperCaseText({result.data, x.size()}, encoding.Id());
  ChangeOthers({result.data, x.size()}, encoding, UpperCase);
  return {result.data, x.size()};
}

Slice Lower(Slice x, Buffer result, const Transcoder& encoding) {
  if (x.empty()) return x;
  std::copy(x.begin(), x.end(), result.data);
  LowerCaseText({result.data, x.size()}, encoding.Id());
  ChangeOthers({result.data, x.size()}, encoding, LowerCase);
  return {result.data, x.size()};
}

Slice Substring(Slice x, double from, double count, const Transcoder& encoding) {
  const std::size_t start = CountOf(from);
  if (start == 0 || !(count > 0)) return {};
  encoding.Skip(x, start - 1);
  if (x.empty()) return {};
  Slice rest = x;
  encoding.Skip(rest, CountOf(count));
  return x.substr(0, x.size() - rest.size());
}

double Length(Slice x, const Transcoder& encoding) {
  x = TrimRight(x);
  return static_cast<double>(encoding.Skip(x, x.size()));
}

double Index(Slice x, Slice part, const Transcoder& encoding) {
  if (x.empty() || part.empty()) return 0;
  // memmem takes linear time.
  const void* const found = memmem(x.data(), x.size(), part.data(), part.size());
  if (!found) return 0;
  Slice before(x.data(), static_cast<std::size_t>(static_cast<const char*>(found) - x.data()));
  return static_cast<double>(encoding.Skip(before, before.size())) + 1;
}

Slice AddNumberToKey(Slice key, double value, Buffer result) {
  const std::uint64_t bits = KeyOf(value);
  if (!key.empty()) std::memmove(result.data, key.data(), key.size());
  std::memcpy(result.data + key.size(), &bits, sizeof bits);
  return {result.data, key.size() + sizeof bits};
}

Slice AddTextToKey(Slice key, Slice value, Buffer result) {
  value = TrimRight(value);
  const auto length = static_cast<std::uint32_t>(value.size());
  if (!key.empty()) std::memmove(result.data, key.data(), key.size());
  std::memcpy(result.data + key.size(), &length, kKeyHeader);
  std::copy(value.begin(), value.end(), result.data + key.size() + kKeyHeader);
  return {result.data, key.size() + kKeyHeader + value.size()};
}

double LookUp(Slice key, const LinkedValue& value) {
  const char* row = value.index->Find(key);
  return row == nullptr ? kMissing : Load({const_cast<char*>(row) + value.offset, sizeof(double)});
}

Slice LookUpText(Slice key, const LinkedValue& value) {
  const char* row = value.index->Find(key);
  if (row == nullptr) return {};
  return LoadText({const_cast<char*>(row) + value.offset, static_cast<std::size_t>(value.length)});
}

Slice TextOfNumber(double x, Buffer result) {
  NumberToText(x, std::span(result.data, kNumberWidth));
  return Left({result.data, kNumberWidth});
}

Slice WholeTextOfNumber(double x, Buffer result) {
  if (IsMissing(x)) return IsNoResult(x) ? Slice() : Slice(result.data, 0);
  NumberToText(x, std::span(result.data, kWholeNumberWidth), Digits::Decimal);
  return Left({result.data, kWholeNumberWidth});
}

Slice PutNumber(double x, const Field& field, Buffer result) {
  field.format->Write(x, std::span(result.data, field.width));
  return {result.data, field.width};
}

Slice PutText(Slice x, const Field& field, Buffer result, const Transcoder& encoding) {
  field.format->Write(x, std::span(result.data, field.width));
  const Slice all(result.data, field.width);
  Slice rest = all;
  encoding.Skip(rest, field.characters > 0 ? field.characters : all.size());
  return all.substr(0, all.size() - rest.size());
}

}  // namespace zolt::programs::operations
