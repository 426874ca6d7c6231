// Text mining. Errors are thrown as by Connection.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "actions/texts/wire.h"
#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

// Columns, lists of terms and parameters of a text analysis.
struct TextsRequest {
  Text texts;        // text column
  Text documents{};  // column that identifies the texts; empty: the texts themselves
  Text target{};
  std::vector<Text> carried{};  // columns to copy into the table of projections
  std::string synonyms{};       // names of tables
  std::string stopList{}, startList{};
  bool isCompressed = false;  // compresses the new tables except for projections
  // Further parameters, such as flags. Fields for the members above are filled in.
  TxtParseParms parameters{};
};

struct TextsReply {
  QJTable summary;
  std::map<std::uint32_t, std::string> tables;  // names of temporary tables, by their flags in the request
};

TextsReply AskTexts(const ServerAddress& server, const Selection& rows, const TextsRequest& query);

}  // namespace zolt
