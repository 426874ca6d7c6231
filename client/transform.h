// New columns made of old ones by a server. Failures are thrown, as by a connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/transform/wire.h"
#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

// The same phases for some columns.
struct ColumnPhases {
  Text name{};                        // in front of those of the columns; without one the server has some
  std::vector<Text> columns{};        // all numbers without any
  std::vector<Text> targets{};        // the last for all columns that are left
  std::vector<std::string> events{};  // of the targets
  // The rest as the record has it; what is named above is filled in.
  TransSpecRequest options = UsualOptions();

  static TransSpecRequest UsualOptions();  // without phases
};

struct TransformWish {
  std::vector<ColumnPhases> phases{};
  std::vector<Text> carried{};  // into the new table
  Text weight{};
  TransRequestParms parameters{};
};

struct TransformReply {
  std::vector<QJTable> tables;
  std::string made;  // the name of a temporary table, if one is wanted

  const QJTable& Table(TextView name) const;
};

TransformReply AskTransform(const ServerAddress& server, const Selection& rows, const TransformWish& wish);

}  // namespace zolt
