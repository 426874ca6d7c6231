#include "tables/columns/cached_columns.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <new>
#include <unordered_set>
#include <utility>

namespace zolt {
namespace {

// Dictionary codes are useless if a block has more than one distinct value per so many rows.
constexpr std::size_t kRowsPerCode = 16;
constexpr std::size_t kMostCodes = std::numeric_limits<CachedColumn::Code>::max();
constexpr std::size_t kFewNumbers = 256;

// All blocks with cached columns, so that their memory can be reclaimed.
struct BlockRegistry {
  std::mutex lock;
  std::unordered_set<const CachedColumns*> blocks;
};
BlockRegistry& Registry() {
  // Never destroyed, because blocks may be freed after static objects.
  static BlockRegistry* const all = new BlockRegistry;
  return *all;
}
std::atomic<std::size_t> allBytes = 0;

// Limits the copying in each moment, so that no query waits long for the benefit of later ones. This amount
// takes all threads about as long as a query: the third query on a table of ten million rows finds its
// columns cached.
class CopyingLimit {
 public:
  bool Admit(std::size_t bytes) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds kMoment{100};
    constexpr std::size_t kMost = std::size_t{512} << 20;  // bytes
    const std::lock_guard guard(lock);
    if (const auto now = Clock::now(); now - begin > kMoment) {
      begin = now;
      taken = 0;
    }
    if (taken + bytes > kMost) return false;
    taken += bytes;
    return true;
  }

 private:
  std::mutex lock;
  std::chrono::steady_clock::time_point begin{};
  std::size_t taken = 0;
};

// The blocks of a grid are small, and so are their columns. Allocating small pages for each takes longer than
// filling it, so consecutive columns share a large page, which is freed with the last of them.
RowMemory AllocateColumn(std::size_t bytes) {
  constexpr std::size_t kPage = std::size_t{2} << 20, kLine = 64;
  if (bytes < kPage / 128 || bytes > kPage / 8) return RowMemory(bytes, RowMemory::Pages::Lasting);
  static SpinMutex lock;
  static RowMemory page;
  static std::size_t end = 0;  // end of the used part
  const std::lock_guard guard(lock);
  if (end + bytes > page.size()) page = RowMemory(kPage, RowMemory::Pages::Lasting), end = 0;
  return page.Part(std::exchange(end, end + (bytes + kLine - 1) / kLine * kLine), bytes);
}

// The length is a template parameter so that each value is copied by one instruction.
template <std::size_t kLength>
void CopyValues(const char* from, std::size_t step, std::size_t count, char* to) {
  for (std::size_t i = 0; i < count; ++i) std::memcpy(to + i * kLength, from + i * step, kLength);
}

}  // namespace

CachedColumn::CachedColumn(const Place& itsPlace, std::size_t rows)
    : place(itsPlace),
      rowCount(rows),
      mostCodes(place.form == Form::DictionaryNumbers ? kFewNumbers
                                                      : std::min(rows / kRowsPerCode, kMostCodes)),
      number([] {
        static std::atomic<std::uint64_t> last = 0;
        return ++last;
      }()),
      chunks((rows + kChunkRows - 1) / kChunkRows),
      codes(HasCodes() ? place.length : 0) {}

CachedColumn::~CachedColumn() { allBytes -= taken; }

bool CachedColumn::Read(std::size_t chunk, const PlainRows& rows, const MemoryLimit& limit) {
  std::atomic<State>& state = chunks[chunk];
  State now = state.load(std::memory_order_acquire);
  if (now == State::New) {
    state.compare_exchange_strong(now, State::Read);
    return false;
  }
  if (now != State::Read || !state.compare_exchange_strong(now, State::Filling)) return now == State::Cached;
  const std::size_t begin = chunk * kChunkRows;
  now = Fill(begin, std::min(begin + kChunkRows, rowCount), rows, limit);
  state.store(now, std::memory_order_release);
  return now == State::Cached;
}

