# The desktop application, in the bundle beside the command line. scripts/package makes an installable one of it.
add_executable(KovoWenlo desktop/cmd/app/app_main.cpp)
target_link_libraries(KovoWenlo PRIVATE desktop_cmd_app built_page)
set_target_properties(KovoWenlo PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${bundle}/MacOS)
add_dependencies(KovoWenlo kovowenlo)
add_custom_command(TARGET KovoWenlo POST_BUILD
    COMMAND ${CMAKE_COMMAND} -E create_symlink
            ../KovoWenlo.app/Contents/MacOS/KovoWenlo ${CMAKE_BINARY_DIR}/bin/KovoWenlo
    VERBATIM)
foreach(icon kovowenlo.svg kovowenloUpdate.svg)
    configure_file(desktop/cmd/app/icons/${icon} ${bundle}/Resources/${icon} COPYONLY)
endforeach()

if(APPLE)
    foreach(framework Cocoa WebKit UserNotifications UniformTypeIdentifiers CoreLocation ServiceManagement)
        target_link_libraries(desktop_native PUBLIC "-framework ${framework}")
    endforeach()
    target_link_libraries(desktop_updater PUBLIC "-framework Foundation" "-framework Security")
    configure_file(desktop/cmd/app/mac/login.plist ${bundle}/Library/LaunchAgents/ai.orvanta.kovowenlo.plist COPYONLY)
    return()
endif()

# What only a Mac builds is compiled here too, and that is all it gets.
if(NOT KOVOWENLO_SANITIZE AND NOT KOVOWENLO_THREADS)
    add_test(NAME MacSides.Compile COMMAND ${CMAKE_SOURCE_DIR}/testing/mac/check)
    set_tests_properties(MacSides.Compile PROPERTIES TIMEOUT 900 PROCESSORS 4 COST 100)
endif()

uses(desktop/native gtk+-3.0 ayatana-appindicator3-0.1 libnotify javascriptcoregtk-4.1)
uses(desktop/webview webkit2gtk-4.1)
uses(desktop/dialog gtk+-3.0)
uses(desktop/location gio-2.0)

# What the tests update to.
add_executable(next_version desktop/cmd/app/next_version_main.cpp)
target_link_libraries(next_version PRIVATE desktop_cmd_app built_page)
add_dependencies(desktop_cmd_app_tests KovoWenlo next_version)
target_compile_definitions(desktop_cmd_app_tests PRIVATE BUILD_FOLDER="${CMAKE_BINARY_DIR}")
uses(desktop/cmd/app/tests gtk+-3.0)
uses(desktop/location/tests gio-2.0)
uses(desktop/updater/tests libzip)
foreach(tests desktop_cmd_app_tests desktop_location_tests desktop_updater_tests)
    target_link_libraries(${tests} PRIVATE testing_display)
    target_compile_definitions(${tests} PRIVATE KOVOWENLO_TREE="${CMAKE_SOURCE_DIR}")
endforeach()

pkg_check_modules(bench_window_packages REQUIRED IMPORTED_TARGET webkit2gtk-4.1 x11)
target_link_libraries(bench_window PRIVATE PkgConfig::bench_window_packages)
add_dependencies(bench_window KovoWenlo)
