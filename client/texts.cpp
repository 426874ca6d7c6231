#include "client/texts.h"

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {

TextsReply AskTexts(const ServerAddress& server, const Selection& rows, const TextsRequest& query) {
  using Parms = TxtParseParms;
  const Text carried = JoinNames(query.carried);
  Parms parameters = query.parameters;
  FillColumn(parameters.textVarName, query.texts);
  FillColumn(parameters.documentVarName, query.documents.empty() ? query.texts : query.documents);
  FillColumn(parameters.targetVarName, query.target);
  parameters.projectionVarCount = static_cast<std::int32_t>(query.carried.size());
  parameters.projectionVarChars = static_cast<std::int32_t>(carried.size());
  Selection selection = rows;
  const auto addList = [&](const std::string& table, std::uint32_t flag) {
    if (table.empty()) return;
    selection.furtherTables.push_back(table);
    parameters.parseFlags |= flag;
  };
  addList(query.synonyms, Parms::kSynonyms);
  addList(query.stopList, Parms::kStopList);
  addList(query.startList, Parms::kStartList);

  Connection connection(server);
  QJPLIM_MULTITABLE compressed{};
  compressed.options = QJPLIM_MULTITABLE::kCompressResult;
  Ask(connection, MakeHeader(action::txtParse, rows.table), selection,
      query.isCompressed ? &compressed : nullptr);
  connection.Write(parameters);
  connection.WriteText(carried);
  connection.Expect();
  TextsReply reply{ReadSingleTable(connection, U"TextParseSummary"), {}};
  std::uint32_t wanted = parameters.tempTableFlags == 0 ? Parms::kTerms : parameters.tempTableFlags;
  if (parameters.topicLabelCount != 0) wanted |= Parms::kTopics;
  if (wanted & Parms::kTopics) wanted |= Parms::kMainTopics;
  auto left = connection.Read<std::int32_t>();
  for (const std::uint32_t flag : Parms::kInOrder) {
    if (wanted & flag && left-- > 0) reply.tables[flag] = ReadIdentity(connection);
  }
  return reply;
}

}  // namespace zolt
