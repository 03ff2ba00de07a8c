# Language level, warnings, and the compiler cache and fast linker where the machine has them.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR})
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR})
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

# Programs are compiled like the libraries so that one precompiled header serves all.
add_compile_options(-fPIC -fno-semantic-interposition -Wall -Wextra -Wno-unused-parameter)
if(QEL_WARNINGS_AS_ERRORS)
  add_compile_options(-Werror)
endif()

find_program(QEL_CCACHE ccache)
if(QEL_CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${QEL_CCACHE})
endif()

include(CheckLinkerFlag)
check_linker_flag(CXX -fuse-ld=lld QEL_HAVE_LLD)
if(QEL_HAVE_LLD)
  add_link_options(-fuse-ld=lld)
endif()
