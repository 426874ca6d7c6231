#include "programs/commands/text_table.h"

#include <sys/ioctl.h>
#include <unicode/uchar.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <deque>
#include <future>
#include <limits>
#include <span>
#include <thread>

#include "client/rows.h"
#include "host/api/formats.h"
#include "host/api/language.h"
#include "host/api/missing.h"
#include "programs/commands/arrow_output.h"
#include "programs/commands/patience.h"
#include "programs/commands/words.h"
#include "runtime/process/heap.h"
#include "runtime/text/strings.h"
#include "runtime/util/short_copy.h"
#include "tables/saved/csv_lines.h"

namespace zolt {
namespace {

constexpr std::size_t kLinesAtOnce = std::size_t{1} << 16;  // bytes

void WriteLines(std::string& lines) {
  std::fwrite(lines.data(), 1, lines.size(), stdout);
  lines.clear();
}

bool IsPlain(std::string_view text) {
  return std::ranges::all_of(text, [](char each) { return each >= ' ' && each <= '~'; });
}

// Of the part that begins with the point.
std::size_t FractionWidth(std::string_view number) {
  const auto point = std::ranges::find_if(number, [](char each) { return each == '.' || each == 'e'; });
  return static_cast<std::size_t>(number.end() - point);
}

// Many cells move into huge pages before they run out of room, as a rule.
void KeepRoom(std::string& cells) {
  constexpr std::size_t kMany = std::size_t{256} << 10, kLeast = std::size_t{16} << 20;
  if (cells.size() < kMany || cells.capacity() - cells.size() > kMany) return;
  std::string more;
  more.reserve(std::max(2 * cells.size(), kLeast));
  UseHugePages(more.data(), more.capacity());
  cells.swap(more.append(cells));
}

// Calls make(i, room) and then use(room) for one after the other, while other threads make the next ones.
// Each has a room that serves again: fresh memory takes longer than to fill it.
template <typename Room, typename Make, typename Use>
void MakeAhead(std::size_t count, const Room& fresh, Make make, Use use) {
  if (count == 0) return;
  struct alignas(128) Apart {  // from what other threads write
    Room room;
  };
  std::vector<Apart> rooms(std::clamp(std::thread::hardware_concurrency(), 1u, 4u), Apart{fresh});
  std::deque<std::future<void>> coming;
  for (std::size_t done = 0, next = 0; done < count; ++done, coming.pop_front()) {
    for (; next < count && coming.size() < rooms.size(); ++next) {
      coming.push_back(std::async(make, next, std::ref(rooms[next % rooms.size()].room)));
    }
    coming.front().get();
    use(rooms[done % rooms.size()].room);
  }
}

// As TakeText, where most are too short for a call to be worth it.
std::string_view TakeCell(std::string_view& cells) {
  std::size_t length = 0;
  while (length < cells.size() && cells[length] != '\0') ++length;
  const std::string_view cell(cells.data(), length);
  cells.remove_prefix(std::min(length + 1, cells.size()));
  return cell;
}

// Numbers among other texts have come with blanks before them.
bool HasNumbers(const QJTabColumn& column, std::size_t rows) {
  bool hasBlanks = false;
  for (std::size_t row = 0; row < rows; ++row) {
    const std::string_view text = column.TextAt(row);
    if (!text.empty() && !TextToNumber(text)) return false;
    hasBlanks |= text.starts_with(' ');
  }
  return hasBlanks;
}

}  // namespace

std::size_t WidthOf(std::string_view text) {
  if (IsPlain(text)) return text.size();
  std::size_t width = 0;
  for (const QJChar each : Decode(text)) {
    const auto kind = u_getIntPropertyValue(static_cast<UChar32>(each), UCHAR_EAST_ASIAN_WIDTH);
    const bool isCombined = u_getCombiningClass(static_cast<UChar32>(each)) != 0;
    width += isCombined ? 0 : kind == U_EA_WIDE || kind == U_EA_FULLWIDTH ? 2 : 1;
  }
  return width;
}

std::string Shorten(std::string_view text, std::size_t most) {
  Text characters = Decode(text);
  if (WidthOf(text) <= most) return std::string(text);
  characters.resize(std::min(characters.size(), most));
  while (!characters.empty() && WidthOf(Encode(characters)) + 1 > most) characters.pop_back();
  return Encode(characters) + "…";
}

std::size_t OutputWidth() {
  winsize size{};
  const bool isKnown = ioctl(STDOUT_FILENO, TIOCGWINSZ, &size) == 0 && size.ws_col > 0;
  return isKnown ? size.ws_col : std::numeric_limits<std::size_t>::max();
}

TextTable::TextTable(const std::vector<Heading>& headings) {
  for (const Heading& heading : headings) {
    columns.push_back({heading});
    columns.back().heading.text = WithoutControls(heading.text);
  }
}

void TextTable::AddRow(const std::vector<std::string>& row, Picture picture) {
  KeepRoom(cells);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const auto add = [&](const std::string& cell) {
      columns[i].MakeRoom(cell);
      cells.append(cell.c_str(), cell.size() + 1);
    };
    const bool isPlain = !IsForPeople() || IsPlain(row.at(i));
    columns[i].isPlain &= isPlain;
    isPlain ? add(row.at(i)) : add(WithoutControls(row[i]));
  }
  if (picture && IsForPeople()) pictures.push_back(std::move(picture));
}

