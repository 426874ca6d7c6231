// What texts are about. Failures are thrown, as by a connection.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "actions/texts/wire.h"
#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

struct TextsQuestion {
  Text texts;        // the column that has them
  Text documents{};  // the one that names them; without, the texts do
  Text target{};
  std::vector<Text> carried{};  // columns that stand beside the projections
  std::string synonyms{};       // tables with such lists
  std::string stopList{}, startList{};
  bool isCompressed = false;  // the new tables but for projections
  // The rest as the record has it, such as flags; what is named above is filled in.
  TxtParseParms parameters{};
};

struct TextsReply {
  QJTable summary;
  std::map<std::uint32_t, std::string> tables;  // temporary ones, by their flags in the question
};

TextsReply AskTexts(const ServerAddress& server, const Selection& rows, const TextsQuestion& question);

}  // namespace zolt
