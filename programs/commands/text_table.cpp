#include "programs/commands/text_table.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <deque>
#include <future>
#include <iterator>
#include <span>
#include <thread>
#include <unordered_set>

#include "host/api/formats.h"
#include "host/api/missing.h"
#include "host/api/results.h"
#include "programs/commands/arrow_output.h"
#include "programs/commands/shown_numbers.h"
#include "programs/commands/words.h"
#include "runtime/process/memory_cache.h"
#include "runtime/util/short_copy.h"
#include "tables/saved/csv_lines.h"

namespace zolt {
namespace {

constexpr std::size_t kLinesAtOnce = std::size_t{1} << 16;  // bytes

// Whether two numbers are equal but for rounding errors.
bool AreSame(double a, double b) {
  static const double kRounding = std::pow(10, -kExactDigits);
  return std::abs(a - b) <= kRounding * std::max(std::abs(a), std::abs(b));
}

void AddNumberIn(std::string_view cell, std::vector<double>& numbers) {
  const double number = NumberIn(cell);
  if (!IsMissing(number)) numbers.push_back(number);
}

// Sorts numbers and removes repeated ones.
void KeepDistinct(std::vector<double>& numbers) {
  std::ranges::sort(numbers);
  numbers.erase(std::ranges::unique(numbers, AreSame).begin(), numbers.end());
}

// Distance to the nearest other number; infinite if there is none.
double DistanceTo(const std::vector<double>& distinct, double value) {
  const auto isOther = [&](double number) { return !AreSame(number, value); };
  const auto at = std::ranges::lower_bound(distinct, value);
  const auto above = std::find_if(at, distinct.end(), isOther);
  const auto below = std::find_if(std::reverse_iterator(at), distinct.rend(), isOther);
  return std::min(above == distinct.end() ? HUGE_VAL : *above - value,
                  below == distinct.rend() ? HUGE_VAL : value - *below);
}

void WriteLines(std::string& lines) {
  std::fwrite(lines.data(), 1, lines.size(), stdout);
  lines.clear();
}

// Width of a number from its decimal point, exponent or percent sign on.
std::size_t FractionWidth(std::string_view number) {
  const auto point =
      std::ranges::find_if(number, [](char each) { return each == '.' || each == 'e' || each == '%'; });
  return static_cast<std::size_t>(number.end() - point);
}

// Grows the buffer in large steps, in huge pages.
void KeepRoom(std::string& cells) {
  constexpr std::size_t kMany = std::size_t{256} << 10, kLeast = std::size_t{16} << 20;
  if (cells.size() < kMany || cells.capacity() - cells.size() > kMany) return;
  std::string more;
  more.reserve(std::max(2 * cells.size(), kLeast));
  UseHugePages(more.data(), more.capacity());
  cells.swap(more.append(cells));
}

// Calls make(i, room) and then use(room) in order, while other threads make the next items. Buffers are
// reused, as allocating fresh memory takes longer than filling it.
template <typename Room, typename Make, typename Use>
void MakeAhead(std::size_t count, const Room& fresh, Make make, Use use) {
  if (count == 0) return;
  struct alignas(128) Apart {  // avoids false sharing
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

// The same as TakeText, but faster for short texts.
std::string_view TakeCell(std::string_view& cells) {
  std::size_t length = 0;
  while (length < cells.size() && cells[length] != '\0') ++length;
  const std::string_view cell(cells.data(), length);
  cells.remove_prefix(std::min(length + 1, cells.size()));
  return cell;
}

}  // namespace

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
      columns[i].WidenFor(cell);
      cells.append(cell.c_str(), cell.size() + 1);
    };
    // Texts of a table can begin with the same character.
    if (IsForPeople() && row.at(i).starts_with(kStatistic) &&
        (columns[i].heading.isOverNumbers || TextToNumber(std::string_view(row[i]).substr(1)))) {
      columns[i].hasStatistics = true;
      cells.append(row[i].c_str(), row[i].size() + 1);
      continue;
    }
    const bool isPlain = !IsForPeople() || IsPlain(row.at(i));
    columns[i].isPlain &= isPlain;
    isPlain                           ? add(row.at(i))
    : i > 0 && columns[i].IsPicture() ? add(Drawn(row[i]))
                                      : add(WithoutControls(row[i]));
  }
  if (picture && IsForPeople()) pictures.push_back(std::move(picture));
}

