#include "numeric/random/messages.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <stdexcept>
#include <string>

#include "numeric/random/engines.h"
#include "numeric/random/seeds.h"
#include "numeric/random/variates.h"

namespace zolt {
namespace {

// For reports whose level is determined by the status.
constexpr StatusLevel kOwnLevel = StatusLevel::Silent;

// Records all messages and reports.
class Journal : public QJJournal {
 public:
  void Message(StatusLevel level, TextView line) override { lines.push_back({level, Text(line)}); }
  Status Report(Status status, MessageArguments arguments) override {
    return Report(kOwnLevel, status, arguments);
  }
  Status Report(StatusLevel level, Status status, MessageArguments) override {
    reports.emplace_back(level, status);
    return status;
  }
  bool HasMessages() const override { return !lines.empty(); }
  std::vector<JournalLine> Lines() const override { return lines; }
  void Clear() override { lines.clear(); }
  std::vector<JournalLine> Drain() override { return std::exchange(lines, {}); }
  void Attach(std::function<void(const JournalLine&)>) override {}

  std::vector<JournalLine> lines;
  std::vector<std::pair<StatusLevel, Status>> reports;
};

// A host with only a journal and named values.
class Host : public QJHandle {
 public:
  Host() { Exported_QJHandle = this; }
  ~Host() override { Exported_QJHandle = nullptr; }

  std::unique_ptr<QJEvent> CreateEvent(std::string_view) override { throw std::logic_error("event"); }
  std::unique_ptr<QJJournal> CreateJournal(std::string_view) override { throw std::logic_error("journal"); }
  std::unique_ptr<QJPool> CreatePool(std::string_view) override { throw std::logic_error("pool"); }
  std::unique_ptr<QJLibrary> LoadLibrary(TextView, QJJournal*) override { return nullptr; }
  std::unique_ptr<QJThread> CreateThread(std::string_view, std::function<Status()>) override {
    return nullptr;
  }
  std::array<std::byte, 16> NewSalt() override { return {}; }
  void Trap(const std::function<void()>& body) override { body(); }

  void RemoveNamedValue(TextView name) override { values.erase(Text(name)); }
  bool NamedValueExists(TextView name) const override { return values.contains(Text(name)); }
  Status GetNamedValue(TextView name, NamedValue& value) const override {
    const auto found = values.find(Text(name));
    if (found == values.end()) return QJ_E_VALUE_NOT_FOUND;
    value = found->second;
    return {};
  }
  Status SetNamedValue(TextView name, NamedValue value) override {
    values[Text(name)] = std::move(value);
    return {};
  }
  QJJournal& Journal() override { return journal; }

