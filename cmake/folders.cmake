# Each top-level folder is an object library with all its sources, tests/FOLDER is a test program and bench/FOLDER a
# benchmark program. New files are found automatically.

if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release CACHE STRING "" FORCE)
endif()

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1")

find_program(CCACHE ccache)
if(CCACHE)  # checkouts share their compiled objects
  cmake_path(GET PROJECT_SOURCE_DIR PARENT_PATH around)
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${around} CCACHE_NOHASHDIR=1 ${CCACHE})
  add_compile_options(-fmacro-prefix-map=${PROJECT_SOURCE_DIR}/=../)  # __FILE__ must not depend on the checkout
endif()

find_program(LLD ld.lld)
if(LLD)
  add_link_options(-fuse-ld=lld)  # three times as fast
endif()
# Thin archives refer to object files without copying them.
set(CMAKE_CXX_ARCHIVE_CREATE "<CMAKE_AR> qc --thin <TARGET> <LINK_FLAGS> <OBJECTS>")
set(CMAKE_CXX_ARCHIVE_APPEND "<CMAKE_AR> q --thin <TARGET> <LINK_FLAGS> <OBJECTS>")

find_package(Threads REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(EXPAT REQUIRED)
find_package(ICU REQUIRED COMPONENTS uc i18n)
find_package(GTest REQUIRED)
find_library(DEFLATE deflate REQUIRED)
find_library(HUNSPELL hunspell-1.7 NAMES hunspell REQUIRED)
find_library(METIS metis REQUIRED)
set(MPI_CXX_SKIP_MPICXX ON)  # only the C functions are used
find_package(MPI REQUIRED COMPONENTS CXX)
find_program(FLATC flatc REQUIRED)
# The multithreaded build, although it runs on one thread: the other build isn't thread-safe and can give the same
# buffer to two callers.
find_library(OPENBLAS openblas PATHS /usr/lib/${CMAKE_LIBRARY_ARCHITECTURE}/openblas-pthread REQUIRED NO_DEFAULT_PATH)

# Can be disabled for newer compilers, which may have new warnings.
option(ZOLT_STRICT "Take warnings for errors" ON)
if(ZOLT_STRICT)
  set(strict -Werror)
endif()

# Missing values are NaNs with a payload, and results must not depend on the compiler: no -ffast-math and no contraction
# to fused operations. Hardware faults in a task are converted to exceptions, which requires non-call exceptions.
add_compile_options(-Wall -Wextra -Wshadow ${strict} -ffp-contract=off -fnon-call-exceptions -fno-math-errno)
# Lets the linker remove unused functions and the libraries that only they need. Otherwise the client would load those
# for matrices and dictionaries at each start.
add_compile_options(-ffunction-sections -fdata-sections)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # Floating-point traps aren't used, and without them more loops can be vectorised.
  add_compile_options(-fno-trapping-math -fvect-cost-model=dynamic)
  # These warnings have false positives for the standard library at -O2.
  add_compile_options(-Wno-restrict -Wno-stringop-overflow)
  # In KiB. Less frequent garbage collection saves a tenth of the compile time.
  add_compile_options(--param=ggc-min-heapsize=524288)
endif()
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  add_compile_options(-Wno-shadow)  # it reports names in unnamed namespaces of other sources in the same unit
endif()
if(ZOLT_SANITIZE)
  add_compile_options(-fsanitize=${ZOLT_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -Wno-maybe-uninitialized
                      -Wno-array-bounds)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # Undefined behaviour raises an illegal instruction, whose location the address sanitizer reports. Descriptions of
    # all checks would double the size of programs and multiply their start time.
    add_compile_options(-fsanitize-undefined-trap-on-error)
    # So the library that prints these descriptions isn't needed. Programs would load it and search it for leaks.
    string(REPLACE ",undefined" "" linked "${ZOLT_SANITIZE}")
  else()
    set(linked ${ZOLT_SANITIZE})
  endif()
  add_link_options(-fsanitize=${linked})
  # At a fixed address, the million pointers in the sanitizers' tables needn't be relocated.
  add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:-no-pie>)
endif()
if(ZOLT_FUZZ)
  add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-sanitize-recover=all)
  add_link_options(-fsanitize=address,undefined)
