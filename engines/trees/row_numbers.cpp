// Numbers coded rows by their contents, so that random samples don't depend on how rows are distributed over
// processes.
#include <algorithm>
#include <bit>
#include <compare>
#include <numeric>

#include "engines/trees/coded_rows.h"
#include "groups/merge_groups.h"
#include "groups/serialization.h"
#include "numeric/random/hash.h"
#include "request/tables.h"

namespace zolt {
namespace {

// Hashes of a row. The order of rows depends only on the inputs, so that trees for another target use the
// same samples. Rows with equal keys are interchangeable.
struct RowKey {
  std::uint64_t inputs, target;
  auto operator<=>(const RowKey&) const = default;
};

struct KeyedRow {
  RowKey key;
  std::uint32_t chunk, row;
};

// Number of rows with a key in a process.
struct KeyCount {
  RowKey key;
  std::uint64_t rows;
};

class RowNumberer {
 public:
  RowNumberer(RequestContext& request, std::size_t itsTarget, CodedRows& rows)
      : ccx(request), target(itsTarget), coded(rows) {}

  Status Run() {
    RETURN_IF_FAILED(Agreed(ccx, [&] { return SortRows(); }));
    std::vector<double> sizes;
    for (const std::vector<KeyedRow>& range : ranges) sizes.push_back(static_cast<double>(range.size()));
    AddOverGrid(ccx.Grid(), sizes);
    if (ccx.Grid().Size() > 1) RETURN_IF_FAILED(FindPlaces());
    return Agreed(ccx, [&] { return Number(sizes); });
  }

 private:
  static constexpr std::size_t kRanges = 256;  // of keys
  using Ranges = std::vector<std::vector<KeyedRow>>;

