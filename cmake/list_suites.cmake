# ctest includes this to know the tests of PROGRAMS: one for each suite, whose cases then share what is dear to
# begin, such as a server. With TOGETHER, the cases of suites that are named Processes/... share even more: about
# so many of all these suites run in one process. Each test leaves a report in REPORTS that counts cases. Until it
# has ended, its report says that all have failed, so that a crash counts, too. The matrix library would start
# threads in each program, of tests and of clients, that never get work. Freed memory stays at hand, as it does in a
# server: to get it from the system anew takes longer than many a test.
# ctest begins with what took long the last time, which it finds only for names without spaces that no other test
# has.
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

# The cases as tests that may run at the same time.
function(zolt_add_shares name program all filter shares)
  foreach(share RANGE 1 ${shares})
    math(EXPR count "(${all} + ${shares} - ${share}) / ${shares}")
    math(EXPR index "${share} - 1")
    zolt_add_cases("${name}.${share}" ${program} ${count} "${filter}"
      GTEST_TOTAL_SHARDS=${shares} GTEST_SHARD_INDEX=${index})
  endforeach()
endfunction()

# Under sanitizers beside another build, only every action runs with the largest grid: it takes more time than the
# others together, and with one worker the General is a process without rows already.
set(kind "")
set(shared "Processes/*")
if(TOGETHER AND SANITIZED)
  set(kind "sanitized.")
  set(shared "Processes/*/0:Processes/*/1:Processes/EveryActionTest.*")
endif()

# Those that start programs take longest, and must not be the last where ctest doesn't know it yet.
set(long ${PROGRAMS})
list(FILTER long INCLUDE REGEX "_(actions|server)$")
list(REVERSE long)
list(REMOVE_ITEM PROGRAMS ${long})
list(PREPEND PROGRAMS ${long})

set(list env ASAN_OPTIONS=detect_leaks=0)  # else each list would take twice as long
foreach(program ${PROGRAMS})
  cmake_path(GET program FILENAME name)
  if(NOT EXISTS ${program})
    add_test(${name}_NOT_BUILT ${program})
    continue()
  endif()
  execute_process(COMMAND ${list} ${program} --gtest_list_tests OUTPUT_VARIABLE names COMMAND_ERROR_IS_FATAL ANY)
  string(REGEX REPLACE "#[^\n]*" "" names "${names}")  # values of parameters, which may hold anything
  string(REGEX MATCHALL "[^\n ]+\\. *\n(  [^\n]*\n)+" suites "${names}")
  set(sharing ${suites})
  list(FILTER sharing INCLUDE REGEX "^Processes/")
  if(TOGETHER AND sharing)
    list(FILTER suites EXCLUDE REGEX "^Processes/")
    execute_process(COMMAND ${list} ${program} --gtest_list_tests "--gtest_filter=${shared}" OUTPUT_VARIABLE names)
    string(REGEX MATCHALL "\n  [^ ]" cases "${names}")
    list(LENGTH cases all)
    # Most cases come two or three times, for each kind of server. With a multiple each share needs one kind only.
    math(EXPR shares "(${all} / ${TOGETHER} / 6 + 1) * 6")
    zolt_add_shares("${kind}${name}" ${program} ${all} "${shared}" ${shares})
  endif()
  foreach(suite ${suites})
    string(REGEX MATCHALL "\n  [^ ]" cases "${suite}")
    list(LENGTH cases count)
    string(REGEX REPLACE "\\..*" "" suite "${suite}")
    if(TOGETHER AND count GREATER 8 AND name MATCHES "_(actions|server)$")  # these start programs, which takes long
      math(EXPR shares "(${count} + 7) / 8")
      zolt_add_shares("${kind}${name}.${suite}" ${program} ${count} "${suite}.*" ${shares})
    else()
      zolt_add_cases("${kind}${name}.${suite}" ${program} ${count} "${suite}.*")
    endif()
  endforeach()
endforeach()
