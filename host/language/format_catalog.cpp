/*
 * Turns the XML text of a catalog into sets of labels and shows values by them. Load finds the
 * cache entry for the text and, under the entry's own lock, lets CatalogReader parse it on first
 * use. The reader collects a format in its draft from the start tag on and turns it into an
 * immutable LabelSet at the end tag. Find wraps such a set in a UserFormat, which shares it with
 * the catalog, so a format stays usable after the cache has dropped its catalog.
 */
#include "host/language/format_catalog.h"

#include <expat.h>

#include <algorithm>
#include <deque>
#include <limits>
#include <mutex>

#include "host/api/missing.h"
#include "host/language/format_parts.h"
#include "host/language/range_map.h"

namespace zolt {
namespace {

constexpr double kInfinity = std::numeric_limits<double>::infinity();

}  // namespace

// RangeMap sorts and searches with this order, so it must also hold for missing values, which can
// be bounds of a range.
struct NumberLess {
  bool operator()(double a, double b) const { return CompareNumbers(a, b) < 0; }
};
struct TextLess {
  bool operator()(TextView a, TextView b) const { return a < b; }
};
using NumberRanges = RangeMap<double, NumberLess>;
using TextRanges = RangeMap<Text, TextLess>;

// The ranges of a format with their labels.
struct LabelSet {
  bool numeric = true;
  NumberRanges numbers;
  TextRanges texts;
  std::vector<Text> labels;  // one for each range
  std::optional<Text> missing;
  std::optional<Text> other;

  // A range wins over `missing`, and `missing` over `other`, which therefore also serves missing
  // values if the set has no label for them. The pointer leads into this set; null means that the
  // value has no label.
  const Text* Label(int range, bool isMissing) const {
    if (range >= 0) return &labels[static_cast<std::size_t>(range)];
    if (isMissing && missing) return &*missing;
    return other ? &*other : nullptr;
  }
};

namespace {

class UserFormat : public Format {
 public:
  UserFormat(std::shared_ptr<const LabelSet> labelSet, const TextForm& itsForm)
      : labels(std::move(labelSet)), form(itsForm) {}

  bool IsNumeric() const override { return labels->numeric; }

  int UsualWidth() const override {
    std::size_t widest = 1;
    const auto measure = [&](const Text& label) {
      widest = std::max(widest, form.encoding.Encode(label).size());
    };
    std::ranges::for_each(labels->labels, measure);
    for (const auto* const label : {&labels->missing, &labels->other}) {
      if (*label) measure(**label);
    }
    return static_cast<int>(widest);
  }

  void Write(double value, std::span<char> field) const override {
    if (!labels->numeric) return Format::Write(value, field);
    if (const Text* label = labels->Label(labels->numbers.Find(value), IsMissing(value))) {
      return WriteLabel(*label, field);
    }
    NumberToText(value, field);
  }

  void Write(std::string_view value, std::span<char> field) const override {
    if (labels->numeric) return Format::Write(value, field);
    const Text decoded = form.encoding.Decode(value);
    // AddRange trims the bounds in the same way, so trailing blanks in the value don't matter. An
    // entirely blank value becomes empty and counts as missing.
    const TextView text = TrimRight(decoded);
    if (const Text* label = labels->Label(labels->texts.Find(text), text.empty())) {
      return WriteLabel(*label, field);
    }
    form.Write(value, field);
  }

 private:
  // Labels are always left-aligned, even those of numbers.
  void WriteLabel(const Text& label, std::span<char> field) const {
    // The character limit applies to the labels of text formats only; those of numbers are limited
    // by the field alone.
    const TextView shown = labels->numeric ? label : TextView(label).substr(0, form.characters);
    const std::size_t length = form.encoding.Encode(shown, field).length;
    std::fill(field.begin() + static_cast<std::ptrdiff_t>(length), field.end(), ' ');
  }

  std::shared_ptr<const LabelSet> labels;
  // The copy still refers to the caller's transcoder, which must outlive the format.
  const TextForm form;
};

// Names can't end with a digit, which would be read as the width, and only names of text formats begin with
// "$".
bool IsFormatName(const Text& name, bool numeric) {
  constexpr std::size_t kLongest = 32;
  // The last condition refuses a lone "$", which GetFormat handles itself as the plain text
  // format.
  return !name.empty() && name.size() <= kLongest && !IsAsciiDigit(name.back()) &&
         (name[0] != '$') == numeric && name.size() > (numeric ? 0u : 1u);
}

// A catalog that is parsed only once: other threads that need it at the same time wait for its lock.
struct CachedCatalog {
  explicit CachedCatalog(TextView text) : xml(text) {}

