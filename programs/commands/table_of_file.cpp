#include "programs/commands/table_of_file.h"

#include <cstdio>
#include <filesystem>

#include "programs/commands/made_tables.h"
#include "programs/commands/text_table.h"

namespace zolt {

LoadOptions TableOfFile::Options() const {
  return {.where = Decode(where),
          .withLevels = withLevels,
          .compress = compress,
          .label = Decode(label),
          .dates = dates,
          .texts = texts,
          .mayReplace = NewNames::mayReplace};
}

std::string TableOfFile::TableName(const std::string& file) const {
  return table.empty() ? std::filesystem::path(file).stem().string() : table;
}

void AddTableOfFile(CLI::App& command, TableOfFile& table) {
  AddWhere(command, table.where);
  command.add_option("--label", table.label, "What the table is about");
  AddList(command, "--text", table.texts,
          "Columns of the file that stay as they are written, though they look like numbers or dates");
  AddList(command, "--date", table.dates, "Columns of the file that must have dates, such as 2015-01-31");
  NewNames::AddReplace(command);
  command.add_flag("--compress", table.compress, "Keep the rows compressed");
  command.add_flag("--levels", table.withLevels,
                   "Keep the levels of the text columns; the table then takes no more rows");
}

void PrintGaps(const LoadedFile& loaded) {
  const auto tell = [](const std::vector<std::string>& columns, const char* what) {
    if (columns.empty()) return;
    std::string names;
    for (const std::string& name : columns) names += (names.empty() ? "" : ", ") + WithoutControls(name);
    std::fprintf(stderr, "%s %s.\n", what, names.c_str());
  };
  tell(loaded.missingWords, "NA without quotes is a missing value in");
  tell(loaded.textWords, "NA is a text in");
  tell(loaded.absentColumns, "The file lacks these columns, which are missing in the new rows:");
  if (loaded.shortRows > 0) {
    std::fprintf(stderr, "%s fewer fields than there are columns, first in %s: the rest is missing.\n",
                 (CountText(loaded.shortRows, "row") + (loaded.shortRows == 1 ? " has" : " have")).c_str(),
                 loaded.firstShortRow.c_str());
  }
  for (const std::string& each : loaded.leftZones) {
    std::fprintf(stderr, "Times in \"%s\" are what the clocks of their zones show; the zones are left out.\n",
                 WithoutControls(each).c_str());
  }
}

void PrintLoaded(const std::string& table, const LoadedFile& loaded, bool isCompressed) {
  PrintNote(WithoutControls(table) + ": " + CountText(loaded.rows, "row") + ", " +
            CountText(static_cast<std::int64_t>(loaded.columns), "column") + ".");
  if (loaded.hasNumbersAsNames) {
    std::fputs("The first line should name the columns, but has numbers: these are their names now.\n",
               stderr);
  }
  for (const auto& [column, text] : loaded.oddTexts) {
    std::fprintf(stderr, "%s has texts, because of %s.\n", WithoutControls(column).c_str(),
                 WithoutControls(text).c_str());
  }
  if (loaded.longest > 0 && !isCompressed) {
    std::fprintf(stderr, "The longest text in %s has %s, and all rows take as many for theirs. %s\n",
                 WithoutControls(loaded.longColumn).c_str(),
                 CountText(static_cast<std::int64_t>(loaded.longest), "byte").c_str(),
                 loaded.isPacked ? "They are kept compressed." : "--compress makes them smaller.");
  }
  PrintGaps(loaded);
  for (const std::string& each : loaded.unclearDates) {
    const std::string name = WithoutControls(each);
    const char* const quote = name.find(' ') == name.npos ? "" : "'";
    std::fprintf(stderr,
                 "Whether days or months come first in \"%s\" can't be seen: it has texts. With --date "
                 "%s%s:dmy%s or %s%s:mdy%s it has dates.\n",
                 name.c_str(), quote, name.c_str(), quote, quote, name.c_str(), quote);
  }
}

}  // namespace zolt
