# The identity of the public network. Each value has 64 hexadecimal digits.

# This identifier never changes: wallets that were made before the network began are sealed under
# it.
set(KORVANE_PUBLIC_NETWORK 286127680aa05b734c13fcf97d274294400637313b68ab1881aa5bbae9dd724e)

# Set by a release. Until the network is founded, its genesis is a placeholder that belongs to no chain,
# and the directory's key is the one with which the laboratory signs.
set(KORVANE_PUBLIC_GENESIS 43a3065bfd55dc229b4395de0fcf795fa2ecfdd2b98c491089d48ca83508c965
  CACHE STRING "genesis of the public network")
set(KORVANE_DIRECTORY_KEY d759793bbc13a2819a827c76adb6fba8a49aee007f49f2d0992d99b825ad2c48
  CACHE STRING "Ed25519 key of the public network's directory of short addresses")

set_source_files_properties(addresses/public_network.cpp PROPERTIES
  SKIP_PRECOMPILE_HEADERS ON
  COMPILE_DEFINITIONS "KORVANE_PUBLIC_NETWORK=\"${KORVANE_PUBLIC_NETWORK}\";KORVANE_PUBLIC_GENESIS=\"${KORVANE_PUBLIC_GENESIS}\";KORVANE_DIRECTORY_KEY=\"${KORVANE_DIRECTORY_KEY}\"")
