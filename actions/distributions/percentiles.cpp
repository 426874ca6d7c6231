// Percentiles of numeric columns, by group.
#include <algorithm>
#include <limits>

#include "actions/distributions/wire.h"
#include "engines/values/percentiles.h"
#include "groups/answer.h"
#include "groups/result_table.h"
#include "groups/wanted_groups.h"
#include "request/flags_of.h"
#include "request/parameters.h"
#include "tables/columns/kinship.h"

namespace zolt {
namespace {

struct PercentilesQuestion : QJPLIM_PERCENTILE_PARMS {
  std::vector<const qjVar*> columns;
  std::vector<double> percentages;

  void Describe(ParameterList& list) {
    list.Record<QJPLIM_PERCENTILE_PARMS>(*this);
    list.NumericColumns(columns, varNameChars, varNameCount);
    list.Item("MaxIter=", maxIterations);
    list.Item("Tolerance=", tolerance);
    list.Elements("Percentiles=", percentages, percentileCount);
  }
};

struct PercentilesAnswer {
  GroupBy groupBy;
  Percentiles found;
  TemporaryTable table;
};

Status Tabulate(RequestContext& ccx, const PercentilesQuestion& question, PercentilesAnswer& answer) {
  RowLayout layout;
  AddKeyColumns(answer.groupBy, layout);
  const std::vector<std::string> names = AddNameColumn(ccx, question.columns, layout);
  layout.AddNumVar(U"_Pctl_");
  layout.AddVar(NumberFrom(question.columns, Kinship::Between), U"_Value_");
  layout.AddNumVar(U"_Converged_");
  const auto write = [&](GroupPlace group, GroupRows& rows) {
    const std::size_t count = question.percentages.size();
    const double* value = &answer.found.values[group.number * names.size() * count];
    for (const std::string& name : names) {
      for (const double percentage : question.percentages) {
        rows.Add().Add(name).Add(percentage).Add(*value++).Add(1);
      }
    }
  };
  return MakeGroupTable(ccx, answer.groupBy, {&answer.found.groups}, layout, write, answer.table);
}

Status Compute(RequestContext& ccx, Parameters<PercentilesQuestion>& question, PercentilesAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  if (question.percentages.empty()) question.percentages = {25, 50, 75};
  const auto isOne = [](double percentage) { return percentage >= 0 && percentage <= 100; };
  if (!std::ranges::all_of(question.percentages, isOne)) return ccx.journal->Report(ZOLT_E_PERCENTILE_RANGE);
  RETURN_IF_FAILED(SetupGroupBy(ccx, answer.groupBy));
  answer.groupBy.KeepLongTextsShort();
  answer.groupBy.maySort = true;
  const bool isTable = WantsTable(ccx);
  const Cuts cuts{.percentages = question.percentages, .withStats = false};
  RETURN_IF_FAILED(FindPercentiles(ccx, ccx.work, answer.groupBy, question.columns, cuts, answer.found,
                                   isTable ? KnownTo::TheirOwner : KnownTo::General));
  if (isTable) return Tabulate(ccx, question, answer);
  constexpr std::size_t kMostRecords = std::numeric_limits<std::int32_t>::max();
  return AtGeneral(ccx,
                   [&] { return answer.found.values.size() > kMostRecords ? ZOLT_E_NO_MEMORY : Status(); });
}

// Creates a record for each column and percentage, each followed by the key.
std::vector<std::byte> RecordsOf(const PercentilesQuestion& question, const Percentiles& found,
                                 std::size_t begin, std::size_t end) {
  std::vector<std::byte> bytes;
  const std::size_t recordsOfGroup = question.columns.size() * question.percentages.size();
  bytes.reserve((end - begin) * recordsOfGroup * (sizeof(QJPLIM_PERCENTILE) + 32));
  const double* value = found.values.data() + begin * recordsOfGroup;
  for (auto group = static_cast<std::uint32_t>(begin); group < end; ++group) {
    const std::string key = KeyForClient(found.groups, group);
    for (const qjVar* const column : question.columns) {
      QJPLIM_PERCENTILE record{};
      record.nameLength = FillField(record.name, column->name);
      record.isSettled = 1;
      record.keyLength = static_cast<std::int32_t>(key.size());
      for (const double percentage : question.percentages) {
        record.percentage = percentage;
        record.value = *value++;
        Append(bytes, record);
        Append(bytes, std::string_view(key));
      }
    }
  }
  return bytes;
}

void Send(RequestContext& ccx, const PercentilesQuestion& question, const PercentilesAnswer& answer) {
  AnnounceKeys(ccx, answer.groupBy);
  const auto recordsOf = [&](std::size_t begin, std::size_t end) {
    return RecordsOf(question, answer.found, begin, end);
  };
  const std::size_t recordsOfGroup = question.columns.size() * question.percentages.size();
  ccx.client.Write(static_cast<std::int32_t>(answer.found.values.size()));
  if (answer.found.values.empty()) return;
  if (Flags2(ccx) & flag2::firstRecordOnly) {
    const std::vector<std::byte> records = recordsOf(0, 1);
    return ccx.client.Write(std::span(records).first(records.size() / recordsOfGroup));
  }
  SendRecords(ccx, answer.groupBy, answer.found.groups.Size(), recordsOfGroup, recordsOf);
}

}  // namespace

Status GetPercentiles(RequestContext& ccx) {
  Parameters<PercentilesQuestion> question(ccx);
  PercentilesAnswer answer;
  Status status = Compute(ccx, question, answer);
  if (AnswerWithTable(ccx, status, answer.table)) return status;
  status.Failed() ? ccx.client.Write(std::int32_t{0}) : Send(ccx, question, answer);
  return status;
}

}  // namespace zolt
