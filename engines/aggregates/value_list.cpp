#include "engines/aggregates/value_list.h"

#include <algorithm>
#include <bit>
#include <bitset>
#include <cstring>
#include <numeric>
#include <utility>

#include "engines/values/percentile_ranks.h"

namespace zolt {

void ValueList::Merge(const ValueList& other, ValueCodes& mine, const ValueCodes& theirs) {
  other.loose.ForEach([&](std::span<const double> values) {
    if (mine.HasSame(theirs)) {
      while (!(values = loose.Add(values)).empty()) Extend(std::max(values.size(), room->usualList));
    }
    for (const double value : values) Add(mine.Take(theirs, value));
  });
  missing |= other.missing;
  if (other.counted.empty()) return;
  if (mine.HasSame(theirs)) return Add(other.counted);
  std::vector<Counted> translated = other.counted;
  for (Counted& each : translated) each.value = mine.Take(theirs, each.value);
  std::ranges::sort(translated, {}, &Counted::value);
  Add(translated);
}

void ValueList::Clear() {
  loose.Clear();
  counted.clear();
  limit = kFew;
  missing = 0;
}

void ValueList::Extend(std::size_t coming) {
  if (loose.Size() >= limit) Fold();
  if (!loose.HasRoom()) loose.Extend(*room, coming);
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
  if (loose.Size() == 0) return;
  NumberChain::Numbers values = loose.All();
  std::ranges::sort(values);
  std::vector<Counted> sorted;
  for (const double value : values) {
    sorted.empty() || sorted.back().value != value ? sorted.push_back({value, 1})
                                                   : void(++sorted.back().count);
  }
  loose.Clear();
  Add(sorted);
}

std::vector<ValueList::Counted> ValueList::TakeAll() {
  CountAll();
  limit = kFew;
  return std::exchange(counted, {});
}

// Counts equal values if that saves much memory. The last kFew values give an estimate of how many repeat.
void ValueList::Fold() {
  constexpr int kBits = 16;  // for many more values than kFew, so that few collide
  constexpr std::uint64_t kFactor = 0x9E3779B97F4A7C15;
  std::bitset<1 << kBits> seen;
  std::size_t same = 0;
  const auto look = [&](std::span<const double> values) {
    for (const double value : values) {
      const std::size_t place = std::bit_cast<std::uint64_t>(value) * kFactor >> (64 - kBits);
      same += seen[place];
      seen.set(place);
    }
  };
  loose.ForEach(look, loose.Size() - kFew);
  if (same * 2 < kFew) return void(limit = loose.Size() * 8);
  CountAll();
  limit = std::max(kFew, 4 * counted.size());
}

void ValueList::Save(const ValueCodes& codes, std::vector<std::byte>& bytes) const {
  Append(bytes, missing);
  Append(bytes, std::uint64_t{loose.Size()});
  loose.ForEach([&](std::span<const double> values) { codes.Save(values, bytes); });
  Append(bytes, std::uint64_t{counted.size()});
  for (const auto& [value, count] : counted) {
    codes.Save(value, bytes);
    Append(bytes, count);
  }
}

bool ValueList::Merge(ValueCodes& codes, std::span<const std::byte>& bytes) {
  std::uint32_t theirMissing;
  std::uint64_t count;
  if (!TakeValue(bytes, theirMissing) || !TakeValue(bytes, count)) return false;
  missing |= theirMissing;
  for (double some[SelectedRows::kMost]; count > 0 && !codes.Column().isText;) {
    const std::span values(some, std::min(count, std::size(some)));
    const std::span<const std::byte> taken = TakeBytes(bytes, values.size_bytes());
    if (taken.empty()) return false;
    std::memcpy(some, taken.data(), taken.size());
    for (std::span<const double> rest = values; !(rest = loose.Add(rest)).empty();) {
      Extend(count - values.size() + rest.size());
    }
    count -= values.size();
  }
  for (double value; count > 0; --count) {
    if (!codes.Load(bytes, value)) return false;
    Add(value);
  }
  if (!TakeValue(bytes, count) || count > bytes.size() / sizeof(Counted)) return false;
  std::vector<Counted> theirs(count);
  for (Counted& each : theirs) {
    if (!codes.Load(bytes, each.value) || !TakeValue(bytes, each.count)) return false;
  }
  std::ranges::sort(theirs, {}, &Counted::value);
  if (!theirs.empty()) Add(theirs);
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
  return isOne ? best->value + 0.0 : kMissing;  // 0 and -0 are equal, and either may be stored
}

SummaryStats ValueList::Sums() const {
  SummaryStats sums;
  loose.ForEach([&](std::span<const double> values) { sums.Add(values); });
  for (const auto& [value, count] : counted) {
    sums.Merge({.n = count, .sum = count * value, .shift = value, .min = value, .max = value});
  }
  return sums;
}

double ValueList::Percentile(double percentage) {
  const PercentileRanks places({.percentages = {&percentage, 1}});
  double slots[2] = {kMissing, kMissing};
  if (counted.empty()) {
    if (loose.Size() == 0) return kMissing;
    NumberChain::Numbers values = loose.All();
    places.Fill(static_cast<std::int64_t>(values.size()), 0, values, slots);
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
