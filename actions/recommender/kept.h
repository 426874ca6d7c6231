// The recommenders of the server. They lie where clients are talked to. What a request has found stays as
// long as it needs it, whatever others drop or build meanwhile.
#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "actions/recommender/wire.h"
#include "engines/recommender/held_out.h"
#include "request/instance.h"
#include "tables/table.h"

namespace zolt {

// Never changes.
struct KeptMethod {
  MethodKind kind;
  std::string label;
  SharedMethod method;
  std::optional<HeldOut> heldOut;
};
using SharedKeptMethod = std::shared_ptr<const KeptMethod>;

struct KeptRecommender {
  struct Content {
    SharedRatings ratings;  // none before a table is added
    std::vector<SharedKeptMethod> methods;
    double modified;
  };

  ServerTable identity;  // its name, owner and keys: it is protected like a table
  std::string label;
  RatingColumns columns;
  Text where;  // which ratings it takes

  Content Now() const {
    const std::lock_guard guard(lock);
    return content;
  }
  template <typename Change>
  auto Update(Change change) {
    const std::lock_guard guard(lock);
    return change(content);
  }

 private:
  mutable std::mutex lock;
  Content content{};
};
using SharedRecommender = std::shared_ptr<KeptRecommender>;

class KeptRecommenders final : public KeptState {
 public:
  explicit KeptRecommenders(InstanceState&) {}

  SharedRecommender Find(std::string_view name) const {  // null: there is none
    const std::lock_guard guard(lock);
    const auto found = Place(name);
    return found == all.end() ? nullptr : *found;
  }
  // False when another one has the name.
  bool Add(SharedRecommender made) {
    const std::lock_guard guard(lock);
    if (Place(made->identity.name) != all.end()) return false;
    all.push_back(std::move(made));
    return true;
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
  std::vector<SharedRecommender>::const_iterator Place(std::string_view name) const {
    return std::ranges::find(all, name,
                             [](const auto& each) -> std::string_view { return each->identity.name; });
  }

  mutable std::mutex lock;
  std::vector<SharedRecommender> all;
};

}  // namespace zolt
