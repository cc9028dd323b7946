# cmake -DOUT=FILE -P cmake/commit.cmake: writes a header that names the commit which is being built. As long as that
# stays the same the file isn't touched, and nothing is compiled anew for it.
cmake_minimum_required(VERSION 3.25)
execute_process(COMMAND git describe --always --dirty --exclude=* WORKING_DIRECTORY ${CMAKE_CURRENT_LIST_DIR}
                OUTPUT_VARIABLE commit OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET)
if(NOT commit)
    set(commit "an unknown commit")
endif()
file(CONFIGURE OUTPUT ${OUT} CONTENT "constexpr const char* kCommit = \"@commit@\";\n" @ONLY)
