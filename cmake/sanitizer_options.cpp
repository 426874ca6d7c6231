// How programs begin that were built with the address sanitizer. The environment may say otherwise.

extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "handle_sigill=1:"         // undefined behaviour ends a program so
         "quarantine_size_mb=16:"   // new memory takes more time than all checks; usually 256 MB stay unused
         "malloc_context_size=4:";  // to note 30 callers of each allocation takes a third of a client's start
}
