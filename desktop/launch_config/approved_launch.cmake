# What a release accepts as its network. A build without a digest accepts networks on this machine only.
set(KORVANE_LAUNCH_DIGEST "" CACHE STRING "SHA-256 of the approved launch-digests.json, 64 hexadecimal digits")
set(KORVANE_WALLET_ORIGINS
  "https://wallet-1.korvane.example https://wallet-2.korvane.example https://wallet-3.korvane.example"
  CACHE STRING "the three public wallet services, with spaces between them")

string(LENGTH "${KORVANE_LAUNCH_DIGEST}" launch_digest_length)
if(launch_digest_length AND NOT (launch_digest_length EQUAL 64 AND KORVANE_LAUNCH_DIGEST MATCHES "^[0-9a-f]+$"))
  message(FATAL_ERROR "KORVANE_LAUNCH_DIGEST is no SHA-256 in lower-case hexadecimal digits")
endif()
if(NOT KORVANE_WALLET_ORIGINS MATCHES "^https://[^ ]+ https://[^ ]+ https://[^ ]+$")
  message(FATAL_ERROR "KORVANE_WALLET_ORIGINS are not three https origins")
endif()

set_source_files_properties(launch_config/approved_launch.cpp PROPERTIES
  SKIP_PRECOMPILE_HEADERS ON
  COMPILE_DEFINITIONS "KORVANE_LAUNCH_DIGEST=\"${KORVANE_LAUNCH_DIGEST}\";KORVANE_WALLET_ORIGINS=\"${KORVANE_WALLET_ORIGINS}\"")
