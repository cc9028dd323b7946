# Flags that all our code shares, and the compiler cache.

option(GAME_SANITIZE "Build under the address and undefined-behaviour sanitizers" OFF)
option(GAME_TESTS "Build the tests" OFF)
set(GAME_TEST_FOLDER "" CACHE STRING "The gameplay folder whose tests make the program test_folder")
option(GAME_BENCH "Build the benchmarks" OFF)
option(GAME_JOIN "Compile several files as one, which is quicker from nothing and slower after a change" OFF)
if(GAME_JOIN)
    find_program(NODE_PROGRAM node REQUIRED)
endif()

# Results must be exact to the last bit: no contraction, no fast-math, on any machine.
add_compile_options(-ffp-contract=off -Wall -Wextra -Werror -Wno-missing-field-initializers -fdiagnostics-color=always)
if(GAME_JOIN AND NOT GAME_SANITIZE)
    # For players, whose compiler may know warnings that ours doesn't.
    add_compile_options(-w)
endif()
add_compile_definitions($<$<CONFIG:Debug>:_GLIBCXX_ASSERTIONS>)
add_link_options(-rdynamic)

# Optimised, g++ 12 warns of reads, overlaps and uses of counted blocks that are none. The tests' build keeps all
# warnings.
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    add_compile_options(-Wno-maybe-uninitialized -Wno-array-bounds -Wno-restrict -Wno-stringop-overflow
                        -Wno-free-nonheap-object -Wno-stringop-overread -Wno-use-after-free)
else()
    # std::stable_sort of g++ 12's library calls a function that the same library marks as deprecated.
    add_compile_options(-Wno-deprecated-declarations -Wno-unknown-warning-option -Wno-potentially-evaluated-expression)
endif()

if(GAME_SANITIZE)
    # Null pointers end in the address sanitizer anyway, and every test of them costs a quarter of the compiling time.
    add_compile_options(-fsanitize=address,undefined -fno-sanitize=null,alignment -fno-sanitize-recover=all
                        -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
    add_compile_definitions(GAME_SANITIZE=1)
endif()

# Engine and foundations seldom change, and every test of the gameplay spends most of its time in them.
if(GAME_SANITIZE)
    set(GAME_LIBRARY_OPTIONS -O1)
elseif(GAME_TESTS)
    set(GAME_LIBRARY_OPTIONS -O2)
endif()

find_program(LLD_LINKER ld.lld)
if(NOT LLD_LINKER AND CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
    # It finds the linker of its own version, which has no plain name.
    find_program(LLD_LINKER ld.lld-19)
endif()
if(LLD_LINKER)
    add_link_options(-fuse-ld=lld)
endif()

# Several work trees share one cache: paths are taken relative to the tree. A checksum stands for the precompiled
# header, which comes from the cache itself with g++ (see cmake/precompile).
find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM)
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=true
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime CCACHE_MAXSIZE=20G
        CCACHE_PCH_EXTSUM=true)
    if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
        list(APPEND CMAKE_CXX_COMPILER_LAUNCHER CCACHE_DEPEND=true)
        # CMake would also name the header's source, by an absolute path that the cache takes as it stands.
        set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>)
    endif()
    list(APPEND CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE_PROGRAM})
    set(PRECOMPILE_LAUNCHER ${CMAKE_SOURCE_DIR}/cmake/precompile)
    if(NOT CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
        list(APPEND PRECOMPILE_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
    endif()
endif()