  template <typename Code>
  void FindKeys(const std::vector<Code>& codes, std::uint32_t number, Ranges& found) const {
    const CodedChunk& chunk = coded.chunks[number];
    std::vector<std::uint32_t> row(coded.columns);
    const std::string_view bytes(reinterpret_cast<const char*>(row.data()), row.size() * sizeof row[0]);
    for (std::uint32_t i = 0; i < chunk.rows; ++i) {
      std::copy_n(&codes[i * row.size()], row.size(), row.begin());
      RowKey key{.inputs = 0, .target = std::exchange(row[target], 0)};
      if (!chunk.target.empty()) key.target = std::bit_cast<std::uint64_t>(chunk.target[i]);
      key.inputs = fmix64(HashOfKey(bytes, 0));
      found[key.inputs / (~std::uint64_t{0} / kRanges + 1)].push_back({key, number, i});
    }
  }
  Status SortRows() {
    constexpr std::size_t kBytes = 2 * sizeof(KeyedRow) + sizeof(KeyCount) + sizeof(RowNumber);
    RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckTemporaryMemory(static_cast<double>(coded.Size() * kBytes)));
    std::vector<Ranges> found(coded.chunks.size(), Ranges(kRanges));
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), found.size(), found.size(), [&](std::size_t i) {
      const auto number = static_cast<std::uint32_t>(i);
      std::visit([&](const auto& codes) { FindKeys(codes, number, found[i]); }, coded.chunks[i].codes);
      return Status();
    }));
    return RunJobs(ccx.Threads(), kRanges, kRanges, [&](std::size_t i) {
      for (Ranges& ofChunk : found) {
        ranges[i].insert(ranges[i].end(), ofChunk[i].begin(), ofChunk[i].end());
        ofChunk[i] = {};
      }
      std::ranges::sort(ranges[i], {}, &KeyedRow::key);
      return Status();
    });
  }

  static std::vector<KeyCount> Count(const std::vector<KeyedRow>& rows) {
    std::vector<KeyCount> counts;
    for (const KeyedRow& row : rows) {
      if (counts.empty() || counts.back().key != row.key) counts.push_back({row.key, 0});
      ++counts.back().rows;
    }
    return counts;
  }

  // For each range one process computes the positions of all processes' rows. Those with equal keys are in
  // the order of the processes.
  Status FindPlaces() {
    Communicator& grid = ccx.Grid();
    const auto members = static_cast<std::size_t>(grid.Size());
    PartitionExchange queries, results;
    queries.out.resize(members);
    results.out.resize(members);
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      for (std::size_t i = 0; i < kRanges; ++i) {
        if (ranges[i].empty()) continue;
        std::vector<std::byte>& bytes =
            queries.out[i % members].emplace_back(PartitionExchange::PartitionMessage{i, {}}).bytes;
        Append(bytes, grid.Rank());
        Append(bytes, Count(ranges[i]));
      }
      return Status();
    }));
    RETURN_IF_FAILED(queries.Exchange(grid, kRanges));
    RETURN_IF_FAILED(Agreed(ccx, [&] {
      for (std::size_t i = 0; i < kRanges; ++i) NumberKeys(i, queries.in[i], results);
      return Status();
    }));
    RETURN_IF_FAILED(results.Exchange(grid, kRanges));
    return Agreed(ccx, [&] {
      places.resize(kRanges);
      for (std::size_t i = 0; i < kRanges; ++i) {
        for (std::span<const std::byte> bytes : results.in[i]) {
          if (!TakeValue(bytes, places[i])) return ZOLT_E_INVALID_OPTION;
        }
      }
      return Status();
    });
  }
  static void NumberKeys(std::size_t range, std::span<std::span<const std::byte>> queries,
                         PartitionExchange& results) {
    // Rows of a process with the same key, and where their first number is written.
    struct KeyRequest {
      KeyCount count;
      std::uint64_t* place;
    };
    std::vector<std::vector<std::uint64_t>> found(queries.size());
    std::vector<int> ranks(queries.size());
    std::vector<KeyRequest> requested;
    for (std::size_t i = 0; i < queries.size(); ++i) {
      std::vector<KeyCount> counts;
      (void)(TakeValue(queries[i], ranks[i]) && TakeValue(queries[i], counts));  // always valid
      found[i].resize(counts.size());
      for (std::size_t k = 0; k < counts.size(); ++k) requested.push_back({counts[k], &found[i][k]});
    }
    std::ranges::stable_sort(requested, {}, [](const KeyRequest& each) { return each.count.key; });
    std::uint64_t next = 0;
    for (const KeyRequest& each : requested) *each.place = std::exchange(next, next + each.count.rows);
    for (std::size_t i = 0; i < queries.size(); ++i) {
      Append(results.out[static_cast<std::size_t>(ranks[i])]
                 .emplace_back(PartitionExchange::PartitionMessage{range, {}})
                 .bytes,
             found[i]);
    }
  }

  Status Number(std::span<const double> sizes) {
    std::vector<std::uint64_t> begins{0};
    for (const double size : sizes) begins.push_back(begins.back() + static_cast<std::uint64_t>(size));
    coded.all = begins.back();
    coded.numbers.assign(kRanges, {});
    return RunJobs(ccx.Threads(), kRanges, kRanges, [&](std::size_t i) {
      const std::vector<KeyedRow> rows = std::move(ranges[i]);
      std::uint64_t next = begins[i];
      std::size_t key = 0;
      for (std::size_t row = 0; row < rows.size(); ++row) {
        const bool isNew = row == 0 || rows[row].key != rows[row - 1].key;
        if (isNew && !places.empty()) next = begins[i] + places[i][key++];
        coded.numbers[i].push_back({next++, rows[row].chunk, rows[row].row});
      }
      return Status();
    });
  }

  RequestContext& ccx;
  const std::size_t target;
  CodedRows& coded;
  Ranges ranges{kRanges};
  std::vector<std::vector<std::uint64_t>> places;  // position in the range, of the first row with each key
};

}  // namespace

Status NumberRows(RequestContext& ccx, const TreeDesign& design, CodedRows& coded) {
  return RowNumberer(ccx, design.target, coded).Run();
}

}  // namespace zolt
