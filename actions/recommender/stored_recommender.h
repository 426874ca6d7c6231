// The recommenders of the server. They are immutable snapshots: a request can use what it has found, even if
// other requests drop or replace it meanwhile.
// All processes have the same recommenders, each with its rows of the source tables, the ratings of its
// users, and the methods' data for its items.
#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "actions/recommender/recommend_query.h"
#include "engines/recommender/descriptions.h"
#include "request/instance.h"
#include "tables/table.h"

namespace zolt {

// A table that is published for the lifetime of this object.
struct PublishedTable {
  PublishedTable(TableList& itsList, Text itsLabel, SharedTable itsTable)
      : list(itsList), label(std::move(itsLabel)), table(std::move(itsTable)) {}
  ~PublishedTable() { (void)list.Remove(*table); }
  PublishedTable(const PublishedTable&) = delete;
  PublishedTable& operator=(const PublishedTable&) = delete;

  TableList& list;
  const Text label;
  const SharedTable table;
};

struct StoredMethod;
using SharedStoredMethod = std::shared_ptr<const StoredMethod>;

// A method that has been built. Immutable.
struct StoredMethod {
  MethodKind kind;
  std::string label;
  SharedMethod method;
  std::optional<HeldOut> heldOut;
  // Parameters, needed to build it again.
  RecommendQuery query;
  Text where;
  // For ensembles.
  std::vector<SharedStoredMethod> members{};
  std::vector<double> weights{};
  std::vector<std::shared_ptr<PublishedTable>> tables{};  // published tables with details of the method

  // The condition on the ratings it was built from; empty: all. That of clusters selects the items or users
  // to be clustered, unless these are read from the ratings.
  Text WhereOfRatings() const {
    const bool hasOther = kind == MethodKind::Cluster &&
                          (query.clusterSide == query.kItems || query.clusterSide == query.kUsers);
    return hasOther ? Text() : where;
  }
  // Association rules may have the same name as another method.
  bool HasNameOf(MethodKind other, std::string_view itsLabel) const {
    return label == itsLabel && (kind == MethodKind::Arm) == (other == MethodKind::Arm);
  }
};

// Snapshot of a source table.
struct SourceTable {
  enum Content { Ratings, Items, Users };

  Content content;
  std::weak_ptr<const ServerTable> source;  // to detect later changes
  VisibleTable visible;
  Text where;                  // the client's selection of rows
  SharedPublishedKeys keys{};  // to read it; null: no key required
};

// A recommender: its settings, and what it has learned from its tables.
class StoredRecommender {
 public:
  // What the recommender has learned. Immutable: updates create a new object.
  struct Knowledge {
    std::vector<SourceTable> tables;
    SharedPublishedKeys sources;  // keys for all tables; see request/source_keys.h

    SharedRatings ratings;        // null without a table of ratings
    SharedDescriptions items;     // in processes that talk to clients; null without a table of items
    SharedDescriptions users;     // in each process, those of its rows
    std::uint32_t userCount = 0;  // in the table of users
    // Association rules come last, so that a lookup by name alone finds other methods first.
    std::vector<SharedStoredMethod> methods;
    double modified = 0;

    const SourceTable* Find(SourceTable::Content content) const {
      const auto found = std::ranges::find(tables, content, &SourceTable::content);
      return found == tables.end() ? nullptr : &*found;
    }
    // Returns whether a further table changes the recommender's results.
    bool IsChangedBy(SourceTable::Content content) const {
      return Find(SourceTable::Ratings) || Find(content);
    }
    // Returns whether adding this method changes the result of requests that name it, or only its label.
    bool IsChangedBy(MethodKind kind, std::string_view label) const {
      return std::ranges::any_of(methods, [&](const SharedStoredMethod& each) {
        return each->label == label && (kind != MethodKind::Arm || each->kind == MethodKind::Arm);
      });
    }
    // The encoding of all texts, which is that of the first table. Null without tables.
    const Transcoder* Encoding() const {
      return tables.empty() ? nullptr : tables.front().visible.table->encoding;
    }
  };
  using SharedKnowledge = std::shared_ptr<const Knowledge>;

  ServerTable identity;  // name, owner and keys: recommenders are protected like tables
  std::string label;
  RatingColumns columns;
  Text where;                   // selection of ratings
  Text formatCatalog;           // for reading the ratings
  std::int32_t clientWord = 0;  // opaque value from the creator, returned on renewal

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
using SharedRecommender = std::shared_ptr<StoredRecommender>;

// All recommenders of this process.
class StoredRecommenders final : public InstanceData {
 public:
  explicit StoredRecommenders(InstanceState&) {}

  // Must be held while recommenders are changed in all processes, so that these stay consistent.
  GridLock Lock(Communicator& request) { return {lock, request}; }

  SharedRecommender Find(std::string_view name) const {  // null: not found
    const std::lock_guard guard(lock);
    const auto found = std::ranges::find(
        all, name, [](const auto& each) -> std::string_view { return each->identity.name; });
    return found == all.end() ? nullptr : *found;
  }
  bool Has(const SharedRecommender& one) const {
    const std::lock_guard guard(lock);
    return std::ranges::find(all, one) != all.end();
  }
  // Replaces `old`, or adds another recommender.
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