void TextTable::AddRows(std::size_t count,
                        const std::function<void(std::size_t row, std::vector<std::string>&)>& cellsOf) {
  constexpr std::size_t kInChunk = 8192;  // rows
  const auto add = [&](std::size_t chunk, TextTable& table) {
    std::vector<std::string> ofRow;
    for (std::size_t row = chunk * kInChunk; row < std::min((chunk + 1) * kInChunk, count); ++row) {
      ofRow.clear();
      cellsOf(row, ofRow);
      table.AddRow(ofRow);
    }
  };
  count <= kInChunk ? add(0, *this) : AddChunks((count + kInChunk - 1) / kInChunk, add);
}

void TextTable::AddChunks(std::size_t count, const std::function<void(std::size_t, TextTable&)>& add) {
  std::vector<Heading> headings;
  for (const Column& column : columns) headings.push_back(column.heading);
  const auto addApart = [&](std::size_t i, TextTable& chunk) {
    chunk.columns = std::vector(chunk.columns);  // copies them into memory of this thread
    add(i, chunk);
  };
  MakeAhead(count, TextTable(headings), addApart, [this](TextTable& chunk) {
    for (std::size_t i = 0; i < columns.size(); ++i) columns[i].WidenFor(chunk.columns[i]);
    starts.push_back(cells.size());
    KeepRoom(cells);
    cells += chunk.cells;
    chunk.cells.clear();
  });
}

void TextTable::Column::WidenFor(const Column& other) {
  width = std::max(width, other.width);
  fraction = std::max(fraction, other.fraction);
  hasTexts |= other.hasTexts;
  hasStatistics |= other.hasStatistics;
  isPlain &= other.isPlain;
}

void TextTable::Column::WidenFor(std::string_view cell) {
  if (form == Form::Arrow && heading.isOverNumbers) hasTexts |= !cell.empty() && !TextToNumber(cell);
  if (form != Form::People) return;
  const std::size_t behind = heading.isOverNumbers ? FractionWidth(cell) : 0;
  width = std::max(width, (isPlain ? cell.size() : WidthOf(cell)) - behind);
  fraction = std::max(fraction, behind);
}

void TextTable::Column::Limit(std::size_t most) {
  constexpr std::size_t kLeast = 4;  // minimum for very narrow terminals
  most = std::max(most, heading.isOverNumbers ? width + fraction : kLeast);
  if (Width() <= most) return;
  heading.text = Shorten(heading.text, most);
  isShortened |= width + fraction > most;
  width = std::min(width, most - fraction);
}

// Without a terminal, a single long text would make all lines as long as itself.
void TextTable::Column::LimitPadding() {
  constexpr std::size_t kMost = 200;
  isUneven = width > kMost && !heading.isOverNumbers;
  if (isUneven) width = kMost;
}

std::size_t TextTable::Column::Width() const { return std::max(width + fraction, WidthOf(heading.text)); }

