#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "desktop/wallet/testing/directory_service.hpp"
#include "foundation/concurrency/threads/threads.hpp"
#include "tools/lab/lab.hpp"

// The directory of short addresses of a development network. One service signs it, the others copy
// it from there.
namespace korvane::lab {

using Answers = web_client::WebServer::Handler;

// The seed of the directory key that applications of daily builds expect. It is no secret.
extern const Id DIRECTORY_KEY_SEED;

// A directory that takes new registrations and signs them. It keeps its records in `file`, which is
// created if it is missing.
Answers signed_directory(const addresses::Chain& chain, const Id& key_seed,
                         const std::filesystem::path& file);

// A copy of the directory at `origin`. It fetches new records for as long as the handler exists.
Answers copied_directory(const addresses::Chain& chain, const Id& key_seed,
                         const std::string& origin, const std::string& root_certificate);

// A directory that no application may believe, although the true key has signed it: a second log
// beside the true one.
Answers forked_directory(const addresses::Chain& chain, const Id& key_seed);
// A directory that no application may believe, although the true key has signed it: the true log,
// but every short address leads to the same stranger.
Answers forged_directory(const addresses::Chain& chain, const Id& key_seed,
                         const std::string& origin, const std::string& root_certificate);

}  // namespace korvane::lab
