#include "programs/commands/row_notes.h"

#include <algorithm>
#include <map>
#include <set>
#include <stdexcept>

#include "client/columns.h"
#include "programs/commands/column_statistic.h"
#include "programs/commands/dates_in_texts.h"
#include "programs/commands/input_checks.h"
#include "programs/commands/messages.h"
#include "programs/commands/terminal.h"
#include "programs/commands/text_values.h"
#include "programs/commands/words.h"
#include "row_language/checks/constants.h"
#include "row_language/checks/nearest_name.h"
#include "row_language/lexer.h"

namespace zolt {
namespace {

// A clause with parts of the text.
ParsedText ParseClause(const ParsedText& written, const Text& clause) {
  const SourceText& source = written.Source();
  return ParsedText({clause, Purpose::Clause, source.columns, source.encoding});
}

// Those of the rows that also meet such a clause.
Selection Among(const Selection& rows, const ParsedText& clause) {
  const Text where = WithNumbers(clause);
  return {rows.table, rows.where.empty() ? where : U'(' + where + U") and (" + rows.where + U')'};
}

Text IsAmong(const Text& column, const std::vector<Text>& texts) {
  Text list = column + U" in (";
  for (const Text& each : texts) list += programs::InQuotes(each) + U' ';
  return list + U')';
}

// Texts that may be meant by a typed one: with other capitals or blanks or, if no row has it, similar ones.
std::vector<Text> FindMeant(const Text& typed, bool isThere, std::vector<Text> others) {
  const Text nearest = isThere ? Text() : NearestName(typed, others);
  Text letters = programs::FoldCase(typed);
  std::erase(letters, U' ');
  std::erase_if(others, [&](Text each) {
    if (!isThere) return each != nearest && !MeansSame(typed, each);
    std::erase(each, U' ');
    return programs::FoldCase(each) != letters;
  });
  return others;
}

class NotePrinter {
 public:
  NotePrinter(const ServerAddress& itsServer, const ParsedText& itsText, bool itIsUpdate)
      : server(itsServer), text(itsText), isUpdate(itIsUpdate) {}

  // Prints what may not be meant in a condition for these rows. An update only changes those in `changed`.
  void Print(const ParsedText& condition, const Selection& rows, const Selection& changed) {
    std::vector<Note> notes;
    Text present;  // if all rows have the compared values, one scan tells it
    for (const Note& note : condition.FindNotes()) {
      notes.push_back(note);
      if (!note.column.empty()) CompareTexts(Among(rows, condition), note, notes);
      if (!note.missing.empty()) present += (present.empty() ? U"not " : U" and not ") + note.missing;
    }
    const bool hasGaps = !present.empty() && Count({rows.table}, present) < Count({rows.table});
    for (const Note& note : notes) {
      if (note.missing.empty() || hasGaps) Print(note, rows, changed, note.rows);
    }
  }
  // Prints a note if it is about some of the rows. Fails if an update changes those in `about`.
  void Print(const Note& note, const Selection& rows, const Selection& changed, const Text& about) {
    if (note.sentence.empty() || (!isUpdate && told.contains(note.sentence))) return;
    if (isProgram && !note.missing.empty() &&  // if price < 3 then ...; if missing(price) then ...
        std::ranges::includes(tested, ParseClause(text, note.missing).FindTestedForMissing()))
      return;
    const std::int64_t all = Count(rows, note.rows);
    if (all == 0 || (!note.unless.empty() && Count(rows, note.unless) > 0)) return;
    std::string sentence = WithoutControls(Encode(note.sentence));
    if (sentence.front() == '#')
      sentence.replace(0, 1, std::to_string(all) + " of the selected rows " + (all == 1 ? "has" : "have"));
    if (told.insert(note.sentence).second) PrintInfo(sentence);
    if (!isUpdate || Count(changed, about) == 0) return;
    std::string refusal = "Nothing was changed. To change the rows anyway, add --force.";
    if (!note.missing.empty())
      refusal += " To treat missing values, use " + Encode((isProgram ? U"if " : U"") + note.missing) + '.';
    throw std::runtime_error(refusal);
  }

