// Neural networks. Errors are thrown as by Connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/networks/wire.h"
#include "client/selection.h"
#include "host/api/missing.h"
#include "host/api/results.h"
#include "score_code/program_options.h"

namespace zolt {

// Trains a neural network, or applies a saved one.
struct NetworkRequest {
  Text target{};                // empty: an autoencoder
  std::vector<Text> inputs{};   // empty: all other columns
  std::vector<Text> formats{};  // of the inputs
  std::vector<Text> nominal{};  // numeric columns to treat as categorical
  std::vector<Text> carried{};  // columns to include with scored rows
  Text weight{};
  std::string model{};  // a saved network
  // Of each hidden layer. Activations and combinations are codes; 0: the default.
  std::vector<std::int32_t> units{}, activations{}, combinations{};
  // Alternatively, single hidden nodes with custom connections.
  std::vector<std::int32_t> ownActivations{}, ownCombinations{}, from{}, to{};
  // Further parameters, such as flags. Fields for the members above are filled in.
  ANNParms parameters = UsualParameters();
  std::optional<QJPLIM_CODEGEN_PARMS> scoreCode{};  // requests a program, too

  static ANNParms UsualParameters();
};

struct NetworkReply {
  std::vector<QJTable> tables;
  std::string made;  // name of the table with networks or scored rows, if requested

  const QJTable* Find(TextView name) const;
};

NetworkReply AskNetwork(const ServerAddress& server, const Selection& rows, const NetworkRequest& request,
                        bool asTable = false);

}  // namespace zolt
