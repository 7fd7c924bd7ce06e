# cmake -DFOLDER=… -DARCHIVE=… -P pack_page.cmake: the folder's files, sorted and without their times, so that the
# same page gives the same program.
file(GLOB_RECURSE files RELATIVE ${FOLDER} ${FOLDER}/*)
execute_process(COMMAND ${CMAKE_COMMAND} -E tar cf ${ARCHIVE} --format=gnutar "--mtime=2000-01-01 UTC" -- ${files}
                WORKING_DIRECTORY ${FOLDER} COMMAND_ERROR_IS_FATAL ANY)
