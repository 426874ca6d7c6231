#include "groups/group_forecast.h"

#include <algorithm>

#include "groups/by_value.h"
#include "scan/scan.h"
#include "tables/table.h"

namespace zolt {
namespace {

constexpr double kFewGroups = 20'000;
constexpr double kMinRowsToSample = 150'000;  // rows

// Counts how often each value has occurred in a sample.
class FrequencyCounts {
 public:
  void Add(std::uint32_t value) {
    if (value >= times.size()) times.resize(value + 1);
    const std::uint32_t now = ++times[value];
    different += now == 1;
    once += (now == 1) - (now == 2);
    twice += (now == 2) - (now == 3);
  }
  double Once() const { return once; }
  double Twice() const { return twice; }
  // Estimated number of distinct values in the population: Chao's estimator, which is robust against a few
  // frequent values.
  double EstimateDistinct() const { return different + once * (once - 1) / (2 * (twice + 1)); }

 private:
  std::vector<std::uint32_t> times;
  double different = 0, once = 0, twice = 0;
};

// Draws random single rows, since adjacent rows often belong to the same group.
class RandomRowSample {
 public:
  RandomRowSample(const RowSource& rows, std::span<const KeyColumn> columns)
      : file(*rows.file),
        mayCopy(!rows.computed && file.RowLength() <= kLongestCopied),
        reader(rows),
        keys(columns),
        levels(columns.size()) {}

  // Copies the drawn rows into one block if possible, since opening a block for a single row takes longer
  // than reading many rows.
  Status Draw(std::size_t count) {
    const std::size_t length = file.RowLength();
    FileBlock copies{RowMemory(mayCopy ? count * length : 0)};
    for (; count > 0; --count) {
      const BlockRowRange one = Next();
      const TableFile::Place& place = *one.place;
      const auto row = static_cast<std::size_t>(one.begin);
      if (place.block->compressed || (place.marks && place.marks->marks[row] != RowMark::Live)) continue;
      if (!mayCopy) {
        RETURN_IF_FAILED(Count(one));
        continue;
      }
      std::copy_n(place.block->stored.data() + row * length, length, copies.stored.data() + copies.bytes);
      copies.bytes += length;
      ++copies.rows;
    }
    const TableFile::Place all{std::make_shared<const FileBlock>(copies), 0, nullptr};
    return copies.rows > 0 ? Count({&all, 0, copies.rows}) : Status();
  }
  // Estimated number of this process's rows that belong to a group.
  double Rows() const { return static_cast<double>(file.LocalRows()) * seen / static_cast<double>(drawn); }
  std::uint64_t Drawn() const { return drawn; }
  double Seen() const { return seen; }  // number of drawn rows that belong to a group
  const FrequencyCounts& OfGroups() const { return groups; }
  const FrequencyCounts& OfLevels(std::size_t column) const { return levels[column]; }

 private:
  static constexpr std::size_t kLongestCopied = 4096;  // in bytes

  BlockRowRange Next() {
    const std::uint64_t random = HashOfKey({reinterpret_cast<const char*>(&drawn), sizeof drawn}, 0);
    const auto row = static_cast<std::int64_t>((random >> 8) % static_cast<std::uint64_t>(file.LocalRows()));
    ++drawn;
    const auto place = std::ranges::upper_bound(file.Blocks(), row, {}, &TableFile::Place::firstRow) - 1;
    return {&*place, row - place->firstRow, row - place->firstRow + 1};
  }
  Status Count(const BlockRowRange& run) {
    RETURN_IF_FAILED(reader.Open(run));
    while (const SelectedRows* const rows = reader.Next()) {
      std::uint32_t found[SelectedRows::kMost];
      if (rows->Size() > 0) keys.Find(*rows, found);
      for (const std::uint32_t group : std::span(found, rows->Size())) {
        if (group == kNoGroup) continue;
        ++seen;
        groups.Add(group);
        for (std::size_t i = 0; i < levels.size(); ++i) levels[i].Add(keys.Level(group, i));
      }
    }
    return {};
  }

