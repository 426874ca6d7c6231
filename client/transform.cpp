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
  std::vector<TransSpecRequest> specs;
  Text texts;
  std::string bytes;
  for (const ColumnTransformation& phases : request.phases) {
    TransSpecRequest& spec = specs.emplace_back(phases.options);
    const Text targets = JoinNames(phases.targets), columns = JoinNames(phases.columns);
    const std::string events = connection.FromUtf8(phases.events);
    bytes += events;
    spec.nameLength = static_cast<std::int32_t>(phases.name.size());
    spec.nResponseVarNames = static_cast<std::int32_t>(phases.targets.size());
    spec.responseVarNamesLength = LengthOf(targets);
    spec.nTransVarNames = static_cast<std::int32_t>(phases.columns.size());
    spec.transVarNamesLength = LengthOf(columns);
    spec.nByteStrings = static_cast<std::int32_t>(phases.events.size());
    spec.byteStringsLength = static_cast<std::int32_t>(events.size());
    if (!phases.name.empty()) (texts += phases.name) += U'\0';
    (texts += targets) += columns;
  }
  const Text carried = JoinNames(request.carried);
  texts += carried;
  parameters.nTrans = static_cast<std::int32_t>(specs.size());
  parameters.nVarNames = static_cast<std::int32_t>(request.carried.size());
  parameters.varNamesLength = LengthOf(carried);
  FillColumn(parameters.weightName, request.weight);
  connection.Write(parameters);
  for (const TransSpecRequest& spec : specs) connection.Write(spec);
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
