// What a client asks of an action, described once: to read it, to check it and to show it in the action log.
//
//   struct Question : QJPLIM_EXAMPLE_PARMS {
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
//   Parameters<Question> question(ccx);
//   RETURN_IF_FAILED(question.Read());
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

// Goes through a description: once to read from the client, in the order in which he sends, then to show. No
// count may be negative or above the limit, and after a failure nothing more is read. Addresses of the client
// can't be had from its records: see Slot.
class ParameterList {
 public:
  ParameterList(RequestContext& request, Status& outcome) : ccx(request), status(&outcome) {}
  ParameterList(RequestContext& request, LogItems& shown) : ccx(request), items(&shown) {}

  template <WireRecord Type>
  void Record(Type& record) {
    Read([&] { return ccx.client.Read(record); });
    if (status && status->Failed()) record = {};  // so that what depends on it is never odd
  }
  // Characters, numbers or records. In texts that are shown commas take the place of NULs.
  template <typename Container>
  void Elements(Container& elements, std::int64_t count) {
    Read([&] { return ccx.client.Read(elements, count); });
  }
  template <typename Container>
  void Elements(std::string_view key, Container& elements, std::int64_t count) {
    Elements(elements, count);
    Item(key, elements);
  }

  // Behind their number.
  template <typename Container>
  void Counted(std::string_view key, Container& elements) {
    std::int32_t count = 0;
    Read([&] { return ccx.client.Read(count); });
    Elements(key, elements, count);
  }

  // For many records and texts: each of them alone would keep the processes of a grid waiting.
  template <typename Step>
  void Together(Step step) {
    const auto all = [&] { return step(), status ? *status : Status(); };
    status ? Read([&] { return ccx.client.ReadTogether(all); }) : step();
  }

  // A name in a field of its own.
  void Name(std::string_view key, Text& name);
  // Refuses what can't be, before anything depends on it.
  bool Check(bool isPossible) {
    Read([&] { return isPossible ? Status() : ZOLT_E_INVALID_OPTION; });
    return isPossible;
  }

  // Names, each ended by a NUL. A count says how many of them are meant; 0 means all.
  void Names(std::string_view key, std::vector<Text>& names, std::int32_t characters, std::int32_t count = 0);
  // The same as bytes, which aren't shown.
  void Names(std::vector<std::string>& names, std::int32_t bytes);
  // The same for names of columns that the request may use. The log shows them as VarNames and Formatnames.
  // Without characters NumericColumns takes all, and the others fail: where that means all, leave them out
  // and call TakeAllColumns after reading.
  void Columns(std::vector<const qjVar*>& columns, std::int32_t characters, std::int32_t count = 0);
  void NumericColumns(std::vector<const qjVar*>& columns, std::int32_t characters, std::int32_t count = 0);
  void FormattedColumns(std::vector<FormattedColumn>& columns, std::int32_t characters,
                        std::int32_t formatCharacters, bool force = false);

  // What is only shown: a part of the record, or of the header. Nothing is shown for 0, for missing values
  // and for empty texts and lists.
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

 private:
  template <typename Step>
  void Read(Step step) {
    if (status && status->Ok()) *status = step();
  }

  RequestContext& ccx;
  Status* status = nullptr;   // while reading
  LogItems* items = nullptr;  // while showing
};

// The question itself, with the way to read it. The log gets it as it came, and again as it is when the
// action ends.
template <typename Question>
class Parameters : public Question {
 public:
  explicit Parameters(RequestContext& request, Question known = {})
      : Question(std::move(known)), ccx(request) {}
  ~Parameters() {
    if (isRead) Show(ccx.logRecord.executed);
  }
  Parameters(const Parameters&) = delete;
  Parameters& operator=(const Parameters&) = delete;

  Status Read() {
    Status status;
    ParameterList list(ccx, status);
    this->Describe(list);
    RETURN_IF_FAILED(status);
    isRead = true;
    Show(ccx.logRecord.received);
    return {};
  }

 private:
  void Show(Text& target) {
    if (!ccx.instance.log) return;
    // A line with fewer items is better than a request that fails for its log.
    (void)Attempt([&] {
      LogItems items(ccx.instance.transcoder);
      ParameterList list(ccx, items);
      this->Describe(list);
      target += items.Take();
      return Status();
    });
  }

  RequestContext& ccx;
  bool isRead = false;
};

// Reads names that a NUL follows or separates. They take far more memory than the client has sent, so no list
// is as long as other texts may be.
Status ReadNames(ClientLink& client, std::vector<Text>& names, std::int32_t characters);
Status ReadNames(ClientLink& client, std::vector<std::string>& names, std::int32_t bytes);

// Leaves the first `count` of those that a client has listed; 0 means all.
template <typename Element>
Status KeepNamed(std::vector<Element>& named, std::int32_t count) {
  if (count < 0 || std::cmp_greater(count, named.size())) return ZOLT_E_INVALID_OPTION;
  if (count > 0) named.resize(static_cast<std::size_t>(count));
  return {};
}

}  // namespace zolt
