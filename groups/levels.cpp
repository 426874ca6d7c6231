/*
 * Numbers the distinct levels of one key column and finds these numbers for batches of rows. Find
 * uses dictionary codes where the rows have them, and otherwise FindNew picks a search that suits
 * the column. `identities` or `longTexts` hold the numbering itself, while `known`, `ofCodes` and
 * `ofIntegers` are shortcuts from values to levels that can be dropped without changing a number.
 * Rows without a level get Numbering::kNone. The searches that add levels also change the
 * shortcuts and the shared buffer `text`, so an object serves one thread at a time there.
 */
#include "groups/levels.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "groups/serialization.h"
#include "host/api/missing.h"
#include "runtime/util/free_memory.h"
#include "runtime/util/short_copy.h"
#include "tables/unpadded_rows.h"

namespace zolt {
namespace {

constexpr std::size_t kMostForKnown = std::size_t{64} << 20;  // memory limit of `known`, in bytes
constexpr std::size_t kPage = 4096;   // bytes; the hardware prefetcher stops at page boundaries
constexpr std::size_t kOfLevel = 20;  // effort per formatted level
constexpr std::uint32_t kMissingLevel = Numbering::kNone - 1;  // marks missing values in `known`

double NumberAt(const char* value) {
  double number;
  std::memcpy(&number, value, sizeof number);
  return number;
}

// Unifies 0 and -0, and the representations of each kind of missing value.
double AsKey(double value) { return IsMissing(value) ? MissingOfRank(MissingRank(value)) : value + 0.0; }

// Numbers are later compared and hashed as bytes. Without AsKey, 0 and -0 would become two levels,
// as their sign bits differ.
void GatherNumbers(const SelectedRows& rows, const ValueLocation& place, double* values) {
  rows.Gather(place, values);
  for (double& value : std::span(values, rows.Size())) value = AsKey(value);
}

// The number represented by a text; infinity for a text of asterisks.
double NumberOf(std::string_view text) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity();
  return AsKey(TextToNumber(text).value_or(text.ends_with("-inf") ? -kInfinity : kInfinity));
}
// Whether the text of a number represents it exactly.
bool IsExact(const KeyColumn& column, const char* value) {
  const double number = NumberAt(value);
  const double shown =
      AsKey(column.IsShownWhole(number) ? number : NumberInText(number, column.ExactWidth(), column.digits));
  return std::memcmp(&shown, value, sizeof shown) == 0;
}

}  // namespace

// Edges have more than the usual digits only if they would look alike otherwise.
LabelledBins::LabelledBins(const Bins& bins) : Bins(bins) {
  constexpr int kUsual = 12, kWidest = 24;
  constexpr std::int64_t kManyBins = 1'000'000;  // too many to format all edges
  bool lookAlike = true;
  // Each round formats all count + 1 edges and is repeated with one digit more while two
  // neighbours have equal texts. `edgeWidth` starts anew in each round, so it belongs to the last
  // one. With too many bins the inner loop does not run, `lookAlike` stays false, and the first
  // round is the last.
  for (int digits = kUsual; lookAlike && digits <= kWidest; ++digits) {
    lookAlike = false;
    edgeWidth = count > kManyBins ? kUsual : 0;
    std::string last;
    for (std::int64_t i = 0; i <= count && count <= kManyBins; ++i) {
      std::string text = NumberToText(Edge(i), digits);
      lookAlike |= text == last;
      edgeWidth = std::max(edgeWidth, text.size());
      last = std::move(text);
    }
  }
}

// Both edges have `edgeWidth` characters, which keeps the labels aligned. With a width of 12, the
// first edge begins at 1, the comma is at 13, a blank follows, and the second edge begins at 15.
void LabelledBins::Write(double bin, std::span<char> label) const {
  std::ranges::fill(label, ' ');
  if (IsMissing(bin)) return void(label.back() = '.');
  const auto number = static_cast<std::int64_t>(bin);
  label.front() = '(';
  NumberToText(Edge(number), label.subspan(1, edgeWidth));
  label[edgeWidth + 1] = ',';
  NumberToText(Edge(number + 1), label.subspan(edgeWidth + 3, edgeWidth));
  label.back() = ']';
}

