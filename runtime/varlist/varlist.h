// Columns of a table or variables of a request, in a defined order.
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

// A column or variable with its properties.
struct qjVar {
  static constexpr std::int32_t kCharacter = 0;
  static constexpr std::int32_t kNumeric = 1;
  static constexpr std::int32_t kRoles = 12;

  std::int32_t type = kNumeric;  // 2 is a third type
  std::int32_t measure = 0;      // 1 for a class variable
  // 0 to 11; in models 0 effect, 1 response, 2 trials, 3 offset, 4 weight, 5 frequency.
  std::int32_t role = 0;
  std::int32_t tag = 0;  // column number, from 1
  Text name;
  Text label;

  std::int64_t length = 8;  // bytes per value
  std::int32_t offset = 0;  // of the value in a row; negative for computed columns

  Text format;
  std::int64_t formatWidth = 12;
  std::int32_t formatW = 12;
  std::int32_t formatD = 0;

  // Only interpreted by clients and files.
  std::int32_t attrA = 0, attrB = 0, attrC = 0, attrD = 0, attrG = 0, attrH = 0;
  std::vector<std::byte> extra;
};

bool isSameVar(const qjVar& a, const qjVar& b);        // by name
bool hasSameFormatVV(const qjVar& a, const qjVar& b);  // by name, width and decimals
bool hasSameFormatVS(const qjVar& var, const FormatText& format);

// Search criteria for a variable. Names must match exactly.
struct VarKey {
  std::optional<TextView> name{};
  std::optional<std::int32_t> role{};
  std::optional<std::int32_t> tag{};
};

// The variables of a list grouped by their purpose, each group in list order.
struct VarGroups {
  using Vars = std::vector<const qjVar*>;

  std::array<Vars, qjVar::kRoles> ofRole;
  std::array<std::array<Vars, 2>, 2> ofRoleAndMeasure;  // for roles 0 and 1
  std::array<Vars, 2> ofMeasure;                        // for roles 0 and 1 together
};

// A list of variables in a defined order, with an index by name and number. Owns its variables; their
// addresses remain valid until they are dropped. Lookups by name or number take constant time. Not
// thread-safe, except for concurrent reading.
class qjVarList {
  struct Entry : qjVar {
    std::uint64_t order;  // ascending within the list
  };
  using Entries = std::vector<std::unique_ptr<Entry>>;

 public:
  // Handling of variables with the same name.
  enum class Namesakes {
    Replace,  // a new variable replaces an existing one with the same role and name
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
  // If there are several matches, returns the one with the lowest role, then the first one.
  const qjVar* FindVar(const VarKey& key) const;
  // The first variable with this name, ignoring case and trailing blanks.
  const qjVar* FindName(TextView name) const;

  // Fails if a role that can occur only once in a model (2 to 5) has several variables.
  std::optional<VarGroups> FinalizeTheList() const;

 private:
  using NameIndex = std::unordered_multimap<std::size_t, Entry*>;
  using TagIndex = std::unordered_multimap<std::int32_t, Entry*>;

  Namesakes namesakes;
  std::uint64_t nextOrder = 0;
  Entries vars;
  NameIndex byName;  // key: HashName
  TagIndex byTag;
};

}  // namespace zolt
