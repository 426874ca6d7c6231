#include "engines/recommender/known_users.h"

#include <cstring>

#include "groups/move_records.h"
#include "host/api/interruption.h"

namespace zolt {

Status KnownUsers::Gather(const Team& team, const RecommenderMethod& method, const RatingRows& known,
                          std::span<const std::uint32_t> users, bool areDealt) {
  numbers = users;
  rows = &known;
  areHere = team.IsAlone();
  factors.clear();
  method.AddFactors(factors);
  if (areHere) return {};
  bytes.clear();
  similar.clear();
  RETURN_IF_FAILED(method.FindSimilar(team, users, similar));
  if (!areDealt) Pack(*method.ratings, 0, users.size());
  RETURN_IF_FAILED(areDealt ? Deal(team, *method.ratings) : team.Gather(bytes));
  places.assign(users.size(), bytes.size());
  std::size_t width = 0;
  for (const UserFactors* const each : factors) width += each->width;
  for (std::size_t begin = 0; begin < bytes.size();) {
    Head head;
    std::memcpy(&head, &bytes[begin], sizeof head);
    places[head.place] = begin;
    begin += sizeof head + (head.ratings + width + (head.ratings + 1) / 2) * sizeof(double);
  }
  return {};
}

Status KnownUsers::Deal(const Team& team, const Ratings& ratings) {
  std::vector<std::vector<std::byte>> letters;
  for (int i = 0; i < team.Size(); ++i) {
    Pack(ratings, team.BeginOf(i, numbers.size()), team.BeginOf(i + 1, numbers.size()));
    letters.push_back(std::exchange(bytes, {}));
  }
  RETURN_IF_FAILED(team.Agree());
  RETURN_IF_FAILED(ExchangeLists(*team.Grid(), letters));
  for (std::vector<std::byte>& letter : letters) {
    if (letter.size() > bytes.size()) std::swap(letter, bytes);
    Pack<std::byte>(letter);
  }
  return {};
}

void KnownUsers::Pack(const Ratings& ratings, std::size_t begin, std::size_t end) {
  for (std::size_t place = begin; place < end; ++place) {
    const std::uint32_t user = numbers[place];
    if (!rows->Has(user)) continue;
    const auto [items, values] = (*rows)[user];
    const Head head{place, values.size(), ratings.MeanOf(user)};
    Pack(std::span(&head, 1));
    Pack(values);
    for (const UserFactors* const each : factors) {
      Pack(std::span(each->all).subspan((user - rows->first) * each->width, each->width));
    }
    Pack(items);
  }
}

template <typename Value>
void KnownUsers::Pack(std::span<const Value> values) {
  constexpr std::size_t kWord = sizeof(double);
  const std::span<const std::byte> its = std::as_bytes(values);
  AskForRoom(bytes, bytes.size() + its.size());
  bytes.insert(bytes.end(), its.begin(), its.end());
  bytes.resize((bytes.size() + kWord - 1) / kWord * kWord);
}

void KnownUsers::Show(std::size_t place, Profile& profile) const {
  const std::uint32_t user = numbers[place];
  profile.similar = similar;
  profile.place = place;
  if (areHere ? !rows->Has(user) : places[place] == bytes.size()) return profile.Show(user, {}, kMissing);
  if (areHere) {
    profile.Show(user, (*rows)[user], profile.ratings.MeanOf(user));
    for (const UserFactors* const each : factors) profile.ShowFactors(*each, &each->all[user * each->width]);
    return;
  }
  Head head;
  const std::byte* const its = &bytes[places[place]];
  std::memcpy(&head, its, sizeof head);
  const auto* const values = reinterpret_cast<const double*>(its + sizeof head);
  const double* next = values + head.ratings;
  for (const UserFactors* const each : factors) next += each->width;
  const auto* const items = reinterpret_cast<const std::uint32_t*>(next);
  profile.Show(user, {{items, head.ratings}, {values, head.ratings}}, head.mean);
  next = values + head.ratings;
  for (const UserFactors* const each : factors) {
    profile.ShowFactors(*each, next);
    next += each->width;
  }
}

}  // namespace zolt