void TextTable::AddRows(std::size_t count,
                        const std::function<void(std::size_t row, std::vector<std::string>&)>& cellsOf) {
  constexpr std::size_t kInPiece = 8192;  // rows
  const auto add = [&](std::size_t piece, TextTable& table) {
    table.columns = std::vector(table.columns);  // in memory of this thread, apart from those of the others
    std::vector<std::string> ofRow;
    for (std::size_t row = piece * kInPiece; row < std::min((piece + 1) * kInPiece, count); ++row) {
      ofRow.clear();
      cellsOf(row, ofRow);
      table.AddRow(ofRow);
    }
  };
  if (count <= kInPiece) return add(0, *this);
  std::vector<Heading> headings;
  for (const Column& column : columns) headings.push_back(column.heading);
  MakeAhead((count + kInPiece - 1) / kInPiece, TextTable(headings), add, [this](TextTable& piece) {
    for (std::size_t i = 0; i < columns.size(); ++i) columns[i].MakeRoom(piece.columns[i]);
    starts.push_back(cells.size());
    KeepRoom(cells);
    cells += piece.cells;
    piece.cells.clear();
  });
}

void TextTable::Column::MakeRoom(const Column& other) {
  width = std::max(width, other.width);
  fraction = std::max(fraction, other.fraction);
  hasTexts |= other.hasTexts;
  isPlain &= other.isPlain;
}

void TextTable::Column::MakeRoom(std::string_view cell) {
  if (form == Form::Arrow && heading.isOverNumbers) hasTexts |= !cell.empty() && !TextToNumber(cell);
  if (form != Form::People) return;
  const std::size_t behind = heading.isOverNumbers ? FractionWidth(cell) : 0;
  width = std::max(width, (isPlain ? cell.size() : WidthOf(cell)) - behind);
  fraction = std::max(fraction, behind);
}

void TextTable::Column::Limit(std::size_t most) {
  constexpr std::size_t kLeast = 4;  // on a terminal that is hardly one
  most = std::max(most, kLeast);
  if (heading.isOverNumbers || Width() <= most) return;
  if (WidthOf(heading.text) > most) heading.text = Shorten(heading.text, most);
  width = std::min(width, most);
}

std::size_t TextTable::Column::Width() const { return std::max(width + fraction, WidthOf(heading.text)); }