CachedColumn::State CachedColumn::Fill(std::size_t begin, std::size_t end, const PlainRows& rows,
                                       const MemoryLimit& limit) {
  static CopyingLimit copyingLimit;
  constexpr std::size_t kLeastWork = sizeof(double);  // per row, in copied bytes
  if (place.form == Form::DictionaryNumbers) {
    if (!MayTakeMemory()) return State::Read;
    if (!MayBeFew(begin, end, rows)) return State::Refused;
  }
  if (!copyingLimit.Admit((end - begin) * std::max(Width(), kLeastWork)) || !TakeMemory(rows, limit)) {
    return State::Read;
  }
  if (place.form == Form::Codes) return Encode<Code>(begin, end, rows);
  if (place.form == Form::DictionaryNumbers) return Encode<std::uint8_t>(begin, end, rows);
  if (IsRanked()) return Rank(begin, end, rows), State::Cached;
  const char* const from = rows.first + begin * rows.length + place.offset;
  char* const to = reinterpret_cast<char*>(memory.data()) + begin * place.length;
  if (place.length == sizeof(double)) {
    CopyValues<sizeof(double)>(from, rows.length, end - begin, to);
  } else {
    for (std::size_t i = 0; i < end - begin; ++i) {
      std::memcpy(to + i * place.length, from + i * rows.length, place.length);
    }
  }
  return State::Cached;
}

// Whether there is memory, or it is time to try again.
bool CachedColumn::MayTakeMemory() {
  const std::lock_guard guard(lock);
  return memory || std::chrono::steady_clock::now() >= nextTry;
}

bool CachedColumn::TakeMemory(const PlainRows& rows, const MemoryLimit& limit) {
  constexpr std::chrono::seconds kPatience{10};  // checking the limit costs more than a column saves
  const std::lock_guard guard(lock);
  if (memory) return true;
  const auto now = std::chrono::steady_clock::now();
  const std::size_t bytes = rowCount * Width() + (HasBytes() ? kTable : 0);
  if (now < nextTry) return false;
  nextTry = now + kPatience;
  if (!limit.HasSpare(static_cast<double>(bytes))) return false;
  try {
    memory = AllocateColumn(bytes);
  } catch (const std::bad_alloc&) {
    return false;
  }
  if (IsRanked()) ChooseRanks(rows);
  taken = bytes;
  allBytes += bytes;
  return true;
}

// Detects most columns with many distinct numbers by a sample, without allocating memory.
bool CachedColumn::MayBeFew(std::size_t begin, std::size_t end, const PlainRows& rows) const {
  Numbering some(place.length);
  some.Reserve(kFewNumbers + 1);
  for (std::size_t i = begin; i < std::min(begin + 2 * kFewNumbers, end) && some.Size() <= kFewNumbers; ++i) {
    (void)some.FindOrAdd(rows.first + i * rows.length + place.offset);
  }
  return some.Size() <= kFewNumbers;
}

// Fails if there are too many distinct values.
template <typename CodeOfForm>
CachedColumn::State CachedColumn::Encode(std::size_t begin, std::size_t end, const PlainRows& rows) {
  const std::lock_guard guard(lock);
  CodeOfForm* const to = reinterpret_cast<CodeOfForm*>(memory.data() + (HasBytes() ? kTable : 0));
  for (std::size_t i = begin; i < end; ++i) {
    const char* const value = rows.first + i * rows.length + place.offset;
    const std::uint64_t word = codes.Word(value);
    std::uint32_t code = codes.Find(word, value);
    if (code == Numbering::kNone) {
      if (codes.Size() == mostCodes) return State::Refused;
      code = codes.Add(word, value);
      if (HasBytes()) AddNumber(code, value);
    }
    to[i] = static_cast<CodeOfForm>(code);
  }
  return State::Cached;
}

void CachedColumn::AddNumber(std::size_t code, const char* value) {
  constexpr double kLarge = 1e7;
  std::memcpy(memory.data() + code * sizeof(double), value, sizeof(double));
  const double added = Numbers()[code];
  if (!(std::abs(added) < kLarge) || added != std::trunc(added)) areSmall = false;
}

