# A module is a folder with its headers, its sources in src/ and a CMakeLists.txt that names its library.

function(qel_precompile target)
  if(NOT QEL_PRECOMPILED_HEADER)
    return()
  endif()
  target_precompile_headers(${target} PRIVATE
    <algorithm> <array> <cmath> <cstddef> <cstdint> <cstdio> <cstring> <functional> <limits> <map> <memory> <numbers>
    <numeric> <optional> <span> <string> <string_view> <unordered_map> <unordered_set> <utility> <vector> ${ARGN})
endfunction()

function(qel_add_library name)
  add_library(${name} SHARED ${PROJECT_SOURCE_DIR}/cmake/library.cpp)
  add_library(Qel::${name} ALIAS ${name})
  set_target_properties(${name} PROPERTIES VERSION ${PROJECT_VERSION}
    SOVERSION ${PROJECT_VERSION_MAJOR}.${PROJECT_VERSION_MINOR})
  target_compile_features(${name} PUBLIC cxx_std_20)
  target_include_directories(${name} PUBLIC $<BUILD_INTERFACE:${PROJECT_SOURCE_DIR}> $<INSTALL_INTERFACE:include/qel>)
  target_link_options(${name} PRIVATE LINKER:-Bsymbolic-functions)
  if(QEL_CHECK_LINKS)
    target_link_options(${name} PRIVATE LINKER:--no-undefined)
  endif()
  if(QEL_REUSE_FREED_MEMORY)
    target_link_options(${name} PRIVATE LINKER:--wrap=_Znwm,--wrap=_ZnwmRKSt9nothrow_t,--wrap=_ZdlPvm)
  endif()
  qel_precompile(${name})
endfunction()

function(qel_add_modules folder)
  file(GLOB lists CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${folder}/*/CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(module ${list} DIRECTORY)
    add_subdirectory(${module})
  endforeach()
endfunction()

# NUMERIC marks code that is too slow to run unoptimised.
function(qel_module library)
  file(GLOB sources CONFIGURE_DEPENDS src/*.cpp)
  target_sources(${library} PRIVATE ${sources})
  if("NUMERIC" IN_LIST ARGN AND QEL_NUMERIC_FLAGS)
    # A precompiled header is good only for the flags that it was made with.
    set_source_files_properties(${sources} TARGET_DIRECTORY ${library}
      PROPERTIES COMPILE_OPTIONS "${QEL_NUMERIC_FLAGS}" SKIP_PRECOMPILE_HEADERS ON)
  endif()
endfunction()

function(qel_add_program name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LIBRARIES")
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_LIBRARIES})
  target_link_options(${name} PRIVATE ${QEL_PROGRAM_LINK_OPTIONS})
endfunction()