// The width has room for the heading by now.
void TextTable::Column::Append(std::string_view cell, Line line, std::string& lines) const {
  const bool isStored = line == Line::OfCells && heading.drawnWidth == 0;
  const std::size_t places = width + fraction, taken = isStored && isPlain ? cell.size() : WidthOf(cell);
  if (!heading.isOverNumbers && taken > places) {
    const std::string shortened = Shorten(cell, places);
    lines.append(shortened).append(places - WidthOf(shortened), ' ');
    return;
  }
  const bool isNumber = heading.isOverNumbers && line == Line::OfCells;
  const std::size_t blanks = places - taken;
  const std::size_t before = isNumber                ? blanks - (fraction - FractionWidth(cell))
                             : heading.isOverNumbers ? blanks
                                                     : 0;
  const std::size_t begin = lines.size();
  lines.append(blanks + cell.size(), ' ');
  CopyShort(&lines[begin + before], cell.data(), cell.size());
}

void TextTable::AppendLine(Line line, const std::vector<std::string_view>& texts, std::size_t begin,
                           std::size_t end, std::string& lines) const {
  columns[0].Append(texts[0], line, lines);
  for (std::size_t i = begin; i < end; ++i) columns[i].Append(texts[i], line, lines += "  ");
  lines.erase(lines.find_last_not_of(' ') + 1);
  lines += '\n';
}

bool TextTable::IsForPrograms(std::size_t column) const {
  const Heading& heading = columns[column].heading;
  return column == 0 || (!heading.isOverPictures && !heading.text.empty());
}

template <typename Use>
void TextTable::ForRows(std::string_view piece, Use use) const {
  std::vector<std::string_view> texts(columns.size());
  while (!piece.empty()) {
    for (std::string_view& text : texts) text = TakeCell(piece);
    use(texts);
  }
}

// Calls visit(column, cell) for what programs get of each row, then visit(columns.size(), {}).
template <typename Visit>
void TextTable::VisitCells(Visit visit) const {
  ForRows(cells, [&](const std::vector<std::string_view>& texts) {
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (IsForPrograms(i)) visit(i, texts[i]);
    }
    visit(columns.size(), {});
  });
}

void TextTable::PrintCsv() const {
  std::string lines;
  const auto add = [&](std::size_t column, std::string_view cell) {
    if (lines.size() >= kLinesAtOnce) WriteLines(lines);
    if (column == columns.size()) return static_cast<void>(lines += '\n');
    if (column > 0) lines += ',';
    const auto isSpecial = [](char each) {
      return each == ',' || each == '"' || each == '\r' || each == '\n';
    };
    if (std::ranges::none_of(cell, isSpecial)) return static_cast<void>(lines += cell);
    lines += '"';
    for (const char each : cell) lines.append(each == '"' ? 2 : 1, each);
    lines += '"';
  };
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (IsForPrograms(i)) add(i, columns[i].heading.text);
  }
  add(columns.size(), {});
  VisitCells(add);
  WriteLines(lines);
}

void TextTable::PrintArrow() const {
  std::vector<Text> names;
  for (const Column& column : columns) names.push_back(Decode(column.heading.text));
  std::vector<cDesc> descriptions;
  const auto isNumeric = [&](std::size_t i) {
    return columns[i].heading.isOverNumbers && !columns[i].hasTexts;
  };
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (!IsForPrograms(i)) continue;
    descriptions.push_back({names[i], isNumeric(i) ? CellType::Numeric : CellType::Character});
  }
  QJTable table(U"Answer");
  table.AddColumns(descriptions);
  VisitCells([&](std::size_t column, std::string_view cell) {
    if (column == columns.size()) {
      table.EndRow();
    } else if (isNumeric(column)) {
      table.Add(TextToNumber(cell).value_or(kMissing));
    } else {
      table.Add(cell);
    }
  });
  ArrowOutput output;
  output.Add(table);
  output.Finish();
}

// Pictures take what the other columns leave.
void TextTable::FitPictures(std::size_t room) {
  constexpr std::size_t kLeast = 10;
  const auto drawn =
      std::ranges::find_if(columns, [](const Column& each) { return each.heading.drawnWidth > 0; });
  if (drawn == columns.end()) return;
  std::size_t others = 2 * columns.size();
  for (const Column& column : columns) others += &column == &*drawn ? 0 : column.Width();
  const auto most = static_cast<std::size_t>(drawn->heading.drawnWidth);
  drawn->width = std::clamp(room - std::min(others, room), std::min(kLeast, most), most);
}

