// Finds frequent itemsets, association rules and sequences in the baskets of a table.
#include "actions/rules/lists.h"
#include "results/layout.h"
#include "results/table_reply.h"
#include "runtime/text/format.h"
#include "scan/visible_rows.h"

namespace zolt {
namespace {

bool RaisesSupport(const RequestContext& ccx, const RuleQuery& query) {
  return IsOurClient(ccx) && query.Has(query.kRaisesSupport) && !query.IsToScore();
}

// The maximum number of items in a rule or sequence.
template <typename Query>
auto& MostItems(Query& query) {
  return query.Has(query.kSequences) ? query.sequMaxNumItems : query.maxNumItems;
}

QJTable ARMSummary(const RequestContext& ccx, const RuleQuery& query, const Baskets& baskets,
                   const RuleResult& result) {
  QJTable table = MakeQJTab(ccx, U"ARMSummary");
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value", CellType::Character}});
  const auto add = [&](Status label, double number) {
    table.AddRow(label, std::string_view(NumberToText(number, 12)));
  };
  table.AddRow(ZOLT_T_RESULTTAB_8DD, TextView(ccx.visible.table->wideName));
  add(ZOLT_T_ARMTAB_9C6, baskets.count);
  add(ZOLT_T_ARMTAB_9C7, static_cast<double>(result.itemsets.count));
  add(ZOLT_T_ARMTAB_9D9, result.itemsets.largest);
  if (query.Has(query.kRules)) {
    add(ZOLT_T_ARMTAB_9C8, static_cast<double>(result.rules.count));
    add(ZOLT_T_ARMTAB_9DA, result.rules.largest);
  }
  if (query.Has(query.kSequences) && !query.IsToScore()) {
    add(ZOLT_T_ARMTAB_9C9, static_cast<double>(result.sequences.count));
    add(ZOLT_T_ARMTAB_9DB, result.sequences.largest);
  }
  static constexpr Status kLabels[] = {ZOLT_T_ARMTAB_9CA, ZOLT_T_ARMTAB_9CB, ZOLT_T_ARMTAB_9CC,
                                       ZOLT_T_ARMTAB_9ED};
  if (RaisesSupport(ccx, query)) {
    table.AddRow(kMinimumSupport, std::string_view(NumberToText(query.minSupport, 12)));
    table.AddRow(kMaximumSize, std::string_view(std::to_string(MostItems(query))));
  }
  for (std::size_t i = 0; i < kListTableCount; ++i) {
    if (result.stored[i].table) table.AddRow(kLabels[i], std::string_view(result.stored[i].table->name));
  }
  return table;
}

// Whether a search failed because of its many results.
bool FoundTooMuch(Status status, const ResultLimit& limit) {
  return (status == ZOLT_E_MEMORY_LIMIT || status == ZOLT_E_NO_MEMORY) && limit.higherSupport;
}

Status Search(RequestContext& ccx, const RuleQuery& query, const Baskets& baskets, ResultLimit& limit,
              RuleResult& result) {
  FrequentItemsets frequent(query, baskets, limit);
  RETURN_IF_FAILED(frequent.Find(ccx));
  RETURN_IF_FAILED(frequent.List(ccx, result));
  if (query.Has(query.kRules)) RETURN_IF_FAILED(frequent.ListRules(ccx, result));
  if (query.Has(query.kSequences)) {
    RETURN_IF_FAILED(ListSequences(ccx, query, baskets, frequent, limit, result));
  }
  return {};
}

// Raises the support until the search ends within seconds. If that leaves no results, or only items that
// nearly all baskets have, it searches for smaller sets instead, with the support for these. If the client
// has chosen the size, it searches without a limit then. The free memory only matters if it is less than 2
// GB, so that the same request usually gets the same results.
Status SearchWithFittingSupport(RequestContext& ccx, RuleQuery& query, const Baskets& baskets,
                                RuleResult& result) {
  constexpr double kShare = 0.6, kMostPatterns = 1 << 24, kMostBytes = 0x1p30;
  std::int32_t& size = MostItems(query);
  const bool mayLimitSize = query.Has(query.kLimitsSize);
  for (;;) {
    ResultLimit limit(ccx, kShare, kMostPatterns, kMostBytes);
    limit.needsRarerItems = mayLimitSize && query.minSupport > query.smallSetSupport;
    limit.maySearchSmaller = mayLimitSize && size > 3;
    const Status status = Search(ccx, query, baskets, limit, result);
    if (!FoundTooMuch(status, limit)) return status;
    ccx.journal->Clear();
    result = {};
    if (*limit.higherSupport > 0) {
      query.minSupport = query.sequMinSupport = *limit.higherSupport;
    } else if (mayLimitSize && size > 2) {
      size = std::min(size - 1, 3);
      query.minSupport = query.sequMinSupport = query.smallSetSupport;
    } else if (mayLimitSize) {
      ccx.journal->Message(
          StatusLevel::Error,
          U"There are too many results: many items are often together, and a higher minimum "
          U"support would leave nothing else. Leave out the most frequent items with --where.");
      return status;
    } else {
      break;
    }
  }
  ResultLimit limit(ccx);
  return Search(ccx, query, baskets, limit, result);
}

Status Compute(RequestContext& ccx, Parameters<RuleQuery>& query, Baskets& baskets, RuleResult& result) {
  RETURN_IF_FAILED(query.Read());
  RowSource rows;
  const Status status = Agreed(ccx, [&] {
    RETURN_IF_FAILED(query.Normalize(ccx, ccx.visible));
    return OpenVisibleRows(ccx, ccx.visible, rows);
  });
  RETURN_IF_FAILED(status);
  RETURN_IF_FAILED(baskets.Read(ccx.Grid(), rows, query.columns, query.IsToScore()));
  if (query.IsToScore()) return ScoreBaskets(ccx, query, baskets, result);
  if (RaisesSupport(ccx, query)) return SearchWithFittingSupport(ccx, query, baskets, result);
  ResultLimit limit(ccx);
  const Status searched = Search(ccx, query, baskets, limit, result);
  if (IsOurClient(ccx) && FoundTooMuch(searched, limit) && *limit.higherSupport > 0) {
    ccx.journal->Clear();
    ccx.journal->Message(StatusLevel::Error,
                         qjzFormat("There are too many results for the memory of the server. Choose a higher "
                                   "minimum support, such as %lld baskets.",
                                   {static_cast<std::int64_t>(*limit.higherSupport)}));
  }
  return searched;
}

}  // namespace

Status ComputeARM(RequestContext& ccx) {
  RuleQuery initial;
  initial.clientLevel = ClientLevel(ccx);
  Parameters<RuleQuery> query(ccx, std::move(initial));
  Baskets baskets(ccx.Threads());
  RuleResult result;
  std::vector<QJTable> tables;
  Status status = Compute(ccx, query, baskets, result);
  if (status.Ok()) {
    status = Agreed(ccx, [&] {
      if (ccx.instance.TalksToClients()) tables.push_back(ARMSummary(ccx, query, baskets, result));
      return Status();
    });
  }
  std::erase_if(result.stored, [](const TemporaryTable& each) { return !each.table; });
  return SendTableReply(ccx, status, result.stored, AfterFailure::Zero, [&] {
    SendTables(ccx, tables);
    SendTemporaryTables(ccx, result.stored);
  });
}

}  // namespace zolt