  const TableFile& file;
  const bool mayCopy;
  RowReader reader;
  GroupKeys keys;
  std::uint64_t drawn = 0;
  double seen = 0;
  FrequencyCounts groups;
  std::vector<FrequencyCounts> levels;
};

// The estimate of one process: votes weighted by its rows for or against many groups, then against few
// groups, then for each key against few levels.
Status Vote(const RowSource& rows, const GroupBy& groupBy, double owners, bool keepsValues,
            std::span<double> votes) {
  constexpr std::size_t kAtOnce = 128, kMostDrawn = 16'384;
  // Sample size, and number of pairs in one group that is conclusive.
  constexpr double kSufficient = 4096, kSure = 8;
  // With more rows per group, local aggregation pays off.
  constexpr double kFewRows = 16, kMostlySingle = 0.75;
  constexpr double kFewLevels = 250'000, kRowsOfLevel = 8;
  const std::vector<KeyColumn> byValue = KeysByValue(groupBy);
  RandomRowSample some(rows, byValue.empty() ? groupBy.keys : byValue);
  // Hash tables of several columns are slower, so sorting pays off with fewer groups.
  const double manyGroups = groupBy.keys.size() > 1 ? 60'000 : 150'000;
  const auto minGroups = [&] {
    return std::max(manyGroups, keepsValues ? 0 : some.Rows() * owners / kFewRows);
  };
  const auto areFew = [&] {
    const bool isSure =
        some.OfGroups().Twice() >= kSure && some.OfGroups().EstimateDistinct() < minGroups() / 2;
    return isSure || some.OfGroups().Once() < kMostlySingle * some.Seen() ||
           some.Rows() * owners < manyGroups;
  };
  do {
    RETURN_IF_FAILED(some.Draw(kAtOnce));
  } while (some.Seen() < kSufficient && some.Drawn() < kMostDrawn && !areFew());
  votes[0] = !areFew() && some.OfGroups().EstimateDistinct() >= minGroups() ? some.Rows() : -some.Rows();
  votes[1] = some.Seen() == 0 || some.OfGroups().EstimateDistinct() > kFewGroups;
  for (std::size_t i = 0; i < groupBy.keys.size(); ++i) {
    votes[i + 2] =
        some.OfLevels(i).EstimateDistinct() > std::min(kFewLevels, some.Rows() * owners / kRowsOfLevel);
  }
  return {};
}

}  // namespace

Status PredictGroups(RequestContext& ccx, const VisibleTable& visible, const GroupBy& groupBy,
                     bool keepsValues, GroupForecast& forecast) {
  forecast = {};
  const TableFile* const whole = visible.table->file.get();
  if (!whole) return {};
  forecast.areFew = static_cast<double>(whole->globalRows) < kMinRowsToSample;
  if (forecast.areFew) return {};
  std::vector<double> votes(2 + groupBy.keys.size());
  const Status status = AttemptCollective(ccx.Grid(), [&] {
    RowSource rows;
    RETURN_IF_FAILED(OpenVisibleRows(ccx, visible, rows));
    if (!rows.file || rows.file->LocalRows() == 0) return Status();
    const double owners = std::max(ccx.Grid().Size() - 1, 1);
    return ccx.Threads().Run(1, [&](PoolThread&) { return Vote(rows, groupBy, owners, keepsValues, votes); });
  });
  RETURN_IF_FAILED(ReportAgreed(ccx, status, AddOverGrid(ccx.Grid(), status, votes)));
  forecast.areMany = votes[0] > 0;
  forecast.areFew = !forecast.areMany && votes[1] == 0;
  for (const double against : std::span(votes).subspan(2)) forecast.haveFewLevels.push_back(against == 0);
  return {};
}

}  // namespace zolt
