#include <cblas.h>

extern "C" int blas_thread_shutdown_();

// OpenBLAS runs within our threads and must not start its own. It has already started them when a program
// linked with it begins, and they would keep processors busy with spinning for a while. This is a separate
// source file so that programs without matrices don't need the library just for this.
extern "C" const bool zoltMatricesAreSerial;
const bool zoltMatricesAreSerial = (openblas_set_num_threads(1), blas_thread_shutdown_(), true);
