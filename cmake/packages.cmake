# Outside libraries, all from Debian (see tools/setup/packages.txt).
if(GAME_TESTS)
    find_package(GTest REQUIRED)
endif()
find_package(Threads REQUIRED)
find_package(PkgConfig REQUIRED)
if(GAME_BENCH)
    find_package(benchmark REQUIRED)
    pkg_check_modules(SFML REQUIRED IMPORTED_TARGET sfml-graphics)
endif()
pkg_check_modules(SDL2 REQUIRED IMPORTED_TARGET sdl2)
pkg_check_modules(GLES REQUIRED IMPORTED_TARGET glesv2)
pkg_check_modules(FREETYPE REQUIRED IMPORTED_TARGET freetype2)
pkg_check_modules(PNG REQUIRED IMPORTED_TARGET libpng)
pkg_check_modules(UTF8PROC REQUIRED IMPORTED_TARGET libutf8proc)
pkg_check_modules(OPENAL REQUIRED IMPORTED_TARGET openal)
pkg_check_modules(TBB REQUIRED IMPORTED_TARGET tbb)
pkg_check_modules(CRYPTO REQUIRED IMPORTED_TARGET libcrypto)
pkg_check_modules(GMP REQUIRED IMPORTED_TARGET gmpxx)
pkg_check_modules(ZLIB REQUIRED IMPORTED_TARGET zlib)
pkg_check_modules(CURL REQUIRED IMPORTED_TARGET libcurl)
# For the tests' own HTTPS server.
pkg_check_modules(SSL REQUIRED IMPORTED_TARGET libssl)
if(CMAKE_SYSTEM_PROCESSOR MATCHES "^(x86_64|AMD64)$")
    find_package(box2d REQUIRED)
else()
    # Other processors fuse a multiplication with the addition that follows it, which gives other last bits, and so does
    # the distribution's build of this library. Ours is compiled without that, like all else.
    execute_process(COMMAND ${CMAKE_SOURCE_DIR}/tools/setup/physics COMMAND_ERROR_IS_FATAL ANY)
    file(GLOB_RECURSE files ${CMAKE_SOURCE_DIR}/build/box2d/src/*.cpp)
    add_library(box2d STATIC ${files})
    target_include_directories(box2d SYSTEM PUBLIC ${CMAKE_SOURCE_DIR}/build/box2d/include
                               PRIVATE ${CMAKE_SOURCE_DIR}/build/box2d/src)
    target_compile_options(box2d PRIVATE -O2 -w -fno-sanitize=all)
    add_library(box2d::box2d ALIAS box2d)
endif()

# Their flags (-D_REENTRANT, -pthread) mean nothing to this C library, and would keep our folders from sharing one
# precompiled header.
foreach(package SDL2 GLES FREETYPE PNG UTF8PROC OPENAL TBB CRYPTO GMP ZLIB CURL SSL)
    set_target_properties(PkgConfig::${package} PROPERTIES INTERFACE_COMPILE_OPTIONS "")
endforeach()