// `width` already includes the heading.
void TextTable::Column::Append(std::string_view cell, Line line, std::string& lines) const {
  const bool isStored = line == Line::OfCells && heading.drawnWidth == 0;
  const std::size_t places = width + fraction, taken = isStored && isPlain ? cell.size() : WidthOf(cell);
  if (isUneven && taken > places) {
    lines += cell;
    return;
  }
  if (!heading.isOverNumbers && taken > places) {
    const std::string shortened = Shorten(cell, places, omitted);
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

void TextTable::AppendLine(Line line, const std::vector<std::string_view>& texts, const Part& part,
                           std::string& lines) const {
  const auto append = [&](std::size_t i) {
    if (i > 0) lines += "  ";
    columns[i].Append(texts[i], line, lines);
  };
  for (std::size_t i = 0; i < part.keys; ++i) append(i);
  for (std::size_t i = part.begin; i < part.end; ++i) append(i);
  lines.erase(lines.find_last_not_of(' ') + 1);
  lines += '\n';
}

bool TextTable::IsForPrograms(std::size_t column) const {
  const Heading& heading = columns[column].heading;
  return column == 0 || (!heading.isOverPictures && !heading.text.empty());
}

template <typename Use>
void TextTable::ForRows(std::string_view chunk, Use use) const {
  std::vector<std::string_view> texts(columns.size());
  while (!chunk.empty()) {
    for (std::string_view& text : texts) text = TakeCell(chunk);
    use(texts);
  }
}

// Calls visit(column, cell) for each cell that programs get, and visit(columns.size(), {}) at the end of each
// row.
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
  std::size_t begin = 0;  // start of the current line
  const auto add = [&](std::size_t column, std::string_view cell, bool isSpecial) {
    if (column > 0) lines += ',';
    isSpecial ? AddQuoted(cell, lines) : static_cast<void>(lines += cell);
  };
  const auto end = [&] {
    if (lines.size() == begin) lines += "\"\"";  // readers would skip an empty line
    lines += '\n';
    if (lines.size() >= kLinesAtOnce) WriteLines(lines);
    begin = lines.size();
  };
  for (std::size_t i = 0; i < columns.size(); ++i) {
    const std::string& name = columns[i].heading.text;
    if (IsForPrograms(i)) add(i, name, IsSpecialName(name));
  }
  end();
  VisitCells([&](std::size_t column, std::string_view cell) {
    column == columns.size() ? end() : add(column, cell, IsSpecialText(cell, columns.size() == 1));
  });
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
  ArrowOutput().Add(table, true);
}

// Compares with a sample of the rows: in long columns, some numbers are close by chance.
void TextTable::RoundStatistics() {
  if (std::ranges::none_of(columns, &Column::hasStatistics)) return;
  constexpr std::size_t kCompared = 100;
  std::size_t rows = 0, row = 0;
  ForRows(cells, [&](const auto&) { ++rows; });
  std::vector<std::vector<double>> ofColumns(columns.size());
  ForRows(cells, [&](const std::vector<std::string_view>& texts) {
    if (row++ % (rows / kCompared + 1) != 0) return;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (columns[i].hasStatistics) AddNumberIn(texts[i], ofColumns[i]);
    }
  });
  std::ranges::for_each(ofColumns, KeepDistinct);
  const auto round = [&](std::string_view chunk, TextTable& rounded) {
    std::vector<double> ofRow;
    ForRows(chunk, [&](const std::vector<std::string_view>& texts) {
      ofRow.clear();
      for (std::size_t i = 0; i < columns.size(); ++i) {
        if (columns[i].heading.isOverNumbers) AddNumberIn(texts[i], ofRow);
      }
      KeepDistinct(ofRow);
      for (std::size_t i = 0; i < columns.size(); ++i) {
        if (!texts[i].starts_with(kStatistic)) {
          rounded.cells.append(texts[i]).push_back('\0');
          continue;
        }
        const double value = NumberIn(texts[i]),
                     distance = std::min(DistanceTo(ofColumns[i], value), DistanceTo(ofRow, value));
        const std::string number = ReadableNumber(value, DigitsToShow(value, distance / 10));
        rounded.columns[i].WidenFor(number);
        rounded.cells.append(number).push_back('\0');
      }
    });
  };
  const std::string all = std::move(cells);
  const std::vector<std::size_t> begins = std::exchange(starts, {});
  const auto chunkFrom = [&](std::size_t begin, std::size_t next) {
    return std::string_view(all).substr(begin, (next < begins.size() ? begins[next] : all.size()) - begin);
  };
  cells.clear();
  round(chunkFrom(0, 0), *this);
  AddChunks(begins.size(),
            [&](std::size_t i, TextTable& chunk) { round(chunkFrom(begins[i], i + 1), chunk); });
}

// Scales pictures to the remaining width.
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

