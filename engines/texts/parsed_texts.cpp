/*
 * Turns the texts of a column into counted terms and finally into a matrix of texts and terms,
 * over the threads and nodes of a grid. The calls must come in the order Parse, FindTerms,
 * CountTotals, BuildMatrix, because they share the chunks and hand over or free what the previous
 * ones have built. While scanning, each thread has a Finder that numbers terms on its own;
 * AgreeOnTerms then replaces these by numbers that are the same everywhere. From then on a chunk
 * holds the entries of its texts one after another, with the end of each text.
 */
#include "engines/texts/parsed_texts.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <numeric>
#include <optional>
#include <set>

#include "host/api/interruption.h"
#include "request/columns.h"
#include "request/tables.h"
#include "runtime/process/agree.h"
#include "runtime/process/memory_cache.h"
#include "runtime/process/named_values.h"
#include "runtime/util/free_memory.h"

namespace zolt {
namespace {

// Cache of loaded lexicons.
class Lexicons final : public InstanceData {
 public:
  explicit Lexicons(InstanceState& instance) : server(instance) {}

  // Loads a lexicon at its first use and keeps it, so later changes of the folder settings don't
  // affect languages that are already loaded. The lock is held while loading: simultaneous
  // requests for one language load it once, but those for other languages wait, too. If loading
  // throws, the slot stays empty and the next call tries again.
  std::shared_ptr<const Lexicon> Get(Language language) {
    const std::lock_guard guard(lock);
    std::shared_ptr<const Lexicon>& lexicon = loaded[static_cast<std::size_t>(language)];
    if (!lexicon) lexicon = LoadLexicon(language, Folders());
    return lexicon;
  }

 private:
  // The folders come from the server's own settings: clients can't choose them.
  DictionaryFolders Folders() const {
    // The first setting that isn't empty wins, and its folder then serves for English and for the
    // other languages. Without any setting the defaults of DictionaryFolders apply.
    for (const TextView name : {U"OSENV.QJTXTANIO_BINDAT_DIR", U"OSENV.QJPARSE_BINDAT_DIR"}) {
      const std::string folder = ToUtf8(Option(server.host, name));
      if (!folder.empty()) return {folder, folder};
    }
    return {};
  }

  InstanceState& server;
  std::mutex lock;
  // Indexed by language, so the size must grow with the enumeration.
  std::array<std::shared_ptr<const Lexicon>, 14> loaded;
};

// Sorts entries by term and merges those of the same term. Returns their number.
template <typename Entry>
std::size_t MergeEntries(std::span<Entry> entries) {
  // Brings equal terms together, so that one pass can merge them in place; the write position
  // never overtakes the read position. The entries (7, 1), (3, 1), (7, 1) become (3, 1), (7, 2),
  // and the result is 2. What lies behind the returned number is left over, and the caller has to
  // cut it off.
  std::ranges::sort(entries);
  std::size_t size = 0;
  for (const Entry& entry : entries) {
    if (size > 0 && entries[size - 1].term == entry.term) {
      entries[size - 1].count += entry.count;
    } else {
      entries[size++] = entry;
    }
  }
  return size;
}

}  // namespace

// Parses and counts the texts of one thread.
struct ParsedTexts::Finder {
  // Keeps references to the request and the keys, which must outlive the finder. The parser gets
  // the same keys, so the numbers of texts and base forms that it returns can be looked up in
  // `words`.
  Finder(std::size_t itsThread, const ParseOptions& itsRequest, std::shared_ptr<const Lexicon> lexicon,
         TextKeys& keys)
      : thread(itsThread), request(itsRequest), place(PlaceOf(*request.column)), words(keys) {
    parser.emplace(request.language, std::move(lexicon), request.options, words);
  }

