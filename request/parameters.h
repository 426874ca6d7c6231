// Parameters of actions. One description of each parameter record serves to read it from the client, to check
// it, and to show it in the request log.
//
//   struct ExampleQuery : QJPLIM_EXAMPLE_PARMS {
//     std::vector<const qjVar*> columns;
//     std::vector<double> cuts;
//
//     void Describe(ParameterList& list) {
//       list.Record<QJPLIM_EXAMPLE_PARMS>(*this);
//       list.Columns(columns, nameChars, nameCount);
//       list.Elements("cuts=", cuts, cutCount);
//       list.Item("bins=", bins);
//     }
//   };
//
//   Parameters<ExampleQuery> query(ccx);
//   RETURN_IF_FAILED(query.Read());
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "request/columns.h"
#include "request/log_items.h"
#include "request/request.h"

namespace zolt {

// Visitor for these descriptions: the first pass reads from the client, in the order in which the client
// sends, later ones write the request log. Negative counts and counts above the limit are refused, and after
// a failure nothing more is read. Addresses in the client's records can't be accessed: see Slot.
class ParameterList {
 public:
  ParameterList(RequestContext& request, Status& outcome) : ccx(request), status(&outcome) {}
  ParameterList(RequestContext& request, LogItems& shown) : ccx(request), items(&shown) {}

  // A record of fixed size.
  template <WireRecord Type>
  void Record(Type& record) {
    Read([&] { return ccx.client.Read(record); });
    if (status && status->Failed()) record = {};  // so that values which depend on the record are valid
  }
  // Characters, numbers or records. The log shows the NULs in texts as commas.
  template <typename Container>
  void Elements(Container& elements, std::int64_t count) {
    Read([&] { return ccx.client.Read(elements, count); });
  }
  template <typename Container>
  void Elements(std::string_view key, Container& elements, std::int64_t count) {
    Elements(elements, count);
    Item(key, elements);
  }

  // The same after their number.
  template <typename Container>
  void Counted(Container& elements) {
    std::int32_t count = 0;
    Read([&] { return ccx.client.Read(count); });
    Elements(elements, count);
  }

  // Reads many records or texts together, since on a grid each read costs a message.
  template <typename Step>
  void Together(Step step) {
    const auto all = [&] { return step(), status ? *status : Status(); };
    status ? Read([&] { return ccx.client.ReadTogether(all); }) : step();
  }

  // A name in a fixed-size field.
  void Name(std::string_view key, Text& name);
  // Refuses an impossible value before anything depends on it. Also returns false after earlier failures.
  bool Check(bool isPossible = true) {
    Read([&] { return isPossible ? Status() : ZOLT_E_INVALID_OPTION; });
    return status ? status->Ok() : isPossible;
  }

  // Names, each terminated by NUL. The count says how many of them to use; 0 means all.
  void Names(std::string_view key, std::vector<Text>& names, std::int32_t characters, std::int32_t count = 0);
  // The same as bytes, which the log doesn't show.
  void Names(std::vector<std::string>& names, std::int32_t bytes);
  // The same for names of columns that the request may use. The log shows them as VarNames and Formatnames.
  // Without characters NumericColumns returns all numeric columns, and the other functions fail: where an
  // empty list means all columns, don't call them but UseAllColumns after reading.
  void Columns(std::vector<const qjVar*>& columns, std::int32_t characters, std::int32_t count = 0);
  void NumericColumns(std::vector<const qjVar*>& columns, std::int32_t characters, std::int32_t count = 0);
  void FormattedColumns(std::vector<FormattedColumn>& columns, std::int32_t characters, std::int32_t count,
                        std::int32_t formatCharacters, bool force = false);
  // Formats that have no effect but are logged.
  void Formats(std::int32_t characters) {
    Read([&] { return ccx.client.Read(ccx.logRecord.formatNames, characters); });
  }

  // For the log only: a field of the record or of the header. Omits 0, missing values, and empty texts and
  // lists.
  template <typename Value>
  void Item(std::string_view key, const Value& value) {
    if (items) items->Add(key, value);
  }
  template <std::size_t capacity>
  void Item(std::string_view key, const QJChar (&name)[capacity]) {
    Item(key, FieldText(name));
  }
  void Item(const CodeGenOptions& options) {
    if (items) SaveCodeGenParamToZoltLog(*items, options);
  }
  template <std::integral Integer>
  void ItemOrZero(std::string_view key, Integer value) {
    Item(key, std::vector{value});
  }
  template <typename Number>
  void PositiveItem(std::string_view key, Number value) {
    if (value > 0) Item(key, value);
  }

 private:
  template <typename Step>
  void Read(Step step) {
    if (status && status->Ok()) *status = step();
  }

  RequestContext& ccx;
  Status* status = nullptr;   // while reading
  LogItems* items = nullptr;  // while showing
};

// A parameter record that reads itself. The log shows it as received, even if it is refused, and again as it
// is when the action ends.
template <typename Query>
class Parameters : public Query {
 public:
  explicit Parameters(RequestContext& request, Query known = {}) : Query(std::move(known)), ccx(request) {}
  ~Parameters() {
    if (hasArrived) Show(ccx.logRecord.executed);
  }
  Parameters(const Parameters&) = delete;
  Parameters& operator=(const Parameters&) = delete;

  Status Read() {
    Status status;
    ParameterList list(ccx, status);
    this->Describe(list);
    hasArrived = status != ZOLT_E_CLIENT_IO;
    if (hasArrived) Show(ccx.logRecord.received);
    return status;
  }

 private:
  void Show(Text& target) {
    if (!ccx.instance.log) return;
    // If this fails the log line has fewer items, but the request continues.
    (void)Attempt([&] {
      LogItems items(ccx.instance.transcoder);
      ParameterList list(ccx, items);
      this->Describe(list);
      target += items.Take();
      return Status();
    });
  }

  RequestContext& ccx;
  bool hasArrived = false;
};

// Reads names that are terminated or separated by NULs. As they take far more memory than the client has
// sent, these lists are more limited than other texts.
Status ReadNames(ClientLink& client, std::vector<Text>& names, std::int32_t characters);
Status ReadNames(ClientLink& client, std::vector<std::string>& names, std::int32_t bytes);

// Keeps the first `count` elements of a client's list; 0 means all.
template <typename Element>
Status KeepNamed(std::vector<Element>& named, std::int32_t count) {
  if (count < 0 || std::cmp_greater(count, named.size())) return ZOLT_E_INVALID_OPTION;
  if (count > 0) named.resize(static_cast<std::size_t>(count));
  return {};
}

}  // namespace zolt
