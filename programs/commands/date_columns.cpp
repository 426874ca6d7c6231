#include "programs/commands/date_columns.h"

#include <algorithm>
#include <cstring>

#include "client/csv_values.h"
#include "client/statistics.h"
#include "programs/commands/text_table.h"
#include "programs/commands/words.h"

namespace zolt {

// What matters of a program for its dates: names, dates in quotes or without them, and words and marks that
// end a comparison. All else is taken as it is.
struct WordOfProgram {
  enum class Kind { Name, Date, End, Other };
  Kind kind;
  Text text;
  Text value{};  // without quotes
};

namespace {

class DatedRows final : public RowStream {
 public:
  using Write = std::function<void(double, std::span<char>)>;

  explicit DatedRows(std::unique_ptr<RowStream> itsRows) : rows(std::move(itsRows)) {
    columns = rows->Columns();
    for (const Column& column : columns) original = std::max(original, column.offset + column.width);
    length = original;
  }

  void ShowAsDate(std::size_t column, std::size_t width, Write write) {
    dates.push_back({rows->Columns()[column], length, width, std::move(write)});
    columns[column] = {columns[column].name, true, length, width};
    length += width;
  }

  const char* Next() override {
    const char* const next = rows->Next();
    if (!next) return nullptr;
    row.resize(length);
    std::copy_n(next, original, row.data());
    for (const Date& date : dates) {
      const std::span field = std::span(row).subspan(date.place, date.width);
      date.write(Number(next, date.column), field);
    }
    return row.data();
  }

 private:
  struct Date {
    Column column;
    std::size_t place, width;
    Write write;
  };

