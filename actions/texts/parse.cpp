// Extracts terms and topics from texts.
#include <chrono>
#include <cmath>
#include <mutex>
#include <optional>

#include "actions/texts/text_tables.h"
#include "engines/texts/target_weights.h"
#include "request/compressed_results.h"
#include "results/layout.h"
#include "results/table_reply.h"

namespace zolt {
namespace {

using Parms = TxtParseParms;

// Labels of the resulting tables, in the order of Parms::kInOrder. The last table has no label.
constexpr Status kLabels[] = {ZOLT_T_TEXTPARSETAB_996, ZOLT_T_TEXTPARSETAB_997, ZOLT_T_TEXTPARSETAB_998,
                              ZOLT_T_TEXTPARSETAB_999, ZOLT_T_TEXTPARSETAB_99E, ZOLT_T_TEXTPARSETAB_99F,
                              ZOLT_T_TEXTPARSETAB_99A};

// Serializes requests, because texts need much memory. The server can be configured to allow concurrent ones.
class TextRequestLock final : public InstanceData {
 public:
  // The named value only has to exist, whatever its content. It is looked up once, when this
  // object is constructed.
  explicit TextRequestLock(InstanceState& instance)
      : allowsConcurrent(instance.host.NamedValueExists(U"OSENV.ZOLT_CONCURRENT_TEXTPARSE")) {}

  // After success, the caller owns the mutex until `requestLock` is destroyed. If concurrent
  // requests are allowed, `requestLock` stays empty and nothing is waited for.
  Status Wait(RequestContext& ccx, std::unique_lock<std::timed_mutex>& requestLock) {
    if (allowsConcurrent) return {};
    requestLock = std::unique_lock(lock, std::defer_lock);
    // Waits in slices of 100 milliseconds, so that an interrupt can end the wait while another
    // request still holds the lock.
    while (!requestLock.try_lock_for(std::chrono::milliseconds(100)))
      RETURN_IF_FAILED(CheckForInterrupt(ccx));
    return {};
  }