 private:
  // Programs often have the same conditions in many places, so that each answer is kept.
  std::int64_t Count(const Selection& rows, const Text& clause = {}) {
    const Selection counted = clause.empty() ? rows : Among(rows, ParseClause(text, clause));
    const auto [known, isNew] = counts.try_emplace(counted.where);
    if (isNew) known->second = AskNumRows(server, counted);
    return known->second;
  }

  // Adds notes on typed texts for which other ones may be meant. If a condition selects nothing, any may be.
  void CompareTexts(const Selection& selected, const Note& typed, std::vector<Note>& notes) {
    constexpr std::size_t kShown = 5, kLongest = 60;
    std::set<std::string> first = ReadFirstTexts(server, selected.table, typed.column);
    if (typed.texts.empty()) {
      const std::string order = DescribeOrderOfTimes(first, Encode(typed.column));
      return notes.push_back({.sentence = Decode(order), .rows = typed.rows});
    }
    // Other spellings of keys, of which the condition selects some, are rare, and finding them takes long.
    if (first.size() == kFirstRows && Count(selected) > 0) return;
    const Text name = programs::NameLiteral(typed.column);
    const Text inAnyCase = programs::FoldCase(IsAmong(U"lower(" + name + U')', typed.texts));
    first.merge(ReadFirstTexts(server, selected.table, typed.column, Encode(inAnyCase)));
    std::vector<Text> others = Decode(std::vector(first.begin(), first.end()));
    std::erase_if(others, [&](const Text& each) { return std::ranges::count(typed.texts, each) > 0; });
    for (const Text& each : typed.texts) {
      const bool isThere = first.contains(Encode(each)),
                 isVain = !isThere && !others.empty() && Count(selected) == 0;
      std::vector<Text> meant = FindMeant(each, isThere, others);
      std::erase_if(meant, [&](const Text& other) {  // if branch = 'main' then branch = 'Main'
        const TextView all = text.Source().text;
        return all.find(programs::InQuotes(other)) != all.npos || all.find(U'"' + other + U'"') != all.npos;
      });
      if (meant.empty() && (!isVain || isProgram || &each != &typed.texts.front())) continue;
      Text sentence = isThere ? typed.column + U" also has"
                              : U"No row has " + typed.column + U" = " + programs::InQuotes(each) +
                                    (meant.empty() ? U". It has texts such as" : U". Did you mean");
      const std::vector<Text>& shown = meant.empty() ? others : meant;
      for (std::size_t i = 0; i < std::min(shown.size(), kShown); ++i)
        sentence += U' ' + shown[i].substr(0, kLongest) + U',';
      sentence.back() = isThere || meant.empty() ? U'.' : U'?';
      notes.push_back(
          {.sentence = sentence, .rows = isVain ? U"1" : IsAmong(name, meant) + U" and " + typed.rows});
    }
  }

  const ServerAddress& server;
  const ParsedText& text;
  const bool isUpdate, isProgram = text.Source().purpose != Purpose::Clause;
  const std::set<Text> tested = text.FindTestedForMissing();
  std::set<Text> told;
  std::map<Text, std::int64_t> counts;  // by condition
};

}  // namespace

void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                const ParsedText* update) try {
  NotePrinter printer(server, written, update != nullptr);
  const std::vector<ProgramChange> changes = (update ? *update : written).FindChanges();
  if (written.Source().purpose == Purpose::Clause) {
    Text all = U"0";
    for (const ProgramChange& each : changes) all += U" or " + each.changes;
    return printer.Print(written, {rows.table}, Among(rows, ParseClause(written, all)));
  }
  for (const ProgramChange& each : changes) {
    const Selection changed = Among(rows, ParseClause(written, each.changes));
    for (const Note& note : each.notes) printer.Print(note, {rows.table}, changed, U"1");
    printer.Print(ParseClause(written, each.condition), rows, changed);
  }
} catch (const RequestFailed&) {  // commands that only read work without notes
  if (update) throw;
}

void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where) {
  if (!where.empty()) PrintNotes(server, {table}, ReadInput(server, table, where, Purpose::Clause));
}

}  // namespace zolt