bool KeyColumn::IsLess(const char* a, const char* b) const {
  return place.isText ? std::memcmp(a, b, RawLength()) < 0 : CompareNumbers(NumberAt(a), NumberAt(b)) < 0;
}

void KeyColumn::Write(const char* value, std::span<char> text) const {
  const std::string_view bytes(value, RawLength());
  if (format) {
    place.isText ? format->Write(bytes, text) : format->Write(NumberAt(value), text);
  } else if (place.isText) {
    // A value longer than the text is cut off, and a shorter one is filled up with blanks, so no
    // old characters remain in a buffer that is used again.
    std::ranges::fill(std::ranges::copy(bytes.substr(0, text.size()), text.begin()).out, text.end(), ' ');
  } else {
    NumberToText(NumberAt(value), text, digits);
  }
}

double KeyColumn::ReadBack(double value) const {
  if (!std::isfinite(value)) return value;
  const double number = NumberInText(value, ExactWidth(), digits);
  // The largest number may have been rounded up.
  return std::isinf(number) ? std::copysign(std::numeric_limits<double>::max(), value) : number;
}

// The length of an identity depends on what distinguishes levels: the number of a bin or step as a
// double, the raw bytes if these are shown, or else the formatted text. `areExact` starts as true
// for shown numbers and is cleared by the first value that its text does not represent exactly.
Levels::Levels(const KeyColumn& itsColumn)
    : column(itsColumn),
      rawLength(itsColumn.RawLength()),
      textWidth(itsColumn.bins ? itsColumn.bins->LabelWidth() : itsColumn.width),
      identities(itsColumn.IsDivided()  ? sizeof(double)
                 : itsColumn.ShowsRaw() ? rawLength
                                        : itsColumn.width,
                 textWidth),
      areExact(itsColumn.ShowsNumbers()),
      known(itsColumn.RawLength()) {
  if (column.KeepsLengths()) longTexts.emplace();
}

double Levels::Number(std::uint32_t level) const { return NumberAt(Raw(level).data()); }

// The returned function refers to `rows`, which must outlive it. The prefetched address may lie
// behind the last row; this is harmless, since a prefetch does not fault.
auto Levels::ValuesOf(const SelectedRows& rows) const {
  const ColumnValues values = rows.Values(column.place);
  return [=, &rows](std::size_t i) {
    const char* const value = values.Of(rows.Place(i));
    __builtin_prefetch(value + kPage);
    return value;
  };
}

void Levels::Find(const SelectedRows& rows, std::uint32_t* levels) {
  const ColumnCodes codes = rows.Codes(column.place);
  return codes.first ? FindCodes(rows, codes, levels) : FindNew(rows, levels);
}

// Dictionary codes and levels both stand for values, so the level of a known code is found without reading
// the value.
void Levels::FindCodes(const SelectedRows& rows, const ColumnCodes& codes, std::uint32_t* levels) {
  // A code whose value has no level is remembered with kNone, so codes not yet looked up need a
  // different mark.
  constexpr std::uint32_t kUnknownLevel = Numbering::kNone - 1;
  if (ofCodes.column != codes.column) {
    ofCodes.levels.assign(codes.count, kUnknownLevel);
    ofCodes.column = codes.column;
  }
  bool areAllKnown = true;
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    levels[i] = ofCodes.levels[codes.first[rows.Place(i)]];
    areAllKnown &= levels[i] != kUnknownLevel;
  }
  // Looks up one row at a time, and just the first with each new code: `level` refers to the table
  // entry, so for the codes 5, 5, 7 the second row already finds the level stored by the first.
  for (std::uint16_t i = 0; !areAllKnown && i < rows.Size(); ++i) {
    if (levels[i] != kUnknownLevel) continue;
    std::uint32_t& level = ofCodes.levels[codes.first[rows.Place(i)]];
    std::uint16_t unused;
    if (level == kUnknownLevel) FindNew(rows.Choose({&i, 1}, &unused), &level);
    levels[i] = level;
  }
}

