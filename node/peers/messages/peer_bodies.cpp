#include <algorithm>
#include <utility>

#include "foundation/values/numbers/arithmetic.hpp"
#include "node/peers/messages/peer.hpp"

// Whole bodies.
namespace korvane::peers {

using namespace std::chrono_literals;

namespace {

constexpr auto BODY_TIME = 180s;

// As a download is reported.
std::uint8_t transport_error(Code code) {
  switch (code) {
    case Code::rejected:
    case Code::invalid_body:
    case Code::other_peer:
      return 1;
    case Code::not_available:
    case Code::interrupted:
      return 2;
    case Code::capacity:
      return 3;
  }
  return 1;
}

}  // namespace

body_ownership::Granted<BodyClaim> Peer::claim_body_authorized(
    const ledger::Header& header, const body_ownership::Authorization& authorization,
    const body_ownership::Registry& registry, bool pieces) const {
  const auto block_id = header.id();
  if (!block_id ||
      authorization.key() != body_ownership::Key{chain_.binding, header.height, *block_id}) {
    return std::unexpected(body_ownership::Outcome::unavailable);
  }
  return BodyClaim::create(authorization, registry, fingerprint(), pieces,
                           std::chrono::steady_clock::now());
}

Reply<Budget::Reservation> Peer::reserve_body(std::uint64_t bytes) const {
  if (bytes == 0 || bytes > chain_.maximum_body_bytes) return std::unexpected(Code::capacity);
  return reserve_bootstrap(bytes);
}

Reply<FetchedBody> Peer::fetch_body(std::uint64_t id, const ledger::Header& header,
                                    const Deadline& deadline, const BodyClaim* claim,
                                    const Progress& progress) {
  const auto block_id = header.id();
  if (header.chain_id != chain_.chain_id || header.height == 0 || !block_id ||
      (claim != nullptr &&
       claim->key() != body_ownership::Key{chain_.binding, header.height, *block_id})) {
    return std::unexpected(Code::rejected);
  }
  fetches_ = saturating_add(fetches_, 1);
  timing_ = {};
  timing_.start = std::chrono::steady_clock::now();
  timing_.connection = session_value_;
  timing_.attempt = fetches_;
  timing_.height = header.height;
  timing_.block = *block_id;

  auto result = [&]() -> Reply<FetchedBody> {
    if (claim == nullptr) return receive_body(id, header, deadline, claim, progress);
    KORVANE_TRY(reply(session_.set_body_accounting(claim->wire())));
    struct Detach {
      ~Detach() { std::ignore = session.set_body_accounting(nullptr); }
      Session& session;
    } const detach{session_};
    KORVANE_TRY(claim->begin_query(fingerprint(), std::chrono::steady_clock::now()));
    return receive_body(id, header, claim->bounds().cap(deadline), claim, progress);
  }();
  timing_.end = std::chrono::steady_clock::now();
  if (result) {
    result->frame.fetch = timing_;
  } else {
    timing_.transport_error = transport_error(result.error());
  }
  return result;
}

Reply<FetchedBody> Peer::receive_body(std::uint64_t id, const ledger::Header& header,
                                      const Deadline& deadline, const BodyClaim* claim,
                                      const Progress& progress) {
  const BlockPosition block{header.height, timing_.block};
  KORVANE_TRY(send_before(id, encode_position(Tag::body_request, block), deadline));
  const auto first = KORVANE_TRY(receive_unheld(id, deadline, 49));
  if (decode_height(Tag::absent, first.payload) == header.height) {
    return std::unexpected(Code::not_available);
  }
  if (!first.payload.empty() && first.payload[0] == static_cast<std::uint8_t>(Tag::busy)) {
    const Busy busy = KORVANE_TRY(decode_busy(first.payload, 1));
    note_busy_body(block.block_id, busy.retry, std::chrono::steady_clock::now());
    return std::unexpected(Code::interrupted);
  }
  const auto head = BodyHead::decode(first.payload);
  if (!head || head->block != block) return std::unexpected(Code::rejected);
  const std::uint64_t length = head->length;
  timing_.body_start = std::chrono::steady_clock::now();
  timing_.announced_bytes = length;
  auto reservation = KORVANE_TRY(reserve_body(length));

  Bytes body;
  body.reserve(length);
  while (body.size() < length) {
    const auto message = KORVANE_TRY(receive_reply(id, deadline));
    const auto data = decode_chunk(message.payload, body.size(), length);
    if (!data) return std::unexpected(Code::rejected);
    body.insert(body.end(), data->begin(), data->end());
    timing_.received_bytes = body.size();
    if (claim != nullptr) {
      KORVANE_TRY(claim->received(body.size(), length, std::chrono::steady_clock::now()));
    }
    if (progress) progress(body.size(), length);
  }
  timing_.chunks_end = std::chrono::steady_clock::now();

  if (!header.verify_body(body, length)) return std::unexpected(Code::invalid_body);
  auto decoded = chain_.bodies.decode(header, std::move(body));
  if (!decoded) return std::unexpected(Code::invalid_body);
  auto frame = ledger::FrameIdentity::after_authenticated_decode(fingerprint(), header,
                                                                 decoded->bytes(), length);
  if (!frame) return std::unexpected(Code::invalid_body);
  timing_.decoded = std::chrono::steady_clock::now();
  KORVANE_TRY(reply(deadline.check()));
  if (claim != nullptr) KORVANE_TRY(claim->decoded(*timing_.decoded));
  return FetchedBody{*std::move(decoded), *std::move(frame), std::move(reservation)};
}

Reply<> Peer::send_body(std::uint64_t id, const ledger::Header& header, ByteView body) {
  const Deadline deadline(BODY_TIME);
  const auto block_id = header.id();
  if (header.chain_id != chain_.chain_id || !block_id ||
      !header.verify_body(body, chain_.maximum_body_bytes)) {
    return std::unexpected(Code::rejected);
  }
  auto upload = KORVANE_TRY(admit_upload(id, header.height, 1, body.size(), deadline));
  if (!upload) return {};

  const Instant start = std::chrono::steady_clock::now();
  KORVANE_TRY(
      send_before(id, BodyHead{{header.height, *block_id}, body.size()}.encode(), deadline));
  for (std::uint64_t offset = 0; offset < body.size();) {
    const auto head = encode_chunk_head(offset);
    const ByteView data =
        body.subspan(offset, std::min<std::uint64_t>(MOST_CHUNK_DATA, body.size() - offset));
    KORVANE_TRY(send_before(id, std::array<ByteView, 2>{head, data}, deadline));
    if (upload->charge) upload->charge->wrote(data.size());
    offset += data.size();
  }
  if (notes.receipt_ceiling) {
    notes.receipt_wait = receipt_wait(body.size(), elapsed(start, std::chrono::steady_clock::now()),
                                      *notes.receipt_ceiling);
  }
  return {};
}

Reply<> Peer::send_body_absent(std::uint64_t id, std::uint64_t height) {
  return send(id, encode_height(Tag::absent, height));
}

}  // namespace korvane::peers
