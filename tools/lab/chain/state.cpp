#include <fstream>

#include "chain/ledger/testing/growing_chain.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {
namespace {

using namespace ledger;

// Returns how much memory this process holds now, in bytes.
std::uint64_t memory_in_use() {
  std::uint64_t total = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident * 4096;
}

Result<> state(const Call& call) {
  const std::uint64_t notes = call.number("--notes", 100'000);
  const std::uint64_t threads = call.number("--threads", 8);
  if (threads == 0 || threads > 1024) give_up("there can be 1 to 1024 threads");
  if (call.has("--swap") && notes < 2) give_up("one leaf has no other to swap with");
  WorkerPool pool("state", static_cast<unsigned>(threads));
  GrowingChain chain;
  say("genesis            {}", to_hex(chain.genesis().genesis_id()));

  const std::uint64_t before = memory_in_use();
  const State& grown = chain.state().chain;
  timed("grow block by block", [&] {
    while (grown.notes().size() < notes) {
      const std::uint64_t left = notes - grown.notes().size();
      const std::size_t count = std::min<std::uint64_t>(left, GrowingChain::FULL_NOTES);
      chain.add_block(count, count * GrowingChain::FULL_NULLIFIERS / GrowingChain::FULL_NOTES,
                      pool);
    }
  });
  const std::uint64_t held = memory_in_use() - before;
  if (chain.headers().empty()) give_up("a chain needs a note");
  const Header& header = chain.headers().back();
  say("height             {}", header.height);
  say("notes              {}, nullifiers {}", grown.notes().size(),
      grown.head().nullifiers.count());
  say("memory             {:.1f} MB, {} bytes a note", static_cast<double>(held) / 1e6,
      held / grown.notes().size());
  say("state commitment   {}", to_hex(header.execution_commitment));

  Bytes snapshot =
      need(timed("write snapshot", [&] { return chain.state().encode(chain.binding(), pool); }));
  say("snapshot           {} bytes", snapshot.size());

  if (call.has("--swap")) {
    const auto components = need(decode_components(snapshot));
    const auto first = snapshot.begin() + (components[1].data() - snapshot.data()) + 1992;
    const std::uint64_t other = 1 + call.number("--swap", 0) % (notes - 1);
    std::swap_ranges(first, first + 48, first + static_cast<std::ptrdiff_t>(48 * other));
  }
  const SnapshotState read = KORVANE_TRY(timed("read snapshot", [&] {
    return SnapshotState::from_committed_components(chain.genesis(), header, snapshot, pool);
  }));
  const Id commitment = need(read.execution_commitment(chain.binding()));
  say("read back          {}", to_hex(commitment));
  if (commitment != header.execution_commitment) return fail("the state came back changed");
  return {};
}

const Subcommand STATE{
    "state",
    "Grows the state of a chain, writes it as a snapshot and reads it back",
    state,
    {{"--notes", "COUNT",
      "how many notes the chain has, two thirds of which are spent (default 100000)"},
     {"--threads", "COUNT", "how many threads compute (default 8)"},
     {"--swap", "LEAF", "swaps this leaf of the snapshot with the first one", SPOILS}}};

}  // namespace
}  // namespace korvane::lab