  const Text xml;
  std::mutex lock;
  std::shared_ptr<const FormatCatalog> catalog;  // null until the text has been parsed
};

// All threads of all requests use the same few catalogs.
std::shared_ptr<CachedCatalog> FindCached(TextView xml) {
  // The newest entry remains even if it alone exceeds the limit of 16 << 20 = 16,777,216
  // characters.
  constexpr std::size_t kMostEntries = 64;
  constexpr std::size_t kMostCharacters = 16 << 20;
  static std::mutex lock;
  static std::deque<std::shared_ptr<CachedCatalog>> recent;
  // Sum of the sizes of the texts in `recent`; it must change together with the list, under the
  // lock.
  static std::size_t characters = 0;

  const std::lock_guard guard(lock);
  // A hit doesn't move the entry, so entries leave in the order in which they were added.
  for (const auto& entry : recent) {
    if (entry->xml == xml) return entry;
  }
  auto added = recent.emplace_front(std::make_shared<CachedCatalog>(xml));
  characters += xml.size();
  while (recent.size() > kMostEntries || (characters > kMostCharacters && recent.size() > 1)) {
    characters -= recent.back()->xml.size();
    recent.pop_back();
  }
  return added;
}

}  // namespace

// Parses the XML text of a catalog.
class CatalogReader {
 public:
  // The given encoding overrides one declared in the text, since Feed converts to UTF-8. The
  // parser keeps `this`, so the reader must not move while it is in use.
  explicit CatalogReader(FormatCatalog& target) : catalog(target), parser(XML_ParserCreate("UTF-8")) {
    XML_SetUserData(parser.get(), this);
    XML_SetElementHandler(
        parser.get(),
        [](void* self, const XML_Char* name, const XML_Char** attributes) {
          static_cast<CatalogReader*>(self)->Begin(name, attributes);
        },
        [](void* self, const XML_Char* name) { static_cast<CatalogReader*>(self)->End(name); });
    // Refuses document types, because entities can expand a short text without limit.
    XML_SetStartDoctypeDeclHandler(
        parser.get(), [](void* self, const XML_Char*, const XML_Char*, const XML_Char*, int) {
          XML_StopParser(static_cast<CatalogReader*>(self)->parser.get(), XML_FALSE);
        });
  }

  bool Read(TextView xml) {
    constexpr std::size_t kPart = 1 << 16;
    for (; xml.size() > kPart; xml.remove_prefix(kPart)) {
      if (!Feed(xml.substr(0, kPart), false)) return false;
    }
    // Only the last part lets the parser report elements that were never closed.
    return Feed(xml, true);
  }

 private:
  struct ParserDeleter {
    void operator()(XML_Parser used) const { XML_ParserFree(used); }
  };

  bool Feed(TextView part, bool last) {
    const std::string bytes = ToUtf8(part);
    return XML_Parse(parser.get(), bytes.data(), static_cast<int>(bytes.size()), last) == XML_STATUS_OK;
  }

  void Begin(std::string_view element, const XML_Char** attributes) {
    const auto value = [&](std::string_view name) -> std::optional<Text> {
      for (const XML_Char** next = attributes; *next; next += 2) {
        if (next[0] == name) return FromUtf8(next[1]);
      }
      return {};
    };
    if (element == "format") return BeginFormat(value("name"), value("type"));
    const auto label = value("label");
    if (!label) return;
    if (element == "range") AddRange(value("from"), value("to"), *label);
    if (element == "missing") draft.labels.missing = label;
    if (element == "other") draft.labels.other = label;
  }

  void BeginFormat(std::optional<Text> name, std::optional<Text> type) {
    draft = {};
    draft.labels.numeric = type != U"text";
    draft.name = NormalFormatName(name.value_or(U""));
    draft.usable = (type == U"number" || type == U"text") && IsFormatName(draft.name, draft.labels.numeric);
  }

  void AddRange(std::optional<Text> from, std::optional<Text> to, const Text& label) {
    draft.labels.labels.push_back(label);
    if (!draft.labels.numeric) {
      // Blank texts are missing values, which ranges without a lower bound don't contain.
      const Text afterBlanks(1, U'\0');
      const Text first(from ? TrimRight(*from) : afterBlanks);
      // A text range without `to` holds just its first value, so from="M" matches only "M",
      // whereas a numeric one is usually open at the top.
      draft.texts.push_back({first, to ? Text(TrimRight(*to)) : first});
      return;
    }
    const auto first = from ? TextToNumber(*from) : -kInfinity;
    // A missing value as lower bound without `to` stands for itself alone, while from="18" reaches
    // from 18 to infinity.
    const auto last = to ? TextToNumber(*to) : first && IsMissing(*first) ? first : kInfinity;
    // One unreadable bound rejects the whole format, and later ranges can't make it usable again.
    draft.usable = draft.usable && first && last;
    if (draft.usable) draft.numbers.push_back({*first, *last});
  }

  void End(std::string_view element) {
    if (element != "format" || !draft.usable) return;
    draft.labels.numbers = NumberRanges(draft.numbers);
    draft.labels.texts = TextRanges(draft.texts);
    // If several formats have the same name, emplace keeps the first.
    catalog.formats.emplace(draft.name, std::make_shared<const LabelSet>(std::move(draft.labels)));
    draft = {};
  }

  // The format that is being parsed.
  struct Draft {
    bool usable = false;
    Text name;
    LabelSet labels;
    std::vector<NumberRanges::Range> numbers;
    std::vector<TextRanges::Range> texts;
  };

  FormatCatalog& catalog;
  std::unique_ptr<std::remove_pointer_t<XML_Parser>, ParserDeleter> parser;
  Draft draft;
};

std::shared_ptr<const FormatCatalog> FormatCatalog::Load(TextView xml) {
  const auto cached = FindCached(xml.substr(0, xml.find(U'\0')));
  const std::lock_guard guard(cached->lock);
  if (!cached->catalog) {
    const auto catalog = std::make_shared<FormatCatalog>();
    // An error also discards the formats read before it. The empty catalog is cached like any
    // other, so the faulty text isn't parsed again while its entry remains.
    if (!CatalogReader(*catalog).Read(cached->xml)) catalog->formats.clear();
    cached->catalog = catalog;
  }
  return cached->catalog;
}

std::shared_ptr<const Format> FormatCatalog::Find(const Text& name, const TextForm& form) const {
  const auto found = formats.find(name);
  return found == formats.end() ? nullptr : std::make_shared<UserFormat>(found->second, form);
}

}  // namespace zolt
