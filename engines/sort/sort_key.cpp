#include "engines/sort/sort_key.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "host/api/missing.h"

namespace zolt {
namespace {

void WriteNumber(const char* from, std::string& key) {
  double value;
  std::memcpy(&value, from, sizeof value);
  const std::uint64_t bytes = __builtin_bswap64(OrderWord(value));
  key.append(reinterpret_cast<const char*>(&bytes), sizeof bytes);
}

}  // namespace

SortKey::SortKey(std::vector<Criterion> sortColumns, std::shared_ptr<const Collator> collator)
    : columns(std::move(sortColumns)), textOrder(std::move(collator)) {
  const auto isText = [](const Criterion& column) { return column.format || column.value.isText; };
  if (textOrder && std::ranges::any_of(columns, isText)) return;
  for (const Criterion& column : columns) {
    length += column.format ? column.width : static_cast<std::size_t>(column.value.length);
  }
}

void SortKey::Write(const char* row, const char* computed, std::string& key) const {
  for (const Criterion& column : columns) {
    const ValuePlace& value = column.value;
    const char* const from = (value.isComputed ? computed : row) + value.offset;
    const std::string_view bytes(from, static_cast<std::size_t>(value.length));
    const std::size_t begin = key.size();
    if (column.format) {
      std::string text(column.width, ' ');
      if (value.isText) {
        column.format->Write(bytes, text);
      } else {
        double number;
        std::memcpy(&number, from, sizeof number);
        column.format->Write(number, text);
      }
      WriteText(text, key);
    } else if (value.isText) {
      WriteText(bytes, key);
    } else {
      WriteNumber(from, key);
    }
    if (!column.isDescending) continue;
    for (std::size_t i = begin; i < key.size(); ++i) key[i] = static_cast<char>(~key[i]);
  }
}

bool SortKey::Bound(const SelectedRows& rows, std::uint64_t* beginnings) const {
  if (columns.empty() || columns[0].format || columns[0].value.isText) return false;
  const Criterion& first = columns[0];
  double values[SelectedRows::kMost];
  rows.Gather(first.value, values);
  const std::uint64_t turn = first.isDescending ? ~std::uint64_t{0} : 0;
  for (std::size_t i = 0; i < rows.Size(); ++i) beginnings[i] = OrderWord(values[i]) ^ turn;
  return true;
}

void SortKey::WriteText(std::string_view text, std::string& key) const {
  if (textOrder) textOrder->AppendKey(text, key);
  key += text;
}

}  // namespace zolt
