#include "client/transform.h"

#include <algorithm>
#include <stdexcept>

#include "client/column_field.h"
#include "client/results.h"
#include "host/api/missing.h"
#include "request/action_codes.h"
#include "request/flags.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// The length of a list doesn't include its last NUL.
std::int32_t LengthOf(const Text& names) {
  return names.empty() ? 0 : static_cast<std::int32_t>(names.size()) - 1;
}

}  // namespace

TransSpecRequest ColumnTransformation::UsualOptions() {
  TransSpecRequest options{};
  options.outlierScaleConst = options.funcScaleFactor = kMissing;
  options.funcLocLowPerc = options.funcLocUppPerc = kMissing;
  return options;
}

const QJTable& TransformReply::Table(TextView name) const { return TableNamed(tables, name); }

TransformReply AskTransform(const ServerAddress& server, const Selection& rows,
                            const TransformRequest& request) {
  TransRequestParms parameters = request.parameters;
  Connection connection(server);
  Ask(connection, action::transform, parameters.scoreTable ? AsTable(rows) : rows);
  std::vector<TransSpecRequest> records;
  Text texts;
  std::string bytes;
  for (const ColumnTransformation& transformation : request.phases) {
    TransSpecRequest& record = records.emplace_back(transformation.options);
    const Text targets = JoinNames(transformation.targets), columns = JoinNames(transformation.columns);
    const std::string events = connection.FromUtf8(transformation.events);
    bytes += events;
    record.nameLength = static_cast<std::int32_t>(transformation.name.size());
    record.nResponseVarNames = static_cast<std::int32_t>(transformation.targets.size());
    record.responseVarNamesLength = LengthOf(targets);
    record.nTransVarNames = static_cast<std::int32_t>(transformation.columns.size());
    record.transVarNamesLength = LengthOf(columns);
    record.nByteStrings = static_cast<std::int32_t>(transformation.events.size());
    record.byteStringsLength = static_cast<std::int32_t>(events.size());
    if (!transformation.name.empty()) (texts += transformation.name) += U'\0';
    (texts += targets) += columns;
  }
  const Text carried = JoinNames(request.carried);
  texts += carried;
  parameters.nTrans = static_cast<std::int32_t>(records.size());
  parameters.nVarNames = static_cast<std::int32_t>(request.carried.size());
  parameters.varNamesLength = LengthOf(carried);
  FillColumn(parameters.weightName, request.weight);
  connection.Write(parameters);
  for (const TransSpecRequest& record : records) connection.Write(record);
  const bool hasTexts = !texts.empty() || !bytes.empty();
  connection.Write(std::int32_t{hasTexts});
  if (hasTexts) {
    tParmsBuf pools{};
    pools.nChars = static_cast<std::int32_t>(texts.size());
    pools.nBytes = static_cast<std::int32_t>(bytes.size());
    connection.Write(pools);
    connection.WriteText(texts);
    connection.Write(std::as_bytes(std::span(bytes)));
  }
  connection.Expect();
  return {ReadTableSet(connection), ReadTableName(connection)};
}

}  // namespace zolt
