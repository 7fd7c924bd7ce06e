# How everything here is compiled, and what `module` means.
list(APPEND CMAKE_MODULE_PATH ${CMAKE_SOURCE_DIR}/cmake)

set(CMAKE_CXX_STANDARD 23)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
option(KOVOWENLO_WERROR "Treat warnings as errors" OFF)
option(KOVOWENLO_SANITIZE "Build with address and undefined-behaviour checks" OFF)
option(KOVOWENLO_THREADS "Build with the thread checker" OFF)
# "release" lets the engine's cloud address point to this machine only: for packaged bundles.
set(KOVOWENLO_BUILD_MODE debug CACHE STRING "The engine's build mode: debug, release or test")

set_source_files_properties(${CMAKE_SOURCE_DIR}/config/version.cpp PROPERTIES
    COMPILE_DEFINITIONS KOVOWENLO_VERSION="${PROJECT_VERSION}")

# Options structs are filled by name, and what is not named keeps its default. GCC 12 sees overlaps where a
# std::string inserts a literal (its bug 105651).
add_compile_options(-Wall -Wextra -Wno-missing-field-initializers $<$<CXX_COMPILER_ID:GNU>:-Wno-restrict>
                    -ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
if(APPLE)
    add_compile_options(-fexperimental-library)  # std::stop_token, before libc++ 20
endif()
if(KOVOWENLO_WERROR)
    add_compile_options(-Werror)
endif()
if(KOVOWENLO_SANITIZE)
    # Not vptr: it opens pipes to look at memory, and cries fault where a program has no descriptor left.
    add_compile_options(-fsanitize=address,undefined -fno-sanitize=vptr -fno-sanitize-recover=undefined
                        -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
elseif(KOVOWENLO_THREADS)
    add_compile_options(-fsanitize=thread)
    add_link_options(-fsanitize=thread)
    add_library(timed_lock STATIC testing/threads/timed_lock.cpp)
    link_libraries(timed_lock)
endif()

if(KOVOWENLO_SANITIZE OR KOVOWENLO_THREADS)
    # With its checks each of a hundred test programs would hold half a gigabyte of the same code.
    set(BUILD_SHARED_LIBS ON)
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()
find_program(CCACHE ccache)
if(CCACHE)
    # Hits from one worktree to the next: paths count from the tree's root.
    set(CMAKE_CXX_COMPILER_LAUNCHER
        ${CMAKE_COMMAND} -E env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 ${CCACHE})
    set(CMAKE_OBJCXX_COMPILER_LAUNCHER ${CMAKE_CXX_COMPILER_LAUNCHER})
endif()

find_package(Threads REQUIRED)
find_package(fmt REQUIRED)
find_package(OpenSSL REQUIRED)
find_package(PkgConfig REQUIRED)
pkg_check_modules(PACKAGES REQUIRED IMPORTED_TARGET libcurl libcares re2 libutf8proc gumbo)
add_library(packages INTERFACE)
target_link_libraries(packages INTERFACE fmt::fmt OpenSSL::SSL PkgConfig::PACKAGES Threads::Threads)

enable_testing()
include(GoogleTest)
# ./start installs nothing that only tests need. They then can't be built, and everything else can.
find_package(GTest QUIET)
if(NOT TARGET GTest::gmock)
    add_library(GTest::gmock INTERFACE IMPORTED)
endif()

# What only one system compiles lies in a module's folder linux/ or mac/.
if(APPLE)
    set(system mac)
    enable_language(OBJCXX)
    string(APPEND CMAKE_OBJCXX_FLAGS " -fobjc-arc")
else()
    set(system linux)
endif()

# The files of FOLDER/SUB become constants of the header "FOLDER/SUB.h": texts/tool_use.md is texts::tool_use,
# without its last line break.
function(embed folder sub)
    file(GLOB files CONFIGURE_DEPENDS ${folder}/${sub}/*)
    set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${files})
    set(code "#pragma once\n#include <string_view>\nnamespace ${sub} {\n")
    foreach(file ${files})
        get_filename_component(name ${file} NAME_WE)
        file(READ ${file} text)
        string(REGEX REPLACE "\n$" "" text "${text}")
        string(APPEND code "constexpr std::string_view ${name} = R\"~text~(${text})~text~\";\n")
    endforeach()
    set(header ${CMAKE_BINARY_DIR}/generated/${folder}/${sub}.h)
    file(WRITE ${header}.new "${code}}\n")
    file(COPY_FILE ${header}.new ${header} ONLY_IF_DIFFERENT)
endfunction()

# module(FOLDER [FOLDERS it builds on]): a library of the folder's sources, and a program of its tests.
function(module folder)
    string(REPLACE / _ name ${folder})
    file(GLOB sources CONFIGURE_DEPENDS ${folder}/*.cpp ${folder}/${system}/*.cpp ${folder}/${system}/*/*.cpp
         ${folder}/${system}/*.mm)
    set(tests ${sources})
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "_(test|main)\\.cpp$")

    string(REPLACE / _ needs "${ARGN}")
    if(sources)
        add_library(${name} ${sources})
        set(reach PUBLIC)
    else()
        add_library(${name} INTERFACE)
        set(reach INTERFACE)
    endif()
    target_include_directories(${name} ${reach} ${CMAKE_SOURCE_DIR} ${CMAKE_BINARY_DIR}/generated)
    target_link_libraries(${name} ${reach} ${needs} packages)
    set_property(GLOBAL APPEND PROPERTY modules ${name})
    foreach(sub texts scripts)
        if(IS_DIRECTORY ${CMAKE_SOURCE_DIR}/${folder}/${sub})
            embed(${folder} ${sub})
        endif()
    endforeach()

    if(tests)
        add_executable(${name}_tests ${tests})
        target_link_libraries(${name}_tests PRIVATE ${name} testing GTest::gmock)
        target_compile_options(${name}_tests PRIVATE -O0)  # optimising tests takes longer than running them
        gtest_discover_tests(${name}_tests DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 120 PROPERTIES TIMEOUT 400)
    endif()
endfunction()

# uses(FOLDER PACKAGE...): libraries, by their pkg-config names, whose headers only this module includes.
function(uses folder)
    string(REPLACE / _ name ${folder})
    pkg_check_modules(${name}_packages REQUIRED IMPORTED_TARGET ${ARGN})
    target_link_libraries(${name} PRIVATE PkgConfig::${name}_packages)
endfunction()

# carries(FOLDER PACKAGE...): the same, but from their archives. Each shared library slows every start.
function(carries folder)
    string(REPLACE / _ name ${folder})
    pkg_check_modules(${name}_carried REQUIRED IMPORTED_TARGET ${ARGN})
    if(BUILD_SHARED_LIBS)  # many of the archives can't be a part of one
        target_link_libraries(${name} PRIVATE PkgConfig::${name}_carried)
        return()
    endif()
    target_include_directories(${name} SYSTEM PRIVATE ${${name}_carried_INCLUDE_DIRS})
    foreach(library ${${name}_carried_LIBRARIES})
        find_library(${library}_archive lib${library}.a HINTS ${${name}_carried_LIBRARY_DIRS} REQUIRED)
        target_link_libraries(${name} PRIVATE ${${library}_archive})
    endforeach()
    set(theirs ${${name}_carried_STATIC_LIBRARIES})
    list(REMOVE_ITEM theirs ${${name}_carried_LIBRARIES})
    target_link_libraries(${name} PRIVATE ${theirs})
endfunction()