// The order of the tests matters: long texts have no entries in `identities`, and bins are found
// by their limits and not by value. If FindIntegers returns false, it may have written to
// `levels`, but FindHashed then overwrites all of them.
void Levels::FindNew(const SelectedRows& rows, std::uint32_t* levels) {
  if (longTexts) return FindLong(rows, levels);
  if (column.bins) return FindBins(rows, levels);
  if (column.ShowsRaw()) return column.place.isText ? FindTexts(rows, levels) : FindNumbers(rows, levels);
  if (column.axis && areIntegers && FindIntegers(rows, levels)) return;
  FindHashed(rows, levels);
}

// Replaces hashing by a direct table as long as all values are missing or integers in this range.
// The value -5 has the place 32763, 0 has 32768, and missing values share the last place, 65536.
// One other value ends this for good: the table is freed, and FindNew does not come here again.
bool Levels::FindIntegers(const SelectedRows& rows, std::uint32_t* levels) {
  constexpr std::int32_t kFirst = -32'768, kEnd = 32'768;  // the days of 1870 to 2049
  constexpr std::uint32_t kOfMissing = kEnd - kFirst, kUnknownLevel = Numbering::kNone - 1;
  if (ofIntegers.empty()) ofIntegers.assign(kOfMissing + 1, kUnknownLevel);
  double values[SelectedRows::kMost];
  std::uint32_t places[SelectedRows::kMost];
  rows.Gather(column.place, values);
  bool areAllKnown = true;
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    const bool isIn = values[i] >= kFirst && values[i] < kEnd;
    // Values outside the range are replaced before the conversion, because converting a double
    // that does not fit into the integer type is undefined.
    const auto whole = static_cast<std::int32_t>(isIn ? values[i] : kEnd);
    areIntegers &= isIn ? whole == values[i] : IsMissing(values[i]);
    places[i] = static_cast<std::uint32_t>(whole - kFirst);
    levels[i] = ofIntegers[places[i]];
    areAllKnown &= levels[i] != kUnknownLevel;
  }
  if (!areIntegers) FreeMemory(ofIntegers);
  if (!areIntegers || areAllKnown) return areIntegers;
  FindHashed(rows, levels);
  // FindHashed has already turned the mark for missing values into kNone. This must happen first,
  // since kMissingLevel and kUnknownLevel are the same number, and missing values would otherwise
  // be looked up again in each batch.
  for (std::size_t i = 0; i < rows.Size(); ++i) ofIntegers[places[i]] = levels[i];
  return true;
}

// `known` leads from raw values to levels, so that a value is formatted only when it is not found
// there. Several values may lead to the same level.
void Levels::FindHashed(const SelectedRows& rows, std::uint32_t* levels) {
  const auto valueAt = ValuesOf(rows);
  const bool areAllKnown = known.FindMany(rows.Size(), valueAt, levels);
  for (std::size_t i = 0; !areAllKnown && i < rows.Size(); ++i) {
    if (levels[i] == Numbering::kNone) levels[i] = AddValue(valueAt(i));
  }
  // A few frequent items get a sparse hash table with hardly any collisions. The number of collisions in a
  // full one varies randomly, and processes with many of them would take four times as long.
  constexpr std::size_t kFewItems = 8192;
  if (numberOfText && areAllKnown && rows.Size() == SelectedRows::kMost && known.Size() <= kFewItems) {
    known.Reserve(3 * std::bit_ceil(known.Size()));
  }
  // `known` needs a mark of its own for missing values, because kNone there means that the value
  // was not found. Callers expect kNone for both, hence the translation, which is skipped until a
  // first value without a level has been met.
  if (!hasMissing) return;
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    if (levels[i] == kMissingLevel) levels[i] = Numbering::kNone;
  }
}

bool Levels::IsMissingValue(const char* value) const {
  return column.place.isText ? TrimRight(std::string_view(value, rawLength)).empty()
                             : IsMissing(NumberAt(value));
}

