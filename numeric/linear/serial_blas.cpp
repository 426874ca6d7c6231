#include <cblas.h>

extern "C" int blas_thread_shutdown_();

// The library runs inside our threads and must not start its own. It has done so already when a program
// begins with it, and they would keep the processors busy for a while with waiting. A source by itself, so
// that programs without matrices don't need the library for this alone.
extern "C" const bool zoltMatricesAreSerial;
const bool zoltMatricesAreSerial = (openblas_set_num_threads(1), blas_thread_shutdown_(), true);
