#include "engines/external/module_file.h"

#include <elf.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>

#include "host/api/folder.h"
#include "host/api/interruption.h"
#include "host/api/language.h"

namespace zolt {
namespace {

using CodeBytes = std::span<const std::byte>;

std::string_view AsText(CodeBytes code) { return {reinterpret_cast<const char*>(code.data()), code.size()}; }

// Returns an empty list unless all records are within the code.
template <typename Record>
std::vector<Record> ReadRecords(CodeBytes code, std::uint64_t offset, std::uint64_t count) {
  if (offset > code.size() || count > (code.size() - offset) / sizeof(Record)) return {};
  std::vector<Record> records(count);
  std::ranges::copy(code.subspan(offset, count * sizeof(Record)),
                    std::as_writable_bytes(std::span(records)).begin());
  return records;
}

// The segment and section tables of an ELF file.
struct CodeTables {
  explicit CodeTables(CodeBytes code) {
    if (!AsText(code).starts_with(ELFMAG)) return;
    const auto heads = ReadRecords<Elf64_Ehdr>(code, 0, 1);
    if (heads.empty()) return;
    const Elf64_Ehdr& head = heads.front();
    segments = ReadRecords<Elf64_Phdr>(code, head.e_phoff, head.e_phnum);
    sections = ReadRecords<Elf64_Shdr>(code, head.e_shoff, head.e_shnum);
    const auto isThere = [&](const Elf64_Phdr& segment) {
      return segment.p_offset <= code.size() && segment.p_filesz <= code.size() - segment.p_offset;
    };
    isWhole = segments.size() == head.e_phnum && sections.size() == head.e_shnum &&
              std::ranges::all_of(segments, isThere);
  }

  std::vector<Elf64_Phdr> segments;
  std::vector<Elf64_Shdr> sections;
  bool isWhole = false;
};

// Rejects truncated files: the loader would crash on them while holding its lock. Linkers write the first
// bytes last.
bool IsWhole(CodeBytes code) {
  const bool maybeLibrary = code.empty() || code[0] == std::byte(0) || code[0] == std::byte(ELFMAG0);
  return !maybeLibrary || CodeTables(code).isWhole;
}

bool HasChangedWithin(const std::filesystem::path& path, Milliseconds time) {
  std::error_code error;
  const auto changed = std::filesystem::last_write_time(path, error);
  const auto age = std::filesystem::file_time_type::clock::now() - changed;
  return !error && age < time && age > -time;
}

// Linkers remove the old file first and may write nothing for seconds.
bool IsBeingWritten(const std::filesystem::path& file) {
  constexpr Milliseconds kWithoutFile{1'000}, kWithFile{10'000};
  std::error_code error;
  const bool exists = std::filesystem::exists(file, error);
  return exists ? HasChangedWithin(file, kWithFile) : HasChangedWithin(file.parent_path(), kWithoutFile);
}

// Reads the file, or only the beginning of a program. Returns false if the file is incomplete or being
// written. A lease tells this for the server's own files; for others the modification time is checked.
bool ReadUnlessWritten(const std::filesystem::path& file, std::vector<std::byte>& code) {
  constexpr Milliseconds kAtRest{100};
  constexpr std::size_t kBeginning = 4096;
  const Descriptor opened = OpenFile(file);
  if (!opened || (!opened.AcquireLease() && HasChangedWithin(file, kAtRest))) return false;
  const auto before = opened.Identity();
  const auto size = static_cast<std::size_t>(opened.Size());
  code.resize(std::min(size, kBeginning));
  if (opened.ReadAt(0, code).Failed()) return false;
  if (IsProgram(code)) return true;
  CheckInterruption(size);
  code.resize(size);
  return opened.ReadAt(0, code).Ok() && opened.Identity() == before && IsWhole(code);
}

// Makes STB_GNU_UNIQUE symbols ordinary ones: variables of inline functions, templates and classes. Otherwise
// copies of a module would share them and could never be unloaded.
void SeparateVariables(std::span<std::byte> code) {
  for (const Elf64_Shdr& section : CodeTables(code).sections) {
    if (section.sh_type != SHT_DYNSYM) continue;
    std::vector symbols =
        ReadRecords<Elf64_Sym>(code, section.sh_offset, section.sh_size / sizeof(Elf64_Sym));
    for (Elf64_Sym& symbol : symbols) {
      if (ELF64_ST_BIND(symbol.st_info) != STB_GNU_UNIQUE) continue;
      symbol.st_info = ELF64_ST_INFO(STB_GLOBAL, ELF64_ST_TYPE(symbol.st_info));
    }
    if (!symbols.empty())
      std::ranges::copy(std::as_bytes(std::span(symbols)), code.subspan(section.sh_offset).begin());
  }
}

// Whether the module must stay loaded (linked with -z nodelete), like those that start their own threads.
bool MustStayLoaded(CodeBytes code) {
  for (const Elf64_Shdr& section : CodeTables(code).sections) {
    if (section.sh_type != SHT_DYNAMIC) continue;
    const auto entries = ReadRecords<Elf64_Dyn>(code, section.sh_offset, section.sh_size / sizeof(Elf64_Dyn));
    const auto isNoDelete = [](const Elf64_Dyn& entry) {
      return entry.d_tag == DT_FLAGS_1 && (entry.d_un.d_val & DF_1_NODELETE) != 0;
    };
    if (std::ranges::any_of(entries, isNoDelete)) return true;
  }
  return false;
}

// Links an in-memory copy to a unique path while it is loaded: the loader treats libraries of the same name
// as one, and searches the directory of that name for others.
class LoadingName {
 public:
  LoadingName(const Descriptor& copy, const std::filesystem::path& file, bool withOthers) {
    const std::string target = "/proc/self/fd/" + std::to_string(copy.Number());
    do {
      path = std::filesystem::temp_directory_path() /
             ("zolt_module_" + std::to_string(getpid()) + "_" + std::to_string(++count));
      path += "_" + file.filename().native().substr(0, kShown);
      isMade = (withOthers ? mkdir(path.c_str(), S_IRWXU) : symlink(target.c_str(), path.c_str())) == 0;
    } while (!isMade && errno == EEXIST);
    library = path;
    if (!isMade || !withOthers) return;
    library /= file.filename();
    std::error_code error;
    std::filesystem::create_symlink(target, library, error);
    for (const auto& other : std::filesystem::directory_iterator(file.parent_path(), error)) {
      const std::filesystem::path link = path / other.path().filename();
      if (link != library)
        std::filesystem::create_symlink(std::filesystem::absolute(other.path()), link, error);
    }
  }
  ~LoadingName() {
    std::error_code ignored;
    if (isMade) std::filesystem::remove_all(path, ignored);
  }
  LoadingName(const LoadingName&) = delete;
  LoadingName& operator=(const LoadingName&) = delete;

