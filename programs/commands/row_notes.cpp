#include "programs/commands/row_notes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <stdexcept>

#include "client/changes.h"
#include "client/columns.h"
#include "client/derived.h"
#include "client/rows.h"
#include "client/statistics.h"
#include "programs/commands/date_columns.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/scoped_table.h"
#include "programs/commands/terminal.h"
#include "programs/commands/words.h"
#include "row_language/lexer.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// Adds the condition of the selected rows to another one.
Text And(const Text& where) { return where.empty() ? U"" : U" and (" + where + U')'; }

// The server needs numbers instead of dates, people don't.
ParsedText ForServer(const ParsedText& written) {
  SourceText source = written.Source();
  source.text = DateColumns::WithNumbers(written);
  return ParsedText(std::move(source));
}
// The same for a clause with parts of a text.
Text ForServer(const ParsedText& written, const Text& clause) {
  if (clause.empty() || written.FindDates().empty()) return clause;
  SourceText source = written.Source();
  source.text = clause;
  source.purpose = Purpose::Clause;
  return DateColumns::WithNumbers(ParsedText(std::move(source)));
}

// The number of rows that meet each of these conditions of a source, by one request at most: all rows meet
// empty ones.
std::vector<std::int64_t> CountRows(const ServerAddress& server, const std::string& table,
                                    const SourceText& source, const std::vector<Text>& conditions) {
  std::vector<std::int64_t> counts(conditions.size(), 1);
  std::map<Text, std::int64_t> known;
  for (const Text& condition : conditions) {
    if (!condition.empty()) known.emplace(condition, 0);
  }
  if (known.size() == 1) known.begin()->second = AskNumRows(server, {table, known.begin()->first});
  if (known.size() > 1) {
    Selection rows{table};
    for (const auto& [condition, count] : known) {
      rows.columns.push_back(source.OwnPrefix() + U"rows_" + FromAscii(std::to_string(rows.columns.size())));
      rows.program += rows.columns.back() + U" = " + condition + U"; ";
    }
    auto next = known.begin();
    for (const QJPLIM_VARINFO& each : AskSummary(server, rows, rows.columns))
      next++->second = each.n > 0 ? static_cast<std::int64_t>(each.sum) : 0;
  }
  for (std::size_t i = 0; i < conditions.size(); ++i) {
    if (!conditions[i].empty()) counts[i] = known.at(conditions[i]);
  }
  return counts;
}

std::vector<Note> FindNotes(const ParsedText& written, UseOfRows use) {
  std::vector<Note> notes = written.FindNotes();
  const Note::Commands most = use == UseOfRows::Count    ? Note::WhenCounting
                              : use >= UseOfRows::Change ? Note::Always
                                                         : Note::WhenReading;
  std::erase_if(notes, [&](const Note& note) { return note.told > most; });
  return notes;
}

// Notes with the number of rows to which they apply.
class CountedNotes {
 public:
  CountedNotes(const ServerAddress& itsServer, const Selection& itsRows, const ParsedText& written,
               UseOfRows use)
      : server(itsServer), rows(itsRows), found(ForServer(written).FindRowNotes()) {
    std::vector<Text> conditions;
    std::vector<Note> notes = FindNotes(written, use);
    // Programs only run for the selected rows.
    const Text selected = written.Source().purpose == Purpose::Clause ? Text() : And(rows.where);
    for (const Note& note : notes) {
      const Text clause = ForServer(written, note.rows);
      conditions.push_back(
          clause.empty() || selected.empty() || note.isAbsent ? clause : U'(' + clause + U')' + selected);
    }
    if (found.program.empty()) {
      for (const RowNotes::Note& note : found.notes) conditions.push_back(note.rows + And(rows.where));
    }
    // The same request then counts the rows for the command.
    const bool isForCommand = use == UseOfRows::Count && server.snapshot && !conditions.empty();
    if (isForCommand) conditions.push_back(rows.where);
    counts = CountRows(server, rows.table, written.Source(), conditions);
    if (isForCommand) {
      server.snapshot->counts[{rows.table, rows.where}] = counts.back();
      counts.pop_back();
    }
    auto count = counts.begin();
    std::erase_if(notes, [&](const Note& note) { return (*count++ > 0) == note.isAbsent; });
    counts.erase(counts.begin(), count);
    TakeGeneral(std::move(notes), written);
    if (found.notes.empty()) return;
    if (!found.program.empty()) {
      rows.program = found.program;
      for (const RowNotes::Note& note : found.notes) rows.columns.push_back(note.rows);
      Count(written.Source().linked.empty());
    }
    TakeNames(written);
  }