// The first column and those from `begin` to `end`. Only rows before the pieces have pictures.
void TextTable::PrintPart(std::size_t begin, std::size_t end, const std::vector<int>& drawnWidths) const {
  std::string lines(begin > 1, '\n');
  std::vector<std::string_view> headings;
  for (const Column& column : columns) headings.push_back(column.heading.text);
  AppendLine(Line::OfHeadings, headings, begin, end, lines);
  auto picture = pictures.begin();
  const auto upTo = [&](std::size_t piece) {
    return std::string_view(cells).substr(0, piece < starts.size() ? starts[piece] : cells.size());
  };
  ForRows(upTo(0), [&](std::vector<std::string_view>& texts) {
    std::string drawn;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (columns[i].heading.drawnWidth == 0 || picture == pictures.end()) continue;
      texts[i] = drawn = (*picture++)(drawnWidths[i]);
    }
    AppendLine(Line::OfCells, texts, begin, end, lines);
    if (lines.size() >= kLinesAtOnce) WriteLines(lines);
  });
  WriteLines(lines);
  const auto make = [&](std::size_t piece, std::string& made) {
    ForRows(upTo(piece + 1).substr(starts[piece]),
            [&](const auto& texts) { AppendLine(Line::OfCells, texts, begin, end, made); });
  };
  MakeAhead(starts.size(), std::string(), make, WriteLines);
}

void TextTable::Print() {
  if (columns.empty()) return;
  if (form == Form::Csv) return PrintCsv();
  if (form == Form::Arrow) return PrintArrow();
  const std::size_t room = OutputWidth();
  columns[0].Limit(room / 2);
  FitPictures(room);
  const std::size_t rest = room - std::min(columns[0].Width() + 2, room);
  for (Column& column : std::span(columns).subspan(1)) column.Limit(rest);
  std::vector<int> drawnWidths;
  for (Column& column : columns) {
    drawnWidths.push_back(static_cast<int>(column.width));
    column.width = column.Width() - column.fraction;
  }
  std::size_t begin = 1, end = 1;
  do {
    for (std::size_t width = columns[0].Width(); end < columns.size(); ++end) {
      width += 2 + columns[end].Width();
      if (end > begin && width > room) break;
    }
    PrintPart(begin, end, drawnWidths);
    begin = end;
  } while (end < columns.size());
}

std::vector<Heading> KeyHeadings(const std::vector<std::string>& by) {
  std::vector<Heading> headings;
  for (const std::string& column : by) headings.push_back({GroupWord(column).name});
  return headings;
}

void Print(const QJTable& table, std::size_t firstColumn, const ShowNumber& show) {
  ResultRows rows(firstColumn, show);
  rows.Add(table);
  rows.Print();
}

std::span<const QJTabColumn> ResultRows::ColumnsOf(const QJTable& table) const {
  return table.Columns().subspan(std::min(firstColumn, table.Columns().size()));
}

std::string ResultRows::TextOf(const QJTabColumn& column, double value) const {
  constexpr int kNothing = MissingRank(skMissVal('_'));  // the column doesn't apply
  if (IsMissing(value) && MissingRank(value) == kNothing) return "";
  if (column.Label().starts_with(U"Pr >") && !IsMissing(value)) return ProbabilityText(value);
  const auto its = show ? show(column, value) : std::nullopt;
  return its ? *its : NumberText(value);
}

void ResultRows::Begin(const QJTable& first) {
  static const Text kColumn = U"Column";  // as other tables call it
  for (const QJTabColumn& column : ColumnsOf(first)) {
    const Text& name = column.Name() == U"VarName" ? kColumn : column.Name();
    const Text& heading = column.Label().empty() ? name : column.Label();
    const bool isDescription = column.Name() == U"Descr" && column.Label().empty();
    headings.push_back({isDescription ? (TextTable::IsForPeople() ? "" : "Description") : Encode(heading),
                        column.IsNumeric() || HasNumbers(column, first.Rows())});
  }
  lines.emplace(headings);
  label = first.label;
  notes = first.notes;
}

