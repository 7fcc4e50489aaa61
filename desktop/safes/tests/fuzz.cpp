#include <cstdlib>

#include "desktop/safes/fixed_size/geometry.hpp"
#include "desktop/safes/fixed_size/index.hpp"
#include "desktop/safes/standard/records.hpp"
#include "foundation/values/testing/changed_sample.hpp"

using namespace korvane;
using namespace korvane::safes;

namespace {

constexpr std::uint32_t UNITS = 2100;

ItemId id_of(std::uint8_t number) { return {{number}}; }

// What is decoded must encode to the same bytes again.
bool accepts_standard_index(ByteView bytes) {
  const auto entries = decode_index(bytes);
  if (!entries) return false;
  const auto encoded = encode_index(*entries);
  if (!encoded || !equal(*encoded, bytes)) std::abort();
  return true;
}

bool accepts_record(ByteView bytes) {
  const auto record = CommitRecord::decode(bytes, SafeKind::standard, 1);
  if (!record) return false;
  const auto encoded = record->encode(Id{}.bytes);
  if (!equal(ByteView(encoded).first(192), bytes.first(192))) std::abort();
  return true;
}

bool accepts_fixed_index(ByteView bytes) {
  const auto entries = index::decode(UNITS, bytes);
  if (!entries) return false;
  const auto encoded = index::encode(UNITS, *entries);
  if (!encoded || !equal(*encoded, bytes)) std::abort();
  return true;
}

// An index with a folder, a file in it and a file beside it.
Bytes standard_index() {
  const auto encoded = encode_index({{id_of(1), "folder", std::nullopt, 0, {}, true},
                                     {id_of(2), "inside", id_of(1), 70'000, id_of(9), false},
                                     {id_of(3), "beside", std::nullopt, 0, id_of(8), false}});
  return {encoded->begin(), encoded->end()};
}

Bytes fixed_index() {
  const std::uint32_t first = FIRST_DATA_UNIT;
  const auto encoded = index::encode(
      UNITS, {{"folder", std::nullopt, {}, id_of(1), {}, 0},
              {"inside", std::vector{first, first + 2}, id_of(9), id_of(2), id_of(1), 70'000},
              {"beside", std::vector{first + 1}, id_of(8), id_of(3), {}, 1}});
  return {encoded->begin(), encoded->end()};
}

Bytes record() {
  const auto encoded = CommitRecord{SafeKind::standard, {}, 1}.encode(Id{}.bytes);
  return {encoded.begin(), encoded.end()};
}

}  // namespace

// The first byte chooses the format, and whether the rest is the whole input or changes a valid
// sample. A safe may come from a stranger, together with its password.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const struct {
    bool (*accepts)(ByteView);
    Bytes sample;
  } FORMATS[] = {{accepts_standard_index, standard_index()},
                 {accepts_record, record()},
                 {accepts_fixed_index, fixed_index()}};
  if (size == 0) return 0;
  const ByteView input(data + 1, size - 1);
  const auto& [accepts, sample] = FORMATS[data[0] / 2 % std::size(FORMATS)];
  if (data[0] % 2 == 0) {
    accepts(input);
  } else if (!accepts(changed_sample(sample, input)) && input.empty()) {
    std::abort();
  }
  return 0;
}
