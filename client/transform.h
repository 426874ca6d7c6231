// Transformation of columns: imputation, outliers, functions and binning. Errors are thrown as by Connection.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "actions/transform/wire.h"
#include "client/selection.h"
#include "host/api/results.h"

namespace zolt {

// A sequence of transformations for some columns.
struct ColumnTransformation {
  Text name{};                        // prefix of the new column names; empty: chosen by the server
  std::vector<Text> columns{};        // empty: all numeric columns
  std::vector<Text> targets{};        // of each column; the last one is used for all remaining columns
  std::vector<std::string> events{};  // of the targets
  // Further options. Fields for the members above are filled in.
  TransSpecRequest options = UsualOptions();

  static TransSpecRequest UsualOptions();  // without transformations
};

// Transformations of columns, and the columns to copy into the new table.
struct TransformRequest {
  std::vector<ColumnTransformation> phases{};
  std::vector<Text> carried{};  // columns to copy into the new table
  Text weight{};
  TransRequestParms parameters{};
};

struct TransformReply {
  std::vector<QJTable> tables;
  std::string made;  // name of a temporary table, if requested

  const QJTable& Table(TextView name) const;
};

TransformReply AskTransform(const ServerAddress& server, const Selection& rows,
                            const TransformRequest& request);

}  // namespace zolt