  void Parse(std::string_view text, Chunk& chunk) {
    // The vector collects all texts of the chunk; this text begins here.
    const std::size_t begin = entries.size();
    const std::span<const std::uint32_t> found = parser->Parse(text);
    CheckCapacity(entries, begin + found.size());
    for (const std::uint32_t term : found) {
      // NumberOf must come before the count of uses, because it enlarges both vectors when the
      // parser has new terms.
      entries.push_back({NumberOf(term), 1});
      ++uses[term];
    }
    const std::span<Entry> its = std::span(entries).subspan(begin);
    const std::size_t size = MergeEntries(its);
    // Runs after merging, so a term adds to its counts once per text, with all its occurrences in
    // it.
    for (const Entry& entry : its.first(size)) counts[entry.term].Add(entry.count);
    entries.resize(begin + size);
    // Ends count from the start of the chunk: texts with 2, 0 and 3 different terms give 2, 2 and
    // 5. A text without terms thus still has its place.
    chunk.ends.push_back(static_cast<std::uint32_t>(entries.size()));
    chunk.sentiment.push_back(static_cast<float>(parser->PositiveProbability()));
  }
  // There are many chunks, and they stay in memory: so they get no spare capacity.
  void Finish(Chunk& chunk) {
    const std::size_t ofText = sizeof chunk.rows[0] + sizeof chunk.sentiment[0] + sizeof chunk.ends[0];
    CheckInterruption(entries.size() * sizeof(Entry) + chunk.ends.size() * ofText);
    chunk.entries.assign(entries.begin(), entries.end());
    // Keeps the capacity for the next chunk of this thread.
    entries.clear();
  }
  // Frees what only parsing needs.
  void FreeParser() {
    // Links are created with 0 uses, since counting goes on until the scan ends. The final numbers
    // must be copied before `uses` is freed. The counts and links stay for AgreeOnTerms.
    for (std::size_t i = 0; i < links.size(); ++i) links[i].uses = uses[ofLinks[i]];
    parser.reset();
    FreeMemory(numbers);
    FreeMemory(uses);
    FreeMemory(ofLinks);
    FreeMemory(entries);
  }

  // Returns the number that `words` has for a term of the parser.
  std::uint32_t NumberOf(std::uint32_t term) {
    // The parser can know more terms than have been seen here, so the vectors grow to its full
    // size at once. kNone marks terms without a number.
    if (term >= numbers.size()) {
      numbers.resize(parser->Size(), TextKeys::kNone);
      uses.resize(numbers.size());
    }
    if (numbers[term] == TextKeys::kNone) Learn(term);
    return numbers[term];
  }
  // Adds only terms that occur in the texts, not all possible readings of their words.
  void Learn(std::uint32_t term) {
    const auto [text, base, role] = (*parser)[term];
    numbers[term] = WithRole(text, role);
    if (request.hasBaseForms) {
      // Links the form to its base form, both with the same role, so that a noun isn't joined to
      // the base form of a verb with the same spelling. The position in `ofLinks` is the same, by
      // which FreeParser finds the uses.
      links.push_back({numbers[term], WithRole(base, role), 0});
      ofLinks.push_back(term);
    }
    // WithRole may have added keys, and Parse uses their numbers as indexes into the counts.
    counts.resize(words.Size());
  }
  std::uint32_t WithRole(std::uint32_t word, WordRole role) {
    // The role becomes the kind of the key, so "run" as a noun and "run" as a verb are two terms.
    // Keys that already have a kind stay as they are, and without roles both uses share one term.
    if (!request.hasRoles || words[word].kind != 0) return word;
    return words.FindOrAdd({std::string(words[word].text), static_cast<std::uint32_t>(role)});
  }

  const std::size_t thread;
  const ParseOptions& request;
  // Computed from the request, so it must be declared after it: members are initialized in the
  // order of their declaration.
  const ValueLocation place;
  TextKeys& words;
  // Optional, so that FreeParser can destroy it before the finder itself.
  std::optional<TextParser> parser;
  std::vector<std::uint32_t> numbers;  // in `words`, by the parser's term number
  std::vector<std::uint64_t> uses;     // by the same
  std::vector<std::uint32_t> ofLinks;  // the parser's term of each link
  std::vector<Entry> entries;          // of the current chunk
  std::vector<TermCounts> counts;
  std::vector<Terms::Link> links;
};

// Parses the rows of one scan.
struct ParsedTexts::Pass {
  const ParseOptions* request;
  std::shared_ptr<const Lexicon> lexicon;
  const Transcoder* encoding;
  SharedKeys* words;
  PerThread<Finder>* finders;
  // Null until Begin, which must run on a thread before Add.
  Finder* finder = nullptr;
  std::vector<Chunk> chunks{};

