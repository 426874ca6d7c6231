#include "programs/commands/row_notes.h"

#include <algorithm>
#include <map>
#include <optional>
#include <regex>
#include <set>
#include <stdexcept>

#include "client/columns.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/dates_in_texts.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/scoped_table.h"
#include "programs/commands/terminal.h"
#include "programs/commands/text_values.h"
#include "programs/commands/words.h"
#include "row_language/checks/nearest_name.h"
#include "row_language/lexer.h"

namespace zolt {
namespace {

// A clause with parts of the text, as the server reads it.
Text ReadClause(const ParsedText& written, const Text& clause) {
  SourceText source = written.Source();
  source.text = clause;
  source.purpose = Purpose::Clause;
  return WithNumbers(ParsedText(std::move(source)));
}

// Selects those of the rows that also meet such a clause.
Text SelectAmong(const Selection& rows, const ParsedText& written, const Text& clause) {
  const Text where = ReadClause(written, clause);
  return rows.where.empty() ? where : U'(' + where + U") and (" + rows.where + U')';
}

// The number of these rows that such a clause selects. It may look up other tables.
std::int64_t CountRows(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                       const Text& clause) {
  const Text where = SelectAmong(rows, written, clause);
  if (written.Source().linked.empty()) return AskNumRows(server, {rows.table, where});
  const Selection all{.table = rows.table, .furtherTables = rows.furtherTables};
  const Text found = written.Source().OwnPrefix() + U"found";
  const ScopedTable made(server, AskScoredTable(server, {all, found + U" = " + where, {}, {found}}));
  return AskNumRows(server, {made.Name(), found});
}

// The numbers of rows that a program marks for its notes, by the variables.
std::map<Text, std::int64_t> CountMarked(const ServerAddress& server, const Selection& rows,
                                         const ParsedText& written, const std::vector<Note>& notes) {
  SourceText source = written.Source();
  source.text = written.MarkRows();
  source.purpose = Purpose::Program;
  std::vector<Text> variables;
  Selection all{.table = rows.table, .where = rows.where, .furtherTables = rows.furtherTables};
  for (const Note& note : notes) {
    if (!note.isMarked) continue;
    variables.push_back(note.rows);
    if (!note.any.empty()) all.where = SelectAmong(rows, written, note.any);  // which all of them have
  }
  const ScopedTable made(
      server, AskScoredTable(server, {all, WithNumbers(ParsedText(std::move(source))), {}, variables}));
  std::map<Text, std::int64_t> counts;
  for (const QJPLIM_VARINFO& each : AskSummary(server, {made.Name()}, variables))
    counts.emplace(variables[counts.size()], each.n);
  return counts;
}

// Names texts of a column without the one in the condition. For an excluded one, only those that mean the
// same or look like it, and nothing if there are none. If rows have it, only those with other capitals.
std::optional<std::string> DescribeTexts(const ServerAddress& server, const Selection& rows, const Note& note,
                                         TextView written, bool isThere, bool isLoosely) {
  constexpr std::size_t kShown = 5, kLongest = 30, kRead = 100;  // of the constant
  if (note.column.empty()) return "";
  static const std::regex kWord("[1-9A-Za-z][0-9A-Za-z]{0,20}");
  const std::string constant = Encode(note.constant.substr(0, kRead));
  const std::string value = "upper(" + Encode(GenerateNLiteral(note.column)) + ')';
  std::string where = "not (" + Encode(note.rows) + ')';  // later rows with the same words
  for (std::sregex_iterator word(constant.begin(), constant.end(), kWord), end; word != end; ++word)
    where += " and index(" + value + ", upper('" + word->str() + "')) > 0";
  if (isThere && !rows.where.empty()) where += " and (" + Encode(rows.where) + ')';
  const bool isExcluded = note.kind == Note::Excluded;
  std::set<std::string> found;
  if (!isThere) found = ReadFirstTexts(server, rows.table, note.column);
  if (isExcluded) found.merge(ReadFirstTexts(server, rows.table, note.column, where));
  std::vector<Text> texts = Decode(std::vector(found.begin(), found.end()));
  std::set<Text> typed;  // city <> 'bonn' and city <> 'Bonn'
  for (programs::Lexer lexer(written); lexer.Current().kind != programs::Token::End; lexer.Next()) {
    if (lexer.Current().kind == programs::Token::TextLiteral) typed.emplace(lexer.Current().text);
  }
  const auto isOther = [&](const Text& text) {
    const bool isSame = isThere
                            ? programs::FoldCase(text) == programs::FoldCase(note.constant)
                            : MeansSame(note.constant, text) || IsMistyped(note.constant, text, isLoosely) ||
                                  MeansValueOf(constant, Encode(text));
    return !isSame || typed.contains(text);
  };
  if (isExcluded) std::erase_if(texts, isOther);
  if (isExcluded && texts.empty()) return {};
  const Text near = !isExcluded                     ? NearestName(note.constant, texts)
                    : texts.size() == 1 && !isThere ? texts.front()
                                                    : Text();
  if (!near.empty()) return " Did you mean " + Encode(near) + '?';
  std::string listed;
  for (std::size_t i = 0; i < std::min(texts.size(), kShown) && texts[i].size() <= kLongest; ++i)
    listed += (i == 0 ? " It has texts such as " : ", ") + Encode(texts[i]);
  return listed.empty() ? "" : listed + '.';
}

// Tells that a comparison selects rows, or leaves out others, because texts don't sort as what they mean.
std::optional<std::string> DescribeComparison(const ServerAddress& server, const Selection& rows,
                                              const ParsedText& written, const Note& note) {
  const std::string column = Encode(note.column), constant = Encode(note.constant);
  if (constant.empty()) return DescribeOrder(server, rows.table, column, true);
  const auto read = [&](const Text& where) {
    if (!column.empty()) return ReadFirstTexts(server, rows.table, note.column, Encode(where));
    const Selection its{.table = rows.table, .where = where, .furtherTables = rows.furtherTables};
    return ReadFirstResults(server, its, ReadClause(written, note.sentence),
                            written.Source().OwnPrefix() + U"found");
  };
  const std::set<std::string> texts = read(U""), selected = read(note.rows.empty() ? rows.where : note.rows);
  const std::string text = FindMisplaced(texts, selected, constant, note.accepted, note.isHarmful);
  if (text.empty()) return {};
  const CsvColumnStatistics fields = ReadAsFields(texts);
  const bool areNumbers = fields.AreNumbers() && !fields.LoseZeros('.') && TextToNumber(constant);
  std::string advice;
  if (areNumbers)
    advice = " To compare numbers, write " + constant + " without quotes.";
  else if (!column.empty())
    advice = AdviseOrder(server, rows.table, column, texts);
  return column + " has texts, so " + std::min(text, constant) + " comes before " + std::max(text, constant) +
         '.' + advice;
}

// Names a text of the column that `load` reads as a number, unlike codes. Returns nothing if there is none.
std::optional<std::string> DescribeUnread(const ServerAddress& server, const std::string& table,
                                          const ParsedText& written, const Note& note) {
  const std::set<std::string> texts =
      ReadFirstTexts(server, table, note.column, Encode(ReadClause(written, note.rows)));
  const auto isNumber = [](const std::string& text) { return ReadAsFields({text}).AreMostlyNumbers(); };
  const auto found = std::ranges::find_if(texts, isNumber);
  if (found == texts.end()) return {};
  const std::string column = Encode(note.column),
                    told = column + " has texts such as " + *found + ", which aren't numbers here.";
  const bool isComputed =
      std::ranges::find(written.Source().columns, note.column, &KnownColumn::name)->isComputed;
  return isComputed ? told
                    : told + " To read them, load the table with --number " + ForShell(ForList(column)) + '.';
}

std::string Describe(const Note& note, std::int64_t count) {
  if (note.kind != Note::Missing && note.kind != Note::Unmet) return Encode(note.sentence);
  const programs::Lexer value(note.sentence);
  const bool isName = value.Peek().kind == programs::Token::End;  // calculations are shown in quotes
  return std::to_string(count) + " of the selected rows " + (count == 1 ? "has" : "have") + " no value in " +
         (isName ? Encode(value.Current().text) : '"' + Encode(note.sentence) + '"') +
         (note.kind == Note::Unmet ? ": missing values don't meet the condition."
                                   : ": missing values are less than all others.");
}

// Tells that a condition such as 1 = 1 is the same for all rows. Refuses to change all of them or none.
void TellTruth(bool truth, const std::string& table, UseOfRows use) {
  const std::string sentence = "The condition is " + std::string(truth ? "true" : "false") + " for all rows.";
  if (use <= UseOfRows::Read) return PrintInfo(sentence);
  std::string advice = " To change all rows, leave out --where.";
  if (use == UseOfRows::Delete) advice = " To delete all rows, write --all instead of the condition.";
  if (use == UseOfRows::Purge)
    advice = " To remove all rows, delete them first: zolt delete-rows " + ForShell(table) + " --all";
  throw std::runtime_error(sentence + " Nothing was changed." + (truth ? advice : ""));
}

[[noreturn]] void Refuse(const std::string& sentence, const Note& note, bool isOfClause, UseOfRows use) {
  std::string advice = "\nNothing was changed.";
  const auto write = [&](const char* why, Text text) {
    for (std::size_t at; (at = text.find(programs::kLineBreak)) != text.npos;) text.replace(at, 2, U"\n");
    if (text.empty()) return;
    advice +=
        why + std::string(", write: ") + (isOfClause ? "--where " + ForShell(Encode(text)) : Encode(text));
  };
  write(" To leave such rows out", note.without);
  write("\nTo change them, too", note.with);
  advice += note.without.empty() ? " " : "\n";
  advice += use == UseOfRows::Update ? "To change the rows anyway, add --force."
                                     : "To remove the rows anyway, delete them with delete-rows first.";
  throw std::runtime_error(sentence + advice);
}

}  // namespace

void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                UseOfRows use) {
  if (const std::optional<bool> truth = written.FindFixedTruth()) return TellTruth(*truth, rows.table, use);
  constexpr std::int64_t kMost = 20;  // times as many rows
  const std::vector<Note> notes = written.FindNotes();
  std::set<Text> told;  // columns, with one of several texts that their rows don't have
  std::map<Text, std::int64_t> marked;
  for (const Note& note : notes) {
    const bool isExcluded = note.kind == Note::Excluded,
               refuses =
                   note.isHarmful ? use >= UseOfRows::Purge : note.preventsPurges && use == UseOfRows::Purge,
               isOfChanges = note.isOfChanges || (isExcluded && note.isHarmful),
               isKnown = !note.isHarmful && !note.column.empty() && told.contains(note.column);
    // `load` has left out rows with this text, unless others mean the same.
    const bool isLeftOut = isExcluded && note.isHarmful && use == UseOfRows::Loaded;
    if (isLeftOut) told.insert(note.column);
    if ((isKnown || isOfChanges) && !isLeftOut && !refuses) continue;
    const bool isAbsent = isExcluded || note.kind == Note::NoRow,
               isOfClause = written.Source().purpose == Purpose::Clause;
    Selection counted = rows;
    const bool isOfTable = isAbsent || note.kind == Note::MostRows;
    if (isOfTable || (isOfClause && note.kind != Note::Missing)) counted.where.clear();
    try {
      if (note.selectsNone && AskNumRows(server, {rows.table, rows.where}) > 0) continue;
      if (!note.any.empty() && CountRows(server, counted, written, note.any) == 0) continue;
      if (note.isMarked && marked.empty()) marked = CountMarked(server, rows, written, notes);
      const std::int64_t count = note.rows.empty() ? 1
                                 : note.isMarked   ? marked.at(note.rows)
                                                   : CountRows(server, counted, written, note.rows);
      const bool isThere = isExcluded && refuses && count > 0;
      if ((count > 0) == isAbsent && !isThere) continue;
      if (note.kind == Note::MostRows && kMost * CountRows(server, counted, written, note.others) > count)
        continue;
      const std::optional<std::string> texts =
          note.kind == Note::Unread ? DescribeUnread(server, rows.table, written, note)
          : note.kind == Note::Order
              ? DescribeComparison(server, rows, written, note)
              : DescribeTexts(server, rows, note, written.Source().text, isThere, use == UseOfRows::Purge);
      if (!texts) continue;
      const std::string sentence = WithoutControls(
          (isThere ? Encode(note.column) + " is written with other capitals, too." : Describe(note, count)) +
          *texts);
      if (note.kind == Note::CutOff && use != UseOfRows::Loaded) throw std::runtime_error(sentence);
      if (refuses && AskNumRows(server, {rows.table, rows.where}) > 0)
        Refuse(sentence, note, isOfClause, use);
      PrintInfo(sentence);
      told.insert(note.column);
    } catch (const RequestFailed&) {  // commands that only read work without notes
      if (use >= UseOfRows::Purge) throw;
    }
  }
  // Nobody means to keep none, as after status <> 'canceled' beside cancelled. Deleted rows can be restored.
  if (use != UseOfRows::Purge) return;
  const std::int64_t all = AskNumRows(server, {rows.table, {}});
  if (all > 1 && AskNumRows(server, {rows.table, rows.where}) == all) TellTruth(true, rows.table, use);
}

void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where) {
  if (!where.empty())
    PrintNotes(server, {table}, ReadInput(server, table, where, Purpose::Clause), UseOfRows::Loaded);
}

}  // namespace zolt
