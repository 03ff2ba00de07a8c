# Language level, warnings, and the compiler cache and fast linker where the machine has them.

if(PROJECT_IS_TOP_LEVEL AND NOT CMAKE_BUILD_TYPE AND NOT CMAKE_CONFIGURATION_TYPES)
  set(CMAKE_BUILD_TYPE Release CACHE STRING "Kind of build" FORCE)
endif()
# CMake's own choice is -O3, at which GCC 12 warns falsely about `"text" + std::string`. Flags that the user gave stay.
if(PROJECT_IS_TOP_LEVEL AND CMAKE_CXX_FLAGS_RELEASE STREQUAL "-O3 -DNDEBUG")
  set(CMAKE_CXX_FLAGS_RELEASE "-O2 -fno-math-errno" CACHE STRING "Flags of release builds" FORCE)
endif()

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR})
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR})
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

# Programs are compiled like the libraries so that one precompiled header serves all.
add_compile_options(-fPIC -fno-semantic-interposition -fno-plt -ffunction-sections -Wall -Wextra -Wno-unused-parameter)
# GCC 12 can sink a destructor's store into one branch and drop it from the branch that goes on unwinding, so that a
# scope guard does not put its value back when an error passes. lost_store.cpp shows whether a compiler still does.
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
  add_compile_options(-fno-tree-sink)
endif()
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

# See kernel/base/freed_memory.hpp. Blending takes 18% less time so than with glibc's allocator, and 8% less than with a
# faster one; some packagers want no library that renames `new`. It takes a linker that can, and a size_t that is spelt
# as on 64-bit systems but Windows. Sanitizers must see every call themselves.
option(QEL_REUSE_FREED_MEMORY "Let the libraries reuse what they free, by renaming their calls of new" ON)
if(QEL_REUSE_FREED_MEMORY)
  check_linker_flag(CXX LINKER:--wrap=_Znwm,--wrap=_ZnwmRKSt9nothrow_t,--wrap=_ZdlPvm QEL_LINKER_WRAPS)
  if(NOT QEL_LINKER_WRAPS OR NOT CMAKE_SIZEOF_VOID_P EQUAL 8 OR WIN32 OR CMAKE_CXX_FLAGS MATCHES "-fsanitize")
    set(QEL_REUSE_FREED_MEMORY OFF)
  endif()
endif()
