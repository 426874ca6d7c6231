#include "engines/recommender/shared_users.h"

#include <cstring>

#include "host/api/interruption.h"
#include "sparse/move_records.h"

namespace zolt {

Status SharedUsers::Gather(const TaskGroup& taskGroup, const RecommenderMethod& method,
                           const RatingRows& known, std::span<const std::uint32_t> users,
                           bool areDistributed) {
  numbers = users;
  rows = &known;
  areHere = taskGroup.IsAlone();
  factors.clear();
  method.AddFactors(factors);
  if (areHere) return {};
  bytes.clear();
  similar.clear();
  RETURN_IF_FAILED(method.FindSimilar(taskGroup, users, similar));
  if (!areDistributed) Pack(*method.ratings, 0, users.size());
  RETURN_IF_FAILED(areDistributed ? Distribute(taskGroup, *method.ratings) : taskGroup.Gather(bytes));
  places.assign(users.size(), bytes.size());
  std::size_t width = 0;
  for (const UserFactors* const each : factors) width += each->width;
  for (std::size_t begin = 0; begin < bytes.size();) {
    Header header;
    std::memcpy(&header, &bytes[begin], sizeof header);
    places[header.place] = begin;
    begin += sizeof header + (header.ratings + width + (header.ratings + 1) / 2) * sizeof(double);
  }
  return {};
}

Status SharedUsers::Distribute(const TaskGroup& taskGroup, const Ratings& ratings) {
  std::vector<std::vector<std::byte>> messages;
  for (int i = 0; i < taskGroup.Size(); ++i) {
    Pack(ratings, taskGroup.BeginOf(i, numbers.size()), taskGroup.BeginOf(i + 1, numbers.size()));
    messages.push_back(std::exchange(bytes, {}));
  }
  RETURN_IF_FAILED(taskGroup.Agree());
  RETURN_IF_FAILED(ExchangeLists(*taskGroup.Grid(), messages));
  for (std::vector<std::byte>& message : messages) {
    if (message.size() > bytes.size()) std::swap(message, bytes);
    Pack<std::byte>(message);
  }
  return {};
}

void SharedUsers::Pack(const Ratings& ratings, std::size_t begin, std::size_t end) {
  for (std::size_t place = begin; place < end; ++place) {
    const std::uint32_t user = numbers[place];
    if (!rows->Has(user)) continue;
    const auto [items, values] = (*rows)[user];
    const Header header{place, values.size(), ratings.MeanOf(user)};
    Pack(std::span(&header, 1));
    Pack(values);
    for (const UserFactors* const each : factors) {
      Pack(std::span(each->all).subspan((user - rows->first) * each->width, each->width));
    }
    Pack(items);
  }
}

template <typename Value>
void SharedUsers::Pack(std::span<const Value> values) {
  constexpr std::size_t kWord = sizeof(double);
  const std::span<const std::byte> its = std::as_bytes(values);
  CheckCapacity(bytes, bytes.size() + its.size());
  bytes.insert(bytes.end(), its.begin(), its.end());
  bytes.resize((bytes.size() + kWord - 1) / kWord * kWord);
}

void SharedUsers::Show(std::size_t place, Profile& profile) const {
  const std::uint32_t user = numbers[place];
  profile.similar = similar;
  profile.place = place;
  if (areHere ? !rows->Has(user) : places[place] == bytes.size()) return profile.Show(user, {}, kMissing);
  if (areHere) {
    profile.Show(user, (*rows)[user], profile.ratings.MeanOf(user));
    for (const UserFactors* const each : factors) profile.ShowFactors(*each, &each->all[user * each->width]);
    return;
  }
  Header header;
  const std::byte* const its = &bytes[places[place]];
  std::memcpy(&header, its, sizeof header);
  const auto* const values = reinterpret_cast<const double*>(its + sizeof header);
  const double* next = values + header.ratings;
  for (const UserFactors* const each : factors) next += each->width;
  const auto* const items = reinterpret_cast<const std::uint32_t*>(next);
  profile.Show(user, {{items, header.ratings}, {values, header.ratings}}, header.mean);
  next = values + header.ratings;
  for (const UserFactors* const each : factors) {
    profile.ShowFactors(*each, next);
    next += each->width;
  }
}

}  // namespace zolt
