/*
 * Collects the lines of a program and packs them into the rows of a table. Add renames the
 * program's variables where they clash with reserved column names, then indents the line or has
 * Break split it; comments skip the renaming. Both paths end in Append, which fills the rows that
 * Finish returns. Names have to be reserved before the lines that use them, because lines already
 * added aren't changed.
 */
#include "score_code/program_text.h"

#include <algorithm>
#include <cctype>

#include "host/api/language.h"

namespace zolt {
namespace {

constexpr std::string_view kRule = "------------------------------------------";

// Finds blanks where a line may be broken.
class BreakFinder {
 public:
  // Has to be called for each character in order, since quote, comment and depth carry over from
  // the characters before. A doubled quote closes and reopens the text, so blanks after it stay
  // protected.
  bool IsBreak(std::string_view line, std::size_t i) {
    const char each = line[i];
    const std::string_view two = line.substr(i, 2);
    if (isComment) {
      isComment = i == 0 || line.substr(i - 1, 2) != "*/";
    } else if (quote != 0) {
      if (each == quote) quote = 0;
    } else if (each == '\'' || each == '"') {
      quote = each;
    } else if (two == "/*") {
      isComment = true;
    } else if (each == '(' || each == ')') {
      depth += each == '(' ? 1 : -1;
    } else {
      return depth == 0 && (each == ' ' || each == '\n');
    }
    return false;
  }

 private:
  char quote = 0;
  bool isComment = false;
  int depth = 0;
};

}  // namespace

std::string CommentText(std::string_view text) {
  std::string safe(text);
  for (std::size_t i; (i = safe.find("*/")) != safe.npos;) safe.insert(i + 1, 1, ' ');
  return safe;
}

void ProgramText::ReserveName(const Text& columnName) {
  std::string name = ToUtf8(columnName);
  // WithOwnNames compares exactly, so the program has to write its own variables in lower case. A
  // column _NumVal_ then changes _numval_ to _numval_own_.
  for (char& each : name) each = static_cast<char>(each >= 'A' && each <= 'Z' ? each + 'a' - 'A' : each);
  if (name.starts_with('_') && name.ends_with('_')) taken.push_back(std::move(name));
}

std::string ProgramText::WithOwnNames(std::string_view line) const {
  if (taken.empty()) return std::string(line);
  std::string own;
  while (!line.empty()) {
    const bool isQuoted = line[0] == '\'' || line[0] == '"';
    const auto isPart = [](unsigned char each) { return std::isalnum(each) || each == '_'; };
    const auto end = std::ranges::find_if_not(line, isPart);
    const std::size_t length =
        isQuoted ? line.find(line[0], 1) + 1 : static_cast<std::size_t>(end - line.begin());
    // At least one character is taken, or the loop wouldn't end at an operator or blank. The same
    // holds for a quote without a partner, where npos + 1 gives 0.
    const std::string_view part = line.substr(0, std::max<std::size_t>(length, 1));
    own += part;
    if (std::ranges::count(taken, part) > 0) own += "own_";
    line.remove_prefix(part.size());
  }
  return own;
}

void ProgramText::Add(std::string_view line) {
  const std::string own = WithOwnNames(line);
  line = own;
  const std::string blanks = Blanks();
  // The length is measured after renaming, which can lengthen the line. With 72 characters and 3
  // blanks, a line of 70 loses its indentation and one of 74 is broken.
  if (line.size() + blanks.size() <= layout.lineLength && !line.empty()) {
    Append(blanks + std::string(line));
  } else if (line.size() <= layout.lineLength) {
    Append(line);
  } else {
    Break(line);
  }
}

void ProgramText::Break(std::string_view line) {
  BreakFinder breaks;
  std::size_t begin = 0;
  for (std::size_t i = 0; i < line.size(); ++i) {
    if (!breaks.IsBreak(line, i)) continue;
    // Splits at each possible break instead of filling lines, and drops the blank: `a = f(b, c);`
    // gives three lines, the last being `f(b, c);`. A piece without breaks stays whole, even if it
    // is too long.
    if (i > begin) Append(line.substr(begin, i - begin));
    begin = i + 1;
  }
  if (begin < line.size()) Append(line.substr(begin));
}

void ProgramText::AddComment(std::string_view text) {
  if (!layout.hasComments) return;
  constexpr std::size_t kMarks = 4;
  const std::size_t capacity = layout.lineLength - kMarks;
  const std::string blanks = Blanks();
  std::string safe = CommentText(text);
  if (safe.size() >= capacity) {
    // Leaves room for the indentation: with 72 characters and 3 blanks, at most 64 bytes remain.
    // Moving back from UTF-8 continuation bytes avoids cutting a character in half.
    std::size_t end = capacity - std::min(blanks.size(), capacity - 1) - 1;
    const auto isWithinCharacter = [&] { return (static_cast<unsigned char>(safe[end]) & 0xC0) == 0x80; };
    while (end > 0 && isWithinCharacter()) --end;
    safe.resize(end);
  }
  const bool isIndented = safe.size() + blanks.size() < capacity;
  Append((isIndented ? blanks : "") + "/*" + safe + "*/");
}

void ProgramText::AddComments(std::initializer_list<std::string_view> lines) {
  AddComment(kRule);
  for (const std::string_view line : lines) {
    std::string padded(line);
    padded.resize(std::max(line.size(), kRule.size()), ' ');
    AddComment(padded);
  }
  AddComment(kRule);
}

void ProgramText::Append(std::string_view line) {
  if (layout.hasRowPerLine) {
    rows.emplace_back(line);
    return;
  }
  // Lines aren't split between rows. The comparison counts the newline too: with 1000 bytes in the
  // row, a line of 23 still fits into 1024, and one of 24 starts a new row.
  if (!isOpen || rows.back().size() + line.size() >= layout.rowLength) rows.emplace_back();
  isOpen = true;
  (rows.back() += line) += '\n';
}

QJTable ProgramText::Finish(TextView name) {
  QJTable table(name);
  table.AddColumns({{U"ULBCode", CellType::Character, {}, layout.hasRowPerLine ? layout.lineLength : 0}});
  for (const std::string& row : rows) table.AddRow(std::string_view(row));
  return table;
}

}  // namespace zolt
