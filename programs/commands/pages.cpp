// Formats the Markdown that the pages use: headings, paragraphs, lists, tables, code blocks, links, code and
// bold text.
#include "programs/commands/pages.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>
#include <vector>

#include "programs/commands/terminal.h"

namespace zolt {
namespace {

constexpr std::size_t kNarrowest = 40;
constexpr std::size_t kLongestLine = 100;  // of text, as longer lines are hard to read

bool HasBoldText() {
  const char* const terminal = std::getenv("TERM");
  return isatty(STDOUT_FILENO) && terminal && std::string_view(terminal) != "dumb";
}

// A part of a text that isn't divided: a word, or code with its spaces.
struct PageWord {
  void Add(std::string_view more) {
    text += more;
    width += WidthOf(more);
  }
  // Where the output has no bold text, the marks remain.
  void AddBold(std::string_view more, std::string_view mark) {
    static const bool hasBoldText = HasBoldText();
    if (!hasBoldText) return Add(std::string(mark).append(more).append(mark));
    (text += "\033[1m").append(more) += "\033[0m";
    width += WidthOf(more);
  }

  std::string text;
  std::size_t width = 0;  // columns on the terminal
};
using Words = std::vector<PageWord>;

// Replaces links to other pages by the commands that show them.
std::string ReplaceLinks(std::string text) {
  constexpr std::string_view kPage = ".md";
  for (std::size_t middle = 0; (middle = text.find("](", middle)) != text.npos; ++middle) {
    const std::size_t begin = text.rfind('[', middle), end = text.find(')', middle);
    if (begin == text.npos || end == text.npos) continue;
    std::string target = text.substr(middle + 2, end - middle - 2);
    if (target.ends_with(kPage))
      target = "`zolt help " + target.substr(0, target.size() - kPage.size()) + '`';
    text.replace(middle, end + 1 - middle, " (" + target + ')').erase(begin, 1);
  }
  return text;
}

Words ReadWords(const std::string& markdown) {
  const std::string replaced = ReplaceLinks(markdown);
  Words words(1);
  for (std::string_view text = replaced; !text.empty();) {
    std::size_t length = 1;
    for (const std::string_view mark : {"`", "**"}) {
      const std::size_t end = text.starts_with(mark) ? text.find(mark, mark.size()) : text.npos;
      if (end == text.npos) continue;
      words.back().AddBold(text.substr(mark.size(), end - mark.size()), mark == "`" ? mark : "");
      length = end + mark.size();
      break;
    }
    if (text[0] == ' ') {
      words.emplace_back();
    } else if (length == 1) {
      words.back().Add(text.substr(0, length = std::min(text.find_first_of(" `*", 1), text.size())));
    }
    text.remove_prefix(length);
  }
  std::erase_if(words, [](const PageWord& word) { return word.width == 0; });
  return words;
}

// Joins words to lines of this width.
Words FillLines(const Words& words, std::size_t width) {
  Words lines;
  for (const PageWord& word : words) {
    if (lines.empty() || lines.back().width + 1 + word.width > width) {
      lines.push_back(word);
    } else {
      (lines.back().text += ' ') += word.text;
      lines.back().width += 1 + word.width;
    }
  }
  return lines;
}

class PageTable {
 public:
  explicit PageTable(std::string_view headings) { AddLine(headings); }

  void AddLine(std::string_view line) {
    if (line.starts_with("|-")) return;  // below the headings
    std::vector<Words> cells;
    std::string cell;
    for (std::size_t i = 1; i < line.size(); ++i) {
      if (line[i] == '|') {
        cells.push_back(ReadCell(std::exchange(cell, {})));
      } else {
        if (line.substr(i).starts_with("\\|")) ++i;
        cell += line[i];
      }
    }
    widths.resize(std::max(widths.size(), cells.size()));
    rows.push_back(std::move(cells));
  }

  std::string Text() {
    const std::size_t room = std::max(OutputWidth(kLongestLine), kNarrowest);
    if (LimitColumns(kUnlimited) > room) {
      std::size_t most = room;
      while (LimitColumns(most) > room && most > 0) --most;
      if (most == 0) return ListText(room);
    }
    std::string text = TextOf(rows.front());  // empty without headings
    for (std::size_t i = 0; i < widths.size() && !text.empty(); ++i) {
      text += std::string(widths[i], '-') + (i + 1 < widths.size() ? std::string(kGap, ' ') : "\n");
    }
    for (const std::vector<Words>& row : std::span(rows).subspan(1)) text += TextOf(row);
    return text;
  }

 private:
  // Code that fills a cell needs no marks.
  static Words ReadCell(std::string cell) {
    const std::size_t begin = std::min(cell.find_first_not_of(' '), cell.size());
    cell = cell.substr(begin, cell.find_last_not_of(' ') + 1 - begin);
    if (!cell.starts_with('`') || cell.find('`', 1) != cell.size() - 1) return ReadWords(cell);
    Words code(1);
    code[0].AddBold(std::string_view(cell).substr(1, cell.size() - 2), "");
    return code;
  }

