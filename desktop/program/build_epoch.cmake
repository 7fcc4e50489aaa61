# Writes the time of the last commit, in seconds since 1970, to OUTPUT. Without a repository it is
# SOURCE_DATE_EPOCH, or 0.
execute_process(COMMAND git log -1 --format=%ct WORKING_DIRECTORY ${CMAKE_CURRENT_LIST_DIR}
  OUTPUT_VARIABLE epoch ERROR_QUIET OUTPUT_STRIP_TRAILING_WHITESPACE)
if(NOT epoch MATCHES "^[0-9]+$")
  set(epoch "$ENV{SOURCE_DATE_EPOCH}")
endif()
if(NOT epoch MATCHES "^[0-9]+$")
  set(epoch 0)
endif()
file(CONFIGURE OUTPUT ${OUTPUT} CONTENT "${epoch}\n")