// Pictures occur in rows before the first chunk only.
void TextTable::PrintPart(const Part& part, const std::vector<int>& drawnWidths) const {
  std::string lines(part.begin > part.keys, '\n');
  std::vector<std::string_view> headings;
  for (const Column& column : columns) headings.push_back(column.heading.text);
  AppendLine(Line::OfHeadings, headings, part, lines);
  auto picture = pictures.begin();
  const auto upTo = [&](std::size_t chunk) {
    return std::string_view(cells).substr(0, chunk < starts.size() ? starts[chunk] : cells.size());
  };
  ForRows(upTo(0), [&](std::vector<std::string_view>& texts) {
    std::string drawn;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      if (columns[i].heading.drawnWidth == 0 || picture == pictures.end()) continue;
      texts[i] = drawn = Drawn((*picture++)(drawnWidths[i]));
    }
    AppendLine(Line::OfCells, texts, part, lines);
    if (lines.size() >= kLinesAtOnce) WriteLines(lines);
  });
  WriteLines(lines);
  const auto make = [&](std::size_t chunk, std::string& made) {
    ForRows(upTo(chunk + 1).substr(starts[chunk]),
            [&](const auto& texts) { AppendLine(Line::OfCells, texts, part, made); });
  };
  MakeAhead(starts.size(), std::string(), make, WriteLines);
}

void TextTable::FitTexts(std::size_t room) {
  if (WidthFrom(0, columns.size()) <= room) return;
  constexpr std::size_t kLeast = 16;
  std::vector<std::string> values;
  std::vector<std::pair<std::size_t, std::size_t>> widths;  // of cells and headings
  std::size_t others = 0;
  for (const Column& column : columns) {
    if (column.heading.isValue) {
      values.push_back(column.heading.text);
      widths.emplace_back(column.width + column.fraction, WidthOf(column.heading.text));
    } else {
      others += &column == &columns[0] ? std::min(column.Width(), room / 2) : column.Width();
    }
  }
  if (!values.empty()) {
    const auto widthWith = [&](std::size_t most) {
      std::size_t width = others + 2 * (columns.size() - 1);
      for (const auto& [ofCells, ofHeading] : widths) width += std::max(ofCells, std::min(ofHeading, most));
      return width;
    };
    std::size_t most = room;
    while (most > kLeast && widthWith(most) > room) --most;
    values = ShortenApart(values, most);
    auto value = values.begin();
    for (Column& column : columns) {
      if (column.heading.isValue) column.heading.text = std::move(*value++);
    }
  }
  const std::size_t rest = WidthFrom(0, columns.size()) - columns[0].Width();
  columns[0].Limit(std::max(room / 2, room - std::min(rest, room)));
  if (columns[0].isShortened) DistinguishTexts(0, RoomForKeys(1, room));
}

std::size_t TextTable::WidthFrom(std::size_t begin, std::size_t end) const {
  std::size_t width = 0;
  for (std::size_t i = begin; i < end; ++i) width += columns[i].Width() + (i > 0 ? 2 : 0);
  return width;
}

// The first cells of a row are adjacent in memory.
bool TextTable::TellRowsApart(std::size_t keys) const {
  std::unordered_set<std::string_view> seen;
  bool areApart = true;
  ForRows(cells, [&](const std::vector<std::string_view>& texts) {
    const char* const end = texts[keys - 1].data() + texts[keys - 1].size();
    areApart = areApart && seen.emplace(texts[0].data(), end).second;
  });
  return areApart;
}

std::size_t TextTable::RoomForKeys(std::size_t keys, std::size_t room) const {
  const std::size_t half = std::max<std::size_t>(room / 2, 2) - 2;
  std::size_t widest = 0;
  for (const Column& column : std::span(columns).subspan(keys)) {
    const std::size_t number = column.heading.isOverNumbers ? column.width + column.fraction : 0;
    widest = std::max({widest, number, std::min(column.Width(), half)});
  }
  return room - std::min(room, widest + 2);
}

