# Included by ctest: defines a ctest test for each suite of PROGRAMS, so that its cases share expensive fixtures such as
# servers. If TOGETHER is set, suites named Processes/... are combined: about TOGETHER cases of all these suites run in
# one process. Each test writes a report with the number of cases to REPORTS. Before it starts, the report says that all
# cases have failed, so that crashes are counted as well.
#
# OpenBLAS runs on one thread, or it would start idle threads in each test and client program. malloc keeps freed memory,
# as in a server, since allocating it from the system again takes longer than many tests.
#
# ctest starts the tests that took longest in the last run. It only recognises them if their names are unique and have no
# spaces.
file(MAKE_DIRECTORY "${REPORTS}")
set(surroundings env OPENBLAS_NUM_THREADS=1
  GLIBC_TUNABLES=glibc.malloc.mmap_threshold=33554432:glibc.malloc.trim_threshold=268435456)

function(zolt_add_cases name program count filter)  # [VARIABLE=VALUE ...]
  string(MAKE_C_IDENTIFIER "${name}" report)
  set(report ${REPORTS}/${report}.xml)
  add_test("${name}." sh -c "echo '<testsuites tests=\"${count}\" failures=\"${count}\">' >\"$0\" && exec \"$@\""
    ${report} ${surroundings} ${ARGN} ${program} "--gtest_filter=${filter}" "--gtest_output=xml:${report}")
  set_tests_properties("${name}." PROPERTIES TIMEOUT 900)
endfunction()

# Distributes the cases of a suite over several tests that can run in parallel.
function(zolt_add_shares name program all filter shares)
  foreach(share RANGE 1 ${shares})
    math(EXPR count "(${all} + ${shares} - ${share}) / ${shares}")
    math(EXPR index "${share} - 1")
    zolt_add_cases("${name}.${share}" ${program} ${count} "${filter}"
      GTEST_TOTAL_SHARDS=${shares} GTEST_SHARD_INDEX=${index})
  endforeach()
endfunction()

# The largest grid takes more time than the others together. So if sanitizers run in addition to another build, only the
# tests of every action use it. Smaller grids also have a General without rows.
set(kind "")
set(shared "Processes/*")
if(TOGETHER AND SANITIZED)
  set(kind "sanitized.")
  set(shared "Processes/*/0:Processes/*/1:Processes/EveryActionTest.*")
endif()

# Tests that start programs take longest, so they come first in case ctest has no times of an earlier run.
set(long ${PROGRAMS})
list(FILTER long INCLUDE REGEX "_(actions|server)$")
list(REVERSE long)
list(REMOVE_ITEM PROGRAMS ${long})
list(PREPEND PROGRAMS ${long})

set(list env ASAN_OPTIONS=detect_leaks=0)  # otherwise listing takes twice as long
foreach(program ${PROGRAMS})
  cmake_path(GET program FILENAME name)
  if(NOT EXISTS ${program})
    add_test(${name}_NOT_BUILT ${program})
    continue()
  endif()
  execute_process(COMMAND ${list} ${program} --gtest_list_tests OUTPUT_VARIABLE names COMMAND_ERROR_IS_FATAL ANY)
  string(REGEX REPLACE "#[^\n]*" "" names "${names}")  # parameter values, which may contain any text
  string(REGEX MATCHALL "[^\n ]+\\. *\n(  [^\n]*\n)+" suites "${names}")
  set(sharing ${suites})
  list(FILTER sharing INCLUDE REGEX "^Processes/")
  if(TOGETHER AND sharing)
    list(FILTER suites EXCLUDE REGEX "^Processes/")
    execute_process(COMMAND ${list} ${program} --gtest_list_tests "--gtest_filter=${shared}" OUTPUT_VARIABLE names)
    string(REGEX MATCHALL "\n  [^ ]" cases "${names}")
    list(LENGTH cases all)
    # Most cases exist two or three times, once for each kind of server. With a multiple of 6 tests, each test needs
    # only one kind.
    math(EXPR shares "(${all} / ${TOGETHER} / 6 + 1) * 6")
    zolt_add_shares("${kind}${name}" ${program} ${all} "${shared}" ${shares})
  endif()
  foreach(suite ${suites})
    string(REGEX MATCHALL "\n  [^ ]" cases "${suite}")
    list(LENGTH cases count)
    string(REGEX REPLACE "\\..*" "" suite "${suite}")
    if(TOGETHER AND count GREATER 8 AND name MATCHES "_(actions|server)$")  # these start programs, which is slow
      math(EXPR shares "(${count} + 7) / 8")
      zolt_add_shares("${kind}${name}.${suite}" ${program} ${count} "${suite}.*" ${shares})
    else()
      zolt_add_cases("${kind}${name}.${suite}" ${program} ${count} "${suite}.*")
    endif()
  endforeach()
endforeach()
