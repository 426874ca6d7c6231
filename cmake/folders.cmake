# A folder of the tree is one object library made of all its sources, tests/FOLDER one test program and
# bench/FOLDER one benchmark program, so that a new file needs no word here.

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
if(CCACHE)  # one checkout takes what another one has built
  cmake_path(GET PROJECT_SOURCE_DIR PARENT_PATH around)
  set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${around} CCACHE_NOHASHDIR=1 ${CCACHE})
  add_compile_options(-fmacro-prefix-map=${PROJECT_SOURCE_DIR}/=../)  # tests name their files in their texts
endif()

find_program(LLD ld.lld)
if(LLD)
  add_link_options(-fuse-ld=lld)  # needs a third of the time
endif()
# Archives that name their objects in the place of copies.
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
set(MPI_CXX_SKIP_MPICXX ON)  # its C functions are all we need
find_package(MPI REQUIRED COMPONENTS CXX)
find_program(FLATC flatc REQUIRED)
# The build with threads, though it may use one only: without them it hands the same buffer to two callers.
find_library(OPENBLAS openblas PATHS /usr/lib/${CMAKE_LIBRARY_ARCHITECTURE}/openblas-pthread REQUIRED NO_DEFAULT_PATH)

# A newer compiler may warn of what nobody here has seen yet: no reason to build nothing for those who only use it.
option(ZOLT_STRICT "Take warnings for errors" ON)
if(ZOLT_STRICT)
  set(strict -Werror)
endif()

# Missing values are NaNs with a payload and results must not change with the compiler's mood: neither
# -ffast-math nor silent fused operations. A fault in a task becomes an exception, hence non-call exceptions.
add_compile_options(-Wall -Wextra -Wshadow ${strict} -ffp-contract=off -fnon-call-exceptions -fno-math-errno)
# So that programs leave out what they never call, and the libraries that only this would need: the client would load
# and set up those for matrices and dictionaries at each start.
add_compile_options(-ffunction-sections -fdata-sections)
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  # Nobody looks at floating-point traps, and without them loops over numbers become vector loops.
  add_compile_options(-fno-trapping-math -fvect-cost-model=dynamic)
  # These two warn about correct uses of the standard library at -O2.
  add_compile_options(-Wno-restrict -Wno-stringop-overflow)
  # In kibibytes: a compiler that looks for unused memory less often needs a tenth less time.
  add_compile_options(--param=ggc-min-heapsize=524288)
endif()
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
  add_compile_options(-Wno-shadow)  # it warns of names that other sources of a unit have for themselves
