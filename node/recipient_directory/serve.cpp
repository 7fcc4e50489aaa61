#include "node/recipient_directory/serve.hpp"

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/numbers/arithmetic.hpp"
#include "node/peers/exchanges/upload_exchange.hpp"

namespace korvane::recipient_directory {

namespace {

constexpr Status BUSY{Status::Code::busy, 1000};
// Memory for an item and its frames.
constexpr std::uint64_t PAGE_MEMORY = 1'638'400, EVIDENCE_MEMORY = 79'684;
constexpr std::uint64_t ANNOUNCEMENT_BYTES = 39, CHUNK_HEAD_BYTES = 8;

}  // namespace

bool Serve::may_notify() {
  return allowance_.lock_always()->notice(talk_.fingerprint(), std::chrono::steady_clock::now());
}

Step<> Serve::run() {
  KORVANE_TRY(talk_.send(notices_, Ready()));
  KORVANE_TRY(offer_evidence());
  for (;;) {
    if (!may_notify()) return talk_.send(notices_, BUSY);
    const bool offered = KORVANE_TRY(offer_head());
    if (!offered) return talk_.send(notices_, Status());
  }
}

Step<> Serve::offer_evidence() {
  auto progress = allowance_.lock_always()->progress(talk_.fingerprint());
  auto next = replica_.next_evidence(progress.evidence);
  if (next && !*next && progress.evidence > 0) next = replica_.next_evidence(0);
  if (!next) return over();
  if (!*next || !may_notify()) return {};
  const Journal::Evidence& evidence = **next;
  KORVANE_TRY(talk_.send(notices_, EvidenceNotice{evidence.id}));
  const auto request = KORVANE_TRY(talk_.receive());
  if (request.frame != Frame(EvidenceRequest{evidence.id})) return at_fault();
  KORVANE_TRY(answer(request.message.id, Announcement::Item::evidence, evidence.bytes));
  progress.evidence = evidence.position;
  allowance_.lock_always()->set_progress(talk_.fingerprint(), progress);
  return {};
}

Step<bool> Serve::offer_head() {
  auto progress = allowance_.lock_always()->progress(talk_.fingerprint());
  const auto newest = replica_.newest_head(progress.head);
  if (!newest) return over();
  const bool offered = newest->has_value();
  if (offered) {
    const SignedHead& head = **newest;
    KORVANE_TRY(talk_.send(notices_, HeadNotice{head.bytes}));
    for (;;) {
      const PageRequest request = KORVANE_TRY(answer_page_request(head.position));
      if (request.start == head.position) break;
    }
    progress.head = head.position.count;
  } else {
    progress.head.reset();  // the next conversation offers the newest head again
  }
  allowance_.lock_always()->set_progress(talk_.fingerprint(), progress);
  return offered;
}

Step<PageRequest> Serve::answer_page_request(const Position& offered) {
  const auto received = KORVANE_TRY(talk_.receive());
  const auto* const request = std::get_if<PageRequest>(&received.frame);
  if (request == nullptr || request->head != offered) return at_fault();
  KORVANE_TRY(answer(received.message.id, Announcement::Item::page,
                     replica_.page(request->head, request->start, request->limit)));
  return *request;
}

Step<> Serve::answer(std::uint64_t stream, Announcement::Item item,
                     const Taken<std::optional<Bytes>>& found) {
  const bool page = item == Announcement::Item::page;
  if (!found || !*found) {
    const auto code = found && page ? Status::Code::no_page : Status::Code::nothing;
    return talk_.send(stream, Status{code, 0});
  }
  const Bytes& bytes = **found;
  const std::uint64_t chunks = divide_rounding_up(bytes.size(), CHUNK_BYTES);
  const std::uint64_t cost = bytes.size() + CHUNK_HEAD_BYTES * chunks + ANNOUNCEMENT_BYTES;
  const peers::Peer& peer = talk_.peer();
  const auto memory = peer.session().budget().reserve(page ? PAGE_MEMORY : EVIDENCE_MEMORY);
  auto charge = peers::reserve_upload(peer, peers::UploadClass::other, cost);
  if (!memory || !charge ||
      !allowance_.lock_always()->upload(peer.fingerprint(), cost,
                                        std::chrono::steady_clock::now())) {
    KORVANE_TRY(talk_.send(stream, BUSY));
    return over();
  }
  if (*charge) (*charge)->count_written(cost);
  KORVANE_TRY(talk_.send(
      stream, Announcement{item, static_cast<std::uint32_t>(bytes.size()), crypto::sha256(bytes)}));
  for (std::size_t offset = 0; offset < bytes.size(); offset += CHUNK_BYTES) {
    const std::size_t size = std::min(CHUNK_BYTES, bytes.size() - offset);
    KORVANE_TRY(talk_.send(
        stream, Chunk{static_cast<std::uint32_t>(offset), ByteView(bytes).subspan(offset, size)}));
  }
  return {};
}

}  // namespace korvane::recipient_directory
