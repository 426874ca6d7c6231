/*
 * Writes the pieces that generated programs share: names, quoted values, formats, lengths and the
 * statements of computed columns. Some functions return strings for callers to build into
 * statements, the others add lines to the given ProgramText. Computed columns have to be added
 * before ReserveColumnNames, because from then on ProgramText renames unquoted words that equal a
 * reserved name, even within formulas.
 */
#include "score_code/program_parts.h"

#include <algorithm>

#include "host/api/language.h"
#include "request/body.h"
#include "runtime/process/clock.h"
#include "runtime/text/literals.h"
#include "tables/columns/computed.h"
#include "tables/table.h"

namespace zolt {

std::string NameInProgram(TextView name) { return ToUtf8(GenerateNLiteral(name)); }
// The quotes keep ProgramText from renaming the column: _x_ becomes '_x_'n, while the program's
// own _x_ turns into _x_own_ once that name is reserved.
std::string ColumnInProgram(TextView name) {
  const bool isLikeOwn = name.starts_with(U'_') && name.ends_with(U'_');
  return isLikeOwn ? QuoteInProgram(name) + 'n' : NameInProgram(name);
}
std::string CommentName(TextView name) { return CommentText(ToUtf8(name)); }
std::string QuoteInProgram(TextView value) { return '\'' + ToUtf8(DupSingleQuote(value)) + '\''; }

std::string FormatInProgram(const FormattedColumn& column) {
  const FormatRecord& format = column.format;
  const bool isText = column.column->type != qjVar::kNumeric;
  std::string name = format.name.empty() ? (isText ? "$" : "BEST") : ToUtf8(format.name);
  // Takes w if it is set, else width, and at least 1: the name COMMA with w = 10 and d = 2 gives
  // COMMA10.2.
  name += std::to_string(std::max(format.w > 0 ? format.w : format.width, 1)) + '.';
  return format.d > 0 ? name + std::to_string(format.d) : name;
}

void AddFormattedValue(ProgramText& text, const FormattedColumn& column, const std::string& name,
                       const std::string& target, const ProgramOptions& options, const std::string& skip) {
  const std::string format = FormatInProgram(column), value = "put(" + name + ',' + format + ')';
  text.Add(target + " = " + (options.keepsBlanks ? value : "left(trim(" + value + "))") + ';');
  // Only a format such as $8. for a column of length 8 shows the whole text. A longer text in a
  // new row is then cut to 8 and differs from its source, so `skip` runs. `skip` has to bring its
  // own semicolon.
  const bool isWhole = format == '$' + std::to_string(column.column->length) + '.';
  if (!options.isForNewRows || column.column->type == qjVar::kNumeric || !isWhole) return;
  text.Add("if " + target + " ne " + (options.keepsBlanks ? name : "left(" + name + ')') + " then do; " +
           skip + " end;");
}

std::string LengthInProgram(const RequestContext& ccx, std::size_t bytes, const ProgramOptions& options) {
  bytes = std::max(bytes, std::size_t{1});
  if (options.isForNewRows) bytes = CreateTranscoder(kUtf8)->RoomFor(bytes, *ccx.visible.table->encoding);
  return '$' + std::to_string(bytes);
}

// These are plain lines without comment marks, added even if comments are disabled, so the caller
// has to have opened a comment around them.
void AddOrigin(const RequestContext& ccx, ProgramText& text) {
  if (const auto date = FormatDateTime(qjzdttme(), 19)) text.Add("  Date              : " + *date);
  if (ccx.body.locale) text.Add("  Locale            : " + ToUtf8(ccx.body.locale->Name()));
}

// Clients omit the statements between the comments if a table already has the column.
void AddComputedColumns(const RequestContext& ccx, ProgramText& text) {
  const auto add = [&](const ComputedColumns* computed, std::size_t ruleLength, const auto& titleOf) {
    if (!computed) return;
    const std::string rule(ruleLength, '-');
    for (const Formula& formula : computed->formulas) {
      text.AddComment(rule);
      text.AddComment(titleOf(formula));
      const std::string program = ToUtf8(formula.program);
      // Without a final semicolon the next statement would run into the formula.
      text.Add(program + (program.ends_with(';') ? "" : ";"));
      text.AddComment(rule);
    }
  };
  add(ccx.visible.table->computed.get(), 43, [](const Formula& formula) {
    return "- Permanent Computed column " + NameInProgram(formula.names.front()) + " -";
  });
  add(ccx.visible.computed.get(), 42,
      [](const Formula&) { return "Temporary computed columns                "; });
  text.Add();
}

void ReserveColumnNames(const RequestContext& ccx, ProgramText& text) {
  for (const qjVar& column : ColumnsOf(ccx.visible)) text.ReserveName(column.name);
}

}  // namespace zolt
