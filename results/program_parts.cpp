#include "results/program_parts.h"

#include <algorithm>

#include "request/body.h"
#include "runtime/process/clock.h"
#include "runtime/text/literals.h"
#include "tables/columns/computed.h"
#include "tables/table.h"

namespace zolt {

std::string InProgram(TextView text) { return CreateTranscoder(kUtf8)->Encode(text); }
std::string NameInProgram(TextView name) { return InProgram(GenerateNLiteral(name)); }
std::string CommentName(TextView name) { return CommentText(InProgram(name)); }
std::string QuoteInProgram(TextView value) { return '\'' + InProgram(DupSingleQuote(value)) + '\''; }

std::string FormatInProgram(const FormattedColumn& column) {
  const FormatRecord& format = column.format;
  const bool isText = column.column->type != qjVar::kNumeric;
  std::string name = format.name.empty() ? (isText ? "$" : "BEST") : InProgram(format.name);
  name += std::to_string(std::max(format.w > 0 ? format.w : format.width, 1)) + '.';
  return format.d > 0 ? name + std::to_string(format.d) : name;
}

void AddOrigin(const RequestContext& ccx, ProgramText& text) {
  if (const auto date = FormatDateTime(qjzdttme(), 19)) text.Add("  Date              : " + *date);
  if (ccx.body.locale) text.Add("  Locale            : " + InProgram(ccx.body.locale->Name()));
}

void AddComputedColumns(const RequestContext& ccx, ProgramText& text) {
  for (const ComputedColumns* const computed : {ccx.work.table->computed.get(), ccx.work.computed.get()}) {
    if (!computed) continue;
    for (const Formula& formula : computed->formulas) {
      std::string names;
      for (const Text& name : formula.names) (names += ' ') += InProgram(name);
      text.AddComments({"Computed:" + names});
      const std::string program = InProgram(formula.program);
      text.Add(program + (program.ends_with(';') ? "" : ";"));
    }
  }
  text.Add();
}

}  // namespace zolt
