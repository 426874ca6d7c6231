#include "client/networks.h"

#include <algorithm>
#include <array>

#include "client/column_field.h"
#include "client/results.h"
#include "request/action_codes.h"
#include "request/flags.h"

namespace zolt {

ANNParms NetworkWish::UsualParameters() {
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

NetworkReply AskNetwork(const ServerAddress& server, const Selection& rows, const NetworkWish& wish,
                        bool asTable) {
  Selection wanted = asTable ? AsTable(rows) : rows;
  if (!wish.model.empty()) wanted.furtherTables = {wish.model};
  const Text names = JoinNames(wish.inputs), formats = JoinNames(wish.formats),
             nominal = JoinNames(wish.nominal), carried = JoinNames(wish.carried);
  const auto count = [](const auto& list) { return static_cast<std::int32_t>(list.size()); };
  const auto padded = [&](std::vector<std::int32_t> codes, std::size_t size) {
    return codes.resize(size), codes;
  };
  ANNParms parameters = wish.parameters;
  FillColumn(parameters.targetVarName, wish.target);
  FillColumn(parameters.weightVarName, wish.weight);
  parameters.inputVarCount = count(wish.inputs);
  parameters.inputVarNamesLength = count(names);
  parameters.formatNamesLength = count(formats);
  parameters.nominalVarNamesLength = count(nominal);
  parameters.tempTableVarCount = count(wish.carried);
  parameters.tempTableVarNamesLength = count(carried);
  parameters.hiddenLayerCount = count(wish.units);
  parameters.customNodeCount = count(wish.ownActivations);
  parameters.connFromCount = count(wish.from);
  parameters.connToCount = count(wish.to);
  if (wish.scoreCode) parameters.neuralFlags |= ANNParms::kScoreCode;

  Connection connection(server);
  Ask(connection, action::neural, wanted);
  const auto write = [&](const auto& list) { connection.Write(std::as_bytes(std::span(list))); };
  connection.Write(parameters);
  write(names), write(formats), write(nominal), write(carried);
  write(wish.units);
  write(padded(wish.activations, wish.units.size())), write(padded(wish.combinations, wish.units.size()));
  write(wish.ownActivations), write(padded(wish.ownCombinations, wish.ownActivations.size()));
  write(wish.from), write(wish.to);
  if (wish.scoreCode) connection.Write(*wish.scoreCode);
  connection.Expect();

  return {ReadTableSet(connection), ReadTableName(connection)};
}

}  // namespace zolt
