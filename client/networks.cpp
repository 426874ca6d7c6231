#include "client/networks.h"

#include <algorithm>
#include <array>

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"

namespace zolt {

ANNParms NetworkRequest::UsualParameters() {
  ANNParms parameters{};
  for (double* const value : {&parameters.lowerBound, &parameters.upperBound, &parameters.step, &parameters.t,
                              &parameters.delta, &parameters.weightDecay, &parameters.biasValue,
                              &parameters.seed, &parameters.fConv, &parameters.gConv}) {
    *value = kMissing;
  }
  return parameters;
}

const QJTable* NetworkReply::Find(TextView name) const {
  const auto found = std::ranges::find(tables, name, &QJTable::Name);
  return found == tables.end() ? nullptr : &*found;
}

NetworkReply AskNetwork(const ServerAddress& server, const Selection& rows, const NetworkRequest& request,
                        bool asTable) {
  Selection wanted = asTable ? AsTable(rows) : rows;
  if (!request.model.empty()) wanted.furtherTables = {request.model};
  const Text names = JoinNames(request.inputs), formats = JoinNames(request.formats),
             nominal = JoinNames(request.nominal), carried = JoinNames(request.carried);
  const auto count = [](const auto& list) { return static_cast<std::int32_t>(list.size()); };
  const auto padded = [&](std::vector<std::int32_t> codes, std::size_t size) {
    return codes.resize(size), codes;
  };
  ANNParms parameters = request.parameters;
  FillColumn(parameters.targetVarName, request.target);
  FillColumn(parameters.weightVarName, request.weight);
  parameters.inputVarCount = count(request.inputs);
  parameters.inputVarNamesLength = count(names);
  parameters.formatNamesLength = count(formats);
  parameters.nominalVarNamesLength = count(nominal);
  parameters.tempTableVarCount = count(request.carried);
  parameters.tempTableVarNamesLength = count(carried);
  parameters.hiddenLayerCount = count(request.units);
  parameters.customNodeCount = count(request.ownActivations);
  parameters.connFromCount = count(request.from);
  parameters.connToCount = count(request.to);
  if (request.scoreCode) parameters.neuralFlags |= ANNParms::kScoreCode;

  Connection connection(server);
  Ask(connection, action::neural, wanted);
  const auto write = [&](const auto& list) { connection.Write(std::as_bytes(std::span(list))); };
  connection.Write(parameters);
  write(names), write(formats), write(nominal), write(carried);
  write(request.units);
  write(padded(request.activations, request.units.size())),
      write(padded(request.combinations, request.units.size()));
  write(request.ownActivations), write(padded(request.ownCombinations, request.ownActivations.size()));
  write(request.from), write(request.to);
  if (request.scoreCode) connection.Write(*request.scoreCode);
  connection.Expect();

  return {ReadTableSet(connection), ReadTableName(connection)};
}

}  // namespace zolt
