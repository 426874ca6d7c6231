/*
 * Writes the parts that programs share: names and values as they stand in code, formats, the
 * origin and the formulas of computed columns. The first functions return text for the caller to
 * place, the others add lines to the program.
 */
#include "results/program_parts.h"

#include <algorithm>

#include "request/body.h"
#include "runtime/process/clock.h"
#include "runtime/text/literals.h"
#include "tables/columns/computed.h"
#include "tables/table.h"

namespace zolt {

std::string NameInProgram(TextView name) { return ToUtf8(GenerateNLiteral(name)); }
std::string CommentName(TextView name) { return CommentText(ToUtf8(name)); }
// Quotes within the value are doubled so that they don't end it: O'Neil becomes 'O''Neil'.
std::string QuoteInProgram(TextView value) { return '\'' + ToUtf8(DupSingleQuote(value)) + '\''; }

std::string FormatInProgram(const FormattedColumn& column) {
  const FormatRecord& format = column.format;
  const bool isText = column.column->type != qjVar::kNumeric;
  std::string name = format.name.empty() ? (isText ? "$" : "BEST") : ToUtf8(format.name);
  // The width in use counts if it's positive, otherwise the other one, but at least 1. A nameless
  // numeric format with w = 8 and d = 2 gives BEST8.2.
  name += std::to_string(std::max(format.w > 0 ? format.w : format.width, 1)) + '.';
  return format.d > 0 ? name + std::to_string(format.d) : name;
}

void AddOrigin(const RequestContext& ccx, ProgramText& text) {
  if (const auto date = FormatDateTime(qjzdttme(), 19)) text.Add("  Date              : " + *date);
  if (ccx.body.locale) text.Add("  Locale            : " + ToUtf8(ccx.body.locale->Name()));
}

void AddComputedColumns(const RequestContext& ccx, ProgramText& text) {
  for (const ComputedColumns* const computed : {ccx.work.table->computed.get(), ccx.work.computed.get()}) {
    if (!computed) continue;
    for (const Formula& formula : computed->formulas) {
      std::string names;
      for (const Text& name : formula.names) (names += ' ') += ToUtf8(name);
      text.AddComments({"Computed:" + names});
      const std::string program = ToUtf8(formula.program);
      // Without a semicolon the formula would run into the next statement.
      text.Add(program + (program.ends_with(';') ? "" : ";"));
    }
  }
  text.Add();
}

}  // namespace zolt