  const std::unique_ptr<RowStream> rows;
  std::size_t original = 0, length = 0;  // bytes of a row without the texts, and with them
  std::vector<Date> dates;
};

bool IsDate(const Text& text) {
  const DateOrders orders = OrdersOfDate(Encode(text));
  return orders.possible & kYearFirst;
}

std::vector<WordOfProgram> SplitProgram(TextView program) {
  using Kind = WordOfProgram::Kind;
  constexpr TextView kEnds[] = {U"and", U"or", U"not", U"if", U"then", U"else", U"when"};
  const auto isNamePart = [](QJChar each) { return each == U'_' || IsInClass(each, character::alnum); };
  const auto isDatePart = [](QJChar each) {
    return (each >= U'0' && each <= U'9') || each == U'-' || each == U'/';
  };
  std::vector<WordOfProgram> words;
  while (!program.empty()) {
    const QJChar first = program[0];
    std::size_t end = 1;
    Kind kind = first == U';' || first == U'&' || first == U'|' ? Kind::End : Kind::Other;
    Text value;
    if (first == U'\'' || first == U'"') {
      end = std::min(program.find(first, 1), program.size() - 1) + 1;
      value = program.substr(1, std::max<std::size_t>(end, 2) - 2);
      const bool isName = end < program.size() && (program[end] == U'n' || program[end] == U'N');
      kind = isName ? Kind::Name : IsDate(value) ? Kind::Date : Kind::Other;
      end += isName;
    } else if (first >= U'0' && first <= U'9') {
      while (end < program.size() && isDatePart(program[end])) ++end;
      value = program.substr(0, end);
      if (IsDate(value)) kind = Kind::Date;
      while (kind == Kind::Other && end < program.size() && isNamePart(program[end])) ++end;
    } else if (isNamePart(first)) {
      while (end < program.size() && isNamePart(program[end])) ++end;
      value = program.substr(0, end);
      const auto isIt = [&](TextView word) { return IsSameName(word, value); };
      kind = std::ranges::any_of(kEnds, isIt) ? Kind::End : Kind::Name;
    }
    words.push_back({kind, Text(program.substr(0, end)), value});
    program.remove_prefix(end);
  }
  return words;
}

// Whether the word at a place is all that a function of dates is asked about: year(at).
bool IsDateOfFunction(std::span<const WordOfProgram> words, std::size_t place) {
  constexpr TextView kFunctions[] = {U"year", U"month", U"day", U"weekday"};
  // Past blanks, to the left or the right. Empty at either end.
  const auto skip = [words](std::size_t& at, std::size_t step) {
    do at += step;
    while (at < words.size() && words[at].text == U" ");
    return at < words.size() ? TextView(words[at].text) : TextView();
  };
  constexpr std::size_t kLeft = -1, kRight = 1;
  std::size_t before = place, after = place;
  if (skip(before, kLeft) != U"(" || skip(after, kRight) != U")") return false;
  const TextView function = skip(before, kLeft);
  return std::ranges::any_of(kFunctions, [&](TextView name) { return IsSameName(name, function); });
}

}  // namespace

// Missing dates are empty for programs.
void DateColumns::Form::Write(double value, std::span<char> field) const {
  std::ranges::fill(field, ' ');
  if (!IsMissing(value)) {
    format->Write(value, field);
  } else if (TextTable::IsForPeople()) {
    field.front() = '.';
  }
}

DateColumns::DateColumns(const ServerAddress& server, const std::string& table) {
  std::vector<ColumnInfo> known;
  try {
    known = AskColumnInfo(server, table);
  } catch (const RequestFailed&) {  // the question itself tells more
  }
  const Formatter formatter(*CreateTranscoder(kUtf8));
  for (const auto& [record, label] : known) {
    const TextView name = FieldText(record.formatName);
    const bool isNumeric = record.type == QJPLIM_COLINFO::kNumeric;
    const DateKind kind = isNumeric ? DatesOfFormat(name) : DateKind::None;
    if (kind == DateKind::None) continue;
    const std::int32_t decimals = record.formatDecimals;
    Form form{kind, formatter.GetFormat(name, decimals),
              static_cast<std::size_t>(std::max(record.formattedWidth, 1))};
    if (!TextTable::IsForPeople()) {
      const DateText text = DateTextFor(kind, decimals);
      form = {kind, text.format, text.width};
    }
    if (form.format) forms.emplace(FieldText(record.name), form);
  }
}

DateKind DateColumns::KindOf(TextView column) const {
  const auto form = forms.find(Text(column));
  return form == forms.end() ? DateKind::None : form->second.kind;
}

void DateColumns::Use(TextView column, const std::string& format) {
  const auto form = forms.find(Text(column));
  const auto parts = StripFormat(Decode(format), true);
  if (form == forms.end() || !parts) return;
  if (auto known = Formatter(*CreateTranscoder(kUtf8)).GetFormat(parts->name, parts->decimals)) {
    form->second = {form->second.kind, std::move(known), static_cast<std::size_t>(parts->width)};
  }
}

std::string DateColumns::Show(TextView column, double value) const {
  const auto form = forms.find(Text(column));
  if (form == forms.end() || IsMissing(value)) return NumberText(value);
  std::string text(form->second.width, ' ');
  form->second.Write(value, text);
  return Trimmed(text);
}

// Of the first such column in a comparison. What is shown as a text is compared with texts.
DateKind DateColumns::KindIn(std::span<const WordOfProgram> comparison) const {
  for (const WordOfProgram& word : comparison) {
    if (word.kind != WordOfProgram::Kind::Name) continue;
    if (IsSameName(word.value, U"put")) return DateKind::None;
    const auto form = forms.find(word.value);
    if (form != forms.end()) return form->second.kind;
  }
  return DateKind::None;
}

Text DateColumns::WithNumbers(TextView program) const {
  constexpr int kExact = 24;
  if (forms.empty()) return Text(program);
  std::vector<WordOfProgram> words = SplitProgram(program);
  for (std::size_t i = 0; i < words.size(); ++i) {
    const bool isTime =
        words[i].kind == WordOfProgram::Kind::Name && KindOf(words[i].value) == DateKind::DateTimes;
    if (isTime && IsDateOfFunction(words, i)) words[i].text = U"floor(" + words[i].text + U" / 86400)";
  }
  Text result;
  for (std::span<const WordOfProgram> left = words; !left.empty();) {
    const auto end = std::ranges::find(left.subspan(1), WordOfProgram::Kind::End, &WordOfProgram::kind);
    const auto comparison = left.first(static_cast<std::size_t>(end - left.begin()));
    const DateKind kind = KindIn(comparison);
    for (const WordOfProgram& word : comparison) {
      if (kind == DateKind::None || word.kind != WordOfProgram::Kind::Date) {
        result += word.text;
      } else {
        const double number = *ReadDate(Encode(word.value), kYearFirst, kind == DateKind::DateTimes);
        result += Decode(NumberToText(number, kExact));
      }
    }
    left = left.subspan(comparison.size());
  }
  return result;
}

std::unique_ptr<RowStream> DateColumns::Dated(std::unique_ptr<RowStream> rows) const {
  if (forms.empty()) return rows;
  auto dated = std::make_unique<DatedRows>(std::move(rows));
  for (std::size_t i = 0; i < dated->Columns().size(); ++i) {
    const RowStream::Column column = dated->Columns()[i];
    const auto form = column.isText ? forms.end() : forms.find(column.name);
    if (form == forms.end()) continue;
    dated->ShowAsDate(i, form->second.width, [form = form->second](double value, std::span<char> field) {
      form.Write(value, field);
    });
  }
  return dated;
}

}  // namespace zolt
