/*
 * Implements the handle through which callers create events, journals, pools and threads, load
 * shared libraries, and reach one map of named values and one journal. CreateHostHandle makes it.
 * Created objects belong to the caller through a unique_ptr, while the map and the journal live as
 * long as the handle. A library that can't be loaded, or a thread whose creation throws a system
 * error, gives a null pointer, so callers must test for it.
 */
#include <dlfcn.h>
#include <sys/random.h>

#include <cerrno>
#include <system_error>

#include "host/api/kernel.h"
#include "host/api/language.h"
#include "host/kernel/event.h"
#include "host/kernel/journal.h"
#include "host/kernel/named_values.h"
#include "host/kernel/pool.h"
#include "host/kernel/thread.h"
#include "host/kernel/trap.h"

// Default visibility keeps this symbol in the dynamic symbol table even if the build hides others,
// so that dlsym can find it. It is null until it is assigned.
__attribute__((visibility("default"))) zolt::QJHandle* Exported_QJHandle = nullptr;

namespace zolt {
namespace {

class Library final : public QJLibrary {
 public:
  explicit Library(void* loaded) : module(loaded) {}
  // Entries from FindEntry can become invalid here, because dlclose may unmap their code. The
  // Library must outlive their use.
  ~Library() override { dlclose(module); }
  void* FindEntry(const char* name) const override { return dlsym(module, name); }

 private:
  void* module;
};

class HostHandle final : public QJHandle {
 public:
  std::unique_ptr<QJEvent> CreateEvent(std::string_view) override { return std::make_unique<Event>(); }
  std::unique_ptr<QJJournal> CreateJournal(std::string_view) override {
    return std::make_unique<zolt::Journal>();
  }
  std::unique_ptr<QJPool> CreatePool(std::string_view) override { return std::make_unique<Pool>(); }

  std::unique_ptr<QJThread> CreateThread(std::string_view name, std::function<Status()> body) override {
    try {
      return std::make_unique<Thread>(std::string(name), std::move(body));
    } catch (const std::system_error&) {
      return nullptr;
    }
  }

  std::unique_ptr<QJLibrary> LoadLibrary(TextView file, QJJournal* journal) override {
    // RTLD_NOW resolves all functions at once, so an unresolved one fails here and not at its
    // first call. RTLD_LOCAL keeps the symbols out of the lookup for libraries loaded later.
    if (void* const module = dlopen(ToUtf8(file).c_str(), RTLD_NOW | RTLD_LOCAL)) {
      return std::make_unique<Library>(module);
    }
    // Read right after the failure, because another dl call on this thread could replace or clear
    // the reason.
    const char* const reason = dlerror();
    if (journal != nullptr && reason != nullptr) journal->Message(StatusLevel::Note, FromUtf8(reason));
    return nullptr;
  }

  void RemoveNamedValue(TextView name) override { values.Remove(name); }
  bool NamedValueExists(TextView name) const override { return values.Exists(name); }
  Status GetNamedValue(TextView name, NamedValue& value) const override { return values.Get(name, value); }
  Status SetNamedValue(TextView name, NamedValue value) override {
    return values.Set(name, std::move(value));
  }

  std::array<std::byte, 16> NewSalt() override {
    std::array<std::byte, 16> salt;
    // A request of this size is never split, but it can fail early during system start or when a signal
    // interrupts it.
    while (getrandom(salt.data(), salt.size(), 0) != static_cast<ssize_t>(salt.size())) {
      // Only an interruption by a signal is worth another try. Other errors would repeat, and the
      // loop might never end.
      if (errno != EINTR) throw std::system_error(errno, std::generic_category(), "random source");
    }
    return salt;
  }

  void Trap(const std::function<void()>& body) override { TrapFaults(body); }
  QJJournal& Journal() override { return processJournal; }

 private:
  NamedValues values;
  zolt::Journal processJournal;
};

}  // namespace

std::unique_ptr<QJHandle> CreateHostHandle() { return std::make_unique<HostHandle>(); }

}  // namespace zolt
