file(SHA256 ${NODE} digest)
string(REGEX REPLACE "(..)" "0x\\1, " bytes ${digest})
file(WRITE ${OUTPUT} "#include \"desktop/miner_control/run/shipped_node.hpp\"

const korvane::Id korvane::miner::SHIPPED_NODE_DIGEST{{${bytes}}};
")