  // Limits the width of each column, unless a word is longer. Returns the width of the table.
  std::size_t LimitColumns(std::size_t most) {
    std::ranges::fill(widths, 0);
    for (const std::vector<Words>& row : rows) {
      for (std::size_t i = 0; i < row.size(); ++i) {
        for (const PageWord& line : FillLines(row[i], most)) widths[i] = std::max(widths[i], line.width);
      }
    }
    std::size_t sum = 0;
    for (const std::size_t width : widths) sum += width + (sum > 0 ? kGap : 0);
    return sum;
  }

  // The table as a list, for terminals that are too narrow for its longest words.
  std::string ListText(std::size_t room) const {
    constexpr std::size_t kIndent = 2;
    std::string text;
    for (const std::vector<Words>& row : std::span(rows).subspan(1)) {
      for (std::size_t i = 0; i < row.size(); ++i) {
        const std::size_t indent = i > 0 ? kIndent : 0;
        Words words = i > 0 ? rows.front()[i] : Words();
        if (!words.empty()) words.back().Add(":");
        words.insert(words.end(), row[i].begin(), row[i].end());
        for (const PageWord& line : FillLines(words, room - indent)) {
          text += std::string(indent, ' ') + line.text + '\n';
        }
      }
    }
    return text;
  }

  std::string TextOf(const std::vector<Words>& row) const {
    std::vector<Words> cells;
    std::size_t height = 0;
    for (std::size_t i = 0; i < row.size(); ++i) {
      cells.push_back(FillLines(row[i], widths[i]));
      height = std::max(height, cells[i].size());
    }
    std::string text;
    for (std::size_t line = 0; line < height; ++line) {
      std::size_t gap = 0;  // up to the next word
      for (std::size_t i = 0; i < cells.size(); ++i) {
        const PageWord part = line < cells[i].size() ? cells[i][line] : PageWord();
        if (part.width > 0) text.append(std::exchange(gap, 0), ' ') += part.text;
        gap += widths[i] - part.width + kGap;
      }
      text += '\n';
    }
    return text;
  }

  static constexpr std::size_t kGap = 2;

  std::vector<std::vector<Words>> rows;
  std::vector<std::size_t> widths;
};

// Returns the length of the mark with which an item of a list begins, or 0.
std::size_t MarkLength(std::string_view line) {
  if (line.starts_with("- ")) return 2;
  const std::size_t digits = std::min(line.find_first_not_of("0123456789"), line.size());
  return digits > 0 && line.substr(digits).starts_with(". ") ? digits + 2 : 0;
}

std::string FormatHeading(std::string_view line) {
  const std::size_t level = line.find_first_not_of('#');
  PageWord heading;
  heading.AddBold(line.substr(level + 1), "");
  return heading.text + '\n' + std::string(heading.width, level == 1 ? '=' : '-') + '\n';
}

// Formats a paragraph, or an item of a list.
std::string FormatParagraph(const std::string& paragraph) {
  const std::size_t mark = MarkLength(paragraph);
  const std::size_t width = std::clamp(OutputWidth(), kNarrowest, kLongestLine);
  std::string text;
  for (const PageWord& line : FillLines(ReadWords(paragraph.substr(mark)), width - mark)) {
    (text += text.empty() ? paragraph.substr(0, mark) : std::string(mark, ' ')) += line.text + '\n';
  }
  return text;
}

bool IsCodeFence(std::string_view line) { return line.starts_with("```"); }
bool IsTableRow(std::string_view line) { return line.starts_with('|'); }
bool ContinuesParagraph(std::string_view line) {
  return !line.empty() && line[0] != '#' && !IsCodeFence(line) && !IsTableRow(line) && MarkLength(line) == 0;
}

}  // namespace

std::string FormatPage(std::string_view markdown) {
  std::vector<std::string_view> lines;
  while (!markdown.empty()) {
    lines.push_back(markdown.substr(0, markdown.find('\n')));
    markdown.remove_prefix(std::min(lines.back().size() + 1, markdown.size()));
  }
  std::string text;
  for (std::size_t next = 0; next < lines.size();) {
    const std::string_view line = lines[next++];
    if (IsCodeFence(line)) {
      for (; next < lines.size() && !IsCodeFence(lines[next]); ++next) text.append(lines[next]) += '\n';
      ++next;
    } else if (IsTableRow(line)) {
      PageTable table(line);
      for (; next < lines.size() && IsTableRow(lines[next]); ++next) table.AddLine(lines[next]);
      text += table.Text();
    } else if (line.starts_with('#')) {
      text += FormatHeading(line);
    } else if (line.empty()) {
      text += '\n';
    } else {
      std::string paragraph(line);
      for (; next < lines.size() && ContinuesParagraph(lines[next]); ++next) {
        (paragraph += ' ') += lines[next].substr(lines[next].find_first_not_of(' '));
      }
      text += FormatParagraph(paragraph);
    }
  }
  return text;
}

}  // namespace zolt
