# Flags that all our code shares, and the compiler cache.

option(GAME_SANITIZE "Build under the address and undefined-behaviour sanitizers" OFF)
option(GAME_BENCH "Build the benchmarks" OFF)

# Results must be exact to the last bit: no contraction, no fast-math, on any machine.
add_compile_options(-ffp-contract=off -Wall -Wextra -Werror -Wno-missing-field-initializers -fdiagnostics-color=always)
add_compile_definitions($<$<CONFIG:Debug>:_GLIBCXX_ASSERTIONS>)
add_link_options(-rdynamic)

# Optimised, g++ 12 warns of reads and overlaps inside the standard library that are none. The tests' build keeps all
# warnings.
add_compile_options($<$<CONFIG:Release>:-Wno-maybe-uninitialized$<SEMICOLON>-Wno-array-bounds$<SEMICOLON>-Wno-restrict$<SEMICOLON>-Wno-stringop-overflow$<SEMICOLON>-Wno-free-nonheap-object$<SEMICOLON>-Wno-stringop-overread>)

if(GAME_SANITIZE)
    # Null pointers end in the address sanitizer anyway, and every test of them costs a quarter of the compiling time.
    add_compile_options(-fsanitize=address,undefined -fno-sanitize=null,alignment -fno-sanitize-recover=all
                        -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
    add_compile_definitions(GAME_SANITIZE=1)
endif()

find_program(LLD_LINKER ld.lld)
if(LLD_LINKER)
    add_link_options(-fuse-ld=lld)
endif()

# Several work trees share one cache: paths are taken relative to the tree, and the precompiled
# header itself comes from the cache, so that its users get hits in a second tree too.
find_program(CCACHE_PROGRAM ccache)
if(CCACHE_PROGRAM)
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=true
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime CCACHE_MAXSIZE=20G
        ${CCACHE_PROGRAM})
endif()
