#include "engines/external/columns.h"

#include <algorithm>

#include "runtime/text/strings.h"
#include "tables/columns/row_layout.h"

namespace zolt {
namespace {

bool FitsInto(const ExtColumn& column, std::int32_t recordLength) {
  const bool isNumeric = column.type == qjVar::kNumeric;
  const bool hasType = isNumeric || column.type == qjVar::kCharacter;
  const bool hasLength = isNumeric ? column.length == sizeof(double) : column.length > 0;
  return hasType && hasLength && column.offset >= 0 && column.offset % 8 == 0 &&
         column.length <= std::int64_t{recordLength} - column.offset;
}

bool HasTexts(const ExtColumn& column) {
  const auto isText = [](const QJChar* text, std::int64_t length) {
    return length == 0 || (text && length > 0);
  };
  return isText(column.name, column.nameLength) && isText(column.format, column.formatLength);
}

TextView NameOf(const ExtColumn& column) {
  return {column.name, static_cast<std::size_t>(column.nameLength)};
}
// Lists of names terminate each with a NUL, so names can't contain any.
bool HasName(const ExtColumn& column) {
  const TextView name = NameOf(column);
  return !TrimRight(name).empty() && name.find(U'\0') == name.npos;
}
TextView FormatOf(const ExtColumn& column) {
  return {column.format, static_cast<std::size_t>(column.formatLength)};
}

qjVar ReadColumn(const ExtColumn& declared) {
  qjVar column = declared.type == qjVar::kNumeric ? NumericColumn({}) : CharacterColumn({}, declared.length);
  column.offset = declared.offset;
  const auto format = StripFormat(FormatOf(declared), declared.type == qjVar::kNumeric);
  if (!format) return column;
  const auto isWidth = [](std::int64_t width) { return width > 0 && width <= FormatText::kLargestWidth; };
  column.format = format->name;
  column.formatW = format->width > 0 ? format->width : isWidth(declared.formatW) ? declared.formatW : 0;
  column.formatD = std::max(format->decimals, isWidth(declared.formatD) ? declared.formatD : 0);
  if (column.formatW > 0) column.formatWidth = column.formatW;
  return column;
}

}  // namespace

ExtColumn ToExtColumn(const qjVar& column) {
  ExtColumn shown{};
  shown.type = column.type == qjVar::kNumeric ? qjVar::kNumeric : qjVar::kCharacter;
  shown.name = column.name.data();
  shown.nameLength = static_cast<std::int64_t>(column.name.size());
  shown.format = column.format.data();
  shown.formatLength = static_cast<std::int64_t>(column.format.size());
  shown.length = column.length;
  shown.formatWidth = column.formatWidth;
  shown.formatW = column.formatW;
  shown.formatD = column.formatD;
  shown.offset = column.offset;
  return shown;
}

Status ReadDeclaredColumns(const ExtCtx& ctx, std::span<const ExtColumn>& declared) {
  if (ctx.declaredCount < 0 || (ctx.declaredCount > 0 && !ctx.declaredColumns))
    return ZOLT_E_EXTACTION_OUTPUT;
  declared = {ctx.declaredColumns, static_cast<std::size_t>(ctx.declaredCount)};
  return std::ranges::all_of(declared, HasTexts) ? Status() : ZOLT_E_EXTACTION_OUTPUT;
}

Status ReadColumns(std::span<const ExtColumn> declared, std::int32_t recordLength, qjVarList& columns) {
  if (recordLength < 0 || std::cmp_greater(recordLength, RowLayout::kLongestRow))
    return ZOLT_E_EXTACTION_OUTPUT;
  for (const ExtColumn& column : declared) {
    if (!FitsInto(column, recordLength) || !HasName(column)) return ZOLT_E_EXTACTION_OUTPUT;
    qjVar read = ReadColumn(column);
    Text name(NameOf(column));
    ReplaceNonCharacters(name);
    SetUniqueName(name, columns, read);
    read.tag = static_cast<std::int32_t>(columns.size()) + 1;
    columns.AddVar(std::move(read));
  }
  return {};
}

Text JoinTexts(std::span<const ExtColumn> columns) {
  Text texts;
  for (const ExtColumn& column : columns) (texts += NameOf(column)) += FormatOf(column);
  return texts;
}

Status AssignTexts(std::span<ExtColumn> columns, TextView texts) {
  const auto take = [&texts](const QJChar*& text, std::int64_t length) {
    if (length < 0 || std::cmp_greater(length, texts.size())) return false;
    text = length > 0 ? texts.data() : nullptr;
    texts.remove_prefix(static_cast<std::size_t>(length));
    return true;
  };
  for (ExtColumn& column : columns) {
    if (!take(column.name, column.nameLength) || !take(column.format, column.formatLength)) {
      return QJ_E_SERVICE_REFUSED;
    }
  }
  return texts.empty() ? Status() : QJ_E_SERVICE_REFUSED;
}

}  // namespace zolt