std::uint32_t Levels::AddValue(const char* value) {
  std::uint32_t level;  // maybe of an equal value in the same batch
  if (known.FindMany(
          1, [=](std::size_t) { return value; }, &level))
    return level;
  level = kMissingLevel;
  // On an axis the step is both identity and raw value, and a value without a step has no level
  // even if missing values are kept. Otherwise the formatted text decides, and `numberOfText`, if
  // set, gives the numbers in place of this object's own list.
  if (column.axis) {
    const double step = column.axis->StepOf(NumberAt(value));
    const char* const bytes = reinterpret_cast<const char*>(&step);
    if (!IsMissing(step)) level = Add(bytes, bytes);
  } else if (column.keepsMissing || !IsMissingValue(value)) {
    Write(value);
    level = numberOfText ? (*numberOfText)(text) : Add(text.data(), value);
    if (level == Numbering::kNone) level = kMissingLevel;
  }
  hasMissing |= level == kMissingLevel;
  // Dropping everything known costs only time: values that return are formatted again and get
  // their old levels, as the numbering is kept elsewhere.
  if (known.Bytes() > kMostForKnown) known = Numbering(rawLength);
  (void)known.Add(known.Word(value), value, level);
  return level;
}

void Levels::Write(const char* value) {
  text.resize(textWidth, ' ');
  column.Write(value, text);
}

// Appends a level without searching for an equal one, so the caller has to rule out duplicates or
// check for them afterwards.
void Levels::List(const char* raw) {
  if (column.ShowsRaw()) return identities.List(raw);
  if (!column.axis) Write(raw);
  identities.List(column.axis ? raw : text.data());
  areExact = areExact && IsExact(column, raw);
  raws.insert(raws.end(), raw, raw + rawLength);
}

void Levels::Reserve(std::size_t count) {
  if (!longTexts) identities.Reserve(count);
  if (!column.ShowsRaw()) raws.reserve(count * rawLength);
}

// Room is reserved ahead only for short levels, since the memory needed grows with count times
// length and the count is just an expectation.
void Levels::Expect(std::size_t count) {
  constexpr std::size_t kShort = 64;  // bytes
  if (std::max(rawLength, textWidth) > kShort) return;
  Reserve(count);
  if (!column.ShowsRaw()) known.Reserve(count);
}

// Adds nothing, so levels that are not here get kNone. The identities of both objects must have
// the same form, for example both by value or both as text. Batches of kMost go to FindMany, while
// long texts are looked up one by one.
void Levels::FindAll(const Levels& other, std::uint32_t* levels) const {
  constexpr std::uint32_t kAtOnce = SelectedRows::kMost;
  for (std::uint32_t i = 0; longTexts && i < other.Size(); ++i) levels[i] = Find(other.Identity(i));
  for (std::uint32_t begin = 0; !longTexts && begin < other.Size(); begin += kAtOnce) {
    const auto valueAt = [&](std::size_t i) {
      return other.identities[begin + static_cast<std::uint32_t>(i)].data();
    };
    (void)identities.FindMany(std::min<std::size_t>(kAtOnce, other.Size() - begin), valueAt, levels + begin);
  }
}

// The identity alone decides about the number. If 3.14159 and 3.14 are both shown as 3.14, they
// get one level, and the raw value appended to `raws` is that of the first. Labels and raw values
// are appended exactly once per new level, which keeps them in the order of the numbers.
std::uint32_t Levels::Add(const char* identity, const char* raw) {
  if (longTexts) return longTexts->FindOrAdd({TrimRight(std::string_view(raw, rawLength))});
  const std::size_t before = identities.Size();
  const std::uint32_t level = identities.FindOrAdd(identity);
  const bool isNew = identities.Size() > before;
  if (isNew && column.bins) {
    text.resize(textWidth);
    column.bins->Write(NumberAt(identity), text);
    labels += text;
  }
  if (isNew && !column.ShowsRaw()) {
    areExact = areExact && IsExact(column, raw);
    raws.insert(raws.end(), raw, raw + rawLength);
  } else {
    AddRaw(level, raw);
  }
  return level;
}

