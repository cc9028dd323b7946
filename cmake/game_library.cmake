# The three floors of the house as build targets. Engine and foundations are libraries that name what they use;
# all other folders are the gameplay, which is one group. File names say what belongs where:
#   *_test.cpp   tests, built into the program test_NAME
#   *_bench.cpp  benchmarks, built into bench_NAME (only with GAME_BENCH)
#   main.cpp     left to a game_program
#
# All libraries are OBJECT libraries, so that files which only register a type are not dropped by the linker. CMake
# hands such a library's files only to those who link it directly, so game_finish() collects everything below USES.

# The folder's path as a regular expression: it may hold any signs.
function(_game_pattern out folder)
    string(REGEX REPLACE "([][+.*()^$?|\\\\{}])" "\\\\\\1" pattern "${folder}")
    set(${out} "^${pattern}/" PARENT_SCOPE)
endfunction()

# The sources below a folder, but for those in subfolders that have a CMakeLists.txt of their own.
function(_game_sources folder out_files out_tests out_benches)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS ${folder}/*.cpp)
    file(GLOB_RECURSE inner ${folder}/*/CMakeLists.txt)
    foreach(sub IN LISTS inner)
        cmake_path(GET sub PARENT_PATH sub)
        _game_pattern(inside ${sub})
        list(FILTER files EXCLUDE REGEX "${inside}")
    endforeach()
    set(tests ${files})
    set(benches ${files})
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    list(FILTER benches INCLUDE REGEX "_bench\\.cpp$")
    list(FILTER files EXCLUDE REGEX "(_test|_bench|/main)\\.cpp$")
    set(${out_files} ${files} PARENT_SCOPE)
    set(${out_tests} ${tests} PARENT_SCOPE)
    set(${out_benches} ${benches} PARENT_SCOPE)
endfunction()

# With GAME_JOIN these precompiled headers also hold what many of the gameplay's files read.
set(GAME_WIDER_HEADERS "^precompiled_(game|tests)$")

# HEADER is the precompiled header that the sources are compiled with: see src/precompiled.
function(_game_objects name header)
    if(GAME_JOIN)
        add_library(${name} OBJECT)
        string(REPLACE ";" "\n" list "${ARGN}")
        file(WRITE ${CMAKE_BINARY_DIR}/joined/${name}/list "${list}")
        set(wider ${header})
        list(FILTER wider INCLUDE REGEX "${GAME_WIDER_HEADERS}")
        set_property(GLOBAL APPEND PROPERTY GAME_JOINED "${wider}:${name}")
        # A changed file may use a word that another of its group keeps to itself.
        set_property(DIRECTORY ${CMAKE_SOURCE_DIR} APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${ARGN})
    else()
        add_library(${name} OBJECT ${ARGN})
    endif()
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    target_precompile_headers(${name} REUSE_FROM ${header})
endfunction()

# game_library(NAME [USES other libraries of ours …] [LIBS outside libraries …] [TEST_USES what only its tests use …]
#              [BENCH_LIBS peers to compare with …])
#
# Makes this folder a library of the engine or a foundation, with a test program of its own.
function(game_library name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES;LIBS;TEST_USES;BENCH_LIBS")
    _game_sources(${CMAKE_CURRENT_SOURCE_DIR} files tests benches)
    _game_objects(${name} precompiled_library ${files})
    target_compile_options(${name} PRIVATE ${GAME_LIBRARY_OPTIONS})
    if(arg_LIBS)
        target_link_libraries(${name} PUBLIC ${arg_LIBS})
    endif()
    cmake_path(RELATIVE_PATH CMAKE_CURRENT_SOURCE_DIR BASE_DIRECTORY ${CMAKE_SOURCE_DIR}/src OUTPUT_VARIABLE folder)
    set_property(GLOBAL APPEND PROPERTY GAME_LIBRARIES ${name})
    set_property(GLOBAL PROPERTY GAME_USES_${name} "${arg_USES}")
    set_property(GLOBAL PROPERTY GAME_TEST_USES_${name} "${arg_TEST_USES}")
    set_property(GLOBAL PROPERTY GAME_BENCH_LIBS_${name} "${arg_BENCH_LIBS}")
    set_property(GLOBAL PROPERTY GAME_TESTS_${name} "${tests}")
    set_property(GLOBAL PROPERTY GAME_BENCHES_${name} "${benches}")
    set_property(GLOBAL PROPERTY GAME_FOLDER_${name} "${folder}")
endfunction()

# game_program(NAME [DEVELOP] SOURCES … [LIBS outside libraries …]): a program that is linked with the whole game; with DEVELOP also with the
# developers' tools in src/debug_console.
function(game_program name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "DEVELOP" "" "SOURCES;LIBS")
    add_executable(${name} ${arg_SOURCES})
    # All programs and tests stand in the build folder itself.
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR})
    target_precompile_headers(${name} REUSE_FROM precompiled_game)
    target_link_libraries(${name} PRIVATE gameplay ${arg_LIBS})
    if(arg_DEVELOP)
        target_link_libraries(${name} PRIVATE debug_console)
    endif()
    set_property(GLOBAL APPEND PROPERTY GAME_PROGRAMS ${name})
