// A new node starts from a signed checkpoint of another one's chain, and goes on with that chain.

#include "foundation/system/files/private_file.hpp"
#include "node/chain_store/testing/stored_import.hpp"
#include "tools/lab/stores/store.hpp"

namespace korvane::lab {
namespace {

using chain_store::StoredImport;
using chain_store::generations::VerifiedImport;

void prepare(const Chain& chain) {
  const auto folder =
      system::PrivateDirectory::create(chain.folder, {.access = system::Access::exact});
  if (!folder) give_up("this folder cannot be made, or is open to others");
  const ledger::Genesis& genesis = chain.stored.genesis();
  if (!system::write_once(*folder, "genesis.bin", genesis.encode()) ||
      !identity::NativeIdentity::initialize(chain.folder, genesis.peer_binding())) {
    give_up("this folder belongs to a node already");
  }
}

// Spoils a byte of what a peer sends.
void spoil(StoredImport& import, const std::string& what) {
  const auto flip = [](Bytes& bytes) { bytes[bytes.size() / 2] ^= 1; };
  if (what == "certificate") {
    flip(import.certificate);
  } else if (what == "snapshot") {
    flip(import.snapshot);
  } else if (what == "receipt" || what == "body") {
    const std::uint64_t height = import.height() + (what == "body" ? 1 : 0);
    import.alter = [=](std::uint64_t asked, Bytes& bytes) {
      if (asked == height) flip(bytes);
    };
  } else {
    give_up("--flip takes certificate, snapshot, receipt or body");
  }
}

Result<> import(const Call& call) {
  Chain from(call, 2, 0);
  Store source = need(from.stored.resume());
  const auto network = StoredChain::network_in(from.folder);
  Chain to(Chain::folder_of(call, 2, 1), network);
  StoredImport material = need(StoredImport::create(from.stored, source));
  if (call.has("--flip")) spoil(material, call.text("--flip", ""));
  prepare(to);

  const Deadline deadline(std::chrono::hours(24));
  VerifiedImport verified = KORVANE_TRY(timed("verify", [&] {
    return VerifiedImport::verify(material.input(), material, StoredImport::limits(), to.pool,
                                  to.stored.verifier(), deadline);
  }));
  auto installed = KORVANE_TRY(
      timed("install", [&] { return std::move(verified).install(to.folder, material, deadline); }));
  if (!installed) return fail("the folder must be opened anew");
  Store store = std::move(*installed);
  say("{} receipts, then {} bodies", material.height(),
      store.engine().height() - material.height());
  say_head(source);
  say_head(store);

  const auto block = KORVANE_TRY(from.stored.make(source));
  KORVANE_TRY(from.stored.append(source, block.header, block.body));
  KORVANE_TRY(to.stored.append(store, block.header, block.body));
  say("both take the next block:");
  say_head(store);
  if (source.engine().tip_id() != store.engine().tip_id()) return fail("two chains");
  return {};
}

const Subcommand IMPORT{
    "store import",
    "Starts a new node from a signed checkpoint of a stored chain",
    import,
    {{"--flip", "WHAT",
      "damages a part of what the new node gets: certificate, snapshot, receipt or body", SPOILS}},
    "FROM DIR"};

}  // namespace
}  // namespace korvane::lab
