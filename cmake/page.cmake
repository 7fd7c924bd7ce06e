# The page (app/): built and packed into the library built_page, and its checks.
set(npm ${CMAKE_SOURCE_DIR}/scripts/page run --silent)
set(page_folder ${CMAKE_BINARY_DIR}/page)
set(page_archive ${CMAKE_BINARY_DIR}/page.tar)

file(GLOB_RECURSE page_sources CONFIGURE_DEPENDS app/src/* app/public/* docs/*.md)
list(FILTER page_sources EXCLUDE REGEX "\\.test\\.ts$")
add_custom_command(OUTPUT ${page_archive}
    COMMAND ${npm} build -- --outDir ${page_folder} --emptyOutDir --logLevel warn
    COMMAND ${CMAKE_COMMAND} -DFOLDER=${page_folder} -DARCHIVE=${page_archive}
            -P ${CMAKE_SOURCE_DIR}/cmake/pack_page.cmake
    DEPENDS ${page_sources} app/index.html app/vite.config.ts app/tsconfig.json app/package-lock.json
    COMMENT "Building the page" VERBATIM)

add_library(built_page STATIC desktop/built_page/built_page.cpp ${page_archive})
target_include_directories(built_page PUBLIC ${CMAKE_SOURCE_DIR})
set_source_files_properties(desktop/built_page/built_page.cpp PROPERTIES
    OBJECT_DEPENDS ${page_archive} COMPILE_DEFINITIONS PAGE_ARCHIVE="${page_archive}")
target_link_libraries(desktop_server PRIVATE built_page)

# Once is enough: the sanitizers would find nothing here that the server's own tests don't meet.
if(NOT KOVOWENLO_SANITIZE AND NOT KOVOWENLO_THREADS)
    foreach(check types lint tables)
        add_test(NAME Page.${check} COMMAND ${npm} ${check})
        set_tests_properties(Page.${check} PROPERTIES TIMEOUT 600 ENVIRONMENT NO_COLOR=1)
    endforeach()

    file(GLOB journeys CONFIGURE_DEPENDS RELATIVE ${CMAKE_SOURCE_DIR}/app app/journeys/*.test.ts)
    foreach(file ${journeys})
        get_filename_component(name ${file} NAME_WE)
        add_test(NAME Journey.${name} COMMAND ${npm} journeys -- ${file})
        set_tests_properties(Journey.${name} PROPERTIES TIMEOUT 1200 PROCESSORS 2
            COST 100  # first: the short tests fill what these leave of the machine
            ENVIRONMENT "NO_COLOR=1;JOURNEY_PROGRAMS=${CMAKE_BINARY_DIR}/bin")
    endforeach()
endif()
