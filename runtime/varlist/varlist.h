// The columns of a table or the variables of a request, in order.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "host/api/formats.h"
#include "host/api/text.h"

namespace zolt {

struct qjVar {
  static constexpr std::int32_t kCharacter = 0;
  static constexpr std::int32_t kNumeric = 1;
  static constexpr std::int32_t kRoles = 12;

  std::int32_t type = kNumeric;  // or 2, a third kind
  std::int32_t measure = 0;      // 1 for a class variable
  std::int32_t role =
      0;                 // 0 to 11; in models 0 effect, 1 response, 2 trials, 3 offset, 4 weight, 5 frequency
  std::int32_t tag = 0;  // the number of the column, from 1 on
  Text name;
  Text label;

  std::int64_t length = 8;  // bytes of a value
  std::int32_t offset = 0;  // of the value in a row; negative for a computed column

  Text format;
  std::int64_t formatWidth = 12;
  std::int32_t formatW = 12;
  std::int32_t formatD = 0;

  // What only clients and files give a meaning.
  std::int32_t attrA = 0, attrB = 0, attrC = 0, attrD = 0, attrG = 0, attrH = 0;
  std::vector<std::byte> extra;
};

bool isSameVar(const qjVar& a, const qjVar& b);        // by name
bool hasSameFormatVV(const qjVar& a, const qjVar& b);  // name, width and decimals
bool hasSameFormatVS(const qjVar& var, const FormatText& format);

// What a variable must have to be found; names are compared as they are.
struct VarKey {
  std::optional<TextView> name{};
  std::optional<std::int32_t> role{};
  std::optional<std::int32_t> tag{};
};

// The variables of a list by what they are for, each in list order.
struct VarGroups {
  using Vars = std::vector<const qjVar*>;

  std::array<Vars, qjVar::kRoles> ofRole;
  std::array<std::array<Vars, 2>, 2> ofRoleAndMeasure;  // of roles 0 and 1
  std::array<Vars, 2> ofMeasure;                        // of roles 0 and 1 together
};

// Owns its variables, which keep their addresses until they are dropped. Finding one by name or number takes
// the same time in a list of ten and of ten thousand. Used by one thread at a time, or by many that only
// read.
class qjVarList {
  struct Entry : qjVar {
    std::uint64_t order;  // ascending in the list
  };
  using Entries = std::vector<std::unique_ptr<Entry>>;

 public:
  enum class Namesakes {
    Replace,  // a new variable takes the place of one with its role and name
    Keep,
  };
  class Iterator : public Entries::const_iterator {
   public:
    explicit Iterator(Entries::const_iterator at) : Entries::const_iterator(at) {}
    const qjVar& operator*() const { return *Entries::const_iterator::operator*(); }
    const qjVar* operator->() const { return &**this; }
  };

  explicit qjVarList(Namesakes rule = Namesakes::Replace) : namesakes(rule) {}

  Namesakes Rule() const { return namesakes; }
  std::size_t size() const { return vars.size(); }
  bool empty() const { return vars.empty(); }
  Iterator begin() const { return Iterator(vars.begin()); }
  Iterator end() const { return Iterator(vars.end()); }
  const qjVar& operator[](std::size_t position) const { return *vars[position]; }

  const qjVar& AddVar(qjVar var);
  void DropVar(const qjVar& var);
  // Of several the one with the lowest role, of those the first.
  const qjVar* FindVar(const VarKey& key) const;
  // The first one of that name, by the rules of names: neither case nor trailing blanks matter.
  const qjVar* FindName(TextView name) const;

  // Nothing when one of the roles 2 to 5, which a model has once, has two variables.
  std::optional<VarGroups> FinalizeTheList() const;

 private:
  using NameIndex = std::unordered_multimap<std::size_t, Entry*>;
  using TagIndex = std::unordered_multimap<std::int32_t, Entry*>;

  Namesakes namesakes;
  std::uint64_t nextOrder = 0;
  Entries vars;
  NameIndex byName;  // by HashName
  TagIndex byTag;
};

}  // namespace zolt