endfunction()

function(_game_closure out)
    set(open ${ARGN})
    set(seen "")
    while(open)
        list(POP_FRONT open next)
        if(next IN_LIST seen)
            continue()
        endif()
        if(NOT TARGET ${next})
            message(FATAL_ERROR "game_library: '${next}' is used but no folder makes it")
        endif()
        list(APPEND seen ${next})
        get_property(more GLOBAL PROPERTY GAME_USES_${next})
        list(APPEND open ${more})
    endwhile()
    set(${out} ${seen} PARENT_SCOPE)
endfunction()

# Of an inline function that several files hold, the linker keeps the first one's. In a build for tests only the
# libraries are optimised, so theirs come first: tests of the gameplay take a sixth less time.
function(_game_link_first name)
    get_target_property(others ${name} LINK_LIBRARIES)
    set_target_properties(${name} PROPERTIES LINK_LIBRARIES "${ARGN};${others}")
endfunction()

function(_game_test_program name)
    add_executable(${name} ${ARGN})
    target_link_libraries(${name} PRIVATE test_main GTest::gtest GTest::gmock PkgConfig::SSL)
    set_target_properties(${name} PROPERTIES LINKER_LANGUAGE CXX)
endfunction()

function(_game_finish_library name)
    foreach(part USES TEST_USES TESTS BENCHES BENCH_LIBS FOLDER)
        get_property(${part} GLOBAL PROPERTY GAME_${part}_${name})
    endforeach()
    _game_closure(below ${USES})
    # The include folders of the outside libraries that those below use, without their object files.
    foreach(used IN LISTS below)
        target_include_directories(${name} PRIVATE $<TARGET_PROPERTY:${used},INTERFACE_INCLUDE_DIRECTORIES>)
    endforeach()
    # The tests' main() resets statics and makes a data folder.
    _game_closure(all ${name} ${TEST_USES} engine_scene engine_storage)
    if(TESTS)
        _game_objects(${name}_tests precompiled_engine_tests ${TESTS})
        foreach(used IN LISTS all ITEMS PkgConfig::SSL)
            target_include_directories(${name}_tests PRIVATE $<TARGET_PROPERTY:${used},INTERFACE_INCLUDE_DIRECTORIES>)
        endforeach()
        _game_test_program(test_${name})
        target_link_libraries(test_${name} PRIVATE ${name}_tests)
        _game_link_first(test_${name} ${all})
        add_test(NAME ${FOLDER} COMMAND test_${name} --gtest_brief=1 WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
        set_tests_properties(${FOLDER} PROPERTIES TIMEOUT 3600)
    endif()
    if(BENCHES AND GAME_BENCH)
        add_executable(bench_${name} ${BENCHES})
        target_precompile_headers(bench_${name} REUSE_FROM precompiled_standard)
        target_link_libraries(bench_${name} PRIVATE ${all} benchmark::benchmark benchmark::benchmark_main ${BENCH_LIBS})
    endif()
endfunction()

# The gameplay: every folder below src/ that is no library. src/testing is linked into its tests, its benchmarks
# and the tools that play; its *_fixture.cpp, which need the test library, into the tests alone.
# src/debug_console is never linked into the player's program.
#
# All its tests make the program test_gameplay, which runs in shards. Those below the folder GAME_TEST_FOLDER also
# make test_folder, so that work on one folder doesn't wait for the tests of all others to compile.
function(_game_finish_gameplay libraries)
    _game_sources(${CMAKE_SOURCE_DIR}/src files tests benches)
    set(fixtures ${files})
    _game_pattern(inTesting ${CMAKE_SOURCE_DIR}/src/testing)
    list(FILTER fixtures INCLUDE REGEX "${inTesting}")
    list(FILTER files EXCLUDE REGEX "${inTesting}")
    set(console ${files})
    _game_pattern(inConsole ${CMAKE_SOURCE_DIR}/src/debug_console)
    list(FILTER console INCLUDE REGEX "${inConsole}")
    list(REMOVE_ITEM files ${console})
    _game_objects(gameplay precompiled_game ${files})
    _game_objects(debug_console precompiled_game ${console})
    set(game gameplay debug_console ${libraries})
    set(driver ${fixtures})
    list(FILTER driver EXCLUDE REGEX "_fixture\\.cpp$")
    list(FILTER fixtures INCLUDE REGEX "_fixture\\.cpp$")
    _game_objects(gameplay_driver precompiled_game ${driver})

    if(GAME_TESTS)
        _game_objects(gameplay_fixtures precompiled_tests ${fixtures})
        set(chosen ${tests})
        _game_pattern(inChosen ${CMAKE_SOURCE_DIR}/src/${GAME_TEST_FOLDER})
        list(FILTER chosen INCLUDE REGEX "${inChosen}")
        if(chosen)
            list(REMOVE_ITEM tests ${chosen})
            _game_objects(folder_tests precompiled_tests ${chosen})
            _game_test_program(test_folder EXCLUDE_FROM_ALL)
            target_link_libraries(test_folder PRIVATE folder_tests gameplay_fixtures gameplay_driver ${game})
            _game_link_first(test_folder ${libraries})
            set(chosen folder_tests)
        endif()
        _game_objects(gameplay_tests precompiled_tests ${tests})
        _game_test_program(test_gameplay)
        target_link_libraries(test_gameplay PRIVATE gameplay_tests ${chosen} gameplay_fixtures gameplay_driver ${game})
        _game_link_first(test_gameplay ${libraries})
        # Under the sanitizers a process grows with each game that it has played, so each gets only a few. But its first
        # game and its first picture take four seconds more than all others.
        set(shards 32)
        # What a game frees is soon used again here, and that saves a third of the time. A single folder's tests, run by
        # hand, look for stale memory as long as the sanitizer can.
        set(memory "detect_stack_use_after_return=0:quarantine_size_mb=16:malloc_context_size=8")
        foreach(shard RANGE 1 ${shards})
            math(EXPR index "${shard} - 1")
            add_test(NAME gameplay/${shard} COMMAND test_gameplay --gtest_brief=1 WORKING_DIRECTORY ${CMAKE_SOURCE_DIR})
            set_tests_properties(gameplay/${shard} PROPERTIES TIMEOUT 3600 COST 1000
                                 ENVIRONMENT
                                 "GTEST_TOTAL_SHARDS=${shards};GTEST_SHARD_INDEX=${index};ASAN_OPTIONS=${memory}")
        endforeach()
    endif()
    if(benches AND GAME_BENCH)
        add_executable(bench_gameplay ${benches})
        target_precompile_headers(bench_gameplay REUSE_FROM precompiled_game)
        target_link_libraries(bench_gameplay PRIVATE gameplay_driver ${game} benchmark::benchmark
                              benchmark::benchmark_main)
    endif()
endfunction()

# With GAME_JOIN the sources are compiled some at a time. Which of them may come together hangs on the names in them, so
# it is found out anew after each change.
function(_game_join)
    get_property(names GLOBAL PROPERTY GAME_JOINED)
    file(GLOB_RECURSE sources ${CMAKE_SOURCE_DIR}/src/*.h ${CMAKE_SOURCE_DIR}/src/*.cpp)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${sources} ${CMAKE_SOURCE_DIR}/cmake/join_files.mjs)
    execute_process(COMMAND ${NODE_PROGRAM} ${CMAKE_SOURCE_DIR}/cmake/join_files.mjs ${CMAKE_SOURCE_DIR}/src
                            ${CMAKE_BINARY_DIR}/joined ${names} COMMAND_ERROR_IS_FATAL ANY)
    list(TRANSFORM names REPLACE "^.*:" "")
    foreach(name IN LISTS names)
        file(GLOB files ${CMAKE_BINARY_DIR}/joined/${name}/*.cpp)
        target_sources(${name} PRIVATE ${files})
    endforeach()
endfunction()

function(game_finish)
    get_property(libraries GLOBAL PROPERTY GAME_LIBRARIES)
    if(GAME_TESTS)
        _game_objects(test_main precompiled_standard ${CMAKE_SOURCE_DIR}/cmake/test_main.cpp)
    endif()
    foreach(name IN LISTS libraries)
        if(NOT GAME_TESTS)
            set_property(GLOBAL PROPERTY GAME_TESTS_${name} "")
        endif()
        _game_finish_library(${name})
    endforeach()
    _game_finish_gameplay("${libraries}")
    get_property(programs GLOBAL PROPERTY GAME_PROGRAMS)
    foreach(name IN LISTS programs)
        target_link_libraries(${name} PRIVATE ${libraries})
    endforeach()
    if(GAME_JOIN)
        _game_join()
    endif()
endfunction()
