#include "programs/commands/row_notes.h"

#include <algorithm>
#include <map>
#include <set>
#include <stdexcept>
#include <string>

#include "client/rows.h"
#include "client/statistics.h"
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
  SourceText source = written.Source();
  source.text = clause;
  source.purpose = Purpose::Clause;
  return ParsedText(std::move(source));
}

// Those of the rows that also meet such a clause.
Selection Among(const Selection& rows, const ParsedText& clause) {
  const Text where = WithNumbers(clause);
  return {rows.table, rows.where.empty() ? where : U'(' + where + U") and (" + rows.where + U')'};
}

Text InList(const std::vector<Text>& texts) {
  Text list = U" in (";
  for (const Text& each : texts) list += programs::InQuotes(each) + U' ';
  return list + U')';
}

// The texts that may be meant by a typed one: those that only differ in capitals and blanks or, if no row has
// the typed one, similar ones.
std::vector<Text> FindMeant(const Text& typed, bool isThere, const std::vector<Text>& others) {
  const auto spell = [](TextView text) {
    Text letters = programs::FoldCase(text);
    std::erase(letters, U' ');
    return letters;
  };
  std::vector<Text> meant;
  for (const Text& each : others) {
    if (isThere ? spell(each) == spell(typed) : MeansSame(typed, each)) meant.push_back(each);
  }
  if (isThere || !meant.empty()) return meant;
  std::map<Text, Text> spellings;  // Harbour and HARBOUR are equally near
  for (const Text& each : others) spellings.emplace(spell(each), each);
  std::vector<Text> different;
  for (const auto& [letters, text] : spellings) different.push_back(text);
  const Text near = NearestName(typed, different);
  return near.empty() ? meant : std::vector{near};
}

class NotePrinter {
 public:
  NotePrinter(const ServerAddress& itsServer, const ParsedText& itsText, bool itIsUpdate)
      : server(itsServer),
        text(itsText),
        isProgram(itsText.Source().purpose != Purpose::Clause),
        isUpdate(itIsUpdate) {}

