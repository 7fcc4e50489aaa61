#include "node/peers/bodies/piece_descriptor.hpp"

#include <cstring>

#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::peers::propagation {

using ledger::BODY_CONTEXT;
using ledger::LENGTH_PREFIX;
using ledger::PIECE_BYTES;
using ledger::piece_count;
using ledger::piece_range;

namespace {

std::unexpected<AuthenticationError> reject(AuthenticationError error) {
  return std::unexpected(error);
}

bool length_in_range(std::uint64_t length, std::uint64_t maximum) {
  return length >= 1 && length <= maximum && length <= ledger::LONGEST_IN_PIECES;
}

}  // namespace

AuthenticationResult<Bytes> encoded_piece(ByteView body, std::uint64_t index) {
  if (body.empty() || index >= piece_count(body.size())) {
    return reject(AuthenticationError::length_out_of_range);
  }
  const auto range = piece_range(body.size(), index);
  const std::size_t prefix = index == 0 ? LENGTH_PREFIX : 0;
  Bytes payload(prefix + range.size());
  if (prefix > 0) store_le(payload.data(), std::uint64_t{body.size()});
  if (range.size() > 0) {
    std::memcpy(payload.data() + prefix, body.data() + range.start, range.size());
  }
  return payload;
}

AuthenticationResult<Descriptor> Descriptor::build(ByteView body, std::uint64_t maximum_length) {
  if (!length_in_range(body.size(), maximum_length)) {
    return reject(AuthenticationError::length_out_of_range);
  }
  Descriptor result{std::vector<Id>(piece_count(body.size())), body.size()};
  const Bytes first = KORVANE_TRY(encoded_piece(body, 0));
  result.pieces[0] = BODY_CONTEXT.subtree(first, 0);
  if (result.pieces.size() > 1) {
    BODY_CONTEXT.pieces(body.subspan(PIECE_BYTES - LENGTH_PREFIX), PIECE_BYTES,
                        std::span(result.pieces).subspan(1));
  }
  return result;
}

AuthenticationResult<Bytes> Descriptor::encode(std::uint64_t maximum_length) const {
  if (!length_in_range(length, maximum_length)) {
    return reject(AuthenticationError::length_out_of_range);
  }
  if (pieces.size() != piece_count(length)) return reject(AuthenticationError::descriptor_shape);
  Bytes bytes(encoded_size(length));
  store_le(bytes.data(), length);
  std::memcpy(bytes.data() + LENGTH_PREFIX, pieces.data(), pieces.size() * sizeof(Id));
  return bytes;
}

AuthenticationResult<Descriptor> Descriptor::decode(ByteView bytes, std::uint64_t maximum_length) {
  if (bytes.size() < LENGTH_PREFIX) return reject(AuthenticationError::descriptor_shape);
  const auto length = load_le<std::uint64_t>(bytes.data());
  if (!length_in_range(length, maximum_length)) {
    return reject(AuthenticationError::length_out_of_range);
  }
  const std::uint64_t count = piece_count(length);
  const ByteView values = bytes.subspan(LENGTH_PREFIX);
  if (values.size() % sizeof(Id) != 0 || values.size() / sizeof(Id) != count) {
    return reject(AuthenticationError::descriptor_shape);
  }
  Descriptor result{std::vector<Id>(count), length};
  std::memcpy(result.pieces.data(), values.data(), values.size());
  return result;
}

AuthenticationResult<std::pair<Authenticated, VerifiedPiece>> Descriptor::authenticate(
    const ledger::Header& header, ByteView first_piece, std::uint64_t maximum_length) && {
  if (!length_in_range(length, maximum_length)) {
    return reject(AuthenticationError::length_out_of_range);
  }
  if (pieces.size() != piece_count(length) ||
      first_piece.size() != piece_range(length, 0).size() + LENGTH_PREFIX) {
    return reject(AuthenticationError::descriptor_shape);
  }
  if (load_le<std::uint64_t>(first_piece.data()) != length) {
    return reject(AuthenticationError::length_prefix_mismatch);
  }
  const Id root = pieces.size() == 1 ? BODY_CONTEXT.hash(first_piece) : BODY_CONTEXT.root(pieces);
  const auto block_id = header.id();
  if (root != header.body_commitment || !block_id) {
    return reject(AuthenticationError::commitment_mismatch);
  }
  Authenticated authenticated(std::move(*this), *block_id, header.height);
  const VerifiedPiece first = KORVANE_TRY(authenticated.verify(0, first_piece));
  return std::pair(std::move(authenticated), first);
}

AuthenticationResult<VerifiedPiece> Authenticated::verify(std::uint64_t index,
                                                          ByteView payload) const {
  if (index >= descriptor_.pieces.size()) return reject(AuthenticationError::length_out_of_range);
  const auto range = piece_range(length(), index);
  const std::size_t prefix = index == 0 ? LENGTH_PREFIX : 0;
  if (payload.size() != prefix + range.size() ||
      BODY_CONTEXT.subtree(payload, index * PIECE_BYTES) != descriptor_.pieces[index]) {
    return reject(AuthenticationError::piece_mismatch);
  }
  if (index == 0 && load_le<std::uint64_t>(payload.data()) != length()) {
    return reject(AuthenticationError::length_prefix_mismatch);
  }
  return VerifiedPiece{payload.subspan(prefix), block_id_, index, range};
}

}  // namespace korvane::peers::propagation
