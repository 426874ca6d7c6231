// Extracts terms and topics from texts.
#include <chrono>
#include <cmath>
#include <mutex>
#include <optional>

#include "actions/texts/text_tables.h"
#include "engines/texts/target_weights.h"
#include "request/compressed.h"
#include "results/answer.h"
#include "results/layout.h"

namespace zolt {
namespace {

using Parms = TxtParseParms;

// Labels of the resulting tables, in the order of Parms::kInOrder. The last table has no label.
constexpr Status kLabels[] = {ZOLT_T_TEXTPARSETAB_996, ZOLT_T_TEXTPARSETAB_997, ZOLT_T_TEXTPARSETAB_998,
                              ZOLT_T_TEXTPARSETAB_999, ZOLT_T_TEXTPARSETAB_99E, ZOLT_T_TEXTPARSETAB_99F,
                              ZOLT_T_TEXTPARSETAB_99A};

// Serializes requests, because texts need much memory. The server can be configured to allow concurrent ones.
class TextTurn final : public KeptState {
 public:
  explicit TextTurn(InstanceState& instance)
      : areTogether(instance.host.NamedValueExists(U"OSENV.ZOLT_CONCURRENT_TEXTPARSE")) {}

  Status Wait(RequestContext& ccx, std::unique_lock<std::timed_mutex>& turn) {
    if (areTogether) return {};
    turn = std::unique_lock(lock, std::defer_lock);
    while (!turn.try_lock_for(std::chrono::milliseconds(100))) RETURN_IF_FAILED(CheckPatience(ccx));
    return {};
  }

 private:
  const bool areTogether;
  std::timed_mutex lock;
};

Status ChooseTerms(RequestContext& ccx, const TextQuestion& question, Terms& terms) {
  std::vector<ListedTerm> synonyms, list;
  if (question.synonyms) RETURN_IF_FAILED(ReadSynonyms(ccx, *question.synonyms, synonyms));
  if (question.listedTerms) RETURN_IF_FAILED(ReadTerms(ccx, *question.listedTerms, list));
  const bool hasStartList = question.listedTerms && question.isStartList;
  if (question.Has(question.kTellingWords) && !hasStartList) {
    for (const std::string_view word : FunctionWordsOf(FindLanguage(FieldText(question.language)))) {
      list.emplace_back().term = word;
    }
  }
  return Agreed(ccx, [&] {
    terms.ApplySynonyms(synonyms);
    terms.ApplyList(list, hasStartList, question.Has(question.kRoles));
    terms.FindRoots();
    return Status();
  });
}

Status WeighTerms(RequestContext& ccx, const TextQuestion& question, ParsedTexts& texts, Terms& terms) {
  if (question.termWeight != 3) {
    RETURN_IF_FAILED(texts.CountTotals(terms));
    if (question.termWeight == 2) {
      WeighByEntropy(texts.SizeOfAll(), terms);
    } else {
      terms.weights.assign(terms.Size(), 1);
    }
    return {};
  }
  using enum TargetWeights::Counted;
  TargetWeights weights(ccx);
  RETURN_IF_FAILED(weights.FindLevels(*question.targetColumn));
  RETURN_IF_FAILED(weights.Count(texts, terms, Forms));
  RETURN_IF_FAILED(texts.CountTotals(terms));
  RETURN_IF_FAILED(weights.Count(texts, terms, Roots));
  return weights.Weigh(terms);
}

QJTable TextParseSummary(const RequestContext& ccx, const TextQuestion& question, std::uint64_t texts,
                         std::uint32_t terms, std::span<const TemporaryTable> kept) {
  QJTable table = MakeQJTab(ccx, U"TextParseSummary");
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value", CellType::Character}});
  table.AddRow(ZOLT_T_RESULTTAB_8DD, ccx.work.table->name);
  table.AddRow(ZOLT_T_TEXTPARSETAB_99C, question.documentColumn->name);
  table.AddRow(ZOLT_T_TEXTPARSETAB_99D, question.textColumn->name);
  if (question.targetColumn) table.AddRow(ZOLT_T_TEXTPARSETAB_99B, question.targetColumn->name);
  table.AddRow(ZOLT_T_TEXTPARSETAB_994, std::to_string(texts));
  table.AddRow(ZOLT_T_TEXTPARSETAB_995, std::to_string(terms));
  for (std::size_t i = 0; i < std::size(kLabels); ++i) {
    if (!question.Keeps(Parms::kInOrder[i])) continue;
    table.AddRow(kLabels[i], kept.front().table->name);
    kept = kept.subspan(1);
  }
  return table;
}

// Creates the requested tables, one after the other.
class TableMaker {
 public:
  TableMaker(RequestContext& request, const TextQuestion& itsQuestion, std::vector<TemporaryTable>& itsKept)
      : ccx(request), question(itsQuestion), kept(itsKept) {}

