#include "tools/lab/stores/store.hpp"

#include <charconv>

namespace korvane::lab {

void say_head(const Store& store) {
  const ledger::State& chain = store.engine().state().chain;
  const std::uint64_t height = chain.height();
  const Id commitment =
      height == 0 ? Id() : need(store.compact(height)).header.execution_commitment;
  say("head      {}  {}", height, to_hex(chain.tip_id()));
  say("state     {}", to_hex(commitment));
  say("{} notes, {} nullifiers", chain.notes().size(), chain.head().nullifiers.count());
}

Store open_or_create(const Chain& chain) {
  const bool there = chain_store::generations::GenerationControl::exists(chain.folder) ||
                     std::filesystem::exists(chain.stored.file());
  if (there) return need(chain.stored.resume());
  std::error_code error;
  if (std::filesystem::create_directories(chain.folder, error)) {
    std::filesystem::permissions(chain.folder, std::filesystem::perms::owner_all);
  }
  if (error) give_up("this folder cannot be made: " + error.message());
  return need(chain.stored.create());
}

namespace {

Result<> grow(const Call& call) {
  const ledger::BlockMaker::Content content{.slots = call.number("--slots", 16),
                                            .transfers = call.number("--transfers", 4),
                                            .variant = call.number("--variant", 0)};
  if (!ledger::slots_allowed(content.slots, true) || content.transfers > content.slots) {
    give_up("a block has 16 to 576 transactions, a multiple of 16, and no more transfers");
  }
  Chain chain(call);
  Store store = open_or_create(chain);
  KORVANE_TRY(chain.stored.remember_notes(store, content.transfers));
  chain.stored.lengthen_proofs(call.number("--proof-bytes", 0));
  say("height  block, state commitment");
  std::chrono::steady_clock::duration storing{};
  const std::uint64_t blocks = call.number("--blocks", 50);
  for (std::uint64_t i = 0; i < blocks; ++i) {
    const ledger::MadeBlock block = KORVANE_TRY(chain.stored.make(store, content));
    auto staged =
        KORVANE_TRY(store.engine().stage(block.header, block.body, chain.stored.verifier()));
    const auto start = std::chrono::steady_clock::now();
    const ledger::CommittedBlock committed =
        KORVANE_TRY(store.append_staged(block.header, block.body, std::move(staged)));
    storing += std::chrono::steady_clock::now() - start;
    KORVANE_TRY(StoredChain::archive(store));
    say("{:>6}  {}  {}", committed.height, to_hex(committed.block_id),
        to_hex(committed.execution_commitment));
  }
  say_head(store);
  if (blocks > 0) {
    const std::chrono::duration<double, std::milli> each = storing / blocks;
    say("{:.1f} ms to store each block, {} MB on disk", each.count(),
        std::filesystem::file_size(chain.file_of(store)) / 1'000'000);
  }
  return {};
}

Result<> open(const Call& call) {
  Chain chain(call);
  const Store store = KORVANE_TRY(timed("open", [&] { return chain.stored.resume(); }));
  const chain_store::OpeningTimes& times = store.opening_times();
  say("  file's structure {:.0f} ms, seal and headers {:.0f} ms, reading nullifiers {:.0f} ms",
      times.file.count(), times.headers.count(), times.spends.count());
  say("  side by side: set of nullifiers {:.0f} ms, notes {:.0f} ms; then state {:.0f} ms",
      times.nullifiers.count(), times.notes.count(), times.state.count());
  say_head(store);
  return {};
}

Result<> back(const Call& call) {
  Chain chain(call, 2);
  const std::string& text = call.arguments()[1];
  std::uint64_t depth = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), depth);
  if (error != std::errc() || end != text.data() + text.size()) give_up("say how many blocks");

  Store store = need(chain.stored.resume());
  say_head(store);
  const std::uint64_t height = store.engine().height();
  if (depth > height) give_up("the chain is not that long");
  const Id ancestor = depth == height ? chain.stored.genesis().genesis_id()
                                      : need(store.compact(height - depth)).header.id().value();
  KORVANE_TRY(timed("back", [&] { return store.restore_ancestor(height - depth, ancestor); }));
  say_head(store);
  return {};
}

Result<> audit(const Call& call) {
  Chain chain(call);
  const Store store = KORVANE_TRY(timed("replay", [&] { return chain.stored.audit(); }));
  say_head(store);
  return {};
}

const Subcommand GROW{
    "store grow",
    "Adds blocks to a stored development chain, or begins one",
    grow,
    {{"--blocks", "COUNT", "how many blocks to add (default 50)"},
     {"--transfers", "COUNT", "payments in each block, once rewards can be spent (default 4)"},
     {"--slots", "COUNT", "transactions in each block, 16 to 576 in steps of 16 (default 16)"},
     {"--variant", "NUMBER", "another number gives other blocks on the same chain (default 0)"},
     {"--proof-bytes", "BYTES", "length of each stand-in for a proof (default: about 200)"},
     {"--generations", "", "a new chain follows checkpoints, as that of a public network does"}},
    "DIR"};
const Subcommand OPEN{"store open", "Opens a stored chain without replaying it", open, {}, "DIR"};
const Subcommand BACK{"store back",
                      "Removes the newest blocks of a stored chain, at most 24",
                      back,
                      {},
                      "DIR BLOCKS"};
const Subcommand AUDIT{"store audit",
                       "Replays a stored chain from its genesis and compares the head",
                       audit,
                       {},
                       "DIR"};

}  // namespace
}  // namespace korvane::lab
