#include "programs/commands/text_values.h"

#include <algorithm>
#include <set>
#include <thread>

#include "client/columns.h"
#include "client/csv.h"
#include "client/groups.h"
#include "host/api/formats.h"
#include "host/api/missing.h"
#include "programs/commands/words.h"
#include "runtime/text/literals.h"
#include "runtime/text/strings.h"

namespace zolt {
namespace {

// True and false as people, R, Python and other programs write them, and the word for missing values in such
// columns.
constexpr std::pair<TextView, TextView> kTruths[] = {
    {U"TRUE", U"FALSE"}, {U"True", U"False"}, {U"true", U"false"}, {U"yes", U"no"},  {U"Yes", U"No"},
    {U"YES", U"NO"},     {U"Y", U"N"},        {U"y", U"n"},        {U"ja", U"nein"}, {U"Ja", U"Nein"}};
constexpr TextView kMissingWord = U"NA";

// Describes the texts of a column without numbers. `hasOthers` tells whether there are others than these.
template <typename HasOthers, typename HasBlanks>
TextValues DescribeWords(HasOthers hasOthers, HasBlanks hasBlanks) {
  if (!hasOthers({})) return {.areMissing = true};
  std::vector<TextView> known{kMissingWord};
  for (const auto& [yes, no] : kTruths) known.insert(known.end(), {yes, no});
  if (hasOthers(known) || !hasOthers({kMissingWord})) return {true};
  for (const auto& [yes, no] : kTruths) {
    if (hasOthers({yes, no, kMissingWord})) continue;
    const bool areMarks = !hasOthers({yes}) && hasBlanks();
    return {true, Text(yes), areMarks ? Text() : Text(no), areMarks};
  }
  return {true};
}

// Calls visit(text) for each field of a column in a file, until it returns false. Returns whether the file
// has the column.
template <typename Visit>
bool VisitTexts(const std::string& path, TextView name, Visit visit) {
  const auto threads = CreatePuddle(static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u)));
  CsvFile file(path, *threads);
  const auto isIt = [&](const CsvColumn& column) { return IsSameName(Decode(column.name), name); };
  const auto wanted = std::ranges::find_if(file.Columns(), isIt);
  if (wanted == file.Columns().end()) return false;
  if (wanted->isNumeric) wanted->ReadAsWritten();
  for (CsvColumn& column : file.Columns()) column.isIgnored = &column != &*wanted;
  const std::vector<std::size_t> offsets(file.Columns().size());
  for (const CsvFile::Chunk& chunk : file.Chunks()) {
    std::string texts(chunk.rows * wanted->width, ' ');
    file.Fill(chunk, offsets, wanted->width, reinterpret_cast<std::byte*>(texts.data()));
    for (std::size_t at = 0; at < texts.size(); at += wanted->width) {
      if (!visit(TrimBlanks(std::string_view(texts).substr(at, wanted->width)))) return true;
    }
  }
  return true;
}

TextValues ReadTexts(const std::string& path, TextView name) {
  std::set<Text> words;  // a few
  bool hasBlanks = false, hasNumbers = false;
  const bool isThere = VisitTexts(path, name, [&](std::string_view text) {
    hasBlanks |= text.empty();
    if (!text.empty() && words.size() <= 3) words.insert(Decode(text));
    return !(hasNumbers = TextToNumber(text).has_value());
  });
  if (!isThere || hasNumbers) return {};
  const auto hasOthers = [&](const std::vector<TextView>& known) {
    return std::ranges::any_of(words, [&](const Text& word) { return std::ranges::count(known, word) == 0; });
  };
  return DescribeWords(hasOthers, [&] { return hasBlanks; });
}

}  // namespace

TextsOfColumn TextsInTables(const ServerAddress& server, std::vector<std::string> tables) {
  return [&server, tables = std::move(tables)](const KnownColumn& column) -> TextValues {
    // In quotes, since names such as `in` are also keywords.
    const Text name = U'\'' + DupSingleQuote(column.name) + U"'n", isMissing = U"missing(" + name + U')';
    std::vector<std::string> having;
    std::ranges::copy_if(tables, std::back_inserter(having), [&](const std::string& table) {
      return FindColumn(AskColumnInfo(server, table), column.name) != nullptr;
    });
    const auto hasRows = [&](const Text& clause) {
      return std::ranges::any_of(having, [&](const std::string& table) {
        return AskNumRows(server, {table, clause}) > 0;
      });
    };
    if (hasRows(U"not missing(" + name + U" + 0)")) return {};
    const auto hasOthers = [&](const std::vector<TextView>& known) {
      Text clause = U"not " + isMissing;
      for (const TextView word : known) clause += U" and " + name + U" ~= '" + Text(word) + U'\'';
      return hasRows(clause);
    };
    TextValues texts = DescribeWords(hasOthers, [&] { return hasRows(isMissing); });
    if (texts.areWords && texts.yes.empty() && tables.size() == 1) {
      const auto found = AskDistinct(server, {tables.front(), {}}, std::vector{column.name}, {}, 2);
      texts.areMarks = found.at(0).columns.at(0).distinct == 1;
    }
    return texts;
  };
}

std::function<bool(const Text& clause)> HasRowsIn(const ServerAddress& server, const std::string& table) {
  return [&server, table](const Text& clause) { return AskNumRows(server, {table, clause}) > 0; };
}

TextsOfColumn TextsInFile(const std::string& path) {
  return [path](const KnownColumn& column) { return ReadTexts(path, column.name); };
}

bool AreTruthsInFile(const std::string& path, TextView column) {
  bool areTruths = true;
  VisitTexts(path, column, [&](std::string_view text) {
    const std::optional<double> value = IsMissingNumber(text) ? kMissing : TextToNumber(text);
    return areTruths = text.empty() || (value && (IsMissing(*value) || *value == 0 || *value == 1));
  });
  return areTruths;
}

}  // namespace zolt
