# How every folder of this project is built: one call a component, naming what it really needs.
#
#   component(qzfs SOURCES Mount.cpp … DEPENDS infra PRIVATE_DEPENDS platform)
#   component_test(qzfs_tests SOURCES tests/MountTest.cpp … DEPENDS qzfs [THREADS])
#
# Headers are included by their path from the top folder: #include "infra/Utils/ByteReader.h".

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)  # who uses the play library needn't be linked anew with it

find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
find_program(CCACHE ccache)
if(CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # What one checkout compiled serves all others: neither the keys nor the objects hold the name of its folder.
  set(launcher ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} ${CCACHE})
  set(CMAKE_C_COMPILER_LAUNCHER ${launcher})
  set(CMAKE_CXX_COMPILER_LAUNCHER ${launcher})
  add_compile_options(-fdebug-prefix-map=${PROJECT_SOURCE_DIR}=.)
endif()

add_compile_options(-Wall -Wextra)
if(VAULTINE_WERROR)
  add_compile_options(-Werror)
endif()
if(VAULTINE_SANITIZE)
  add_compile_options(-fsanitize=${VAULTINE_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=${VAULTINE_SANITIZE})
  # GCC 12 finds "maybe uninitialized" in its own headers once they are instrumented.
  add_compile_options($<$<COMPILE_LANG_AND_ID:CXX,GNU>:-Wno-maybe-uninitialized>)
else()
  # Programs are taken along to other computers with what tells the places of a crash.
  add_link_options(-Wl,--compress-debug-sections=zlib)
  # They read damaged disks and foreign files, and have the guards of Debian's own programs. Sanitizers look for the
  # same, and don't see into guarded calls.
  add_compile_options(-fstack-protector-strong $<$<NOT:$<CONFIG:Debug>>:-D_FORTIFY_SOURCE=2>)
  add_link_options(-Wl,-z,now)
endif()

function(component name)
  cmake_parse_arguments(ARG "" "" "SOURCES;DEPENDS;PRIVATE_DEPENDS" ${ARGN})
  if(ARG_SOURCES)
    add_library(${name} STATIC ${ARG_SOURCES})
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
    target_link_libraries(${name} PUBLIC ${ARG_DEPENDS} PRIVATE ${ARG_PRIVATE_DEPENDS})
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${PROJECT_SOURCE_DIR})
    target_link_libraries(${name} INTERFACE ${ARG_DEPENDS})
  endif()
endfunction()

# THREADS marks tests that are also run under the thread sanitizer. ZONES is a filter for googletest: these tests
# also run where summer time begins and ends in other nights. They tell dates, which are the recorder's and no
# matter of the computer's time zone.
function(component_test name)
  if(NOT VAULTINE_TESTS)
    return()
  endif()
  cmake_parse_arguments(ARG "THREADS" "TIMEOUT;ZONES" "SOURCES;DEPENDS" ${ARGN})
  if(NOT ARG_TIMEOUT)
    set(ARG_TIMEOUT 900)
  endif()
  add_executable(${name} ${ARG_SOURCES})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${ARG_DEPENDS} testkit_main)
  set(properties TIMEOUT ${ARG_TIMEOUT})
  if(ARG_THREADS)
    list(APPEND properties LABELS threads)
    if(NOT TARGET thread_tests)
      add_custom_target(thread_tests)
    endif()
    add_dependencies(thread_tests ${name})
  endif()
  if(VAULTINE_SANITIZE STREQUAL "thread")
    list(APPEND properties ENVIRONMENT "TSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/cmake/tsan.supp")
  elseif(VAULTINE_SANITIZE MATCHES "address")
    list(APPEND properties ENVIRONMENT "LSAN_OPTIONS=suppressions=${PROJECT_SOURCE_DIR}/cmake/lsan.supp")
  endif()
  # A busy machine may need longer than the usual 5 seconds to start a program that has just been built.
  set(discovery DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT ${ARG_TIMEOUT} NO_PRETTY_VALUES)
  gtest_discover_tests(${name} ${discovery} PROPERTIES ${properties})
  if(ARG_ZONES)
    # The rules of Europe/Berlin and America/New_York, for computers without a list of time zones.
    foreach(zone IN ITEMS "Berlin CET-1CEST,M3.5.0,M10.5.0/3" "NewYork EST5EDT,M3.2.0,M11.1.0")
      string(REPLACE " " ";" zone ${zone})
      list(GET zone 0 city)
      list(GET zone 1 rules)
      gtest_discover_tests(${name} ${discovery} TEST_FILTER ${ARG_ZONES} TEST_SUFFIX .In${city}
        PROPERTIES ${properties} ENVIRONMENT_MODIFICATION TZ=set:${rules})
    endforeach()
  endif()
endfunction()

# fuzz_target(fuzz_NAME SOURCES … DEPENDS …): a parser fed with damaged input, see scripts/fuzz.
function(fuzz_target name)
  if(NOT VAULTINE_FUZZ)
    return()
  endif()
  cmake_parse_arguments(ARG "" "" "SOURCES;DEPENDS" ${ARGN})
  add_executable(${name} ${ARG_SOURCES})
  target_include_directories(${name} PRIVATE ${PROJECT_SOURCE_DIR})
  target_link_libraries(${name} PRIVATE ${ARG_DEPENDS} -fsanitize=fuzzer)
  set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/fuzz)
  if(NOT TARGET fuzz_targets)
    add_custom_target(fuzz_targets)
  endif()
  add_dependencies(fuzz_targets ${name})
endfunction()