// Chooses the limits of the ranks from a sample, so that all ranks have about the same frequency. A value
// that fills a whole rank gets a rank of its own.
void CachedColumn::ChooseRanks(const PlainRows& rows) {
  constexpr std::size_t kEach = 8, kMost = 255;
  std::array<std::uint64_t, kEach * kMost> some;
  for (std::uint32_t i = 0; i < some.size(); ++i) {
    const std::uint32_t part = i * 0x9E3779B9;  // pseudo-random, to avoid any regularity of the rows
    some[i] = WordOf(rows, part * rowCount >> 32);
  }
  std::ranges::sort(some);
  auto& begins = *new (memory.data()) ValueRanks::Begins;
  begins.fill(~std::uint64_t{0});
  begins[0] = 0;
  std::size_t last = 0;
  std::uint64_t before = 0;
  for (std::size_t i = 0; i < some.size(); i += kEach) {
    const std::uint64_t begin = some[i] == before ? before + 1 : some[i];
    before = some[i];
    if (begin > begins[last]) begins[++last] = begin;
  }
}

void CachedColumn::Rank(std::size_t begin, std::size_t end, const PlainRows& rows) {
  const ValueRanks::Begins& begins = RankBegins();
  char* const to = reinterpret_cast<char*>(memory.data()) + sizeof begins;
  for (std::size_t i = begin; i < end; ++i) {
    const std::uint64_t word = WordOf(rows, i);
    std::size_t rank = 0;
    for (std::size_t step = begins.size() / 2; step > 0; step /= 2) {
      rank += begins[rank + step] <= word ? step : 0;
    }
    to[i] = static_cast<char>(rank);
  }
}

CachedData::CachedData(std::size_t itsBytes) : bytes(itsBytes) { allBytes += bytes; }
CachedData::~CachedData() { allBytes -= bytes; }

CachedColumns::~CachedColumns() {
  if (!isRegistered) return;
  BlockRegistry& all = Registry();
  const std::lock_guard guard(all.lock);
  all.blocks.erase(this);
}

void CachedColumns::Register() const {
  if (isRegistered || isRegistered.exchange(true)) return;
  BlockRegistry& all = Registry();
  const std::lock_guard guard(all.lock);
  all.blocks.insert(this);
}

std::shared_ptr<CachedColumn> CachedColumns::Find(const CachedColumn::Place& place, std::size_t rows) const {
  Register();
  const std::lock_guard guard(lock);
  std::shared_ptr<CachedColumn>& column = columns[place];
  if (!column) column = std::make_shared<CachedColumn>(place, rows);
  return column;
}

std::shared_ptr<const CachedData> CachedColumns::FindCached(const std::string& name, bool& wasAsked) const {
  constexpr std::size_t kMost = 8;
  Register();
  const std::lock_guard guard(lock);
  const auto found = std::ranges::find(made, name, &Named::first);
  wasAsked = found != made.end();
  wasAsked ? void(std::rotate(found, found + 1, made.end())) : void(made.emplace_back(name, nullptr));
  if (made.size() > kMost) made.erase(made.begin());
  return made.back().second;
}

std::shared_ptr<const CachedData> CachedColumns::GetCached(const std::string& name) const {
  const std::lock_guard guard(lock);
  const auto found = std::ranges::find(made, name, &Named::first);
  return found == made.end() ? nullptr : found->second;
}

void CachedColumns::Keep(const std::string& name, std::shared_ptr<const CachedData> column) const {
  const std::lock_guard guard(lock);
  const auto found = std::ranges::find(made, name, &Named::first);
  if (found != made.end()) found->second = std::move(column);
}

std::size_t CachedColumns::Bytes() const {
  const std::lock_guard guard(lock);
  std::size_t bytes = 0;
  for (const auto& [place, column] : columns) bytes += column->Bytes();
  for (const auto& [name, column] : made) bytes += column ? column->bytes : 0;
  return bytes;
}

void CachedColumns::Clear() const {
  const std::lock_guard guard(lock);
  columns.clear();
  made.clear();
}

bool CachedColumns::ReleaseUnused() {
  if (AllBytes() == 0) return false;
  BlockRegistry& all = Registry();
  const std::lock_guard guard(all.lock);
  for (const CachedColumns* const block : all.blocks) block->Clear();
  return true;
}

std::size_t CachedColumns::AllBytes() { return allBytes; }

}  // namespace zolt
