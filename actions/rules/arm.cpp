// Finds frequent itemsets, association rules and sequences in the baskets of a table.
#include "actions/rules/lists.h"
#include "results/answer.h"
#include "results/layout.h"
#include "scan/computed.h"

namespace zolt {
namespace {

QJTable ARMSummary(const RequestContext& ccx, const ArmQuestion& question, const Baskets& baskets,
                   const ArmAnswer& answer) {
  QJTable table = MakeQJTab(ccx, U"ARMSummary");
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value", CellType::Character}});
  const auto add = [&](Status label, double number) {
    table.AddRow(label, std::string_view(NumberToText(number, 12)));
  };
  table.AddRow(ZOLT_T_RESULTTAB_8DD, TextView(ccx.work.table->wideName));
  add(ZOLT_T_ARMTAB_9C6, baskets.count);
  add(ZOLT_T_ARMTAB_9C7, static_cast<double>(answer.itemsets.count));
  add(ZOLT_T_ARMTAB_9D9, answer.itemsets.largest);
  if (question.Has(question.kRules)) {
    add(ZOLT_T_ARMTAB_9C8, static_cast<double>(answer.rules.count));
    add(ZOLT_T_ARMTAB_9DA, answer.rules.largest);
  }
  if (question.Has(question.kSequences) && !question.IsToScore()) {
    add(ZOLT_T_ARMTAB_9C9, static_cast<double>(answer.sequences.count));
    add(ZOLT_T_ARMTAB_9DB, answer.sequences.largest);
  }
  static constexpr Status kLabels[] = {ZOLT_T_ARMTAB_9CA, ZOLT_T_ARMTAB_9CB, ZOLT_T_ARMTAB_9CC,
                                       ZOLT_T_ARMTAB_9ED};
  for (std::size_t i = 0; i < kKeptTables; ++i) {
    if (answer.kept[i].table) table.AddRow(kLabels[i], std::string_view(answer.kept[i].table->name));
  }
  return table;
}

Status Compute(RequestContext& ccx, Parameters<ArmQuestion>& question, Baskets& baskets, ArmAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  RowSource rows;
  const Status status = Agreed(ccx, [&] {
    RETURN_IF_FAILED(question.Settle(ccx, ccx.work));
    return FindRows(ccx, ccx.work, rows);
  });
  RETURN_IF_FAILED(status);
  RETURN_IF_FAILED(baskets.Read(ccx.Grid(), rows, question.columns, question.IsToScore()));
  if (question.IsToScore()) return ScoreBaskets(ccx, question, baskets, answer);
  FoundItemsets frequent(question, baskets);
  RETURN_IF_FAILED(frequent.Find(ccx));
  RETURN_IF_FAILED(frequent.List(ccx, answer));
  if (question.Has(question.kRules)) RETURN_IF_FAILED(frequent.ListRules(ccx, answer));
  if (question.Has(question.kSequences)) {
    RETURN_IF_FAILED(ListSequences(ccx, question, baskets, frequent, answer));
  }
  return {};
}

}  // namespace

Status ComputeARM(RequestContext& ccx) {
  ArmQuestion known;
  known.clientLevel = ClientLevel(ccx);
  Parameters<ArmQuestion> question(ccx, std::move(known));
  Baskets baskets(ccx.Workers());
  ArmAnswer answer;
  std::vector<QJTable> tables;
  Status status = Compute(ccx, question, baskets, answer);
  if (status.Ok()) {
    status = Agreed(ccx, [&] {
      if (ccx.instance.TalksToClients()) tables.push_back(ARMSummary(ccx, question, baskets, answer));
      return Status();
    });
  }
  std::erase_if(answer.kept, [](const TemporaryTable& each) { return !each.table; });
  return SendAnswer(ccx, status, answer.kept, AfterFailure::Zero, [&] {
    SendTables(ccx, tables);
    SendKept(ccx, answer.kept);
  });
}

}  // namespace zolt
