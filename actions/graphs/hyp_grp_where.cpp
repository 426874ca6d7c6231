// Returns the values of a column in the selected rows.
#include <cstring>

#include "actions/graphs/wire.h"
#include "request/parameters.h"
#include "request/reply.h"
#include "scan/merge_objects.h"
#include "scan/scan.h"

namespace zolt {
namespace {

struct ValuesQuery : QJPLIM_HYPGRPWHERE_PARMS {
  std::vector<const qjVar*> columns, second;  // `second` only has to exist

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_HYPGRPWHERE_PARMS>(*this);
    list.Columns(columns, firstVarNameLength, 1);
    list.Columns(second, secondVarNameLength, 1);
  }
};

// The raw values. Of texts, only the first bytes.
struct FoundValues {
  struct Found {
    std::int64_t number;  // of the row among the rows of all processes
    std::uint64_t value;
  };
  ValueLocation column;
  std::vector<Found> values{};

  void Add(const SelectedRows& rows) {
    constexpr std::uint64_t kBlanks = 0x2020202020202020;
    const auto length = std::min<std::size_t>(static_cast<std::size_t>(column.length), sizeof kBlanks);
    CheckCapacity(values, values.size() + rows.Size());
    for (std::size_t i = 0; i < rows.Size(); ++i) {
      const char* const row = column.isComputed ? rows.Computed(i) : rows.Row(i);
      std::memcpy(&values.emplace_back(Found{rows.GlobalRowNumber(i), kBlanks}).value, row + column.offset,
                  length);
    }
  }
  void Merge(const FoundValues& other) {
    CheckCapacity(values, values.size() + other.values.size());
    values.insert(values.end(), other.values.begin(), other.values.end());
  }

  void Save(std::vector<std::byte>& bytes) const {
    const auto all = std::as_bytes(std::span(values));
    bytes.insert(bytes.end(), all.begin(), all.end());
  }
  Status Merge(std::span<const std::byte> bytes) {
    const std::size_t before = values.size();
    values.resize(before + bytes.size() / sizeof values[0]);
    std::memcpy(values.data() + before, bytes.data(), bytes.size());
    return {};
  }
};

Status Find(RequestContext& ccx, Parameters<ValuesQuery>& query, FoundValues& found) {
  RETURN_IF_FAILED(query.Read());
  if (query.columns.empty() || query.second.empty()) return ccx.journal->Report(ZOLT_E_FORMAT_INVALID);
  found.column = PlaceOf(*query.columns.front());
  RETURN_IF_FAILED(ScanRows(ccx, found));
  RETURN_IF_FAILED(MergeObjects(ccx.Grid(), found));
  return Agreed(ccx, [&] {
    std::ranges::stable_sort(found.values, {}, &FoundValues::Found::number);
    return std::in_range<std::int32_t>(found.values.size()) ? Status() : ZOLT_E_NO_MEMORY;
  });
}

}  // namespace

Status HypGrpWhere(RequestContext& ccx) {
  Parameters<ValuesQuery> query(ccx);
  FoundValues found{};
  const Status status = Find(ccx, query, found);
  if (status.Failed()) return status;
  SendRCAndMessages(ccx, status);
  ccx.client.Write(static_cast<std::int32_t>(found.values.size()));
  for (const auto& [number, value] : found.values) ccx.client.Write(std::as_bytes(std::span(&value, 1)));
  return status;
}

}  // namespace zolt