  const Text& Certain() const { return found.certain; }
  const std::vector<Note>& General() const { return general; }
  // Calls `take` with each note that applies, and the number of rows.
  template <typename Take>
  void ForEach(Take take) const {
    for (std::size_t i = 0; i < counts.size(); ++i) {
      if (counts[i] > 0) take(found.notes[i], counts[i]);
    }
  }

  bool Has(RowNotes::Kind kind) const {
    bool isFound = false;
    ForEach([&](const RowNotes::Note& note, std::int64_t) { isFound |= note.kind == kind; });
    return isFound;
  }

  // A column that would lose values without being cleared by the program. Empty if there is none.
  Text FindLoss() const {
    for (const auto& [column, newValue, isMeant] : found.changes) {
      Selection lost = rows;
      lost.columns = {newValue, isMeant};
      lost.where = U"not " + isMeant + U" and missing(" + newValue + U") and not missing(" +
                   GenerateNLiteral(column) + U')' + And(rows.where);
      if (AskNumRows(server, lost) > 0) return column;
    }
    return {};
  }

  // Whether the condition is only about columns, and leaves out the rows without a result. Other branches of
  // the program may have a result there.
  bool CanSelectBy(const Text& condition) const {
    if (found.hasBranches) return false;
    try {
      return AskNumRows(server, {rows.table, condition + And(rows.where)}) <
             AskNumRows(server, {rows.table, rows.where});
    } catch (const RequestFailed&) {
      return false;
    }
  }

 private:
  // Leaves out those to which their further clauses don't apply.
  void TakeGeneral(std::vector<Note> notes, const ParsedText& written) {
    std::vector<Text> conditions;
    for (const Note& note : notes)
      conditions.insert(conditions.end(),
                        {ForServer(written, note.others), ForServer(written, note.without)});
    const std::vector<std::int64_t> more = CountRows(server, rows.table, written.Source(), conditions);
    for (std::size_t i = 0; i < notes.size(); ++i) {
      const bool isIt = more[2 * i] > 0 && (notes[i].without.empty() || more[2 * i + 1] == 0),
                 isKnown = std::ranges::find(general, notes[i].sentence, &Note::sentence) != general.end();
      if (isIt && !isKnown) general.push_back(std::move(notes[i]));
    }
  }

  // Without the numbers and conversions of dates, such as `day` instead of day * 86400.
  void TakeNames(const ParsedText& written) {
    const RowNotes its = written.FindRowNotes();
    found.certain = its.certain;
    std::map<RowNotes::Kind, std::vector<Text>> shown, asked;
    for (const RowNotes::Note& each : its.notes) shown[each.kind].push_back(each.value);
    for (const RowNotes::Note& each : found.notes) asked[each.kind].push_back(each.value);
    for (RowNotes::Note& note : found.notes) {
      const std::vector<Text>&names = shown[note.kind], &values = asked[note.kind];
      if (written.Source().text.find(note.value) != Text::npos) continue;
      Text same;
      if (names.size() == values.size())  // in the same order
        same = names[static_cast<std::size_t>(std::ranges::find(values, note.value) - values.begin())];
      for (const Text& name : names) {
        const bool isIt = names.size() != values.size() && note.value.starts_with(name);
        if (isIt && name.size() > same.size()) same = name;  // not `day` for day - 7
      }
      if (!same.empty()) note.value = same;
    }
  }