  void Begin(PoolThread& thread) {
    finder = &finders->Of(thread, thread.Index(), *request, lexicon, words->Of(thread));
  }
  void Add(const SelectedRows& some) {
    Chunk& chunk = chunks.emplace_back();
    // The entries have numbers that mean something only for this thread. AgreeOnTerms needs to
    // know which one it was to translate them.
    chunk.thread = finder->thread;
    chunk.rows.reserve(some.Size());
    chunk.sentiment.reserve(some.Size());
    chunk.ends.reserve(some.Size());
    const ValueLocation& place = finder->place;
    // Every row adds one element to the rows, the sentiment and the ends, even if its text is
    // empty. So the same index denotes the same text in all three.
    for (std::size_t i = 0; i < some.Size(); ++i) {
      const char* const row = place.isComputed ? some.Computed(i) : some.Row(i);
      const std::string_view text =
          TrimRight(std::string_view(row + place.offset, static_cast<std::size_t>(place.length)));
      chunk.rows.push_back(some.Number(i));
      // ASCII is valid UTF-8 already, so only other texts are converted. The converted string is a
      // temporary that lives until Parse returns.
      if (encoding->Id() == kUtf8 || IsAscii(text)) {
        finder->Parse(text, chunk);
      } else {
        finder->Parse(ToUtf8(encoding->Decode(text)), chunk);
      }
    }
    finder->Finish(chunk);
  }
  // The order of the chunks after merging defines the numbers of the texts, for the rows and
  // sentiment in Parse as well as for BuildMatrix.
  void Merge(Pass& other) {
    for (Chunk& chunk : other.chunks) chunks.push_back(std::move(chunk));
  }
};

Status ParsedTexts::Parse(const ParseOptions& request) {
  severalBases = request.severalBases;
  PerThread<Finder> finders(ccx.Threads());
  Pass pass{&request, nullptr, ccx.visible.table->encoding, &*words, &finders};
  // The lexicon must be there before the scan, since Begin hands it to each finder.
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    pass.lexicon = ccx.instance.Data<Lexicons>().Get(request.language);
    return Status();
  }));
  constexpr ChunkSizes kFine{.leastRows = 256};
  RETURN_IF_FAILED(RowScan(ccx, kFine).Run(pass));
  chunks = std::move(pass.chunks);
  // Waits for the end of the scan, because a finder serves many chunks.
  finders.ForEach([](Finder& finder) { finder.FreeParser(); });
  const auto join = [&]() -> Status {
    std::size_t size = 0;
    for (const Chunk& chunk : chunks) size += chunk.rows.size();
    // The rows and the sentiment move from the chunks into two flat vectors, and their size is
    // checked before memory is reserved. Entries and ends remain in the chunks.
    const auto bytes = static_cast<double>(size * (sizeof rows[0] + sizeof sentiment[0]));
    RETURN_IF_FAILED(TablesOf(ccx).Limit().CheckTemporaryMemory(bytes));
    rows.reserve(size);
    sentiment.reserve(size);
    for (Chunk& chunk : chunks) {
      rows.insert(rows.end(), chunk.rows.begin(), chunk.rows.end());
      sentiment.insert(sentiment.end(), chunk.sentiment.begin(), chunk.sentiment.end());
      chunk.rows = {}, chunk.sentiment = {};
    }
    return {};
  };
  RETURN_IF_FAILED(Agreed(ccx, join));
  return AgreeOnTerms(finders);
}

// Replaces the numbers that each thread has assigned to its terms by global ones.
Status ParsedTexts::AgreeOnTerms(PerThread<Finder>& finders) {
  Communicator& grid = ccx.Grid();
  RETURN_IF_FAILED(words->Agree(grid));
  std::vector<Terms::Link> mine;
  RETURN_IF_FAILED(Agreed(ccx, [&] {
    // Numbers are global after Agree, so the counts have one element for each term of the whole
    // grid, even for those that don't occur on this node. MergeOverGrid can then combine them
    // element by element.
    counts.resize(words->All().Size());
    finders.ForEach([&](Finder& finder) {
      const auto numbers = words->NumbersOf(finder.thread);
      // Several threads may have found the same term: if number 5 of one and number 2 of another
      // both became 9, both are merged into element 9.
      for (std::size_t i = 0; i < finder.counts.size(); ++i) counts[numbers[i]].Merge(finder.counts[i]);
      for (const auto& [form, base, uses] : finder.links)
        mine.push_back({numbers[form], numbers[base], uses});
    });
    // Each job changes only its own chunk, so no lock is needed. The global numbers need not
    // ascend within a text any more; CountTotals sorts the entries again.
    return RunJobs(ccx.Threads(), chunks.size(), chunks.size(), [&](std::size_t i) {
      const auto numbers = words->NumbersOf(chunks[i].thread);
      for (Entry& entry : chunks[i].entries) entry.term = numbers[entry.term];
      return Status();
    });
  }));
  MergeOverGrid(grid, std::span(counts));
  // Each node in turn sends its links and the others receive them. All nodes must run this loop in
  // the same way, and they end up with the same links.
  for (int rank = 0; rank < grid.Size(); ++rank) {
    std::vector<Terms::Link> its = rank == grid.Rank() ? mine : std::vector<Terms::Link>();
    BroadcastWhole(grid, rank, its);
    links.insert(links.end(), its.begin(), its.end());
  }
  const auto wordsOf = [](const Terms::Link& link) { return std::pair(link.form, link.base); };
  // Brings links with the same form and base together, which come from different threads and
  // nodes. Their uses are added: two links from 4 to 2 with 3 and 1 uses become one with 4.
  std::ranges::sort(links, {}, wordsOf);
  std::size_t size = 0;
  for (const Terms::Link& link : links) {
    if (size > 0 && wordsOf(links[size - 1]) == wordsOf(link)) {
      links[size - 1].uses += link.uses;
    } else {
      links[size++] = link;
    }
  }
  links.resize(size);
  // With 100, 80 and 120 texts on three nodes, `all` is 300 everywhere, and `before` is 0, 100 and
  // 180.
  const std::vector<std::uint64_t> sizes = GatherOverGrid(grid, std::uint64_t{Size()});
  all = std::accumulate(sizes.begin(), sizes.end(), std::uint64_t{0});
  before = std::accumulate(sizes.begin(), sizes.begin() + grid.Rank(), std::uint64_t{0});
  return {};
}

