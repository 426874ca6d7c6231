// The recommenders of the server. What a request has found stays as long as it needs it, whatever others drop
// or build meanwhile.
//
// All processes have the same ones, each with its rows of the tables that they have learned from, the ratings
// of its users, and what methods know of its items.
#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "actions/recommender/question.h"
#include "engines/recommender/descriptions.h"
#include "request/instance.h"
#include "tables/table.h"

namespace zolt {

// A table that others may read as long as this object lives.
struct LentTable {
  LentTable(TableList& itsList, Text itsLabel, SharedTable itsTable)
      : list(itsList), label(std::move(itsLabel)), table(std::move(itsTable)) {}
  ~LentTable() { (void)list.Remove(*table); }
  LentTable(const LentTable&) = delete;
  LentTable& operator=(const LentTable&) = delete;

  TableList& list;
  const Text label;
  const SharedTable table;
};

struct KeptMethod;
using SharedKeptMethod = std::shared_ptr<const KeptMethod>;

// Never changes.
struct KeptMethod {
  MethodKind kind;
  std::string label;
  SharedMethod method;
  std::optional<HeldOut> heldOut;
  // How it was built, to build it again.
  RecommendQuestion question;
  Text where;
  // Of an ensemble.
  std::vector<SharedKeptMethod> members{};
  std::vector<double> weights{};
  std::vector<std::shared_ptr<LentTable>> tables{};  // that tell of what it has learned

  // Rules may be called like another method.
  bool HasNameOf(MethodKind other, std::string_view itsLabel) const {
    return label == itsLabel && (kind == MethodKind::Arm) == (other == MethodKind::Arm);
  }
};

// A table as it was when a recommender learned from it.
struct KeptTable {
  enum Content { Ratings, Items, Users };

  Content content;
  std::weak_ptr<const ServerTable> source;  // to tell whether it has changed since
  Work work;
  Text where;           // which rows its client has chosen
  SharedRights keys{};  // to read it, unless everybody may
};

class KeptRecommender {
 public:
  // Never changes either: whoever learns more makes another one.
  struct Knowledge {
    std::vector<KeptTable> tables;
    SharedRights sources;  // the keys to them all; see request/sources.h

    SharedRatings ratings;                  // none before there is a table of them
    SharedDescriptions items;               // where clients are talked to; none without such a table
    SharedDescriptions users;               // in each process those of its rows
    std::uint32_t userCount = 0;            // of all that they name
    std::vector<SharedKeptMethod> methods;  // rules come last: who asks for a name alone means others
    double modified = 0;

    const KeptTable* Find(KeptTable::Content content) const {
      const auto found = std::ranges::find(tables, content, &KeptTable::content);
      return found == tables.end() ? nullptr : &*found;
    }
    // Whether a further table changes what the recommender tells.
    bool IsChangedBy(KeptTable::Content content) const { return Find(KeptTable::Ratings) || Find(content); }
    // Whether requests that name this method, or its label alone, get another one so far.
    bool IsChangedBy(MethodKind kind, std::string_view label) const {
      return std::ranges::any_of(methods, [&](const SharedKeptMethod& each) {
        return each->label == label && (kind != MethodKind::Arm || each->kind == MethodKind::Arm);
      });
    }
    // Of all texts: that of the first table. Null without one.
    const Transcoder* Encoding() const {
      return tables.empty() ? nullptr : tables.front().work.table->encoding;
    }
  };
  using SharedKnowledge = std::shared_ptr<const Knowledge>;

  ServerTable identity;  // its name, owner and keys: it is protected like a table
  std::string label;
  RatingColumns columns;
  Text where;                   // which ratings it takes
  Text formatCatalog;           // by which it reads them
  std::int32_t clientWord = 0;  // its creator's, who gets it back

  SharedKnowledge Now() const {
    const std::lock_guard guard(lock);
    return known;
  }
  template <typename Change>
  void Update(Change change) {
    const std::lock_guard guard(lock);
    auto next = std::make_shared<Knowledge>(*known);
    change(*next);
    known = std::move(next);
  }

 private:
  mutable std::mutex lock;
  SharedKnowledge known = std::make_shared<Knowledge>();
};
using SharedRecommender = std::shared_ptr<KeptRecommender>;

class KeptRecommenders final : public KeptState {
 public:
  explicit KeptRecommenders(InstanceState&) {}

  // Whatever changes is changed in all processes while this is held, so that they find the same.
  GridLock Lock(Communicator& request) { return {lock, request}; }

  SharedRecommender Find(std::string_view name) const {  // null: there is none
    const std::lock_guard guard(lock);
    const auto found = std::ranges::find(
        all, name, [](const auto& each) -> std::string_view { return each->identity.name; });
    return found == all.end() ? nullptr : *found;
  }
  bool Has(const SharedRecommender& one) const {
    const std::lock_guard guard(lock);
    return std::ranges::find(all, one) != all.end();
  }
  // In the place of another one, or as a further one.
  void Add(SharedRecommender made, const SharedRecommender& old = {}) {
    const std::lock_guard guard(lock);
    const auto place = std::ranges::find(all, old);
    if (place == all.end()) return all.push_back(std::move(made));
    *place = std::move(made);
  }
  void Remove(const SharedRecommender& old) {
    const std::lock_guard guard(lock);
    std::erase(all, old);
  }
  std::vector<SharedRecommender> All() const {
    const std::lock_guard guard(lock);
    return all;
  }

 private:
  mutable std::recursive_mutex lock;
  std::vector<SharedRecommender> all;
};

}  // namespace zolt
