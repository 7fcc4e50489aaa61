# The node as it is given to users lies beside the desktop program, without what only debuggers
# need. The desktop program runs exactly this file.
set(shipped_node ${CMAKE_BINARY_DIR}/bin/pelmira-zer2-node)
set(shipped_node_digest ${CMAKE_CURRENT_BINARY_DIR}/shipped_node.cpp)
add_custom_command(OUTPUT ${shipped_node} ${shipped_node_digest}
  COMMAND ${CMAKE_COMMAND} -E make_directory ${CMAKE_BINARY_DIR}/bin
  COMMAND ${CMAKE_STRIP} -o ${shipped_node} $<TARGET_FILE:pelmira-zer2-node>
  COMMAND ${CMAKE_COMMAND} -D NODE=${shipped_node} -D OUTPUT=${shipped_node_digest}
    -P ${CMAKE_CURRENT_LIST_DIR}/write_node_digest.cmake
  DEPENDS pelmira-zer2-node ${CMAKE_CURRENT_LIST_DIR}/write_node_digest.cmake VERBATIM)
add_library(korvane_shipped_node STATIC ${shipped_node_digest})
korvane_precompile(korvane_shipped_node)

# Gives a program the node that belongs to it.
function(korvane_ship_node program)
  target_link_libraries(${program} PRIVATE korvane_shipped_node)
  set_target_properties(${program} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
endfunction()
