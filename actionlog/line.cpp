#include "actionlog/line.h"

#include <unistd.h>

#include <algorithm>
#include <vector>

#include "request/action_codes.h"
#include "request/body.h"
#include "request/flags.h"
#include "request/log_items.h"
#include "runtime/process/clock.h"
#include "runtime/process/named_values.h"
#include "runtime/text/format.h"

namespace zolt {
namespace {

std::string TableName(const RequestContext& ccx) {
  constexpr std::string_view kEnding = ".ulbhdat";
  std::string name(ccx.header.TableName());
  const bool isFile = ccx.header.action == action::directZolt && !name.empty();
  if (isFile && name.find(kEnding) == std::string::npos) name += kEnding;
  return name;
}

Text Directions(const OrderBy& orderBy) {
  Text digits;
  for (const std::int8_t direction : orderBy.directions) {
    digits += direction >= 0 && direction <= 2 ? static_cast<QJChar>(U'0' + direction) : U'3';
    digits += U',';
  }
  return digits;
}

// The optional parts that any request can have.
void SaveCCXParamToZoltLog(LogItems& items, const RequestContext& ccx) {
  const RequestBody& body = ccx.body;
  items.Add("WhereClause=", TextView(ccx.visible.where));
  items.Add("OrderByVarnames=", body.orderBy.names);
  items.Add("SortOrder=", TextView(Directions(body.orderBy)));
  items.Add("OrderByAggregators=", body.orderBy.aggregators);
  if (!body.columns) return;
  items.Add("TempComputedColumnNames=", body.columns->names);
  items.Add("TempComputedColumnExpression=", TextView(body.columns->expression));
}

void AddHeader(LogItems& items, const RequestContext& ccx, const QJPLIM_ACTION& header) {
  const RequestBody& body = ccx.body;
  if (header.flags != flag::readByGeneral) items.Add("Flags=", header.flags);
  items.Add("Flags2=", header.flags2 & ~flag2::zoltClient);  // irrelevant for the log
  items.Add("GroupByFormatNames=", TextView(body.secondList));
  items.Add("GroupByVarNames=", TextView(body.groupNames));
  items.Add("Iparm0=", header.actionCount);
  items.Add("Iparm1=", header.subAction);
  if (header.value1 != 0) items.Add("Parm1=", header.value1);
  if (header.value2 != 0) items.Add("Parm2=", header.value2);
  items.Add("Limit=", header.resultLimit);
  items.Add("MergeBins=", header.mergeBins);
  items.Add("UserDefinedFormatXmlContents=", TextView(body.formatCatalog));
  items.Add("XVar=", FieldText(header.firstColumn));
  if (header.action != action::assess) items.Add("YVar=", FieldText(header.secondColumn));
  if (body.locale) items.Add("ServerLocale=", TextView(body.locale->Name()));
  if (body.tables) {
    items.Add("SecondaryTableNames=", body.tables->names);
    items.Add("formatNames=", TextView(body.tables->formatNames));
  }
  items.Add("timeout=", header.timeLimit);
}

// Formats a request with the given header and the parameters of its action.
Text GenerateZoltCmd(const RequestContext& ccx, TextView action, const QJPLIM_ACTION& header,
                     const Text& parameters) {
  const ZoltLogRecord& record = ccx.logRecord;
  const Transcoder& transcoder = ccx.instance.transcoder;
  LogItems first(transcoder), last(transcoder);
  first.Add("name=", std::string_view(TableName(ccx)));
  SaveCCXParamToZoltLog(first, ccx);
  AddHeader(first, ccx, header);
  last.Add("VarNames=", TextView(record.varNames));
  last.Add(header.action == action::distinctCount ? "VarFormatNames=" : "Formatnames=",
           TextView(record.formatNames));
  last.Add("comment=", std::string_view(ccx.body.comment));
  return U"action=" + Text(action) + first.Take() + parameters + last.Take();
}

Text Number(const std::vector<JournalLine>& lines) {
  Text messages;
  int number = 0;
  for (const JournalLine& line : lines) {
    messages +=
        qjzFormat("%d-%d:%s", {std::int64_t{++number}, static_cast<std::int64_t>(line.level), line.text});
  }
  return messages;
}

bool IsPartOfName(QJChar character) { return character == U'_' || IsInClass(character, character::alnum); }

// Every client that knows the name of a temporary table can use it, so names are masked, regardless of their
// case.
Text MaskTemporaryNames(TextView line) {
  constexpr TextView kBeginning = U"_T_";
  const auto isSame = [](QJChar a, QJChar b) { return FoldCase(a) == FoldCase(b); };
  Text masked;
  for (;;) {
    const auto* const at =
        std::search(line.begin(), line.end(), kBeginning.begin(), kBeginning.end(), isSame);
    masked.append(line.begin(), at);
    if (at == line.end()) return masked;
    const bool isWithinName = !masked.empty() && IsPartOfName(masked.back());
    masked.append(at, kBeginning.size());
    line = {at + kBeginning.size(), line.end()};
    if (isWithinName) continue;
    masked += U"XXXX";
    line = {std::ranges::find_if_not(line, IsPartOfName), line.end()};
  }
}

// Characters that would end the line or control a terminal.
bool IsControl(QJChar character) {
  return character < 0x20 || (character >= 0x7F && character < 0xA0) || character == 0x2028 ||
         character == 0x2029;
}

}  // namespace

LineMaker::LineMaker(const InstanceState& server, TextView serverName, std::uint16_t itsPort)
    : form(server.options.log.form),
      encoding(*CreateTranscoder(server.options.log.encoding)),
      name(serverName),
      user(Option(server.host, U"OSENV.USER")),
      machine(server.grid.ProcessorName()),
      port(itsPort) {}

std::string LineMaker::Make(const RequestContext& ccx, Status status, std::string_view actionName) const {
  // The client sends the data.
  if (ccx.header.action == action::forecast && !ccx.visible.table) actionName = "ForecastData";
  const Text action = actionName.empty() ? qjzFormat("UNKNOWN(ID=%d)", {std::int64_t{ccx.header.action}})
                                         : FromAscii(actionName);
  const bool isCommon = form == ActionLogOptions::Form::Common;
  Text line = isCommon ? CommonLine(ccx, status, action) : StandardLine(ccx, status, action);
  if (!ccx.instance.showTemporaryNames) line = MaskTemporaryNames(line);
  std::ranges::replace_if(line, IsControl, U' ');
  return encoding.Encode(line) + '\n';
}

Text LineMaker::StandardLine(const RequestContext& ccx, Status status, TextView action) const {
  const ZoltLogRecord& record = ccx.logRecord;
  const std::chrono::duration<double> runTime = std::chrono::steady_clock::now() - record.start;
  const std::string time = TimeText(std::time(nullptr));
  const Text received = GenerateZoltCmd(ccx, action, *record.header, record.received);
  const Text executed = GenerateZoltCmd(ccx, action, ccx.header, record.executed);
  const std::vector<JournalLine> messages = ccx.journal->Lines();
  // The message to the client contains the arguments that the text of the status may need.
  const bool isExplained = NeedsArguments(status) && !messages.empty();
  const Text explanation = isExplained ? messages.front().text : RenderMessage(status);
  const Text event = record.event.empty() ? Text() : U"EventMsg=" + record.event + U",";
  return qjzFormat(
      "ID=%lld,PID=%d,ULBTime=%12.2f,Time=%s,User=%s,Host=%s,ZOLTServer=%s,Port=%d,RawCmd=%s,ExeCmd=%s,"
      "JnlMsg=%s,%sStatusMsg=%s,RunTime=%12.2f",
      {ccx.id, std::int64_t{getpid()}, qjzdttme(), time, user, machine, name, std::int64_t{port}, received,
       executed, Number(messages), event, explanation, runTime.count()});
}

Text LineMaker::CommonLine(const RequestContext& ccx, Status status, TextView action) const {
  constexpr int kServed = 200, kFailed = 500;
  const Text table = ccx.instance.transcoder.Decode(TableName(ccx));
  return qjzFormat("- - %s [%s] \"GET /%s%s%s\" %d 0",
                   {user.empty() ? U"-" : user, TimeText(std::time(nullptr), "%d/%b/%Y:%H:%M:%S %z"), action,
                    table.empty() ? U"" : U"/", table, std::int64_t{status.Ok() ? kServed : kFailed}});
}

}  // namespace zolt