// Takes over levels found by value without searching for equal texts, which is possible because
// exact texts of different numbers differ. The level numbers stay the same. After a return of
// false, the levels before the inexact one have already been added, so this object does not hold a
// complete list.
bool Levels::TakeExact(const Levels& values) {
  if (!column.ShowsNumbers()) {
    identities = values.identities;
    longTexts = values.longTexts;
    raws = values.raws;
    labels = values.labels;
    return true;
  }
  identities.Reserve(values.Size());
  raws.reserve(values.Size() * rawLength);
  Effort effort;
  for (std::uint32_t level = 0; level < values.Size(); ++level) {
    effort.Spend(kOfLevel);
    const std::string_view raw = values.Raw(level);
    if (!IsExact(column, raw.data())) return false;
    Write(raw.data());
    (void)identities.Add(identities.Word(text.data()), text.data());
    raws.insert(raws.end(), raw.begin(), raw.end());
  }
  return areExact = true;
}

// Shown numbers are hashed by the number that the text represents, so that 1.0 and 1.00 get the
// same hash although their texts differ.
std::uint64_t Levels::AddToHash(std::string_view identity, std::uint64_t hash) const {
  if (!column.ShowsNumbers()) return JoinHashes(hash, HashOfKey(identity, 0));
  const double number = NumberOf(identity);
  return JoinHashes(hash, HashOfKey({reinterpret_cast<const char*>(&number), sizeof number}, 0));
}

// Long texts are preceded by their length in 8 bytes. Other levels have a fixed length, identity
// before raw value, and need none. Load depends on this layout.
void Levels::Save(std::uint32_t level, std::vector<std::byte>& bytes) const {
  longTexts ? Append(bytes, std::uint64_t{Raw(level).size()}) : Append(bytes, Identity(level));
  Append(bytes, Raw(level));
}

// Takes one level from the front of `bytes` and moves the span behind it. A level that is already
// here gets its existing number. Bytes that end too early give kNone, and the length is compared
// with what is left before any text is taken.
std::uint32_t Levels::Load(std::span<const std::byte>& bytes) {
  if (longTexts) {
    std::uint64_t length;
    if (!TakeValue(bytes, length) || length > bytes.size()) return Numbering::kNone;
    const auto level = TakeBytes(bytes, length);
    return longTexts->FindOrAdd({{reinterpret_cast<const char*>(level.data()), level.size()}});
  }
  const auto level = TakeBytes(bytes, IdentityLength() + rawLength);
  if (level.empty()) return Numbering::kNone;
  const char* const identity = reinterpret_cast<const char*>(level.data());
  return Add(identity, identity + IdentityLength());
}

void Levels::Save(std::vector<std::byte>& bytes) const {
  for (std::uint32_t level = 0; level < Size(); ++level) Save(level, bytes);
}

// Levels loaded before a failure remain.
Status Levels::Merge(std::span<const std::byte> bytes) {
  while (!bytes.empty()) {
    if (Load(bytes) == Numbering::kNone) return ZOLT_E_INVALID_OPTION;
  }
  return {};
}

void Levels::FindLong(const SelectedRows& rows, std::uint32_t* levels) {
  const ColumnValues values = rows.Values(column.place);
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    const std::string_view value = TrimLong({values.Of(rows.Place(i)), rawLength});
    const bool isNone = value.empty() && !column.keepsMissing;
    levels[i] = isNone ? Numbering::kNone : longTexts->FindOrAdd({value});
  }
}

void Levels::FindBins(const SelectedRows& rows, std::uint32_t* levels) {
  double values[SelectedRows::kMost];
  rows.Gather(column.place, values);
  // The limits apply to the value itself, before its bin is determined. If missing values are
  // kept, all kinds of them share one level, because each is replaced by the same kMissing.
  for (std::size_t i = 0; i < rows.Size(); ++i) {
    const bool isMissing = IsMissing(values[i]);
    const bool isBeyond = values[i] < column.lowest || values[i] > column.highest;
    if (isBeyond || (isMissing && !column.keepsMissing)) {
      levels[i] = Numbering::kNone;
      continue;
    }
    const double bin = isMissing ? kMissing : static_cast<double>(column.bins->Find(values[i]));
    const char* const bytes = reinterpret_cast<const char*>(&bin);
    levels[i] = Add(bytes, bytes);
  }
}

void Levels::FindTexts(const SelectedRows& rows, std::uint32_t* levels) {
  FindValues(rows.Size(), ValuesOf(rows), levels);
}

