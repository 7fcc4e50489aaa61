#include "chain/proofs/profile/codec/proof_cursor.hpp"

#include <fmt/format.h>

#include "chain/stark/field/field.hpp"
#include "foundation/values/bytes/endian.hpp"
#include "foundation/values/bytes/varint.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::proofs {
namespace {

using enum ProofDecodeError::Kind;

std::unexpected<ProofDecodeError> refuse(ProofDecodeError::Kind kind, std::string_view field = {}) {
  return std::unexpected(ProofDecodeError{kind, field});
}

std::string_view text(ProofDecodeError::Kind kind) {
  switch (kind) {
    case invalid_trusted_shape:
      return "InvalidTrustedShape";
    case body_too_large:
      return "BodyTooLarge";
    case truncated:
      return "Truncated";
    case non_canonical:
      return "NonCanonical";
    case non_canonical_field:
      return "NonCanonicalField";
    case shape:
      return "Shape";
    case allocation_budget:
      return "AllocationBudget";
    case trailing_bytes:
      return "TrailingBytes";
    case dependency_codec:
      return "DependencyCodec";
  }
  return "";
}

}  // namespace

std::string text(const ProofDecodeError& error) {
  if (error.kind != shape) return std::string(text(error.kind));
  return fmt::format("Shape(\"{}\")", error.field);
}

DecodeResult<std::uint64_t> Cursor::varint() {
  const auto value = read_varint(reader_);
  if (value) return *value;
  return refuse(value.error() == VarintFailure::truncated ? truncated : non_canonical);
}

DecodeResult<> Cursor::charge(std::uint64_t count, std::size_t element_bytes) {
  const auto bytes = checked_mul<std::uint64_t>(count, element_bytes);
  const auto vector = bytes ? checked_add(*bytes, VECTOR_BYTES) : std::nullopt;
  const auto total = vector ? checked_add(*vector, charged_) : std::nullopt;
  if (!total || *total > ALLOCATION_BUDGET) return refuse(allocation_budget);
  charged_ = *total;
  return {};
}

DecodeResult<> Cursor::elements(std::uint64_t count) {
  const auto bytes = reader_.take(count * BASE_BYTES);
  if (!bytes) return refuse(truncated);
  bool canonical = true;
  for (std::size_t i = 0; i < bytes->size(); i += BASE_BYTES) {
    canonical &= load_le<std::uint32_t>(bytes->data() + i) < stark::Field::ORDER;
  }
  if (!canonical) return refuse(non_canonical_field);
  return {};
}

DecodeResult<> Cursor::vector_count(std::string_view name, std::size_t expected,
                                    std::size_t element_bytes) {
  const std::uint64_t count = KORVANE_TRY(varint());
  if (count != expected) return refuse(shape, name);
  return charge(count, element_bytes);
}

DecodeResult<> Cursor::exact_elements(std::string_view name, std::size_t expected,
                                      std::size_t element_bytes) {
  KORVANE_TRY(vector_count(name, expected, element_bytes));
  return elements(expected * (element_bytes / BASE_BYTES));
}

DecodeResult<> Cursor::extension_vector(std::string_view name, std::size_t expected) {
  return exact_elements(name, expected, EXTENSION_BYTES);
}

DecodeResult<> Cursor::tag(std::string_view name, bool expected) {
  const auto byte = reader_.u8();
  if (!byte) return refuse(truncated);
  if (*byte != (expected ? 1 : 0)) return refuse(shape, name);
  return {};
}

DecodeResult<> Cursor::optional_extension_vector(std::string_view name, bool present,
                                                 std::size_t expected) {
  KORVANE_TRY(tag(name, present));
  if (!present) return {};
  return extension_vector(name, expected);
}

DecodeResult<> Cursor::digests(std::string_view name, std::size_t expected) {
  return exact_elements(name, expected, DIGEST_BYTES);
}

DecodeResult<> Cursor::path(std::string_view name, std::size_t most) {
  const std::uint64_t count = KORVANE_TRY(varint());
  if (count > most) return refuse(shape, name);
  KORVANE_TRY(charge(count, DIGEST_BYTES));
  return elements(count * DIGEST_ELEMENTS);
}

DecodeResult<> Cursor::field_vector(std::size_t expected) {
  return exact_elements("input_values", expected, BASE_BYTES);
}

DecodeResult<> Cursor::salts(std::size_t queries, std::size_t matrices, std::size_t elements) {
  KORVANE_TRY(vector_count("salt_queries", queries, VECTOR_BYTES));
  for (std::size_t query = 0; query < queries; ++query) {
    KORVANE_TRY(vector_count("salt_matrices", matrices, VECTOR_BYTES));
    for (std::size_t matrix = 0; matrix < matrices; ++matrix) {
      KORVANE_TRY(exact_elements("salt_elements", elements, BASE_BYTES));
    }
  }
  return {};
}

DecodeResult<> Cursor::word(std::string_view name, bool must_be_zero) {
  const auto word = reader_.u32();
  if (!word) return refuse(truncated);
  if (*word >= stark::Field::ORDER) return refuse(non_canonical_field);
  if (must_be_zero && *word != 0) return refuse(shape, name);
  return {};
}

DecodeResult<> Cursor::finish() const {
  if (reader_.remaining() != 0) return refuse(trailing_bytes);
  return {};
}

}  // namespace korvane::proofs