  zolt::Journal journal;
  std::map<Text, NamedValue> values;
};

std::string Ascii(const Text& text) { return {text.begin(), text.end()}; }

TEST(RandomMessages, AreFilteredByOptions) {
  using Reports = std::vector<std::pair<StatusLevel, Status>>;
  const auto reported = [](std::map<TextView, TextView> options) {
    Host host;
    for (const auto& [name, word] : options) host.values[U"OSENV.ULB_RNG_" + Text(name)] = Text(word);
    zrngmsg(StatusLevel::Trace, QJRNG_E_RNG_851, {});
    zrngmsg(StatusLevel::Warning, QJRNG_E_RNG_817, {});
    zrngmsg(StatusLevel::Error, QJRNG_E_RNG_81B, {});
    return host.journal.reports;
  };
  const std::pair note(StatusLevel::Note, QJRNG_E_RNG_851);
  const std::pair warning(StatusLevel::Warning, QJRNG_E_RNG_817);
  const std::pair error(StatusLevel::Error, QJRNG_E_RNG_81B);
  const std::pair unknownWord(kOwnLevel, QJRNG_E_NAMEVALUE_8C9);
  EXPECT_EQ(reported({}), Reports{error});
  EXPECT_EQ(reported({{U"MESSAGES", U"all  "}}), (Reports{note, warning, error}));
  EXPECT_EQ(reported({{U"MESSAGES", U"Warnings"}}), (Reports{warning, error}));
  EXPECT_EQ(reported({{U"MESSAGES", U"none"}}), Reports{});

  // The last message within the limit is followed by a note.
  EXPECT_EQ(reported({{U"MESSAGES", U"WARN"}, {U"ERROR_LIMIT", U"1"}}),
            (Reports{{kOwnLevel, QJRNG_E_NAMEVALUE_8CA}, warning}));
  // Information can be raised to another level, up to errors.
  EXPECT_EQ(reported({{U"SEVERITY", U"error"}}), (Reports{{StatusLevel::Error, QJRNG_E_RNG_851}, error}));
  EXPECT_EQ(reported({{U"SEVERITY", U"none"}}), (Reports{unknownWord, error}));
  // An unknown word is reported once and then ignored.
  EXPECT_EQ(reported({{U"MESSAGES", U"some"}}), (Reports{unknownWord, error}));
}

TEST(RandomMessages, OptionsChooseEngineAndSeed) {
  Host host;
  host.values[U"OSENV.ULB_RNG_METHOD"] = Text(U"xor128");
  host.values[U"qjbug.RNGSEED"] = 42.0;
  MRStruct random{};
  zmrsrnd(&random);
  EXPECT_STREQ(random.descriptor->name, "XOR128");
  EXPECT_EQ(random.seedUsed, 42u);
  EXPECT_EQ(zrngi31(), 42);

  host.values[U"OSENV.ULB_RNG_METHOD"] = Text(U" xor128");
  EXPECT_EQ(ChooseEngine(U"").status, QJRNG_E_RNG_80B);
  host.values[U"qjbug.RNGSEED"] = 0x1p40;
  EXPECT_EQ(zrngi64(), 1ull << 40);
  EXPECT_LT(zrngi31(), 0x7FFFFFFF);
}

TEST(RandomMessages, DumpsShowFourWordsALine) {
  Host host;
  const std::uint64_t words[] = {0x1, 0xABCDEF};
  kXOR128.dump_blob_64(words, 2);
  kXOR128.dump_blob_32(words, 9);
  kXOR128.dump_blob_32(words, 1);
  kXOR128.dump_blob_32(words, -1);
  kRDRAND.dump_blob_32(nullptr, 1);
  std::string all;
  for (const JournalLine& line : host.journal.lines) all += Ascii(line.text) + "\n";
  EXPECT_EQ(all,
            "     0:                1    1:           abcdef\n"
            "     0:        1    1:        0    2:   abcdef    3:        0\n"
            "     0:        1\n"
            "        Further elements omitted.\n"
            "        Further elements omitted.\n");
}

// A state restored from its dump must continue with the same numbers.
TEST(RandomMessages, DumpsLoadBack) {
  for (const ZrngEngine* engine :
       {&kMTHYBRID, &kMT64, &kXORGENS, &kXOR1024, &kFRY2X32, &kFRY4X64, &kPCG64I}) {
    Host host;
    MRStruct random{};
    random.methodName = engine->name;
    random.seedDouble = 7;
    zmrsrnd(&random);
    for (int i = 0; i < 1001; ++i) GetOneVariateUNIFORM(&random);

    engine->dump_blob_32(random.state, 1000);
    MRStruct loaded = random;
    std::ranges::fill(loaded.state, std::byte{0});
    for (const JournalLine& line : host.journal.lines) {
      const std::string text = Ascii(line.text);
      for (std::size_t colon = text.find(':'); colon != text.npos; colon = text.find(':', colon + 1)) {
        const auto word = static_cast<std::uint32_t>(std::stoul(text.substr(colon + 1, 9), nullptr, 16));
        const int index = std::stoi(text.substr(colon - 3, 3));
        std::memcpy(loaded.state + 4 * index, &word, sizeof word);
      }
    }
    for (int i = 0; i < 1000; ++i) {
      ASSERT_EQ(GetOneVariateUNIFORM(&loaded), GetOneVariateUNIFORM(&random)) << engine->name;
    }
  }
}

}  // namespace
}  // namespace zolt
