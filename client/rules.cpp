#include "client/rules.h"

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/wire.h"

namespace zolt {

ARMParms BasketRequest::UsualParameters() {
  ARMParms parameters{};
  for (double* const bound :
       {&parameters.minSupport, &parameters.maxSupport, &parameters.minScore, &parameters.maxScore,
        &parameters.ruleMinScore, &parameters.ruleMaxScore, &parameters.ruleMinConf, &parameters.ruleMaxConf,
        &parameters.sequMinScore, &parameters.sequMaxScore, &parameters.sequMinDuration,
        &parameters.sequMaxDuration, &parameters.sequMinWindow, &parameters.sequMaxWindow,
        &parameters.sequMinSupport, &parameters.sequMaxSupport}) {
    *bound = kMissing;
  }
  return parameters;
}

BasketResult AskRules(const ServerAddress& server, const Selection& rows, const BasketRequest& query) {
  ARMParms parameters = query.parameters;
  FillColumn(parameters.tranName, query.basket);
  FillColumn(parameters.itemName, query.item);
  FillColumn(parameters.timeName, query.time);
  FillColumn(parameters.weightName, query.weight);
  Connection connection(server);
  QJPLIM_ACTION header = MakeHeader(action::arm, rows.table);
  header.clientLevel = query.clientLevel;
  Ask(connection, header, rows);
  const std::string key = connection.FromUtf8(query.key);
  parameters.itemKeyLen = static_cast<std::int32_t>(key.size());
  connection.Write(parameters);
  connection.Write(std::as_bytes(std::span(key)));
  connection.Expect();
  return {ReadSingleTable(connection, U"ARMSummary"), ReadIdentities(connection)};
}

}  // namespace zolt
