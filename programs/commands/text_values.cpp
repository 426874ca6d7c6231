#include "programs/commands/text_values.h"

#include <algorithm>

#include "client/columns.h"
#include "client/groups.h"
#include "runtime/text/literals.h"

namespace zolt {
namespace {

// True and false as people, R, Python and other programs write them, and the word for missing values in such
// columns.
constexpr std::pair<TextView, TextView> kTruths[] = {
    {U"TRUE", U"FALSE"}, {U"True", U"False"}, {U"true", U"false"}, {U"yes", U"no"},  {U"Yes", U"No"},
    {U"YES", U"NO"},     {U"Y", U"N"},        {U"y", U"n"},        {U"ja", U"nein"}, {U"Ja", U"Nein"}};
constexpr TextView kMissingWord = U"NA";

}  // namespace

HasRows HasRowsIn(const ServerAddress& server, const std::vector<std::string>& tables) {
  return [&server, tables](const Text& clause) {
    return std::ranges::any_of(tables, [&](const std::string& table) {
      try {
        return AskNumRows(server, {table, clause}) > 0;
      } catch (const RequestFailed& failure) {
        if (failure.reply.status != ZOLT_E_WHERE_UNKNOWN_VAR) throw;
        return false;  // another table has the column
      }
    });
  };
}

TextValues DescribeTexts(const KnownColumn& column, const HasRows& hasRows) {
  // In quotes, since names such as `in` are also keywords.
  const Text name = U'\'' + DupSingleQuote(column.name) + U"'n", isMissing = U"missing(" + name + U')';
  const auto hasOthers = [&](const std::vector<TextView>& known) {
    Text clause = U"not " + isMissing;
    for (const TextView word : known) clause += U" and " + name + U" ~= '" + Text(word) + U'\'';
    return hasRows(clause);
  };
  if (hasRows(U"not missing(" + name + U" + 0)")) return {};
  if (!hasOthers({})) return {.areMissing = true};
  std::vector<TextView> known{kMissingWord};
  for (const auto& [yes, no] : kTruths) known.insert(known.end(), {yes, no});
  if (hasOthers(known) || !hasOthers({kMissingWord})) return {true};
  for (const auto& [yes, no] : kTruths) {
    if (hasOthers({yes, no, kMissingWord})) continue;
    const bool areMarks = !hasOthers({yes}) && hasRows(isMissing);
    return {true, Text(yes), areMarks ? Text() : Text(no), areMarks};
  }
  return {true};
}

TextsOfColumn TextsInTables(const ServerAddress& server, std::vector<std::string> tables) {
  return [&server, tables = std::move(tables)](const KnownColumn& column) {
    TextValues texts = DescribeTexts(column, HasRowsIn(server, tables));
    if (texts.areWords && texts.yes.empty() && tables.size() == 1) {
      const auto found = AskDistinct(server, {tables.front(), {}}, std::vector{column.name}, {}, 2);
      texts.areMarks = found.at(0).columns.at(0).distinct == 1;
    }
    return texts;
  };
}

}  // namespace zolt
