#pragma once

#include "foundation/system/machine/machine.hpp"
#include "node/chain_store/testing/stored_chain.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {

using chain_store::Store;
using chain_store::StoredChain;

// The chain in the folder that the user names. With --generations, a new chain follows checkpoints.
struct Chain {
  explicit Chain(const Call& call, std::size_t arguments = 1, std::size_t which = 0)
      : Chain(folder_of(call, arguments, which),
              call.has("--generations")
                  ? StoredChain::Network::generations
                  : StoredChain::network_in(folder_of(call, arguments, which))) {}
  Chain(const Store::Path& directory, StoredChain::Network network)
      : folder(directory),
        pool("store", system::available_processors()),
        stored(folder, pool, network) {}

  static Store::Path folder_of(const Call& call, std::size_t arguments, std::size_t which) {
    if (call.arguments().size() != arguments) give_up("name the folder of the store");
    return std::filesystem::absolute(call.arguments()[which]).lexically_normal();
  }
  Store::Path file_of(const Store& store) const {
    return store.generation() ? store.generation()->selected()->generation.path(folder)
                              : stored.file();
  }

  Store::Path folder;
  WorkerPool pool;
  StoredChain stored;
};

void say_head(const Store& store);
Store open_or_create(const Chain& chain);

}  // namespace korvane::lab