  void Count(bool isAlone) {
    const std::vector<Text>& variables = rows.columns;
    std::vector<QJPLIM_VARINFO> sums;
    try {
      if (isAlone) sums = AskSummary(server, rows, variables);
    } catch (const RequestFailed&) {  // on a grid, only new tables can have values of previous rows
    }
    if (sums.empty()) {
      const Selection all{.table = rows.table, .where = rows.where, .furtherTables = rows.furtherTables};
      const ScopedTable made(server, AskScoredTable(server, {all, rows.program, {}, variables}));
      sums = AskSummary(server, {made.Name()}, variables);
    }
    for (std::size_t i = 0; i < sums.size(); ++i) {
      const double n = static_cast<double>(sums[i].n), sum = n > 0 ? sums[i].sum : 0;
      const bool isOfAll = found.notes[i].kind == RowNotes::FindsNothing;
      counts.push_back(static_cast<std::int64_t>(isOfAll ? (sum == 0 ? n : 0) : sum));
    }
  }

  const ServerAddress& server;
  Selection rows;
  std::vector<Note> general;  // without a number
  RowNotes found;
  std::vector<std::int64_t> counts;
};

// Names as they are, and calculations in quotes.
std::string Shown(const Text& value) {
  using programs::Token;
  const programs::Lexer lexer(value);
  const Token& first = lexer.Current();
  const bool isName =
      (first.kind == Token::Name || first.kind == Token::QuotedName) && lexer.Peek().kind == Token::End;
  return WithoutControls(isName ? Encode(first.text) : '"' + Encode(value) + '"');
}

std::string Describe(const RowNotes::Note& note, std::int64_t count) {
  const std::string some = std::to_string(count) + " of the selected rows", value = Shown(note.value);
  switch (note.kind) {
    case RowNotes::Decides:
    case RowNotes::Misleads:
      return some + (count == 1 ? " has" : " have") + " no value in " + value +
             ": missing values are less than all others.";
    case RowNotes::HasNoResult:
    case RowNotes::Clears: return value + " has no result in " + some + '.';
    case RowNotes::IsText: return value + " isn't a number in " + some + '.';
    case RowNotes::LosesDigits:
      return "In computed columns, numbers with more than 12 digits become texts such as 1.2345679E12. To "
             "keep all digits, write: left(put(" +
             WithoutControls(Encode(note.value)) + ", BEST22.15))";
    case RowNotes::IsTooLong:
      return "Values of " + value + " are too long for the length that the program declares, in " + some +
             ". Declare a larger one, or shorten them with substr().";
    case RowNotes::FindsNothing: return WithoutControls(Encode(note.value));
  }
  return "";
}

void RefuseLosses(const CountedNotes& notes) {
  notes.ForEach([](const RowNotes::Note& note, std::int64_t count) {
    if (note.kind == RowNotes::IsTooLong) throw std::runtime_error(Describe(note, count));
    if (note.kind == RowNotes::Misleads)
      throw std::runtime_error(Describe(note, count) +
                               " Nothing was changed. To leave such rows out, add to the "
                               "condition: not missing(" +
                               WithoutControls(Encode(note.value)) + ')');
  });
  const Text column = notes.Has(RowNotes::Clears) ? notes.FindLoss() : Text();
  if (column.empty()) return;
  std::string found;
  Text condition;
  const bool areTexts = notes.Has(RowNotes::IsText);
  notes.ForEach([&](const RowNotes::Note& note, std::int64_t count) {
    if (note.kind != (areTexts ? RowNotes::IsText : RowNotes::Clears)) return;
    found += Describe(note, count) + ' ';
    condition += (condition.empty() ? U"not missing(" : U" and not missing(") + note.value + U')';
  });
  found += '"' + WithoutControls(Encode(column)) + "\" would lose its value there. Nothing was changed.";
  if (!areTexts && notes.CanSelectBy(condition)) {
    found += " To leave such rows unchanged, add to the condition: " + WithoutControls(Encode(condition));
  }
  throw std::runtime_error(found);
}