 private:
  const bool allowsConcurrent;
  std::timed_mutex lock;
};

// Reading the lists is collective, so it stays outside of the local work in Agreed. Roots are
// looked for last, when synonyms and list have been applied.
Status ChooseTerms(RequestContext& ccx, const TextQuery& query, Terms& terms) {
  std::vector<ListedTerm> synonyms, list;
  if (query.synonyms) RETURN_IF_FAILED(ReadSynonyms(ccx, *query.synonyms, synonyms));
  if (query.listedTerms) RETURN_IF_FAILED(ReadTerms(ccx, *query.listedTerms, list));
  // Function words are words to exclude. They can join a stop list or stand in for a missing list,
  // but in a start list they would become words to keep.
  const bool hasStartList = query.listedTerms && query.isStartList;
  if (query.Has(query.kNoFunctionWords) && !hasStartList) {
    for (const std::string_view word : FunctionWordsOf(FindLanguage(FieldText(query.language)))) {
      list.emplace_back().term = word;
    }
  }
  return Agreed(ccx, [&] {
    terms.ApplySynonyms(synonyms);
    terms.ApplyList(list, hasStartList, query.Has(query.kRoles));
    terms.FindRoots();
    return Status();
  });
}

// With a termWeight of 1, each term weighs 1; 2 weighs by entropy and 3 by the target column.
// ChooseDefaults admits 3 only if there is a target column, so the pointer below isn't null then.
Status WeighTerms(RequestContext& ccx, const TextQuery& query, ParsedTexts& texts, Terms& terms) {
  if (query.termWeight != 3) {
    // Needed even if all weights become 1, because MakeTermsTable compares the totals of a root
    // with its own counts.
    RETURN_IF_FAILED(texts.CountTotals(terms));
    if (query.termWeight == 2) {
      WeighByEntropy(texts.SizeOfAll(), terms);
    } else {
      terms.weights.assign(terms.Size(), 1);
    }
    return {};
  }
  using enum TargetWeights::Counted;
  TargetWeights weights(ccx);
  RETURN_IF_FAILED(weights.FindLevels(*query.targetColumn));
  RETURN_IF_FAILED(weights.Count(texts, terms, Forms));
  RETURN_IF_FAILED(texts.CountTotals(terms));
  RETURN_IF_FAILED(weights.Count(texts, terms, Roots));
  return weights.Weigh(terms);
}

QJTable TextParseSummary(const RequestContext& ccx, const TextQuery& query, std::uint64_t texts,
                         std::uint32_t terms, std::span<const TemporaryTable> stored) {
  QJTable table = MakeQJTab(ccx, U"TextParseSummary");
  table.AddColumns({{U"Descr", CellType::Character}, {U"Value", CellType::Character}});
  table.AddRow(ZOLT_T_RESULTTAB_8DD, ccx.visible.table->name);
  table.AddRow(ZOLT_T_TEXTPARSETAB_99C, query.documentColumn->name);
  table.AddRow(ZOLT_T_TEXTPARSETAB_99D, query.textColumn->name);
  if (query.targetColumn) table.AddRow(ZOLT_T_TEXTPARSETAB_99B, query.targetColumn->name);
  table.AddRow(ZOLT_T_TEXTPARSETAB_994, std::to_string(texts));
  table.AddRow(ZOLT_T_TEXTPARSETAB_995, std::to_string(terms));
  for (std::size_t i = 0; i < std::size(kLabels); ++i) {
    // `stored` has only the requested tables, so labels and tables are paired by taking the front
    // one for each requested flag. This works only as long as the tables are created in the order
    // of kInOrder. If the first and third are requested, the third label gets the second element.
    if (!query.Creates(Parms::kInOrder[i])) continue;
    table.AddRow(kLabels[i], stored.front().table->name);
    stored = stored.subspan(1);
  }
  return table;
}

// Creates the requested tables, one after the other.
class TableMaker {
 public:
  TableMaker(RequestContext& request, const TextQuery& itsQuery, std::vector<TemporaryTable>& itsStored)
      : ccx(request), query(itsQuery), stored(itsStored) {}

  // Does nothing for a table that wasn't requested. Parameters and arguments are deduced
  // separately, because their types may differ: Compute passes its Parameters<TextQuery> where
  // MakeTermsTable takes a const TextQuery&.
  template <typename... Parameters, typename... Arguments>
  Status Make(std::uint32_t table, Status (*make)(RequestContext&, Parameters...), Arguments&... arguments) {
    if (!query.Creates(table)) return {};
    // The reference stays valid while `make` runs, since `make` doesn't get the vector and can't
    // add to it.
    TemporaryTable& newTable = stored.emplace_back();
    RETURN_IF_FAILED(make(ccx, arguments..., newTable));
    // These two tables stay uncompressed even if the client wants compression.
    const bool staysPlain =
        table == Parms::kProjections || table == Parms::kMainTopics || !WantsCompressed(ccx);
    return staysPlain ? Status() : Agreed(ccx, [&] { return CompressRows(newTable.table->file); });
  }

