#include "programs/commands/date_columns.h"

#include <algorithm>

#include "client/columns.h"
#include "client/csv_values.h"
#include "programs/commands/dates_in_texts.h"
#include "programs/commands/text_table.h"
#include "programs/commands/text_values.h"
#include "programs/commands/words.h"

namespace zolt {
namespace {

std::string HowToLoadDates(const std::string& column, std::uint8_t orders = 0) {
  return " To read them as dates, load it with " + SuggestOrders(column, orders) + '.';
}

}  // namespace

void RefuseNumbers(const std::string& column, double number, const std::string& why) {
  constexpr double kLastYear = 9999;
  throw std::runtime_error(WithoutControls(column) + " contains numbers such as " + ReadableNumber(number) +
                           why + '.' + (number > kLastYear ? HowToLoadDates(column) : ""));
}

void RefuseTexts(const ServerAddress& server, const std::string& table, const Text& column) {
  const std::set<std::string> texts = ReadFirstTexts(server, table, column);
  const std::string name = Encode(column);
  if (texts.empty()) throw std::runtime_error(WithoutControls(name) + " has no values.");
  const auto isDate = [](const std::string& text) { return OrdersOfDate(text).withShortYears != 0; };
  const std::string text = std::ranges::max(texts, {}, isDate);  // a date, if there is one
  const std::uint8_t orders = ReadAsFields(texts).UnclearOrders();
  throw std::runtime_error(
      WithoutControls(name) + " contains texts such as \"" + WithoutControls(text) + "\"." +
      (isDate(text) ? HowToLoadDates(name, orders) : " Write them as dates, such as 2015-01-31."));
}

// Missing dates are empty for programs.
void DateColumns::Form::Write(double value, std::span<char> field) const {
  std::ranges::fill(field, ' ');
  if (kind == DateKind::None) {
    std::ranges::copy_backward(PercentageText(value), field.end());
  } else if (IsMissing(value)) {
    if (TextTable::IsForPeople()) field.front() = '.';
  } else if (format) {
    format->Write(value, field);
  } else {
    WriteDate(kind, decimals, value, field.data());
  }
}

// Rows with the texts of dates and percentages behind their other values.
class DateColumns::DatedRows final : public RowStream {
 public:
  DatedRows(std::unique_ptr<RowStream> itsRows, const DateColumns& dates) : rows(std::move(itsRows)) {
    columns = rows->Columns();
    for (const Column& column : columns) original = std::max(original, column.offset + column.width);
    length = original;
    for (std::size_t i = 0; i < columns.size(); ++i) {
      Column& column = columns[i];
      const Form* const form = dates.Find(column.name);
      const bool isFormatted = column.isText && TextTable::IsForPeople();
      if (!form || (form->kind == DateKind::None ? !isFormatted : column.isText)) continue;
      shown.emplace_back(i, *form);
      column = {column.name, true, length, form->width};
      length += form->width;
    }
  }

  const char* Next() override {
    const char* const next = rows->Next();
    if (!next) return nullptr;
    row.resize(length);
    std::copy_n(next, original, row.data());
    for (const auto& [i, form] : shown) {
      const Column& column = rows->Columns()[i];
      const double value =
          column.isText ? TextToNumber(TextOf(next, column)).value_or(kMissing) : Number(next, column);
      form.Write(value, std::span(row).subspan(columns[i].offset, form.width));
    }
    return row.data();
  }

 private:
  const std::unique_ptr<RowStream> rows;
  std::size_t original = 0, length = 0;             // bytes of a row without and with the texts
  std::vector<std::pair<std::size_t, Form>> shown;  // columns by their numbers
};

DateColumns::DateColumns(const ServerAddress& server, const std::string& table) {
  std::vector<ColumnInfo> known;
  try {
    known = AskColumnInfo(server, table);
  } catch (const RequestFailed&) {  // the request itself reports the error
  }
  const Formatter formatter(*CreateTranscoder(kUtf8));
  for (const auto& [record, label] : known) {
    const TextView name = FieldText(record.name), format = FieldText(record.formatName);
    KnownColumn& column = all.emplace_back(DescribeColumn(
        name, record.type != QJPLIM_COLINFO::kNumeric, record.length, format, record.formatDecimals, label));
    column.isComputed = record.offset < 0;
    Form form{UnitOf(column).kind, nullptr, column.isDate ? kLongestDate : kDecimalWidth,
              record.formatDecimals};
    if (column.isDate && TextTable::IsForPeople()) {
      form.format = formatter.GetFormat(format, form.decimals);
      form.width = static_cast<std::size_t>(std::max(record.formattedWidth, 1));
      if (!form.format) continue;
    }
    if (column.isDate || column.isPercentage) forms.emplace(name, form);
  }
}

const KnownColumn* DateColumns::FindColumn(TextView name) const {
  const auto isIt = [&](const KnownColumn& column) { return IsSameName(column.name, name); };
  const auto found = std::ranges::find_if(all, isIt);
  return found == all.end() ? nullptr : &*found;
}

const DateColumns::Form* DateColumns::Find(TextView column) const {
  const auto form = forms.empty() ? forms.end() : forms.find(Text(column));
  return form == forms.end() ? nullptr : &form->second;
}

void DateColumns::Use(TextView column, const std::string& format) {
  const auto form = forms.find(Text(column));
  const auto parts = StripFormat(Decode(format), true);
  if (form == forms.end() || form->second.kind == DateKind::None || !parts) return;
  if (auto known = Formatter(*CreateTranscoder(kUtf8)).GetFormat(parts->name, parts->decimals)) {
    form->second = {form->second.kind, std::move(known), static_cast<std::size_t>(parts->width)};
  }
}

NumberCell DateColumns::Show(TextView column, double value, int digits) const {
  const Form* const form = Find(column);
  if (!form || IsMissing(value) || (form->kind == DateKind::None && !TextTable::IsForPeople()))
    return NumberText(value, digits);
  if (form->kind == DateKind::None) return NumberCell(PercentageText(value, digits));
  std::string text(form->width, ' ');
  form->Write(value, text);
  return NumberCell(Trimmed(text));
}

void DateColumns::KeepApart(TextView column, std::vector<double>& x, std::vector<double>& y) const {
  if (!Has(column)) return;
  for (std::size_t i = x.size(); i-- > 1;) {
    if (std::string(Show(column, x[i])) != std::string(Show(column, x[i - 1]))) continue;
    x.erase(x.begin() + static_cast<std::ptrdiff_t>(i));
    y.erase(y.begin() + static_cast<std::ptrdiff_t>(i));
  }
}

void DateColumns::SetFormat(qjVar& column) const {
  const Form* const form = Find(column.name);
  if (!form) return;
  column.format = form->kind == DateKind::None    ? U"BEST"
                  : form->kind == DateKind::Dates ? U"DATE"
                                                  : U"DATETIME";
  column.formatD = form->decimals;
}

std::unique_ptr<RowStream> DateColumns::Dated(std::unique_ptr<RowStream> rows) const {
  if (forms.empty()) return rows;
  return std::make_unique<DatedRows>(std::move(rows), *this);
}

}  // namespace zolt
