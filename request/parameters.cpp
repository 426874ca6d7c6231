#include "request/parameters.h"

#include <algorithm>
#include <utility>

namespace zolt {
namespace {

template <typename Character>
Status ReadList(ClientLink& client, std::vector<std::basic_string<Character>>& names, std::int32_t length) {
  constexpr std::int32_t kLongestList = 1'000'000;  // characters
  std::basic_string<Character> list;
  if (length > kLongestList) return ZOLT_E_NO_MEMORY;
  RETURN_IF_FAILED(client.Read(list, length));
  const auto ends = static_cast<std::size_t>(std::ranges::count(list, Character()));
  RETURN_IF_FAILED(client.ReserveMemory((ends + 1) * sizeof list));
  names.reserve(ends + 1);
  for (std::size_t start = 0; start < list.size(); start += names.back().size() + 1) {
    names.push_back(list.substr(start, list.find(Character(), start) - start));
  }
  return {};
}

// Some clients send the number of names where others send that of characters. It is the smaller one, as a NUL
// follows each name.
void PutInOrder(std::int32_t& characters, std::int32_t& count) {
  if (characters > 0 && count > characters) std::swap(characters, count);
}

}  // namespace

Status ReadNames(ClientLink& client, std::vector<Text>& names, std::int32_t characters) {
  return ReadList(client, names, characters);
}

Status ReadNames(ClientLink& client, std::vector<std::string>& names, std::int32_t bytes) {
  return ReadList(client, names, bytes);
}

void ParameterList::Name(std::string_view key, Text& name) {
  Read([&]() -> Status {
    QJChar field[36];
    RETURN_IF_FAILED(ccx.client.Read(field));
    name = FieldText(field);
    return {};
  });
  Item(key, name);
}

void ParameterList::Names(std::string_view key, std::vector<Text>& names, std::int32_t characters,
                          std::int32_t count) {
  PutInOrder(characters, count);
  Read([&] { return ReadNames(ccx.client, names, characters); });
  Read([&] { return KeepNamed(names, count); });
  Item(key, names);
}

void ParameterList::Names(std::vector<std::string>& names, std::int32_t bytes) {
  Read([&] { return ReadNames(ccx.client, names, bytes); });
}

void ParameterList::Columns(std::vector<const qjVar*>& columns, std::int32_t characters, std::int32_t count) {
  PutInOrder(characters, count);
  Read([&] { return ReadColumnNames(ccx, characters, columns); });
  Read([&] { return KeepNamed(columns, count); });
}

void ParameterList::NumericColumns(std::vector<const qjVar*>& columns, std::int32_t characters,
                                   std::int32_t count) {
  PutInOrder(characters, count);
  Read([&] { return ReadNumericColumns(ccx, characters, columns); });
  if (characters != 0) Read([&] { return KeepNamed(columns, count); });
}

void ParameterList::FormattedColumns(std::vector<FormattedColumn>& columns, std::int32_t characters,
                                     std::int32_t count, std::int32_t formatCharacters, bool force) {
  PutInOrder(characters, count);
  Read([&] { return ReadFormattedColumns(ccx, characters, formatCharacters, force, columns); });
}

}  // namespace zolt