// Can be called only once after Parse: it moves the counts out and drops the words and links, but
// not before the terms have been built from them.
Terms ParsedTexts::FindTerms() {
  Terms terms(words->All(), std::move(counts), links, severalBases);
  words.reset(), links = {};
  ReleaseIfManyFreed(terms.Size());  // the dictionaries of all threads
  return terms;
}

// Replaces terms by their roots in all texts, and counts the roots.
Status ParsedTexts::CountTotals(Terms& terms) {
  // Marks roots without other forms. Their counts are already right, so they need no totals of
  // their own.
  constexpr std::uint32_t kAlone = TextKeys::kNone;
  std::vector<std::uint32_t> families, roots;  // family of each term, root of each family
  PerThread<std::vector<TermCounts>> found(ccx.Threads());
  std::vector<TermCounts> totals;
  const auto fold = [&](PoolThread& thread, Chunk& chunk) {
    // The vector gets its size from the roots, so these must be complete before the first chunk is
    // folded.
    std::vector<TermCounts>& its = found.Of(thread, roots.size());
    std::size_t size = 0;
    // The ends are overwritten while ForEachText goes through them, so it has to take the end of a
    // text before the call.
    std::uint32_t* end = chunk.ends.data();
    ForEachText(chunk, [&](std::uint32_t first, std::uint32_t last) {
      const std::span<Entry> text = std::span(chunk.entries).subspan(first, last - first);
      for (Entry& entry : text) entry.term = terms.RootOf(entry.term);
      // Forms with the same root are now equal terms: "runs" twice and "ran" once become "run"
      // three times. The text adds to the root once, not once per form, which merging the counts
      // of the forms couldn't achieve. Entries only move towards the front, so none is overwritten
      // before it has been read.
      for (const Entry& entry : text.first(MergeEntries(text))) {
        if (const std::uint32_t family = families[entry.term]; family != kAlone) its[family].Add(entry.count);
        chunk.entries[size++] = entry;
      }
      *end++ = static_cast<std::uint32_t>(size);
    });
    chunk.entries.resize(size);
  };
  const Status status = Agreed(ccx, [&]() -> Status {
    families.assign(terms.Size(), kAlone);
    // Gives a family to each root that has at least one other term, when the first of these is
    // met. If terms 1 and 2 have the root 0 and term 3 is its own root, term 1 creates family 0,
    // term 2 finds it, and 3 remains alone. Families are stored at the root, which suffices
    // because fold looks them up after the replacement.
    for (std::uint32_t term = 0; term < terms.Size(); ++term) {
      std::uint32_t& family = families[terms.RootOf(term)];
      if (terms.IsRoot(term) || family != kAlone) continue;
      family = static_cast<std::uint32_t>(roots.size());
      roots.push_back(terms.RootOf(term));
    }
    // RunChunks merges a result per thread, but the results are in `found` here.
    struct Nothing {
      void Merge(const Nothing&) {}
    } nothing;
    RETURN_IF_FAILED(RunChunks(ccx.Threads(), chunks.size(), nothing,
                               [&](PoolThread& thread, std::size_t chunk, Nothing&) {
                                 return fold(thread, chunks[chunk]), Status();
                               }));
    totals.resize(roots.size());
    found.ForEach([&](const std::vector<TermCounts>& its) {
      for (std::size_t i = 0; i < its.size(); ++i) totals[i].Merge(its[i]);
    });
    return {};
  });
  RETURN_IF_FAILED(status);
  // Works element by element, so every node must have the same roots in the same order. This
  // follows from the global terms.
  MergeOverGrid(ccx.Grid(), std::span(totals));
  return Agreed(ccx, [&] {
    terms.totals = terms.counts;
    // Replaces the root's own counts instead of adding to them, since fold has already included
    // the occurrences of the root itself.
    for (std::size_t i = 0; i < roots.size(); ++i) terms.totals[roots[i]] = totals[i];
    return Status();
  });
}

