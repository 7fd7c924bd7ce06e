# Aims clang at a Mac, for testing/mac/check. The Mac's own headers are declared in system/; other people's are the
# ones installed here.
set(CMAKE_SYSTEM_NAME Darwin)
set(CMAKE_SYSTEM_PROCESSOR x86_64)
set(CMAKE_PREFIX_PATH /usr /usr/lib/x86_64-linux-gnu/cmake)
set(CMAKE_LIBRARY_PATH /usr/lib/x86_64-linux-gnu)
set(CMAKE_TRY_COMPILE_TARGET_TYPE STATIC_LIBRARY)  # there is nothing to link with
set(CMAKE_INSTALL_NAME_TOOL /bin/true)

set(here ${CMAKE_CURRENT_LIST_DIR})
string(JOIN " " flags
    -target x86_64-apple-macosx14 -nostdinc++
    -D_DEFAULT_SOURCE -D_XOPEN_SOURCE=700 -D__NO_CTYPE -U__nonnull  # of glibc's headers, what a Mac has too
    -include ${here}/system/libc.h -isystem ${here}/system
    -isystem ${here}/../../build/mac/libc++/usr/lib/llvm-19/include/c++/v1
    -idirafter /usr/include/x86_64-linux-gnu -idirafter /usr/include/webkitgtk-4.1
    -Werror=missing-prototypes)  # a function whose header has changed
set(CMAKE_C_COMPILER /usr/bin/clang-19)
set(CMAKE_C_COMPILER_WORKS ON)
foreach(language CXX OBJCXX)
    set(CMAKE_${language}_COMPILER /usr/bin/clang++-19)
    set(CMAKE_${language}_COMPILER_WORKS ON)
    set(CMAKE_${language}_FLAGS_INIT ${flags})
endforeach()
