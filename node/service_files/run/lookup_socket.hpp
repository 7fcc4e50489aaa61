#pragma once

#include <cstdint>
#include <string>

#include "foundation/values/errors/io_error.hpp"

namespace korvane::service_files {

// Where wallets of this user ask the node of this folder for short addresses, unless the operator
// has chosen a place: "/tmp/pel-dir-UID/pel-….sock". Data directories have paths that are too long
// for a socket.
IoResult<std::string> runtime_socket_path(const std::string& data_directory, std::uint32_t user);

// The same; makes the folder, in which nobody else may be.
IoResult<std::string> prepare_runtime_socket(const std::string& data_directory, std::uint32_t user);

}  // namespace korvane::service_files