// Stores for each cell the index of an amount instead of the amount, so valueOf is called once per
// different count and not once per cell. The weights of the terms must have been set before. The
// chunks are used up, so this can run only once.
Status ParsedTexts::BuildMatrix(const Terms& terms, const std::function<double(std::uint32_t)>& valueOf,
                                TermMatrix& cells) {
  return Agreed(ccx, [&]() -> Status {
    // Has one element more than there are chunks: chunks with 3 and 2 texts give 0, 3, 5. The last
    // one is the number of texts.
    std::vector<std::uint32_t> firsts{0};  // first text of each chunk
    for (const Chunk& chunk : chunks) {
      firsts.push_back(firsts.back() + static_cast<std::uint32_t>(chunk.ends.size()));
    }
    // One set for each job, so they need no lock. The additional one makes front() valid even
    // without chunks.
    std::vector<std::set<std::uint32_t>> found(chunks.size() + 1);
    RETURN_IF_FAILED(RunJobs(ccx.Threads(), chunks.size(), chunks.size(), [&](std::size_t i) {
      for (const Entry& entry : chunks[i].entries) found[i].insert(entry.count);
      return Status();
    }));
    // Merging the first set with itself changes nothing. Sets are sorted, so `different` ascends
    // without duplicates, as the binary search below requires.
    for (std::set<std::uint32_t>& its : found) found.front().merge(its);
    const std::vector<std::uint32_t> different(found.front().begin(), found.front().end());
    // So many different counts would need texts of several gigabytes.
    if (different.size() > std::size_t{1} << 16) return ZOLT_E_NO_MEMORY;
    std::vector<double> amounts, weights;
    for (const std::uint32_t count : different) amounts.push_back(valueOf(count));
    // In the order of the keys, so the weight of a term is at its key minus 1, the same column
    // that the cells use.
    for (const std::uint32_t term : terms.ByKey().first(terms.RootCount())) {
      weights.push_back(terms.weights[term]);
    }
    cells.Prepare(Size(), std::move(amounts), std::move(weights));

    RETURN_IF_FAILED(RunJobs(ccx.Threads(), cells.Blocks(), cells.Blocks(), [&](std::size_t block) {
      const std::uint32_t begin = cells.TextsOf(block).first, end = cells.TextsOf(block).second;
      std::vector<TermMatrix::Entry> entries;
      // Finds the chunk that contains the first text of the block. With the starts 0, 3, 5 and a
      // block from text 4, the first greater start is 5 at index 2, so the chunk is 1.
      auto chunk = static_cast<std::size_t>(std::ranges::upper_bound(firsts, begin) - firsts.begin()) - 1;
      for (; chunk < chunks.size() && firsts[chunk] < end; ++chunk) {
        std::uint32_t text = firsts[chunk];
        const std::vector<Entry>& its = chunks[chunk].entries;
        CheckCapacity(entries, entries.size() + its.size());
        ForEachText(chunks[chunk], [&](std::uint32_t first, std::uint32_t last) {
          // A chunk can reach beyond the block on both sides. Texts outside add nothing here but
          // are still counted, so that the numbers of the following ones stay right.
          for (; first < last && text >= begin && text < end; ++first) {
            // Keys begin at 1, and 0 means that the term has no column in the matrix.
            const std::uint32_t key = terms.KeyOf(its[first].term);
            if (key == 0) continue;
            // Always finds the exact count, because `different` was collected from the same
            // entries.
            const auto amount = std::ranges::lower_bound(different, its[first].count) - different.begin();
            entries.push_back({text, key - 1, static_cast<std::uint32_t>(amount)});
          }
          ++text;
        });
        // Only a chunk that lies completely in this block is freed early. One that crosses the
        // border is also read by the job of the neighbouring block and has to wait for the end.
        if (firsts[chunk] >= begin && firsts[chunk + 1] <= end) FreeMemory(chunks[chunk].entries);
      }
      cells.SetBlock(block, entries);
      return Status();
    }));
    chunks.clear();
    ReleaseIfManyFreed(Size());
    return {};
  });
}

}  // namespace zolt