endif()
include_directories(${PROJECT_SOURCE_DIR} ${PROJECT_BINARY_DIR})

# Generates a header with the statuses but without their texts, so that changing a text only recompiles the catalogue.
function(zolt_status_names)
  set(catalogue ${PROJECT_SOURCE_DIR}/host/api/statuses.def)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${catalogue})
  file(READ ${catalogue} statuses)
  string(REGEX MATCHALL "STATUS\\([A-Z0-9_]+, 0x[0-9A-F]+" names "${statuses}")
  list(TRANSFORM names REPLACE "STATUS.(.*), (.*)" "inline constexpr Status \\1{\\2}")
  list(JOIN names ";\n" names)
  file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/host/api/status_names.h
    CONTENT "#pragma once\n\nnamespace zolt {\n${names};\n}\n" @ONLY)
endfunction()
zolt_status_names()

# Generates the list of action families, from which server/actions.cpp collects all actions.
function(zolt_action_families)
  file(GLOB lists CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/actions/*/actions.cpp)
  list(TRANSFORM lists REPLACE ".*/([^/]*)/actions.cpp" "FAMILY(\\1)\n")
  list(JOIN lists "" families)
  file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/server/families.def CONTENT "${families}" @ONLY)
endfunction()
zolt_action_families()

# Embeds the pages of docs/, which `zolt help NAME` prints.
function(zolt_pages)
  file(GLOB pages CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/docs/*.md)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${pages})
  set(texts "")
  foreach(page ${pages})
    cmake_path(GET page STEM name)
    file(READ ${page} text)
    string(APPEND texts "{\"${name}\", R\"page(${text})page\"},\n")
  endforeach()
  file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/programs/pages.def CONTENT "${texts}" @ONLY)
endfunction()
zolt_pages()

set(ZOLT_UNIT 8 CACHE STRING "About how many sources of a folder are compiled as one")

# Sets up unity builds. With ZOLT_UNIT=8 a full build takes a third of the time, with 1 an incremental build does. Small
# subfolders are combined, since parsing headers takes longer than compiling their sources. Sources that include the
# headers of the request frame are compiled separately, so that changes of these headers recompile little.
function(zolt_compile_together target)
  if(ZOLT_UNIT EQUAL 1)
    return()
  endif()
  get_target_property(sources ${target} SOURCES)
  list(FILTER sources INCLUDE REGEX "cpp$")
  set(places "")
  foreach(source ${sources})
    cmake_path(GET source PARENT_PATH place)
    cmake_path(RELATIVE_PATH place BASE_DIRECTORY ${PROJECT_SOURCE_DIR})
    string(MAKE_C_IDENTIFIER ${place} place)
    file(STRINGS ${source} frame REGEX "(request/(action_codes|body|request_state|wire)|server/captain_command).h" LIMIT_COUNT 1)
    if(frame)
      string(APPEND place "_with_frame")
    endif()
    list(APPEND places ${place})
    list(APPEND sources_${place} ${source})
  endforeach()
  list(REMOVE_DUPLICATES places)
  foreach(place ${places})
    list(LENGTH sources_${place} count)
    string(REGEX MATCH "_with_frame$" frame ${place})
    if(NOT DEFINED room${frame} OR count GREATER room${frame})
      set(first${frame} ${place})
      set(room${frame} ${ZOLT_UNIT})
    endif()
    math(EXPR room${frame} "${room${frame}} - ${count}")
    math(EXPR units "(${count} + ${ZOLT_UNIT} / 2) / ${ZOLT_UNIT}")
    set(index 0)
    foreach(source ${sources_${place}})
      math(EXPR unit "${index} * ${units} / ${count}")
      set_source_files_properties(${source} PROPERTIES UNITY_GROUP ${first${frame}}_${unit})
      math(EXPR index "${index} + 1")
    endforeach()
  endforeach()
  set_target_properties(${target} PROPERTIES UNITY_BUILD ON UNITY_BUILD_MODE GROUP)
endfunction()

set(ZOLT_FOLDERS "")
add_custom_target(formats)  # generates the headers that sources include

# zolt_folder(NAME [LIBRARIES ...]): an object library with the sources of folder NAME and its subfolders. For each
# FORMAT.fbs, FORMAT_generated.h is generated in the same folder of the build tree.
function(zolt_folder name)
  cmake_parse_arguments(ARG "" "" "LIBRARIES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${name}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "host/grid/mpi/")  # a separate module
  file(GLOB_RECURSE formats CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${name}/*.fbs)
  foreach(format ${formats})
    cmake_path(GET format PARENT_PATH place)
    cmake_path(GET format STEM stem)
    set(header ${PROJECT_BINARY_DIR}/${place}/${stem}_generated.h)
    add_custom_command(OUTPUT ${header} DEPENDS ${format}
      COMMAND ${FLATC} --cpp --scoped-enums -o ${place} ${PROJECT_SOURCE_DIR}/${format})
    list(APPEND sources ${header})
    add_custom_target(format_${stem} DEPENDS ${header})
    add_dependencies(formats format_${stem})
  endforeach()
  add_library(${name} OBJECT ${sources})
  zolt_compile_together(${name})
  target_link_libraries(${name} PUBLIC ${ARG_LIBRARIES} Threads::Threads)
  list(APPEND ZOLT_FOLDERS ${name})
  set(ZOLT_FOLDERS ${ZOLT_FOLDERS} PARENT_SCOPE)
endfunction()

# Links all folders declared so far, with the libraries that they need.
function(zolt_link_all target)
  foreach(folder ${ZOLT_FOLDERS})
    target_link_libraries(${target} PRIVATE ${folder})
  endforeach()
endfunction()

# An archive of all folders, from which the linker only takes the objects that programs and tests need.
function(zolt_archive)
  add_library(zolt_all STATIC)
  zolt_link_all(zolt_all)
  foreach(folder ${ZOLT_FOLDERS})
    target_link_libraries(zolt_all PUBLIC $<TARGET_PROPERTY:${folder},INTERFACE_LINK_LIBRARIES>)
  endforeach()
  if(ZOLT_SANITIZE)
    add_library(sanitizer_options OBJECT cmake/sanitizer_options.cpp)
    target_link_libraries(zolt_all INTERFACE $<TARGET_OBJECTS:sanitizer_options>)  # linked into each program
  endif()
endfunction()

# build/lib/zolt/zolt.so, which host programs load. It contains all folders and exports the functions marked for this.
function(zolt_module)
  add_library(module MODULE)
  add_custom_target(programs DEPENDS module)
  zolt_link_all(module)
  set_target_properties(module PROPERTIES PREFIX "" OUTPUT_NAME zolt
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/zolt)
  if(NOT ZOLT_SANITIZE AND NOT ZOLT_FUZZ)  # sanitizer functions are in the host program
    target_link_options(module PRIVATE -Wl,--no-undefined)
  endif()
endfunction()

# build/lib/zolt/zolt_mpi.so, which is only loaded by the processes of a grid.
function(zolt_mpi_module)
  file(GLOB sources CONFIGURE_DEPENDS host/grid/mpi/*.cpp)
  add_library(mpi_module MODULE host/grid/communicator.cpp ${sources})
  add_dependencies(programs mpi_module)
  set_target_properties(mpi_module PROPERTIES PREFIX "" OUTPUT_NAME zolt_mpi
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/zolt)
  target_link_libraries(mpi_module PRIVATE MPI::MPI_CXX)
  target_link_options(mpi_module PRIVATE -Wl,-z,nodelete)  # MPI's threads outlive its finalisation
endfunction()

# zolt_program(NAME SOURCES ...): build/bin/NAME.
function(zolt_program name)
  file(GLOB sources CONFIGURE_DEPENDS ${ARGN})
  add_executable(program_${name} ${sources})
  zolt_compile_together(program_${name})
  # Only the module needs the path of the matrix library. With it, programs would search there for every library.
  set_target_properties(program_${name} PROPERTIES OUTPUT_NAME ${name} SKIP_BUILD_RPATH ON)
  target_link_libraries(program_${name} PRIVATE zolt_all)
  # Drops libraries that only the module uses: one that starts threads when it is loaded would receive the server's
  # signals.
  target_link_options(program_${name} PRIVATE -Wl,--gc-sections -Wl,--as-needed)
  add_dependencies(programs program_${name})
endfunction()

# Links libraries statically, for programs that run for milliseconds: loading shared ones would take most of the time.
function(zolt_start_quickly name)
  find_library(ICU_ARCHIVE libicuuc.a)
  find_library(ICU_DATA_ARCHIVE libicudata.a)
  find_library(DEFLATE_ARCHIVE libdeflate.a)
  if(ICU_ARCHIVE AND ICU_DATA_ARCHIVE AND DEFLATE_ARCHIVE AND NOT ZOLT_SANITIZE AND NOT ZOLT_FUZZ)
    set_property(TARGET program_${name} PROPERTY LINK_LIBRARIES
      zolt_all ${ICU_ARCHIVE} ${ICU_DATA_ARCHIVE} ${DEFLATE_ARCHIVE})
    target_link_options(program_${name} PRIVATE -static-libstdc++ -static-libgcc)
  endif()
endfunction()

# zolt_row_module(NAME SOURCE): the external module build/modules/NAME.so.
function(zolt_row_module name source)
  add_library(row_module_${name} MODULE ${source})
  add_dependencies(programs row_module_${name})
  set_target_properties(row_module_${name} PROPERTIES PREFIX "" OUTPUT_NAME ${name} CXX_VISIBILITY_PRESET default
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/modules)
endfunction()

# zolt_row_program(NAME SOURCE): an external module that is a program, build/modules/NAME.
function(zolt_row_program name source)
  add_executable(row_program_${name} ${source})
  add_dependencies(programs row_program_${name})
  set_target_properties(row_program_${name} PROPERTIES OUTPUT_NAME ${name}
    RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/modules)
  target_link_libraries(row_program_${name} PRIVATE zolt_all)
  target_link_options(row_program_${name} PRIVATE -Wl,--gc-sections -Wl,--as-needed)
endfunction()

# Programs find the modules in ../lib/zolt relative to their own folder, so installations can be moved.
function(zolt_install)
  install(CODE "set(CMAKE_INSTALL_DO_STRIP ON)")  # unstripped files are twelve times as large
  install(TARGETS program_zolt program_zoltserver program_smpzolt program_zoltexternal program_zoltdivider
    DESTINATION bin)
  install(PROGRAMS programs/zoltgrid DESTINATION bin)
  install(TARGETS module mpi_module DESTINATION lib/zolt)
  install(FILES modules/zolt_module.h DESTINATION include/zolt/modules)
  install(FILES engines/external/messages.h DESTINATION include/zolt/engines/external)
endfunction()

enable_testing()  # has no effect within a function

# Fuzzers run as tests with a fixed seed and don't save new inputs, so that failures are reproducible. They start with the
# corpus in seeds.tar.xz, which has a folder for each fuzzer and covers more than a short run would find. To create it:
#   fuzz_NAME LONG_RUN; fuzz_NAME -use_counters=0 -set_cover_merge=1 seeds/NAME LONG_RUN
function(zolt_fuzzers)
  set(archive ${PROJECT_SOURCE_DIR}/tests/fuzz/seeds.tar.xz)
  set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${archive})
  file(REMOVE_RECURSE ${PROJECT_BINARY_DIR}/seeds)
  file(ARCHIVE_EXTRACT INPUT ${archive} DESTINATION ${PROJECT_BINARY_DIR}/seeds)
  file(GLOB sources CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/fuzz/*.cpp)
  add_custom_target(fuzzers)
  foreach(source ${sources})
    get_filename_component(name ${source} NAME_WE)
    add_executable(fuzz_${name} ${source})
    target_link_libraries(fuzz_${name} PRIVATE zolt_all)
    target_link_options(fuzz_${name} PRIVATE -fsanitize=fuzzer)
    add_dependencies(fuzzers fuzz_${name})
    file(GLOB words CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/fuzz/${name}.dict)  # keywords that are unlikely to be found by chance
    list(TRANSFORM words PREPEND "-dict=")
    file(GLOB inputs ${PROJECT_BINARY_DIR}/seeds/${name}/*)
    list(JOIN inputs "," inputs)
    file(WRITE ${PROJECT_BINARY_DIR}/seeds/${name}.list "${inputs}")
    add_test(NAME fuzz_${name} COMMAND fuzz_${name} -seed=1 -max_total_time=10 -rss_limit_mb=4096 -timeout=20
      -verbosity=0 -seed_inputs=@${PROJECT_BINARY_DIR}/seeds/${name}.list ${words})
  endforeach()
endfunction()

# The programs in tests/answers compare answers of the command line with known ones. They need only Python.
function(zolt_answers)
  file(GLOB programs CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/answers/*)
  list(FILTER programs EXCLUDE REGEX "[.]py$|__pycache__")
  foreach(program ${programs})
    cmake_path(GET program FILENAME name)
    add_test(NAME Answers.${name} COMMAND ${program})
    set(environment PATH=path_list_prepend:${CMAKE_RUNTIME_OUTPUT_DIRECTORY} ZOLT_PORT=unset:
      PYTHONDONTWRITEBYTECODE=set:1)
    set_tests_properties(Answers.${name} PROPERTIES COST 100 TIMEOUT 900 ENVIRONMENT_MODIFICATION "${environment}")
  endforeach()
endfunction()

function(zolt_tests)
  file(GLOB folders CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/*)
  foreach(folder ${folders})
    get_filename_component(name ${folder} NAME)
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    if(name STREQUAL "fuzz" OR NOT sources)
      continue()
    endif()
    add_executable(test_${name} ${sources})
    zolt_compile_together(test_${name})
    target_link_libraries(test_${name} PRIVATE zolt_all GTest::gtest_main GTest::gmock)
    list(APPEND programs ${CMAKE_RUNTIME_OUTPUT_DIRECTORY}/test_${name})
  endforeach()
  if(ZOLT_FUZZ)
    zolt_fuzzers()
  else()
    file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/suites.cmake @ONLY CONTENT
      "set(PROGRAMS \"${programs}\")\nset(REPORTS \"${PROJECT_BINARY_DIR}/reports\")\nset(SANITIZED \"${ZOLT_SANITIZE}\")\ninclude(\"${PROJECT_SOURCE_DIR}/cmake/list_suites.cmake\")\n")
    set_property(DIRECTORY APPEND PROPERTY TEST_INCLUDE_FILES ${PROJECT_BINARY_DIR}/suites.cmake)
    if(NOT ZOLT_SANITIZE)
      zolt_answers()
    endif()
    add_test(NAME Folders.IncludeNoneBelowThem WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
      COMMAND ${CMAKE_COMMAND} "-DFOLDERS=modules;${ZOLT_FOLDERS}" -P cmake/check_layers.cmake)
    add_test(NAME Folders.NameEachTypeOnce WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}
      COMMAND ${CMAKE_COMMAND} "-DFOLDERS=${ZOLT_FOLDERS};programs" -P cmake/check_names.cmake)
  endif()

  find_package(benchmark QUIET)
  if(ZOLT_BENCH AND benchmark_FOUND)
    file(GLOB folders CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/bench/*)
    foreach(folder ${folders})
      get_filename_component(name ${folder} NAME)
      file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp)
      if(sources)
        add_executable(bench_${name} ${sources})
        target_link_libraries(bench_${name} PRIVATE zolt_all benchmark::benchmark_main)
        target_link_options(bench_${name} PRIVATE -Wl,--undefined=zoltMatricesAreSerial)
      endif()
    endforeach()
  endif()
endfunction()
