#include "engines/models/response_levels.h"

#include "engines/models/reader_pool.h"
#include "engines/models/row_values.h"
#include "groups/scan_groups.h"
#include "scan/merge_objects.h"

namespace zolt {
namespace {

struct LevelRows {
  std::int64_t count = 0;
  void Merge(const LevelRows& other) { count += other.count; }
};

// Counts the rows of each level that are in the fit.
class RowsOfLevels : public StatePerGroup<LevelRows> {
 public:
  using Readers = std::shared_ptr<ReaderPool<RowValues>>;

  explicit RowsOfLevels(Readers itsReaders = {}) : readers(std::move(itsReaders)) {}

  RowsOfLevels Fresh() const { return RowsOfLevels(readers); }
  void Add(const SelectedRows& rows, const std::uint32_t* levels) {
    readers->WithReader([&](RowValues& values) {
      values.Read(rows);
      values.CheckClasses(rows);
      for (std::size_t i = 0; i < rows.Size(); ++i) {
        if (levels[i] != kNoGroup && values.flags[i] == 0) ++(*this)[levels[i]].count;
      }
    });
  }

 private:
  Readers readers;
};

// Serializes levels in their order, for sending them to other processes.
struct SharedLevels {
  ResponseLevels& levels;

  void Save(std::vector<std::byte>& bytes) const {
    for (const std::uint32_t level : levels.order) levels.keys.Save(level, bytes);
  }
  Status Merge(std::span<const std::byte> bytes) {
    while (!bytes.empty()) {
      const std::uint32_t level = levels.keys.Load(bytes);
      if (level == kNoGroup) return ZOLT_E_INVALID_OPTION;
      levels.order.push_back(level);
    }
    return {};
  }
};

}  // namespace

Status FindResponseLevels(RequestContext& ccx, const FormattedColumn& response, bool isLastEvent,
                          ModelDesign& design) {
  GroupBy column;
  column.collator = TextOrder(ccx, design.rows);
  column.options = design.groups.options;
  // A missing response isn't a level, even if missing inputs are.
  if (IsOurClient(ccx)) column.options.keepsMissing = false;
  RETURN_IF_FAILED(Agreed(ccx, [&] { return column.Add(ccx, design.rows, response); }));
  const auto readers =
      std::make_shared<ReaderPool<RowValues>>([&design] { return std::make_unique<RowValues>(design); });
  Groups<RowsOfLevels> rows;
  RETURN_IF_FAILED(ScanGroups(ccx, design.rows, column, RowsOfLevels(readers), rows, GroupsAt::General));

  const auto levels = std::make_shared<ResponseLevels>(column);
  RETURN_IF_FAILED(Agreed(ccx, [&]() -> Status {
    for (const GroupPlace level : OrderGroups(rows, column.orders)) {
      if (rows[level].count > 0) levels->order.push_back(levels->keys.Take(rows.Keys(level), level.number));
    }
    const auto count = static_cast<std::int64_t>(levels->order.size());
    if (count <= 2) return {};
    return ccx.journal->Report(ZOLT_E_MODEL_RESPONSE_LEVELS, {TextView(response.column->name), count});
  }));
  SharedLevels shared{*levels};
  RETURN_IF_FAILED(BroadcastObject(ccx.Grid(), shared));
  levels->values.assign(levels->keys.Size(), 0);
  if (!levels->order.empty()) {
    const bool isFirstEvent = !isLastEvent || levels->order.size() == 1;
    levels->values[isFirstEvent ? levels->order.front() : levels->order.back()] = 1;
  }
  design.levels = levels;
  return {};
}

}  // namespace zolt
