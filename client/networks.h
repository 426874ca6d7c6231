// Neural networks that a server trains. Failures are thrown, as by a connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/networks/wire.h"
#include "client/selection.h"
#include "host/api/missing.h"
#include "host/api/results.h"
#include "results/program_options.h"

namespace zolt {

struct NetworkWish {
  Text target{};                // none: the outputs are to be as the inputs
  std::vector<Text> inputs{};   // all other columns without any
  std::vector<Text> formats{};  // of the inputs
  std::vector<Text> nominal{};  // numbers whose values are levels
  std::vector<Text> carried{};  // columns that scored rows keep
  Text weight{};
  std::string model{};  // a network that the server has kept as a table
  // Of each hidden layer; activations and combinations as codes, 0 for the usual ones.
  std::vector<std::int32_t> units{}, activations{}, combinations{};
  // Or of single hidden nodes, with connections of their own.
  std::vector<std::int32_t> ownActivations{}, ownCombinations{}, from{}, to{};
  // The rest as the record has it, such as flags; what is named above is filled in.
  ANNParms parameters = UsualParameters();
  std::optional<QJPLIM_CODEGEN_PARMS> scoreCode{};  // wanted as a program, too

  static ANNParms UsualParameters();
};

struct NetworkReply {
  std::vector<QJTable> tables;
  std::string made;  // the networks or the scored rows, when they are wanted as a table

  const QJTable* Find(TextView name) const;
};

NetworkReply AskNetwork(const ServerAddress& server, const Selection& rows, const NetworkWish& wish,
                        bool asTable = false);

}  // namespace zolt
