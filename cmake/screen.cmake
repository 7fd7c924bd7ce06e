# The system's libraries behind screen control.
if(APPLE)
    target_link_libraries(assistant_screen_system PUBLIC "-framework AppKit" "-framework ApplicationServices")
    return()
endif()

uses(assistant/screen/system gio-2.0 xcb xcb-composite xcb-randr xcb-res xcb-xinput xcb-xkb xcb-xtest)
pkg_check_modules(atspi REQUIRED atspi-2)  # only for its constants
target_include_directories(assistant_screen_system SYSTEM PUBLIC ${atspi_INCLUDE_DIRS})

uses(testing/display xcb xcb-xinput xcb-xtest)
target_compile_definitions(testing_display PUBLIC FORM_PROGRAM="${CMAKE_SOURCE_DIR}/testing/display/form.py")
target_link_libraries(assistant_screen_system_tests PRIVATE testing_display assistant_screen_access)
target_link_libraries(assistant_tools_screen_tests PRIVATE testing_display assistant_screen_system)
target_compile_definitions(assistant_tools_screen_tests PRIVATE
    TWINS_PROGRAM="${CMAKE_SOURCE_DIR}/testing/display/twins.py"
    ODD_PROGRAM="${CMAKE_SOURCE_DIR}/testing/display/odd.py"
    TARGET_PROGRAM="${CMAKE_SOURCE_DIR}/testing/display/target.py"
    GTK4_PROGRAM="${CMAKE_SOURCE_DIR}/testing/display/gtk4.py")