  template <typename... Parameters, typename... Arguments>
  Status Make(std::uint32_t table, Status (*make)(RequestContext&, Parameters...), Arguments&... arguments) {
    if (!question.Keeps(table)) return {};
    TemporaryTable& made = kept.emplace_back();
    RETURN_IF_FAILED(make(ccx, arguments..., made));
    const bool staysPlain =
        table == Parms::kProjections || table == Parms::kMainTopics || !WantsCompressed(ccx);
    return staysPlain ? Status() : Agreed(ccx, [&] { return PackRows(made.table->file); });
  }

 private:
  RequestContext& ccx;
  const TextQuestion& question;
  std::vector<TemporaryTable>& kept;
};

// Creates the tables with the terms and topics of each text.
Status MakeTablesOfTexts(RequestContext& ccx, const TextQuestion& question, ParsedTexts& texts,
                         const Terms& terms, TableMaker& tables) {
  TextCells cells;
  const auto valueOf = [&](std::uint32_t count) {
    return question.cellWeight == 2 ? std::log2(count + 1.0) : count;
  };
  RETURN_IF_FAILED(texts.TakeCells(terms, valueOf, cells));
  RETURN_IF_FAILED(tables.Make(Parms::kBagOfWords, MakeBagOfWords, question, texts, cells));
  if (!question.NeedsSvd()) return {};
  TextSpace space;
  RETURN_IF_FAILED(FindTextSpace(ccx, cells, question.Rules(), space));
  RETURN_IF_FAILED(tables.Make(Parms::kTextsOfSvd, MakeTextsOfSvd, question, texts, cells, space));
  RETURN_IF_FAILED(tables.Make(Parms::kTermsOfSvd, MakeTermsOfSvd, space));
  std::optional<Topics> topics;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    topics.emplace(terms, std::move(space), question.Has(Parms::kExact), question.Labels());
    return Status();
  }));
  RETURN_IF_FAILED(tables.Make(Parms::kTopics, MakeTopicTable, terms, *topics));
  RETURN_IF_FAILED(tables.Make(Parms::kTermTopics, MakeTermTopics, terms, *topics));
  RETURN_IF_FAILED(tables.Make(Parms::kProjections, MakeProjections, question, texts, cells, *topics));
  return tables.Make(Parms::kMainTopics, MakeMainTopics, question, texts, cells, *topics);
}

Status Compute(RequestContext& ccx, Parameters<TextQuestion>& question, TableAnswer& answer) {
  RETURN_IF_FAILED(question.Read());
  RETURN_IF_FAILED(question.Complete(ccx));
  std::unique_lock<std::timed_mutex> turn;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    return ccx.instance.TalksToClients() ? ccx.instance.Kept<TextTurn>().Wait(ccx, turn) : Status();
  }));
  ParsedTexts texts(ccx);
  RETURN_IF_FAILED(texts.Parse(question.Wish()));
  Terms terms = texts.FindTerms();
  RETURN_IF_FAILED(ChooseTerms(ccx, question, terms));
  RETURN_IF_FAILED(WeighTerms(ccx, question, texts, terms));
  terms.Number(static_cast<std::uint64_t>(question.reduceFreq));

  TableMaker tables(ccx, question, answer.kept);
  RETURN_IF_FAILED(tables.Make(Parms::kTerms, MakeTermsTable, question, terms));
  if (question.NeedsSvd() || question.Keeps(Parms::kBagOfWords)) {
    RETURN_IF_FAILED(MakeTablesOfTexts(ccx, question, texts, terms, tables));
  }
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    answer.tables.push_back(
        TextParseSummary(ccx, question, texts.SizeOfAll(), terms.RootCount(), answer.kept));
    return Status();
  });
}

}  // namespace

Status TxtParse(RequestContext& ccx) {
  Parameters<TextQuestion> question(ccx);
  TableAnswer answer;
  const Status status = Compute(ccx, question, answer);
  return SendAnswer(ccx, status, answer, AfterFailure::Nothing);
}

}  // namespace zolt
