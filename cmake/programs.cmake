# The programs, laid out as the bundle they expect around them.
set(bundle ${CMAKE_BINARY_DIR}/KovoWenlo.app/Contents)
get_property(modules GLOBAL PROPERTY modules)

add_executable(kovowenlo main.cpp)
target_link_libraries(kovowenlo PRIVATE cli)
set_target_properties(kovowenlo PROPERTIES ENABLE_EXPORTS ON)  # the profiler's pages name its functions
set_target_properties(kovowenlo PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${bundle}/Resources)
add_custom_command(TARGET kovowenlo POST_BUILD
    COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_BINARY_DIR}/bin
    COMMAND ${CMAKE_COMMAND} -E create_symlink
            ../KovoWenlo.app/Contents/Resources/kovowenlo ${CMAKE_BINARY_DIR}/bin/kovowenlo
    VERBATIM)
add_dependencies(cli_tests kovowenlo)  # some run it

# The JavaScript interpreter is a program of its own: a script can be killed, and the others start without it.
add_executable(kovowenlo-script assistant/script/helper_main.cpp)
if(APPLE)
    target_link_libraries(kovowenlo-script PRIVATE base_json "-framework JavaScriptCore")
else()
    target_link_libraries(kovowenlo-script PRIVATE base_json)
    uses(kovowenlo-script javascriptcoregtk-4.1)
endif()
set_target_properties(kovowenlo-script PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${bundle}/Resources)
add_dependencies(kovowenlo kovowenlo-script)
foreach(tests assistant_script_tests assistant_tools_service_tests)
    add_dependencies(${tests} kovowenlo-script)
    target_compile_definitions(${tests} PRIVATE SCRIPT_HELPER="$<TARGET_FILE:kovowenlo-script>")
endforeach()

# testing/programs/NAME_main.cpp: the program NAME, for people who try things out.
file(GLOB mains CONFIGURE_DEPENDS testing/programs/*_main.cpp)
foreach(main ${mains})
    string(REGEX REPLACE ".*/(.*)_main\\.cpp$" "\\1" name ${main})
    add_executable(${name} ${main})
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
    if(NOT name STREQUAL practice_cloud)
        target_link_libraries(${name} PRIVATE testing)
    endif()
endforeach()
# ./start runs this one, so it does without the tests' libraries.
target_sources(practice_cloud PRIVATE testing/cloud.cpp testing/home.cpp testing/server.cpp)
target_link_libraries(practice_cloud PRIVATE net_server sdk)
target_link_libraries(desktop_server PRIVATE desktop_ui assistant_screen_system internal_freshconn logging)
add_dependencies(desktop_server kovowenlo-script)
add_custom_command(TARGET desktop_server POST_BUILD  # it looks for the interpreter beside its own folder
    COMMAND ${CMAKE_COMMAND} -E create_symlink KovoWenlo.app/Contents/Resources ${CMAKE_BINARY_DIR}/Resources
    VERBATIM)

foreach(tests net_tests net_server_tests desktop_ui_tests)
    target_link_libraries(${tests} PRIVATE testing_sockets)
endforeach()

# The tests of each room ask the whole server.
foreach(name ${modules})
    if(name MATCHES "^desktop_ui" AND TARGET ${name}_tests)
        target_link_libraries(${name}_tests PRIVATE testing_desktop)
    endif()
endforeach()

# Screen control is tried on a desktop in memory.
foreach(name ${modules})
    if(name MATCHES "^assistant(.*_screen|_tools$)" AND TARGET ${name}_tests)
        target_link_libraries(${name}_tests PRIVATE testing_screen)
    endif()
endforeach()

# What is private is so in the browser, too.
target_link_libraries(assistant_tools_tests PRIVATE assistant_tools_browser)

# The target `wire` writes the page's types. They are committed, so that the page builds without a compiler.
set(wire_file ${CMAKE_SOURCE_DIR}/app/src/api/wire.ts)
add_executable(write_wire desktop/wire/write_main.cpp)
target_link_libraries(write_wire PRIVATE desktop_wire)
target_compile_options(desktop_wire PRIVATE -O0)
add_custom_target(wire COMMAND write_wire ${wire_file} VERBATIM)
target_compile_definitions(desktop_wire_tests PRIVATE WIRE_FILE="${wire_file}")

# benchmarks/NAME.cpp: the program bench_NAME, built only when ./bench asks for it.
add_custom_target(benchmarks)
file(GLOB benches CONFIGURE_DEPENDS benchmarks/*.cpp)
foreach(bench ${benches})
    get_filename_component(name ${bench} NAME_WE)
    add_executable(bench_${name} EXCLUDE_FROM_ALL ${bench})
    target_link_libraries(bench_${name} PRIVATE ${modules})
    add_dependencies(benchmarks bench_${name})
    add_dependencies(bench_${name} kovowenlo)
    set_target_properties(bench_${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bench)
endforeach()
add_dependencies(bench_desktop_soak desktop_server)