 private:
  RequestContext& ccx;
  const TextQuery& query;
  std::vector<TemporaryTable>& stored;
};

// Creates the tables with the terms and topics of each text.
Status MakeTablesOfTexts(RequestContext& ccx, const TextQuery& query, ParsedTexts& texts, const Terms& terms,
                         TableMaker& tables) {
  TermMatrix cells;
  // With a cellWeight of 2, large counts are dampened: 1 stays 1, 3 becomes 2 and 7 becomes 3.
  const auto valueOf = [&](std::uint32_t count) {
    return query.cellWeight == 2 ? std::log2(count + 1.0) : count;
  };
  RETURN_IF_FAILED(texts.BuildMatrix(terms, valueOf, cells));
  RETURN_IF_FAILED(tables.Make(Parms::kBagOfWords, MakeBagOfWords, query, texts, cells));
  // If only the bag of words is requested, the costly decomposition is skipped.
  if (!query.NeedsSvd()) return {};
  TextSpace space;
  RETURN_IF_FAILED(FindTextSpace(ccx, cells, query.Rules(), space));
  RETURN_IF_FAILED(tables.Make(Parms::kTextsOfSvd, MakeTextsOfSvd, query, texts, cells, space));
  RETURN_IF_FAILED(tables.Make(Parms::kTermsOfSvd, MakeTermsOfSvd, space));
  std::optional<Topics> topics;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // Moves `space` away, so the two tables that read it have to be made before this step.
    topics.emplace(terms, std::move(space), query.Has(Parms::kExact), query.Labels());
    return Status();
  }));
  RETURN_IF_FAILED(tables.Make(Parms::kTopics, MakeTopicTable, terms, *topics));
  RETURN_IF_FAILED(tables.Make(Parms::kTermTopics, MakeTermTopics, terms, *topics));
  RETURN_IF_FAILED(tables.Make(Parms::kProjections, MakeProjections, query, texts, cells, *topics));
  return tables.Make(Parms::kMainTopics, MakeMainTopics, query, texts, cells, *topics);
}

Status Compute(RequestContext& ccx, Parameters<TextQuery>& query, TableReply& result) {
  RETURN_IF_FAILED(query.Read());
  RETURN_IF_FAILED(query.Complete(ccx));
  // Declared outside of the lambda, so that the lock is held until Compute returns, through
  // parsing and the creation of all tables.
  std::unique_lock<std::timed_mutex> requestLock;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // Only the process that talks to clients waits for the lock. The others contribute success.
    return ccx.instance.TalksToClients() ? ccx.instance.Data<TextRequestLock>().Wait(ccx, requestLock)
                                         : Status();
  }));
  ParsedTexts texts(ccx);
  ParseOptions request = query.Request();
  if (IsOurClient(ccx)) request.severalBases = Terms::SeveralBases::Usual;
  RETURN_IF_FAILED(texts.Parse(request));
  Terms terms = texts.FindTerms();
  RETURN_IF_FAILED(ChooseTerms(ccx, query, terms));
  RETURN_IF_FAILED(WeighTerms(ccx, query, texts, terms));
  // Lists and weights have to be settled before the terms are numbered. ChooseDefaults has
  // replaced any reduceFreq below 1 by 4, so the conversion to unsigned can't wrap.
  terms.Number(static_cast<std::uint64_t>(query.reduceFreq));

  TableMaker tables(ccx, query, result.stored);
  RETURN_IF_FAILED(tables.Make(Parms::kTerms, MakeTermsTable, query, terms));
  // kMainTopics needs no test here, because ChooseDefaults sets it only together with kTopics,
  // which NeedsSvd includes.
  if (query.NeedsSvd() || query.Creates(Parms::kBagOfWords)) {
    RETURN_IF_FAILED(MakeTablesOfTexts(ccx, query, texts, terms, tables));
  }
  return Agreed(ccx, [&] {
    if (!ccx.instance.TalksToClients()) return Status();
    // Has to come after all calls of Make, because it names the tables in `result.stored`.
    result.tables.push_back(
        TextParseSummary(ccx, query, texts.SizeOfAll(), terms.RootCount(), result.stored));
    return Status();
  });
}

}  // namespace

// A failure of Compute isn't returned directly. It goes to SendTableReply together with the result
// so far, and the status of the reply becomes that of the action.
Status TxtParse(RequestContext& ccx) {
  Parameters<TextQuery> query(ccx);
  TableReply result;
  const Status status = Compute(ccx, query, result);
  return SendTableReply(ccx, status, result, AfterFailure::Nothing);
}

}  // namespace zolt