// Refuses the command by the first of these notes that asks for that, or prints them. Nearly all changes can
// be made by a column that chooses the rows.
void TellGeneral(const std::vector<Note>& notes, UseOfRows use, const std::string& table,
                 const SourceText& written) {
  const bool isClause = written.purpose == Purpose::Clause;
  if (written.purpose == Purpose::Update) use = UseOfRows::Change;
  const Note::Refusal least = use == UseOfRows::Purge    ? Note::OfPurges
                              : use == UseOfRows::Change ? Note::OfChanges
                                                         : Note::OfAll;
  const auto first = std::ranges::find_if(notes, [&](const Note& note) { return note.refusal >= least; });
  if (first == notes.end()) {
    for (const Note& note : notes) PrintInfo(WithoutControls(Encode(note.sentence)));
    return;
  }
  std::string refused = WithoutControls(Encode(first->sentence));
  if (use == UseOfRows::Load) return PrintInfo(refused);
  if (use >= UseOfRows::Delete) refused += "\nNothing was changed.";
  if (use >= UseOfRows::Change && first->refusal < Note::OfAll) {
    const std::string columns = "zolt columns " + ForShell(table) + ' ';
    refused += isClause
                   ? " If this is intended, choose the rows by a column: " + columns +
                         ForShell("chosen = " + Encode(written.text)) + ", and write: --where 'chosen = 1'"
                   : " If this is intended, compute the condition or value in a column first, and use "
                     "that: " +
                         columns + "'new = ...'";
  }
  throw std::runtime_error(refused);
}

// Refuses a change of rows that are only selected because a calculation has no result, or to purge rows that
// are selected because any value is missing: they can't be restored.
void RefuseUndecided(const ServerAddress& server, const Selection& rows, const CountedNotes& notes,
                     const ParsedText& written, UseOfRows use) {
  bool isRefused = false;
  std::string found;
  Text none, any;
  notes.ForEach([&](const RowNotes::Note& note, std::int64_t count) {
    isRefused |=
        use == UseOfRows::Purge ||
        (!note.failed.empty() && AskNumRows(server, {rows.table, note.failed + And(rows.where)}) > 0);
    found += Describe(note, count) + '\n';
    const Text isMissing = U"missing(" + note.value + U')';
    none += U" and not " + isMissing;
    any += (any.empty() ? U"" : U" or ") + isMissing;
  });
  if (!isRefused) return;
  const Text clause = U'(' + written.Source().text + U')', &certain = notes.Certain();
  throw std::runtime_error(
      found + "Nothing was changed. To keep such rows, write: --where " +
      ForShell(Encode(certain.empty() ? clause + none : certain)) + "\nTo select only them, write: --where " +
      ForShell(Encode(clause + (certain.empty() ? U" and (" + any + U')' : U" and not " + certain))));
}

}  // namespace

std::string SameForAll(bool truth) {
  return truth ? "The condition is true for all rows." : "The condition is false for all rows.";
}

void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                UseOfRows use) {
  if (written.Source().isGenerated) return;
  if (const std::optional<bool> truth = written.FindFixedTruth()) return PrintInfo(SameForAll(*truth));
  try {
    const CountedNotes notes(server, rows, written, use);
    TellGeneral(notes.General(), use, rows.table, written.Source());
    if (use >= UseOfRows::Change) RefuseUndecided(server, rows, notes, written, use);
    RefuseLosses(notes);
    notes.ForEach([](const RowNotes::Note& note, std::int64_t count) {
      if (note.kind != RowNotes::Clears) PrintInfo(Describe(note, count));
    });
  } catch (const RequestFailed&) {  // the command works without notes
    if (use == UseOfRows::Purge) throw;
  }
}

std::optional<std::int64_t> UpdateWithoutNotes(const ServerAddress& server, const Selection& rows,
                                               const ParsedText& written) {
  const bool hasNotes = written.Source().isGenerated || !FindNotes(written, UseOfRows::Change).empty();
  const Text program = hasNotes ? Text() : ForServer(written).FailWhereNoted();
  if (program.empty()) return {};
  const TableSnapshot before = server.snapshot ? *server.snapshot : TableSnapshot();
  try {
    return AskUpdate(server, rows, program);
  } catch (const RequestFailed&) {  // the notes or the program itself explain that
    if (server.snapshot) *server.snapshot = before;
    return {};
  }
}

void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where) {
  if (where.empty()) return;
  PrintNotes(server, {table}, ReadInput(server, table, where, Purpose::Clause), UseOfRows::Load);
}

}  // namespace zolt