endif()
if(ZOLT_SANITIZE)
  add_compile_options(-fsanitize=${ZOLT_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -Wno-maybe-uninitialized
                      -Wno-array-bounds)
  if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # What is undefined ends a program by an illegal instruction, which the address sanitizer shows with its place.
    # Descriptions of each place would make programs twice as large, and their starts several times as long.
    add_compile_options(-fsanitize-undefined-trap-on-error)
    # Nor does anything call the library that would print them, which each program would load and search for leaks.
    string(REPLACE ",undefined" "" linked "${ZOLT_SANITIZE}")
  else()
    set(linked ${ZOLT_SANITIZE})
  endif()
  add_link_options(-fsanitize=${linked})
  # At a fixed address a program needn't move the million pointers by which sanitizers know the code.
  add_link_options($<$<STREQUAL:$<TARGET_PROPERTY:TYPE>,EXECUTABLE>:-no-pie>)
endif()
if(ZOLT_FUZZ)
  add_compile_options(-fsanitize=fuzzer-no-link,address,undefined -fno-sanitize-recover=all)
  add_link_options(-fsanitize=address,undefined)
endif()
include_directories(${PROJECT_SOURCE_DIR} ${PROJECT_BINARY_DIR})

# The statuses without their texts, so that a better text makes nobody compile but the catalogue.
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

# A line for each folder of actions, by which server/actions.cpp finds what they have.
function(zolt_action_families)
  file(GLOB lists CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/actions/*/actions.cpp)
  list(TRANSFORM lists REPLACE ".*/([^/]*)/actions.cpp" "FAMILY(\\1)\n")
  list(JOIN lists "" families)
  file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/server/families.def CONTENT "${families}" @ONLY)
endfunction()
zolt_action_families()

# The pages of docs/, which `zolt help NAME` prints, too.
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

# With 8, building everything takes a third of the time; with 1, building what was changed does. Small subfolders
# are joined, as what their sources include takes longer than they do. Sources that read the frame of requests are
# compiled apart from the others, so that a change of it compiles little.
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
    file(STRINGS ${source} frame REGEX "(request/(action_codes|body|terms|wire)|server/call).h" LIMIT_COUNT 1)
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
add_custom_target(formats)  # makes the headers that a compiler needs to read the sources

# zolt_folder(NAME [LIBRARIES ...]): the object library of folder NAME and, below it, of its subfolders. What a
# FORMAT.fbs describes is included as FORMAT_generated.h, from the same place.
function(zolt_folder name)
  cmake_parse_arguments(ARG "" "" "LIBRARIES" ${ARGN})
  file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${name}/*.cpp)
  list(FILTER sources EXCLUDE REGEX "host/grid/mpi/")  # a module of its own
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

# Everything that was declared so far, with the libraries it needs: what tests and benchmarks link.
function(zolt_link_all target)
  foreach(folder ${ZOLT_FOLDERS})
    target_link_libraries(${target} PRIVATE ${folder})
  endforeach()
endfunction()

# One archive of everything keeps the link lines of programs and tests short and their sizes small.
function(zolt_archive)
  add_library(zolt_all STATIC)
  zolt_link_all(zolt_all)
  foreach(folder ${ZOLT_FOLDERS})
    target_link_libraries(zolt_all PUBLIC $<TARGET_PROPERTY:${folder},INTERFACE_LINK_LIBRARIES>)
  endforeach()
  if(ZOLT_SANITIZE)
    add_library(sanitizer_options OBJECT cmake/sanitizer_options.cpp)
    target_link_libraries(zolt_all INTERFACE $<TARGET_OBJECTS:sanitizer_options>)  # each program by itself
  endif()
endfunction()

# build/lib/zolt/zolt.so, which a host program loads. It holds all folders and shows what is marked as exported.
function(zolt_module)
  add_library(module MODULE)
  add_custom_target(programs DEPENDS module)
  zolt_link_all(module)
  set_target_properties(module PROPERTIES PREFIX "" OUTPUT_NAME zolt
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/zolt)
  if(NOT ZOLT_SANITIZE AND NOT ZOLT_FUZZ)  # else the program brings what the sanitizers need
    target_link_options(module PRIVATE -Wl,--no-undefined)
  endif()
endfunction()

# build/lib/zolt/zolt_mpi.so, which only the processes of a grid load.
function(zolt_mpi_module)
  file(GLOB sources CONFIGURE_DEPENDS host/grid/mpi/*.cpp)
  add_library(mpi_module MODULE host/grid/communicator.cpp ${sources})
  add_dependencies(programs mpi_module)
  set_target_properties(mpi_module PROPERTIES PREFIX "" OUTPUT_NAME zolt_mpi
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY}/zolt)
  target_link_libraries(mpi_module PRIVATE MPI::MPI_CXX)
  target_link_options(mpi_module PRIVATE -Wl,-z,nodelete)  # MPI leaves threads behind
endfunction()

# zolt_program(NAME SOURCES ...): build/bin/NAME.
function(zolt_program name)
  file(GLOB sources CONFIGURE_DEPENDS ${ARGN})
  add_executable(program_${name} ${sources})
  zolt_compile_together(program_${name})
  # Matrices are the module's: no program looks first for each of its libraries where theirs lie.
  set_target_properties(program_${name} PROPERTIES OUTPUT_NAME ${name} SKIP_BUILD_RPATH ON)
  target_link_libraries(program_${name} PRIVATE zolt_all)
  # What only the module uses stays out: a library that starts threads at once would take the server's signals.
  target_link_options(program_${name} PRIVATE -Wl,--gc-sections -Wl,--as-needed)
  add_dependencies(programs program_${name})
endfunction()

# For a program that runs for milliseconds, of which loading these libraries would take most.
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

# zolt_row_module(NAME SOURCE): build/modules/NAME.so, which works on rows for a server.
function(zolt_row_module name source)
  add_library(row_module_${name} MODULE ${source})
  add_dependencies(programs row_module_${name})
  set_target_properties(row_module_${name} PROPERTIES PREFIX "" OUTPUT_NAME ${name} CXX_VISIBILITY_PRESET default
    LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/modules)
endfunction()

# zolt_row_program(NAME SOURCE): build/modules/NAME, a program that does the same.
function(zolt_row_program name source)
  add_executable(row_program_${name} ${source})
  add_dependencies(programs row_program_${name})
  set_target_properties(row_program_${name} PROPERTIES OUTPUT_NAME ${name}
    RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/modules)
  target_link_libraries(row_program_${name} PRIVATE zolt_all)
  target_link_options(row_program_${name} PRIVATE -Wl,--gc-sections -Wl,--as-needed)
endfunction()

# Programs find the modules in ../lib/zolt from where they are, so that the whole may be moved.
function(zolt_install)
  install(CODE "set(CMAKE_INSTALL_DO_STRIP ON)")  # or it would be twelve times as large
  install(TARGETS program_zolt program_zoltserver program_smpzolt program_zoltexternal program_zoltdivider
    DESTINATION bin)
  install(PROGRAMS programs/zoltgrid DESTINATION bin)
  install(TARGETS module mpi_module DESTINATION lib/zolt)
  install(FILES modules/zolt_module.h DESTINATION include/zolt/modules)
  install(FILES engines/external/messages.h DESTINATION include/zolt/engines/external)
endfunction()

enable_testing()  # in a function it would have no effect

# From the same seed each time: what fails is the change and not luck. For the same reason nothing that they find is
# kept. They begin with inputs that came to new code in minutes, a folder for each of them in seeds.tar.xz, which
#   fuzz_NAME LONG_RUN; fuzz_NAME -use_counters=0 -set_cover_merge=1 seeds/NAME LONG_RUN
# makes. So they soon know more than they would find in half a minute.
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
    file(GLOB words CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/tests/fuzz/${name}.dict)  # which it would hardly find
    list(TRANSFORM words PREPEND "-dict=")
    file(GLOB inputs ${PROJECT_BINARY_DIR}/seeds/${name}/*)
    list(JOIN inputs "," inputs)
    file(WRITE ${PROJECT_BINARY_DIR}/seeds/${name}.list "${inputs}")
    add_test(NAME fuzz_${name} COMMAND fuzz_${name} -seed=1 -max_total_time=10 -rss_limit_mb=4096 -timeout=20
      -verbosity=0 -seed_inputs=@${PROJECT_BINARY_DIR}/seeds/${name}.list ${words})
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
