# The page (app/): its checks.
set(npm ${CMAKE_SOURCE_DIR}/scripts/page run --silent)

# Nothing of ours in these is compiled, so the sanitizers have nothing to find.
if(NOT KOVOWENLO_SANITIZE)
    foreach(check types lint tables)
        add_test(NAME Page.${check} COMMAND ${npm} ${check})
        set_tests_properties(Page.${check} PROPERTIES TIMEOUT 600 ENVIRONMENT NO_COLOR=1)
    endforeach()
endif()
