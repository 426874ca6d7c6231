#include "engines/aggregates/value_list.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <numeric>

#include "engines/values/wanted_places.h"

namespace zolt {

void ValueList::Merge(const ValueList& other) {
  AskForRoom(loose, loose.size() + other.loose.size());
  loose.insert(loose.end(), other.loose.begin(), other.loose.end());
  missing |= other.missing;
  if (!other.counted.empty()) Add(other.counted);
  if (loose.size() >= limit) Fold();
}

void ValueList::Add(std::span<const Counted> sorted) {
  std::vector<Counted> all;
  all.reserve(counted.size() + sorted.size());
  std::ranges::merge(counted, sorted, std::back_inserter(all), {}, &Counted::value, &Counted::value);
  auto last = all.begin();
  for (auto next = all.begin(); next != all.end(); ++next) {
    if (next == last) continue;
    next->value == last->value ? void(last->count += next->count) : void(*++last = *next);
  }
  if (!all.empty()) all.erase(last + 1, all.end());
  counted = std::move(all);
}

void ValueList::CountAll() {
  if (loose.empty()) return;
  std::ranges::sort(loose);
  std::vector<Counted> sorted;
  for (const double value : loose) {
    sorted.empty() || sorted.back().value != value ? sorted.push_back({value, 1})
                                                   : void(++sorted.back().count);
  }
  loose.clear();
  Add(sorted);
}

// Only where it saves much: the last values show whether they come again, about.
void ValueList::Fold() {
  constexpr int kBits = 16;  // for many more values than there are
  constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
  std::bitset<1 << kBits> seen;
  std::size_t same = 0;
  for (const double value : std::span(loose).last(kFew)) {
    const std::size_t place = std::bit_cast<std::uint64_t>(value) * kFactor >> (64 - kBits);
    same += seen[place];
    seen.set(place);
  }
  if (same * 2 < kFew) return void(limit = loose.size() * 8);
  CountAll();
  limit = std::max(kFew, 4 * counted.size());
}

void ValueList::Translate(ValueCodes& mine, const ValueCodes& theirs) {
  for (double& value : loose) value = mine.Take(theirs, value);
  for (Counted& each : counted) each.value = mine.Take(theirs, each.value);
  std::ranges::sort(counted, {}, &Counted::value);
}

void ValueList::Save(const ValueCodes& codes, std::vector<std::byte>& bytes) const {
  Append(bytes, missing);
  Append(bytes, std::uint64_t{loose.size()});
  for (const double value : loose) codes.Save(value, bytes);
  Append(bytes, std::uint64_t{counted.size()});
  for (const auto& [value, count] : counted) {
    codes.Save(value, bytes);
    Append(bytes, count);
  }
}

bool ValueList::Load(ValueCodes& codes, std::span<const std::byte>& bytes) {
  std::uint64_t count;
  if (!TakeValue(bytes, missing) || !TakeValue(bytes, count) || count > bytes.size() / sizeof(double)) {
    return false;
  }
  loose.resize(count);
  for (double& value : loose) {
    if (!codes.Load(bytes, value)) return false;
  }
  if (!TakeValue(bytes, count) || count > bytes.size() / sizeof(Counted)) return false;
  counted.resize(count);
  for (auto& [value, times] : counted) {
    if (!codes.Load(bytes, value) || !TakeValue(bytes, times)) return false;
  }
  std::ranges::sort(counted, {}, &Counted::value);
  return true;
}

double ValueList::CountDifferent() {
  CountAll();
  return static_cast<double>(counted.size()) + std::popcount(missing);
}

double ValueList::Mode(const ValueCodes& codes, bool always) {
  CountAll();
  const Counted* best = nullptr;
  for (const Counted& each : counted) {
    const bool isBetter = !best || each.count > best->count ||
                          (each.count == best->count && codes.Compare(each.value, best->value) < 0);
    if (isBetter) best = &each;
  }
  const bool isOne = best && (always || best->count > 1 || counted.size() == 1);
  return isOne ? best->value : kMissing;
}

double ValueList::Percentile(double percentage) {
  const WantedPlaces places({.percentages = {&percentage, 1}});
  double slots[2] = {kMissing, kMissing};
  if (counted.empty()) {
    if (loose.empty()) return kMissing;
    const auto count = static_cast<std::int64_t>(loose.size());
    places.Fill(count, 0, loose, slots);
    return places.Between(slots);
  }
  CountAll();
  const double all = std::accumulate(counted.begin(), counted.end(), 0.0,
                                     [](double sum, const Counted& each) { return sum + each.count; });
  double begin = 0;
  for (const auto& [value, count] : counted) {
    places.ForEach(static_cast<std::int64_t>(all), static_cast<std::int64_t>(begin),
                   static_cast<std::int64_t>(begin + count),
                   [&, value = value](std::size_t slot, std::int64_t) { slots[slot] = value; });
    begin += count;
  }
  return places.Between(slots);
}

}  // namespace zolt
