#include "node/bootstrap/testing/offering_node.hpp"

#include "chain/ledger/snapshots/genesis_header_rules.hpp"
#include "node/chain_store/retention/permanent_receipts.hpp"

namespace korvane::bootstrap {

using namespace chain_store::retention;

OfferingNode::OfferingNode(WorkerPool& pool, std::uint64_t blocks, const std::string& folder)
    : PublishingNode(pool, Network::generations, folder), files_(open_export()) {
  if (store.engine().height() < blocks) grow(blocks - store.engine().height());
}

publication::CertifiedCheckpoint OfferingNode::certify(chain_store::Store& chain_of_this_node) {
  auto prepared = *must(publication::PreparedCheckpoint::prepare_from_archive(
      chain_of_this_node, files_, chain.verifier()));
  const ledger::Statement statement = prepared.statement();
  const std::array votes{chain.governors().vote(statement, 0),
                         chain.governors().vote(statement, 2)};
  return must(std::move(prepared).certify(chain_of_this_node, votes, 1));
}

std::shared_ptr<const Provider> OfferingNode::offer(bool at_authorization) {
  const auto checkpoint = certify();
  const std::uint64_t height = checkpoint.certificate().statement.anchor_height;
  for (std::uint64_t i = must(permanent_receipts(store)) + 1; i <= height; ++i) {
    must(materialize_permanent_receipt(store, i, budget));
  }
  return must(Provider::capture(store, checkpoint, budget, at_authorization));
}

ledger::VerifiedHeaders OfferingNode::headers(std::uint64_t count) const {
  std::vector<ledger::Header> headers;
  for (std::uint64_t i = 1; i <= count; ++i) headers.push_back(must(store.compact(i)).header);
  return ledger::VerifiedHeaders::verify(ledger::header_rules(chain.genesis()), headers).value();
}

Bytes OfferingNode::object(const Provider& offer, std::uint64_t number) const {
  if (number == 0) return must(offer.read_snapshot(0, offer.snapshot_size()));
  if (number < offer.bodies().first) return *must(permanent_receipt(store, number));
  const auto block = must(store.view(number));
  return Bytes(block->bytes().begin(), block->bytes().end());
}

ObjectTarget OfferingNode::target(std::uint64_t number) const {
  if (number == 0) return std::nullopt;
  return peers::bootstrap::Object{number, must(store.block_id(number))};
}

Result<> OfferingNode::bring(const Provider& offer, std::uint64_t number,
                             Quarantine& quarantine) const {
  const Bytes bytes = object(offer, number);
  if (number >= offer.bodies().first) {
    return quarantine.put_body(must(store.compact(number)).header, bytes);
  }
  const Id digest = crypto::blake3(bytes);
  std::uint64_t done = KORVANE_TRY(quarantine.progress(target(number)));
  while (done < bytes.size()) {
    const ByteView rest = ByteView(bytes).subspan(done);
    const ByteView data =
        rest.first(std::min<std::size_t>(rest.size(), peers::bootstrap::MOST_DATA));
    KORVANE_TRY(quarantine.push(target(number), done, {digest, bytes.size(), data}));
    done += data.size();
  }
  return {};
}

Result<Quarantine> quarantine_for(const OfferingNode& node, const Provider& offer,
                                  const Path& directory) {
  const ledger::Genesis& genesis = node.chain.genesis();
  Manifest manifest = KORVANE_TRY(Manifest::decode(offer.manifest(), genesis));
  return Quarantine::create(directory, std::move(manifest), {.payload_budget = 1 << 30}, genesis,
                            node.budget);
}

}  // namespace korvane::bootstrap
