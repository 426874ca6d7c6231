/*
 * Prints the call stack at a processor fault to stderr. The unwinder passes each frame to
 * AddFrame, which collects up to 40 addresses in a local Frames; WriteFrame then turns each one
 * into a module, an offset and a name. Names come from the symbol table of the ELF file that
 * ModuleFile maps, or else from the loader. The address reported last is shared by all threads.
 */
#include "host/kernel/stack_trace.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <elf.h>
#include <fcntl.h>
#include <link.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>
#include <unwind.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <span>

namespace zolt {
namespace {

struct Frames {
  // Addresses inside the failed instruction or the call instructions.
  std::array<std::uintptr_t, 40> addresses;
  std::size_t count = 0;
};

// Skips the frames of the signal handler. The interrupted frame is the first one whose instruction hasn't
// been completed.
_Unwind_Reason_Code AddFrame(_Unwind_Context* context, void* to) {
  Frames& frames = *static_cast<Frames*>(to);
  int isInterrupted = 0;
  const std::uintptr_t address = _Unwind_GetIPInfo(context, &isInterrupted);
  if (address == 0 || (frames.count == 0 && isInterrupted == 0)) return _URC_NO_REASON;
  // A return address points behind its call, which can already be the next line or function, so
  // one byte is subtracted. The interrupted address is that of the instruction itself.
  const std::uintptr_t within = isInterrupted != 0 ? address : address - 1;
  // Reports infinite recursion as one frame, so that the caller is visible.
  if (frames.count > 0 && within == frames.addresses[frames.count - 1]) return _URC_NO_REASON;
  if (frames.count == frames.addresses.size()) return _URC_END_OF_STACK;
  frames.addresses[frames.count++] = within;
  return _URC_NO_REASON;
}

// An ELF file. It contains the names of all functions, while the loader knows only the exported ones.
class ModuleFile {
 public:
  explicit ModuleFile(const char* path) {
    const int file = open(path, O_RDONLY | O_CLOEXEC);
    struct stat facts {};
    if (file >= 0 && fstat(file, &facts) == 0 && facts.st_size > 0) {
      size = static_cast<std::size_t>(facts.st_size);
      void* const mapped = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
      // After a failure `bytes` stays null even if `size` is set, so At returns empty spans and
      // FunctionAt null.
      if (mapped != MAP_FAILED) bytes = static_cast<const std::byte*>(mapped);
    }
    if (file >= 0) close(file);
  }
  ~ModuleFile() {
    if (bytes != nullptr) munmap(const_cast<std::byte*>(bytes), size);
  }
  ModuleFile(const ModuleFile&) = delete;
  ModuleFile& operator=(const ModuleFile&) = delete;

  // Returns null if the name is unknown, for example in a stripped module.
  const char* FunctionAt(std::uintptr_t offset) const {
    const auto header = At<ElfW(Ehdr)>(0, 1);
    if (header.empty()) return nullptr;
    const auto sections = At<ElfW(Shdr)>(header[0].e_shoff, header[0].e_shnum);
    for (const ElfW(Shdr) & section : sections) {
      if (section.sh_type != SHT_SYMTAB || section.sh_link >= sections.size()) continue;
      const ElfW(Shdr)& names = sections[section.sh_link];
      for (const ElfW(Sym) & symbol : At<ElfW(Sym)>(section.sh_offset, section.sh_size / sizeof(ElfW(Sym)))) {
        const bool isFunction = ELF64_ST_TYPE(symbol.st_info) == STT_FUNC;
        // Compares before subtracting, because the unsigned difference would wrap around. A symbol
        // at 0x1000 with size 0x40 matches offsets 0x1000 to 0x103f.
        if (!isFunction || offset < symbol.st_value || offset - symbol.st_value >= symbol.st_size) continue;
        const auto name = At<char>(names.sh_offset, names.sh_size);
        // The name lies in the mapping, so it is valid only as long as this ModuleFile.
        return symbol.st_name < name.size() ? &name[symbol.st_name] : nullptr;
      }
    }
    return nullptr;
  }

 private:
  template <typename Item>
  std::span<const Item> At(std::size_t offset, std::size_t count) const {
    // Divides instead of multiplying, so that a huge count can't overflow. With 100 bytes, offset
    // 40 and items of 24 bytes, at most 2 items pass.
    if (bytes == nullptr || offset > size || count > (size - offset) / sizeof(Item)) return {};
    return {reinterpret_cast<const Item*>(bytes + offset), count};
  }

  const std::byte* bytes = nullptr;
  std::size_t size = 0;
};

struct Free {
  void operator()(char* text) const { std::free(text); }
};

void WriteFrame(std::uintptr_t address, bool mayAllocate) {
  std::array<char, 1024> line;
  const auto writeLine = [&](int length) {
    // snprintf returns the length of the complete text even if it was cut, so 1500 becomes 1023
    // here. The line break replaces the terminating null.
    const std::size_t all = std::min(static_cast<std::size_t>(length), line.size() - 1);
    line[all] = '\n';
    (void)!write(STDERR_FILENO, line.data(), all + 1);
  };
  Dl_info module{};
  link_map* loaded = nullptr;
  void* const place = reinterpret_cast<void*>(address);
  if (dladdr1(place, &module, reinterpret_cast<void**>(&loaded), RTLD_DL_LINKMAP) == 0) {
    return writeLine(std::snprintf(line.data(), line.size(), "  0x%zx in no module", std::size_t{address}));
  }
  const std::uintptr_t offset = address - loaded->l_addr;
  const bool isProgram = loaded->l_name[0] == '\0';
  const ModuleFile file(isProgram ? "/proc/self/exe" : module.dli_fname);
  const char* name = file.FunctionAt(offset);
  if (name == nullptr) name = module.dli_sname != nullptr ? module.dli_sname : "";
  // Demangling allocates, which may deadlock if the fault interrupted the allocator. It yields
  // null for names that aren't mangled, such as those of C functions; these are written as they
  // are.
  const std::unique_ptr<char, Free> readable(
      mayAllocate ? abi::__cxa_demangle(name, nullptr, nullptr, nullptr) : nullptr);
  writeLine(std::snprintf(line.data(), line.size(), "  %s+0x%zx%s%s", module.dli_fname, std::size_t{offset},
                          *name == '\0' ? "" : " ", readable ? readable.get() : name));
}

}  // namespace

void WriteStackTrace(bool mayAllocate) {
  static std::atomic<std::uintptr_t> last = 0;
  Frames frames;
  _Unwind_Backtrace(AddFrame, &frames);
  // Stores the new place and fetches the previous one in a single step, because several threads
  // may fault at once. Faults at A, A, B, A give three traces.
  if (frames.count == 0 || last.exchange(frames.addresses[0]) == frames.addresses[0]) return;
  constexpr char kHeading[] = "A fault of the processor at\n";
  (void)!write(STDERR_FILENO, kHeading, sizeof kHeading - 1);
  for (std::size_t i = 0; i < frames.count; ++i) WriteFrame(frames.addresses[i], mayAllocate);
}

}  // namespace zolt