  // Prints what may not be meant in a condition for these rows. An update only changes those in `changed`.
  void Print(const ParsedText& condition, const Selection& rows, const Selection& changed) {
    std::vector<Note> notes;
    Text present;  // if all rows have the compared values, one scan tells it
    for (const Note& note : condition.FindNotes()) {
      note.column.empty() ? notes.push_back(note) : CompareTexts(Among(rows, condition), note, notes);
      if (!note.missing.empty()) present += (present.empty() ? U"not " : U" and not ") + note.missing;
    }
    const bool hasGaps = !present.empty() && Count({rows.table}, present) < Count({rows.table});
    for (const Note& note : notes) {
      if (note.missing.empty() || hasGaps) Print(note, rows, changed, note.rows);
    }
  }
  // Prints a note if it is about some of the rows. Fails if an update changes those in `about`.
  void Print(const Note& note, const Selection& rows, const Selection& changed, const Text& about) {
    if (note.rows.empty() || (!isUpdate && told.contains(note.sentence))) return;
    if (isProgram && !note.missing.empty() &&  // if price < 3 then ...; if missing(price) then ...
        std::ranges::includes(tested, ParseClause(text, note.missing).FindTestedForMissing()))
      return;
    const auto countDecided = [&](const Selection& among, const Text& clause) {
      return Count(among, note.decided.empty() ? clause : clause + U" and " + note.decided);
    };
    if (Count(rows, note.rows) == 0 || (!note.unless.empty() && Count(rows, note.unless) > 0)) return;
    const std::int64_t all = countDecided(rows, note.rows);
    if (all == 0) return;
    std::string sentence = WithoutControls(Encode(note.sentence));
    if (sentence.front() == '#')
      sentence.replace(0, 1, std::to_string(all) + " of the selected rows " + (all == 1 ? "has" : "have"));
    if (told.insert(note.sentence).second) PrintInfo(sentence);
    if (!isUpdate || countDecided(changed, about) == 0) return;
    std::string refusal = "Nothing was changed. To change the rows anyway, add --force.";
    if (!note.missing.empty())
      refusal += std::string(" To treat missing values, use ") + (isProgram ? "if " : "") +
                 Encode(note.missing) + '.';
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
  const std::set<std::string>& FirstTexts(const std::string& table, const Text& column, const Text& where) {
    const auto [known, isNew] = texts.try_emplace({column, where});
    if (isNew) known->second = ReadFirstTexts(server, table, column, Encode(where));
    return known->second;
  }

  // Texts of the column in a note: those in the first rows and, also in later ones, the typed ones in any
  // capitals. None if these are keys, of which the condition selects some: their other spellings are rare,
  // and finding them takes long.
  std::vector<Text> ReadTexts(const Selection& selected, const Note& typed) {
    std::set<std::string> found = FirstTexts(selected.table, typed.column, U"");
    if (found.size() == kFirstRows && Count(selected) > 0) return {};
    const Text name = programs::NameLiteral(typed.column);
    const Text where = U"lower(" + name + U')' + programs::FoldCase(InList(typed.texts));
    std::ranges::copy(FirstTexts(selected.table, typed.column, where), std::inserter(found, found.end()));
    return Decode(std::vector(found.begin(), found.end()));
  }

  // Adds notes on typed texts for which other ones may be meant. If a condition selects nothing, any may be.
  void CompareTexts(const Selection& selected, const Note& typed, std::vector<Note>& notes) {
    constexpr std::size_t kShown = 5, kLongest = 60;
    if (typed.texts.empty()) {
      const std::string order =
          DescribeOrderOfTimes(FirstTexts(selected.table, typed.column, U""), Encode(typed.column));
      if (!order.empty())
        notes.push_back({.sentence = Decode(order), .rows = U"1", .decided = typed.decided});
      return;
    }
    const std::vector<Text> known = ReadTexts(selected, typed);
    std::vector<Text> others = known;
    std::erase_if(others, [&](const Text& each) { return std::ranges::count(typed.texts, each) > 0; });
    for (const Text& each : typed.texts) {
      const bool isThere = std::ranges::count(known, each) > 0,
                 isVain = !isThere && !others.empty() && Count(selected) == 0;
      std::vector<Text> meant = FindMeant(each, isThere, others);
      std::erase_if(meant, [&](const Text& other) {  // if branch = 'main' then branch = 'Main'
        const TextView all = text.Source().text;
        return all.find(programs::InQuotes(other)) != all.npos || all.find(U'"' + other + U'"') != all.npos;
      });
      const bool isFirst = &each == &typed.texts.front();  // one example is enough
      if (meant.empty() && (!isVain || isProgram || !isFirst)) continue;
      Text sentence = isThere ? typed.column + U" also has"
                              : U"No row has " + typed.column + U" = " + programs::InQuotes(each) +
                                    (meant.empty() ? U". It has texts such as" : U". Did you mean");
      const std::vector<Text>& shown = meant.empty() ? others : meant;
      for (std::size_t i = 0; i < std::min(shown.size(), kShown); ++i)
        sentence += (i > 0 ? U", " : U" ") + shown[i].substr(0, kLongest);
      Note& note = notes.emplace_back(
          Note{.sentence = sentence + (isThere || meant.empty() ? U'.' : U'?'), .rows = U"1"});
      if (isVain) continue;
      note.rows = programs::NameLiteral(typed.column) + InList(meant);
      note.decided = typed.decided;
    }
  }

  const ServerAddress& server;
  const ParsedText& text;
  const bool isProgram, isUpdate;
  const std::set<Text> tested = text.FindTestedForMissing();
  std::set<Text> told;
  std::map<Text, std::int64_t> counts;                           // by condition
  std::map<std::pair<Text, Text>, std::set<std::string>> texts;  // by column and condition
};

}  // namespace

void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                const ParsedText* update) try {
  NotePrinter printer(server, written, update != nullptr);
  Text all = update ? U"0" : U"1";
  for (const ProgramChange& each : update ? update->FindChanges() : std::vector<ProgramChange>())
    all += U" or " + each.changes;
  printer.Print(written, {rows.table}, Among(rows, ParseClause(written, all)));
  for (const ProgramChange& each : written.FindChanges()) {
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