bool TextTable::LimitKeys(std::size_t keys, std::size_t room) {
  constexpr std::size_t kLeast = 6;
  const std::size_t forKeys = RoomForKeys(keys, room);
  for (std::size_t most = forKeys; most >= kLeast; --most) {
    std::size_t width = 2 * (keys - 1);
    for (const Column& column : std::span(columns).first(keys)) width += std::min(column.Width(), most);
    if (width > forKeys) continue;
    for (Column& column : std::span(columns).first(keys)) column.Limit(most);
    return WidthFrom(0, keys) <= forKeys;
  }
  return false;
}

std::size_t TextTable::ChooseKeys(std::size_t room) {
  for (std::size_t keys = 1; keys < columns.size(); ++keys) {
    const Column& last = columns[keys - 1];
    if (keys > 1 && (last.heading.isOverNumbers || last.IsPicture())) return 0;
    if (TellRowsApart(keys)) return LimitKeys(keys, room) || keys == 1 ? keys : 0;
  }
  return 0;
}

TextTable TextTable::WithRowNumbers() const {
  std::vector<Heading> headings{{"Row", kNumbers}};
  for (const Column& column : columns) headings.push_back(column.heading);
  TextTable numbered(headings);
  std::vector<std::string> row(1);
  std::size_t count = 0;
  ForRows(cells, [&](const std::vector<std::string_view>& texts) {
    row.assign(1, std::to_string(++count));
    row.insert(row.end(), texts.begin(), texts.end());
    numbered.AddRow(row);
  });
  numbered.pictures = pictures;
  return numbered;
}

void TextTable::DistinguishTexts(std::size_t column, std::size_t most) {
  std::unordered_set<std::string_view> distinct;
  ForRows(cells, [&](const std::vector<std::string_view>& texts) { distinct.insert(texts[column]); });
  const std::vector<std::string_view> texts(distinct.begin(), distinct.end());
  const auto [width, omitted] = ChooseTruncation(texts, columns[column].width, most);
  columns[column].width = width;
  columns[column].omitted = omitted;
}

void TextTable::Print() {
  if (columns.empty()) return;
  if (form == Form::Csv) return PrintCsv();
  if (form == Form::Arrow) return PrintArrow();
  RoundStatistics();
  const std::size_t room = OutputWidth();
  if (room == kUnlimited) std::ranges::for_each(columns, &Column::LimitPadding);
  FitPictures(room);
  FitTexts(room);
  std::size_t keys = 1;
  if (WidthFrom(0, columns.size()) > room && columns.size() > 1) {
    keys = ChooseKeys(room);
    if (keys == 0) return WithRowNumbers().Print();
  }
  for (std::size_t i = 0; i < keys; ++i) {
    if (!columns[i].isShortened) continue;
    const std::size_t others = WidthFrom(0, keys) - columns[i].Width(), forKeys = RoomForKeys(keys, room);
    DistinguishTexts(i, forKeys - std::min(others, forKeys));
  }
  const std::size_t forKeys = WidthFrom(0, keys), rest = room - std::min(forKeys + 2, room);
  for (std::size_t i = keys; i < columns.size(); ++i) {
    columns[i].Limit(rest);
    if (columns[i].isShortened) DistinguishTexts(i, columns[i].width);
  }
  std::vector<int> drawnWidths;
  for (Column& column : columns) {
    drawnWidths.push_back(static_cast<int>(column.width));
    column.width = column.Width() - column.fraction;
  }
  // Pictures stay beside their numbers if they fit.
  const auto next = [&](std::size_t column) {
    std::size_t end = std::min(column + 1, columns.size());
    while (end < columns.size() && columns[end].IsPicture() && forKeys + WidthFrom(column, end + 1) <= room)
      ++end;
    return end;
  };
  std::size_t begin = keys;
  do {
    std::size_t end = next(begin), width = forKeys + WidthFrom(begin, end);
    while (end < columns.size() && (width += WidthFrom(end, next(end))) <= room) end = next(end);
    PrintPart({keys, begin, end}, drawnWidths);
    begin = end;
  } while (begin < columns.size());
}

}  // namespace zolt
