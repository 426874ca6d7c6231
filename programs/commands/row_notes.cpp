#include "programs/commands/row_notes.h"

#include <algorithm>
#include <map>
#include <set>
#include <stdexcept>
#include <string>

#include "client/rows.h"
#include "client/statistics.h"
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

// Texts of the column in a note: those in the first rows and, also in later ones, the typed ones in any
// capitals. None if these are keys, of which the condition selects some: their other spellings are rare, and
// finding them takes long.
std::vector<Text> ReadTexts(const ServerAddress& server, const Selection& selected, const Note& typed) {
  const Text where =
      U"lower(" + programs::NameLiteral(typed.column) + U')' + programs::FoldCase(InList(typed.texts));
  std::set<std::string> texts = ReadFirstTexts(server, selected.table, typed.column);
  if (texts.size() == kFirstRows && AskNumRows(server, selected) > 0) return {};
  texts.merge(ReadFirstTexts(server, selected.table, typed.column, Encode(where)));
  return Decode(std::vector(texts.begin(), texts.end()));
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

// Adds notes on typed texts for which other ones may be meant. If nothing is selected, any may be.
void CompareTexts(const ServerAddress& server, const Selection& selected, const ParsedText& written,
                  const Note& typed, std::vector<Note>& notes) {
  constexpr std::size_t kShown = 5, kLongest = 60;
  const std::vector<Text> texts = ReadTexts(server, selected, typed);
  std::vector<Text> others = texts;
  std::erase_if(others, [&](const Text& text) {  // if branch = 'main' then branch = 'Main'
    return std::ranges::count(typed.texts, text) > 0 ||
           written.Source().text.find(programs::InQuotes(text)) != Text::npos;
  });
  for (const Text& text : typed.texts) {
    const bool isThere = std::ranges::count(texts, text) > 0,
               isVain = !isThere && !others.empty() && AskNumRows(server, selected) == 0;
    const std::vector<Text> meant = FindMeant(text, isThere, others), &shown = meant.empty() ? others : meant;
    if (meant.empty() && !isVain) continue;
    Text sentence = isThere ? typed.column + U" also has"
                            : U"No row has " + typed.column + U" = " + programs::InQuotes(text) +
                                  (meant.empty() ? U". It has texts such as" : U". Did you mean");
    for (std::size_t i = 0; i < std::min(shown.size(), kShown); ++i)
      sentence += (i > 0 ? U", " : U" ") + shown[i].substr(0, kLongest);
    const Text similar = programs::NameLiteral(typed.column) + InList(meant);
    notes.push_back({.sentence = sentence + (isThere || meant.empty() ? U'.' : U'?'),
                     .rows = isVain ? U"1" : similar + U" and " + typed.rows});
  }
}

class NotePrinter {
 public:
  NotePrinter(const ServerAddress& itsServer, const ParsedText& itsText, bool itIsUpdate)
      : server(itsServer), text(itsText), isUpdate(itIsUpdate) {}

  // Prints what may not be meant in a condition for these rows. An update only changes those in `changed`.
  void Print(const ParsedText& condition, const Selection& rows, const Selection& changed) {
    std::vector<Note> notes;
    for (const Note& note : condition.FindNotes())
      note.column.empty() ? notes.push_back(note) : CompareTexts(server, changed, text, note, notes);
    for (const Note& note : notes) Print(note, rows, changed, note.rows);
  }
  // Prints a note if it is about some of the rows. Fails if an update changes those in `about`.
  void Print(const Note& note, const Selection& rows, const Selection& changed, const Text& about) {
    const bool isProgram = text.Source().purpose != Purpose::Clause,
               isKnown = !note.missing.empty() && text.Source().text.find(note.missing) != Text::npos;
    if (isProgram && isKnown) return;  // if price < 3 then ...; if missing(price) then ...
    const std::int64_t all = Count(rows, note.unless) > 0 ? 0 : Count(rows, note.rows);
    if (all == 0) return;
    std::string sentence = WithoutControls(Encode(note.sentence));
    if (sentence.front() == '#')
      sentence.replace(0, 1, std::to_string(all) + " of the selected rows " + (all == 1 ? "has" : "have"));
    PrintInfo(sentence);
    if (isUpdate && Count(changed, about) > 0)
      throw std::runtime_error(
          "Nothing was changed. To change the rows anyway, add --force." +
          (note.missing.empty() ? "" : " To treat missing values, use " + Encode(note.missing) + '.'));
  }

 private:
  std::int64_t Count(const Selection& rows, const Text& clause) const {
    return clause.empty() ? 0 : AskNumRows(server, Among(rows, ParseClause(text, clause)));
  }

  const ServerAddress& server;
  const ParsedText& text;
  const bool isUpdate;
};

}  // namespace

void PrintNotes(const ServerAddress& server, const Selection& rows, const ParsedText& written,
                bool isUpdate) try {
  NotePrinter printer(server, written, isUpdate);
  printer.Print(written, {rows.table}, rows);
  for (const ProgramChange& each : written.FindChanges()) {
    const Text both = each.condition + U" and " + each.changes;
    const Selection changed = Among(rows, ParseClause(written, both));
    for (const Note& note : each.notes) printer.Print(note, {rows.table}, changed, U"1");
    printer.Print(ParseClause(written, each.condition), rows, changed);
  }
} catch (const RequestFailed&) {  // commands that only read work without notes
  if (isUpdate) throw;
}

void PrintNotes(const ServerAddress& server, const std::string& table, const std::string& where) {
  if (!where.empty()) PrintNotes(server, {table}, ReadInput(server, table, where, Purpose::Clause));
}

}  // namespace zolt