  Text Library() const { return FromUtf8(library.native()); }

 private:
  static constexpr std::size_t kShown = 64;  // characters, which identify the module in crash reports
  static inline std::atomic<int> count = 0;

  std::filesystem::path path, library;
  bool isMade = false;
};

std::unique_ptr<QJLibrary> LoadCopy(QJHandle& host, CodeBytes code, const std::filesystem::path& file,
                                    Text& name) {
  const Descriptor copy(memfd_create("module", MFD_CLOEXEC));
  if (!copy || copy.WriteAt(0, code).Failed()) return nullptr;
  const LoadingName loading(copy, file, AsText(code).find("ORIGIN") != std::string_view::npos);
  name = loading.Library();
  return host.LoadLibrary(name, &host.Journal());
}

}  // namespace

Status ReadModule(const std::filesystem::path& file, std::vector<std::byte>& code) {
  constexpr Milliseconds kCheckInterval{10};
  while (!ReadUnlessWritten(file, code)) {
    if (!IsBeingWritten(file)) return ZOLT_E_MODULE_NOT_LOADED;
    CheckInterruption();
    std::this_thread::sleep_for(kCheckInterval);
  }
  SeparateVariables(code);
  return {};
}

bool IsProgram(CodeBytes code) {
  const auto hasInterpreter = [](const Elf64_Phdr& segment) { return segment.p_type == PT_INTERP; };
  return AsText(code).starts_with("#!") || std::ranges::any_of(CodeTables(code).segments, hasInterpreter);
}

std::unique_ptr<QJLibrary> LoadModule(QJHandle& host, CodeBytes code, const std::filesystem::path& file) {
  if (IsProgram(code)) return nullptr;
  Text name;
  if (!MustStayLoaded(code)) return LoadCopy(host, code, file, name);
  static std::mutex lock;
  static std::map<std::size_t, Text> loaded;  // paths of the loaded copies, by hash of their code
  const std::lock_guard guard(lock);
  const auto [known, isNew] = loaded.try_emplace(std::hash<std::string_view>()(AsText(code)));
  std::unique_ptr<QJLibrary> library = isNew ? nullptr : host.LoadLibrary(known->second);
  if (!library) library = LoadCopy(host, code, file, known->second);
  if (!library) loaded.erase(known);
  return library;
}

}  // namespace zolt