void Levels::FindNumbers(const SelectedRows& rows, std::uint32_t* levels) {
  double values[SelectedRows::kMost];
  GatherNumbers(rows, column.place, values);
  FindValues(
      rows.Size(), [&](std::size_t i) { return reinterpret_cast<const char*>(&values[i]); }, levels);
}

// Calls `use` with access to the values, their length and a test for missing ones. Numbers are
// unified in a local array, so pointers to them must not be kept after `use` returns. A length of
// 8 is passed as a type, which lets the compiler copy and hash with a constant size.
template <typename Use>
void Levels::WithValues(const SelectedRows& rows, Use use) const {
  const bool mayMiss = !column.keepsMissing;
  if (column.place.isText) {
    const auto valueAt = ValuesOf(rows);
    const auto isMissing = [=, this](const char* value) {
      // The first character rules out most texts cheaply before the whole value is trimmed.
      return mayMiss && *value == ' ' && IsMissingValue(value);
    };
    return rawLength == 8 ? use(valueAt, std::integral_constant<std::size_t, 8>(), isMissing)
                          : use(valueAt, rawLength, isMissing);
  }
  double values[SelectedRows::kMost];
  GatherNumbers(rows, column.place, values);
  use([&](std::size_t i) { return reinterpret_cast<const char*>(&values[i]); },
      std::integral_constant<std::size_t, sizeof(double)>(),
      [=](const char* value) { return mayMiss && IsMissing(NumberAt(value)); });
}

// Results are combined with those already in `areMissing`, so that several keys can share the
// array; the caller has to clear it first. For divided columns only the search tells whether a
// value has a level, and it adds new levels on the way.
void Levels::FindMissing(const SelectedRows& rows, bool* areMissing) {
  if (!column.IsDivided()) {
    return WithValues(rows, [&](auto valueAt, auto, auto isMissing) {
      for (std::size_t i = 0; i < rows.Size(); ++i) areMissing[i] |= isMissing(valueAt(i));
    });
  }
  std::uint32_t levels[SelectedRows::kMost];
  Find(rows, levels);
  for (std::size_t i = 0; i < rows.Size(); ++i) areMissing[i] |= levels[i] == Numbering::kNone;
}

// Missing values are copied too and only marked, so each row fills its place. Numbers arrive in
// their unified form, which FindCopied relies on, as it compares the bytes as they are.
void Levels::Copy(const SelectedRows& rows, char* target, std::size_t stride, bool* areMissing) const {
  WithValues(rows, [&](auto valueAt, auto length, auto isMissing) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const char* const value = valueAt(i);
      CopyShort(target + i * stride, value, length);
      areMissing[i] |= isMissing(value);
    }
  });
}

void Levels::Copy(const SelectedRows& rows, char* const* places) const {
  WithValues(rows, [&](auto valueAt, auto length, auto) {
    for (std::size_t i = 0; i < rows.Size(); ++i) CopyShort(places[i], valueAt(i), length);
  });
}

void Levels::AddToHashes(const SelectedRows& rows, std::uint64_t* hashes, bool* areMissing) const {
  WithValues(rows, [&](auto valueAt, auto length, auto isMissing) {
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const char* const value = valueAt(i);
      hashes[i] = JoinHashes(hashes[i], HashOfKey({value, length}, 0));
      areMissing[i] |= isMissing(value);
    }
  });
}

void Levels::FindCopied(const char* values, std::size_t stride, std::size_t count, std::uint32_t* levels) {
  FindValues(
      count, [=](std::size_t i) { return values + i * stride; }, levels);
}

template <typename ValueAt>
void Levels::FindValues(std::size_t count, ValueAt valueAt, std::uint32_t* levels) {
  // A batch with missing values takes the loop below each time, as these are never added. There,
  // FindOrAdd searches again because an equal value may have been added earlier in the same batch:
  // if 7 is new and occurs twice, the second one gets the level of the first.
  if (identities.FindMany(count, valueAt, levels)) return;
  for (std::size_t i = 0; i < count; ++i) {
    if (levels[i] != Numbering::kNone || (!column.keepsMissing && IsMissingValue(valueAt(i)))) continue;
    levels[i] = identities.FindOrAdd(valueAt(i));
  }
}

}  // namespace zolt