void ResultRows::Add(const QJTable& table) {
  if (!lines) Begin(table);
  for (std::size_t row = 0; row < table.Rows(); ++row) {
    std::vector<std::string> cells;
    for (const QJTabColumn& column : ColumnsOf(table)) {
      // The levels of a class stand there as wide as its column.
      const bool hasLevels = column.Name() == U"Parameter";
      cells.push_back(column.IsNumeric()                     ? TextOf(column, column.Numbers()[row])
                      : hasLevels                            ? WithoutGaps(std::string(column.TextAt(row)))
                      : headings[cells.size()].isOverNumbers ? Trimmed(column.TextAt(row))
                                                             : std::string(column.TextAt(row)));
    }
    lines->AddRow(cells);
  }
}

void ResultRows::Print() {
  if (!lines) return;
  if (!TextTable::IsForPeople()) return lines->Print();
  if (!label.empty()) std::printf("%s\n\n", Encode(label).c_str());
  lines->Print();
  for (const Text& note : notes) std::printf("\n%s\n", Encode(note).c_str());
}

bool NamedTables::Begin(const std::string& name, bool hasGap) {
  const bool isFirst = names.empty();
  names.push_back(name);
  if (!wanted.empty()) return name == wanted;
  if (!TextTable::IsForPeople()) return isFirst;
  std::printf("%s%s\n", isFirst || hasGap ? "" : "\n", WithoutControls(name).c_str());
  return true;
}

std::string NamedTables::Missing() {
  if (wanted.empty() || std::ranges::find(names, wanted) != names.end()) return "";
  std::string known;
  for (const std::string& name : names) known += (known.empty() ? "" : ", ") + name;
  return "There is no table " + wanted + " in this answer" + (known.empty() ? "." : ", but " + known + ".");
}

void PrintRemark(const std::string& text) {
  std::fprintf(TextTable::IsForPeople() ? stdout : stderr, "%s\n", text.c_str());
}

void PrintNote(const std::string& text) {
  Patience::End();
  (void)std::fflush(stdout);  // what it can't write shows at the end
  std::fprintf(stderr, "%s\n", text.c_str());
}

void PrintGap() {
  if (TextTable::form != TextTable::Form::Arrow) std::puts("");
}

std::string WithoutControls(const std::string& text) {
  if (IsPlain(text)) return text;
  Text characters = Decode(text);
  std::ranges::replace_if(
      characters, [](QJChar each) { return IsInClass(each, character::cntrl); }, U' ');
  return Encode(characters);
}

std::string NumberText(double value) {
  if (TextTable::IsForPeople()) return ReadableNumber(value);
  constexpr double kPlain = 1e15;  // as far as AddNumber writes no exponent
  if (std::abs(value) < kPlain && value == std::trunc(value)) return ReadableNumber(value);
  std::string text;
  if (!IsMissing(value)) AddNumber(value + 0.0, text);  // people know one zero
  return text;
}

std::string ProbabilityText(double value) {
  return TextTable::IsForPeople() && value < 0.0001 ? "<0.0001" : NumberText(value);
}

std::string ReadableNumber(double value) {
  if (IsMissing(value)) return NumberToText(value, 2);
  value += 0.0;                         // -0 becomes 0
  constexpr double kAllExact = 0x1p53;  // so far every whole number is a double
  const bool isWhole = value == std::trunc(value);
  const bool isPlain = std::abs(value) < kAllExact && (isWhole || std::abs(value) >= 1e5);
  if (isPlain && isWhole) return std::to_string(static_cast<std::int64_t>(value));
  char text[64];
  const auto end = isPlain ? std::to_chars(text, std::end(text), value, std::chars_format::fixed, 1)
                           : std::to_chars(text, std::end(text), value, std::chars_format::general, 6);
  const std::string_view written(text, static_cast<std::size_t>(end.ptr - text));
  return std::string(written.ends_with(".0") ? written.substr(0, written.size() - 2) : written);
}

}  // namespace zolt
