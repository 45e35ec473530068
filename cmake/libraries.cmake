# How the engine's libraries, programs and tests are declared, and how everything is compiled.

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})

find_package(fmt REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)
find_package(SDL2 REQUIRED)
find_package(pugixml REQUIRED)
include(GoogleTest)
enable_testing()
# (GNU's linker does not mark blanks in the files that it lists: below such a path each start would link anew.)
set(CMAKE_LINK_DEPENDS_USE_LINKER OFF)

# The same inputs give the same bytes on every machine: no fused or reordered floating point.
# (g++ 12 takes joined texts for overlapping memory, and fields left to their defaults for forgotten ones.)
add_compile_options(-Wall -Wextra -Wpedantic -Wshadow -Wnon-virtual-dtor -Wno-restrict -Wno-missing-field-initializers
                    -ffp-contract=off)
# (At its highest optimisation g++ 12 also sees uninitialised values and overflows in the standard library's own types.)
add_compile_options($<$<CONFIG:Release>:-Wno-maybe-uninitialized> $<$<CONFIG:Release>:-Wno-stringop-overflow>)
# A warning stops the build only where all of the compiler's are known: a newer one must not keep anybody from playing.
if(CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
  add_compile_options(-Werror)
else()
  # (g++ 14 sees these faults in the standard library's own types.)
  add_compile_options(-Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overread -Wno-free-nonheap-object)
endif()
if(QV_CHECKED)
  # Left out are the checks whose faults the address checks find as well, at the access; they double the build's time.
  add_compile_options(-O1 -g1 -fsanitize=address,undefined -fno-sanitize=null,vptr,object-size -fno-sanitize-recover=all
                      -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
endif()
if(MINGW)
  add_link_options(-static)  # the compiler's own libraries go into the program
endif()

# The build stops when a source of the library includes a header of a library that is not among what it uses. (The
# compiler would find it: all libraries of a floor lie in one folder.) Tests may use all that their library uses.
function(qv_refuse_unlisted_headers name sources uses)
  cmake_path(GET CMAKE_CURRENT_SOURCE_DIR FILENAME folder)
  set(allowed ${folder})
  foreach(used IN LISTS uses)
    get_target_property(their_folder ${used} QV_FOLDER)
    if(their_folder)
      list(APPEND allowed ${their_folder})
    endif()
  endforeach()
  set_target_properties(${name} PROPERTIES QV_FOLDER ${folder})

  list(TRANSFORM QV_ROOMS REPLACE "^.*/" "" OUTPUT_VARIABLE rooms)
  add_custom_command(
    TARGET ${name} POST_BUILD
    COMMAND ${CMAKE_COMMAND} -DNAME=${name} -DFOLDER=${CMAKE_CURRENT_SOURCE_DIR} "-DROOMS=${rooms}"
            "-DALLOWED=${allowed}" "-DFILES=${sources}" -P ${CMAKE_SOURCE_DIR}/cmake/check_includes.cmake
    VERBATIM)
endfunction()

# qv_library(NAME SOURCES ... [USES ...]): the library of this folder. USES is the only place where its dependencies
# are written. Sources under tests/ become the program NAME-tests and its tests, those under bench/ NAME-bench.
function(qv_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;USES")
  foreach(used IN LISTS arg_USES)
    if(NOT TARGET ${used})
      message(FATAL_ERROR "${name} may use only what stands above it in the list of rooms; ${used} does not")
    endif()
  endforeach()

  set(sources ${arg_SOURCES})
  set(tests ${arg_SOURCES})
  set(benchmarks ${arg_SOURCES})
  list(FILTER sources EXCLUDE REGEX "^(tests|bench)/")
  list(FILTER tests INCLUDE REGEX "^tests/")
  list(FILTER benchmarks INCLUDE REGEX "^bench/")

  add_library(${name} STATIC ${sources})
  if(QV_BATCHES)
    set_target_properties(${name} PROPERTIES UNITY_BUILD ON UNITY_BUILD_BATCH_SIZE 8)
  endif()
  target_include_directories(${name} PUBLIC ${CMAKE_CURRENT_SOURCE_DIR}/..)
  target_link_libraries(${name} PUBLIC ${arg_USES})
  qv_refuse_unlisted_headers(${name} "${sources}" "${arg_USES}")

  if(tests)
    qv_tests(${name}-tests SOURCES ${tests} USES ${name})
  endif()
  if(benchmarks)
    add_executable(${name}-bench ${benchmarks})
    target_link_libraries(${name}-bench PRIVATE ${name} qv-demo-writers benchmark::benchmark_main)
  endif()
endfunction()

# Test programs that take long. Their tests run side by side, each in a process of its own; the others are one process
# each, since under the address checks starting it costs more than most tests.
set(QV_SLOW_TESTS qv-native-tests qv-sandbox-tests qv-visual-tests qv-gfx-vm-tests)

# qv_tests(NAME SOURCES ... USES ...): a test program. Any test may build its inputs with the demo game's writers.
function(qv_tests name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;USES")
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_USES} qv-demo-writers GTest::gmock GTest::gtest_main)
  if(name IN_LIST QV_SLOW_TESTS)
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST)
  else()
    add_test(NAME ${name} COMMAND ${name})
  endif()
endfunction()

# qv_program(NAME SOURCES ... USES ...): a program; it lands at the top of the build folder.
function(qv_program name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;USES")
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_USES})
endfunction()
