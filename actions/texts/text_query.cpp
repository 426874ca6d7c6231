/*
 * Turns the raw parameters of a text analysis into columns, lists and usable numbers, and reads
 * the rows of the lists. Complete has to run after the parameters are read and before Request and
 * Rules, which translate the members into options for parsing and for the decomposition. It looks
 * up columns first and fills in defaults last, since the permitted term weights depend on whether
 * a target column was found. Checking permissions and reading a list use the same field tables and
 * the same test, so that exactly the checked columns are read.
 */
#include "actions/texts/text_query.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engines/new_tables/model_rows.h"
#include "host/api/language.h"
#include "request/wire.h"

namespace zolt {
namespace {

// A column of a list. Other columns aren't read, so that they need no permission.
struct ListField {
  TextView name;
  // The member that receives the text of the column. With it, one loop in ReadList serves both
  // kinds of lists.
  std::string ListedTerm::*value;
};
constexpr ListField kSynonymFields[] = {{U"Term", &ListedTerm::term},
                                        {U"TermRole", &ListedTerm::role},
                                        {U"Parent", &ListedTerm::parent},
                                        {U"ParentRole", &ListedTerm::parentRole}};
constexpr ListField kTermFields[] = {{U"Term", &ListedTerm::term}, {U"Role", &ListedTerm::role}};

// A numeric column counts as missing, so callers needn't tell the two cases apart.
bool HasTexts(const VisibleTable& visible, TextView name) {
  const qjVar* const column = visible.table->columns->FindName(name);
  return column && column->type != qjVar::kNumeric;
}

// Skips the same columns as ReadList. After HasTexts, FindName can't return null.
Status CheckGrant(RequestContext& ccx, const VisibleTable& visible, std::span<const ListField> fields) {
  for (const ListField& field : fields) {
    if (!HasTexts(visible, field.name)) continue;
    RETURN_IF_FAILED(CheckVarWithSig(ccx, visible, *visible.table->columns->FindName(field.name)));
  }
  return {};
}

// Appends to `rows`. A field without a text column leaves its member empty.
Status ReadList(RequestContext& ccx, const VisibleTable& visible, std::span<const ListField> fields,
                std::vector<ListedTerm>& rows) {
  return LoadModel(ccx, visible, [&](ModelRow& row) {
    ListedTerm& listed = rows.emplace_back();
    for (const ListField& field : fields) {
      if (!HasTexts(visible, field.name)) continue;
      Text text;
      row.Value(field.name, text);
      listed.*field.value = ToUtf8(TrimRight(TextView(text)));
    }
    LowerCaseText(listed.term, kUtf8);  // like the terms of texts
  });
}

}  // namespace

void TextQuery::Describe(ParameterList& items) {
  items.Record<TxtParseParms>(*this);
  items.Item("parseFlags=", parseFlags);
  items.Item("tempTableFlags=", tempTableFlags);
  items.Item("textVarName=", textVarName);
  items.Item("documentVarName=", documentVarName);
  items.Item("targetVarName=", targetVarName);
  items.Item("language=", FieldText(language));
  items.Item("binLoc=", FieldText(binLoc));
  items.Item("reduceFreq=", reduceFreq);
  items.Item("entity=", entity);
  items.Item("termWeight=", termWeight);
  items.Item("cellWeight=", cellWeight);
  items.Item("svdDimension=", svdDimension);
  items.Item("svdMaxDimension=", svdMaxDimension);
  items.Item("svdResolution=", svdResolution);
  items.Item("svdTolerance=", svdTolerance);
  // A negative length counts as 0.
  items.Names("projectionVarNames=", carriedNames, std::max(projectionVarChars, 0));
  items.Item("topicLabelCount=", topicLabelCount);
}

Status TextQuery::Complete(RequestContext& ccx) {
  return Agreed(ccx, [&]() -> Status {
    RETURN_IF_FAILED(FindColumns(ccx));
    RETURN_IF_FAILED(FindLists(ccx));
    ChooseDefaults(IsOurClient(ccx));
    return {};
  });
}

// The text and document columns are required. The target column is optional and stays null without
// a name.
Status TextQuery::FindColumns(RequestContext& ccx) {
  const TextView table = ccx.visible.table->wideName;
  if (FieldText(textVarName).empty()) return ccx.journal->Report(ZOLT_E_TEXT_VAR_MISSING, {table});
  RETURN_IF_FAILED(FindColumn(ccx, FieldText(textVarName), textColumn));
  if (textColumn->type == qjVar::kNumeric) return ZOLT_E_INVALID_OPTION;
  if (FieldText(documentVarName).empty()) return ccx.journal->Report(ZOLT_E_DOCUMENT_VAR_MISSING, {table});
  RETURN_IF_FAILED(FindColumn(ccx, FieldText(documentVarName), documentColumn));
  if (!FieldText(targetVarName).empty())
    RETURN_IF_FAILED(FindColumn(ccx, FieldText(targetVarName), targetColumn));
  for (const Text& name : carriedNames) {
    // With a count of 0, no columns are carried, even if names were sent.
    if (projectionVarCount == 0) break;
    RETURN_IF_FAILED(CheckName(ccx, ccx.visible, name));
    const qjVar* const column = ColumnsOf(ccx.visible).FindName(name);
    // A carried column that doesn't exist or isn't granted is left out without an error, unlike
    // the columns above, whose failed lookup ends the request.
    if (column && IsGranted(ccx.visible, *column)) carried.push_back(column);
  }
  return {};
}

// The position of a further table tells its role: synonyms come first if their flag is set, then
// the stop or start list. With kSynonyms and kStopList, the stop list is table 1; with kStopList
// alone, it is table 0.
Status TextQuery::FindLists(RequestContext& ccx) {
  if (ccx.furtherTables.empty()) {
    parseFlags &= ~(kSynonyms | kStopList | kStartList);
    return {};
  }
  std::size_t next = 0;
  if (Has(kSynonyms)) {
    synonyms = &ccx.furtherTables[next++];
    // If there is a Parent column, it must have texts. Only a list without one can do with
    // TermRole instead.
    const bool hasParent = synonyms->table->columns->FindName(U"Parent");
    if (!HasTexts(*synonyms, U"Term") || !HasTexts(*synonyms, hasParent ? U"Parent" : U"TermRole"))
      return ccx.journal->Report(ZOLT_E_SYNONYM_VARS_MISSING, {TextView(synonyms->table->wideName)});
    RETURN_IF_FAILED(CheckGrant(ccx, *synonyms, kSynonymFields));
  }
  if (!Has(kStopList) && !Has(kStartList)) return {};
  if (next == ccx.furtherTables.size()) {
    // The flag announces a list, but no table is left for it, so the analysis goes on without.
    parseFlags &= Has(kStopList) ? ~kStopList : ~kStartList;
    return {};
  }
  listedTerms = &ccx.furtherTables[next];
  // If both flags are set, the list is a stop list.
  isStartList = !Has(kStopList);
  if (HasTexts(*listedTerms, U"Term")) return CheckGrant(ccx, *listedTerms, kTermFields);
  return ccx.journal->Report(ZOLT_E_TERM_VAR_MISSING, {TextView(listedTerms->table->wideName),
                                                       TextView(isStartList ? U"Start" : U"Stop")});
}

void TextQuery::ChooseDefaults(bool isOurClient) {
  constexpr double kLeastTolerance = 1.110223024625157e-16;
  // Replaces instead of clamping: an entity of 7 becomes the default 1, not the upper bound 2.
  const auto oneOf = [](std::int32_t& value, std::int32_t least, std::int32_t most,
                        std::int32_t defaultValue) {
    if (value < least || value > most) value = defaultValue;
  };
  if (tempTableFlags == 0) tempTableFlags = kTerms;
  // The order of these steps matters. kTopics has to be final before kMainTopics is derived from
  // it, and clearing kMainTopics first means that a client can't request it by itself.
  if (topicLabelCount != 0) tempTableFlags |= kTopics;
  tempTableFlags &= ~kMainTopics;
  if (isOurClient && Creates(kTopics)) tempTableFlags |= kMainTopics;
  if (NeedsSvd()) {
    // A positive svdDimension wins over svdMaxDimension: 5 and 20 become 5 and -1. If neither is
    // positive, they become 10 and -1. Only 0 and 20 stay as they are.
    if (svdDimension > 0 || svdMaxDimension <= 0) {
      if (svdDimension <= 0) svdDimension = 10;
      svdMaxDimension = -1;
    }
    oneOf(svdResolution, 0, 2, 0);
    // The negated comparison also replaces NaN, which `svdTolerance <= 0` would let through.
    if (!(svdTolerance > 0)) svdTolerance = kLeastTolerance;
  }
  if (reduceFreq <= 0) reduceFreq = 4;
  oneOf(entity, 1, 2, 1);
  // Without a target column, a termWeight of 3 becomes 2.
  oneOf(termWeight, 1, targetColumn ? 3 : 2, 2);
  oneOf(cellWeight, 1, 2, 2);
}

ParseOptions TextQuery::Request() const {
  // Punctuation and numbers can only become terms by lists, as themselves or as synonyms of words.
  const bool hasSigns = synonyms || (listedTerms && isStartList);
  return {.column = textColumn,
          .language = FindLanguage(FieldText(language)),
          .options = {.hasNames = entity == 2, .hasGroups = Has(kNounGroups), .hasSigns = hasSigns},
          .hasBaseForms = Has(kBaseForms),
          .hasRoles = Has(kRoles)};
}

// A requested tolerance below the default of TextSpaceOptions is raised to that default.
TextSpaceOptions TextQuery::Rules() const {
  return {.dimensions = svdDimension,
          .mostDimensions = svdMaxDimension,
          .resolution = svdResolution,
          .tolerance = std::max(svdTolerance, TextSpaceOptions().tolerance),
          .isRotated = !Has(kDontRotate)};
}

Status ReadSynonyms(RequestContext& ccx, const VisibleTable& visible, std::vector<ListedTerm>& rows) {
  RETURN_IF_FAILED(ReadList(ccx, visible, kSynonymFields, rows));
  // Without a text column for the role of the parent, the parent gets the role of the term itself.
  if (HasTexts(visible, U"ParentRole")) return {};
  for (ListedTerm& row : rows) row.parentRole = row.role;
  return {};
}

Status ReadTerms(RequestContext& ccx, const VisibleTable& visible, std::vector<ListedTerm>& rows) {
  return ReadList(ccx, visible, kTermFields, rows);
}

}  // namespace zolt
