#include "node/peers/messages/requests.hpp"

#include <utility>

namespace korvane::peers {

namespace {

template <class Wrapped, class Value>
std::optional<Request> wrap(const std::optional<Value>& value) {
  if (!value) return std::nullopt;
  return Wrapped{*value};
}

template <class Value>
std::optional<Request> pass(std::optional<Value> value) {
  if (!value) return std::nullopt;
  return *std::move(value);
}

}  // namespace

std::optional<Request> decode_request(ByteView payload, const RequestRules& rules) {
  if (payload.empty()) return std::nullopt;
  // These messages are also valid on connections that carry blocks only.
  switch (const Tag tag{payload[0]}; tag) {
    case Tag::tip_request:
      if (payload.size() != 1) return std::nullopt;
      return TipRequest{};
    case Tag::round_done:
      if (payload.size() != 1) return std::nullopt;
      return RoundDone{};
    case Tag::tip:
      return wrap<TipNotice>(decode_position(tag, payload));
    case Tag::header_request:
      return wrap<HeaderRequest>(decode_height(tag, payload));
    case Tag::body_request:
      return wrap<BodyRequest>(decode_position(tag, payload));
    case Tag::header_by_id_request: {
      const auto block = decode_position(tag, payload);
      if (!block || block->height == 0) return std::nullopt;
      return HeaderByIdRequest{*block};
    }
    case Tag::busy: {
      const auto busy = Busy::decode(payload);
      if (!busy || (rules.block_only && busy->reason > 2)) return std::nullopt;
      return *busy;
    }
    default:
      break;
  }
  if (rules.block_only) return std::nullopt;

  switch (const Tag tag{payload[0]}; tag) {
    case Tag::announcements:
      return pass(Announcement::decode_many(payload, rules.chain_id));
    case Tag::features_selected:
      return wrap<FeatureSelection>(decode_features(tag, payload));
    case Tag::offer:
      return pass(OfferMessage::decode(payload, rules.propagation_version, rules.chain_id));
    case Tag::metadata_request: {
      const auto block = decode_metadata_request(payload);
      if (!block || block->height == 0) return std::nullopt;
      return MetadataRequest{*block};
    }
    case Tag::piece_query: {
      auto query = propagation::decode_query(payload, rules.most_pieces);
      if (!query) return std::nullopt;
      return *std::move(query);
    }
    default:
      break;
  }
  const auto bootstrap = bootstrap::request(payload);
  if (!bootstrap) return std::nullopt;
  if (std::holds_alternative<bootstrap::RangeRequest>(*bootstrap) && !rules.ranges) {
    return std::nullopt;
  }
  return std::visit([](const auto& request) -> Request { return request; }, *bootstrap);
}

}  // namespace korvane::peers
