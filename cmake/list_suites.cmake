# ctest includes this to know the tests of PROGRAMS: one for each suite, whose cases then share what is dear to
# begin, such as a server. Each leaves a report in REPORTS that counts cases. Until a suite has ended, its report
# says that all have failed, so that a crash counts, too.
file(MAKE_DIRECTORY ${REPORTS})
foreach(program ${PROGRAMS})
  cmake_path(GET program FILENAME name)
  if(NOT EXISTS ${program})
    add_test(${name}_NOT_BUILT ${program})
    continue()
  endif()
  execute_process(COMMAND ${program} --gtest_list_tests OUTPUT_VARIABLE list COMMAND_ERROR_IS_FATAL ANY)
  string(REGEX REPLACE "#[^\n]*" "" list "${list}")  # values of parameters, which may hold anything
  string(REGEX MATCHALL "[^\n ]+\\. *\n(  [^\n]*\n)+" suites "${list}")
  foreach(suite ${suites})
    string(REGEX MATCHALL "\n  [^ ]" cases "${suite}")
    list(LENGTH cases count)
    string(REGEX REPLACE "\\..*" "" suite "${suite}")
    string(REPLACE "/" "_" report "${name}_${suite}.xml")
    add_test("${suite}." sh -c "echo '<testsuites tests=\"${count}\" failures=\"${count}\">' >\"$0\" && exec \"$@\""
      ${REPORTS}/${report} ${program} "--gtest_filter=${suite}.*" "--gtest_output=xml:${REPORTS}/${report}")
    set_tests_properties("${suite}." PROPERTIES TIMEOUT 900)
  endforeach()
endforeach()
