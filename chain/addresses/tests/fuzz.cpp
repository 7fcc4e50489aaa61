#include <cstdlib>

#include "chain/addresses/bech32.hpp"
#include "chain/addresses/recipient_directory.hpp"
#include "chain/addresses/testing/signed_directory.hpp"
#include "foundation/values/bytes/endian.hpp"

using namespace korvane;
using namespace korvane::addresses;

namespace {

void must(bool holds) {
  if (!holds) std::abort();
}

// A directory with two records. From random bytes alone no fuzzer would ever find a signature.
struct Sample {
  SignedDirectory directory{{{{1}}, {{2}}}, Id{{3}}.bytes, 0};
  Verifier verifier = directory.verifier();
  std::string address = sample_address(directory.chain().network, 1);

  Sample() {
    for (std::uint64_t i = 0; i < 2; ++i) {
      const std::string text = sample_address(directory.chain().network, i);
      directory.append(directory.registration(text, 1000, {{4}}), 1000);
    }
  }
};

// Changes the bytes as the input says: place and value, four bytes each, or another length.
Bytes damaged(ByteView original, ByteView changes) {
  Bytes bytes(original.begin(), original.end());
  for (; changes.size() >= 8; changes = changes.subspan(8)) {
    const auto place = load_le<std::uint32_t>(changes.data());
    if (place % 16 == 15) {
      bytes.resize(place / 16 % (2 * original.size()));
    } else if (bytes.size() >= 4) {
      std::ranges::copy(changes.subspan(4, 4),
                        bytes.begin() + static_cast<std::ptrdiff_t>(place % (bytes.size() - 3)));
    }
  }
  return bytes;
}

// Everything but the signature is the input's choice.
Bytes damaged_and_signed(const Sample& sample, ByteView original, ByteView changes,
                         std::string_view label) {
  Bytes bytes = damaged(original, changes);
  if (bytes.size() >= 64) sample.directory.sign(bytes, label);
  return bytes;
}

}  // namespace

// The first byte chooses the decoder. What is decoded must encode to the same bytes again.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const Sample sample;
  if (size == 0) return 0;
  const ByteView bytes(data + 1, size - 1);
  const std::string_view text = text_of(bytes);
  switch (data[0]) {
    case 0: {
      const Bytes changed = damaged(bytes_of(sample.address), bytes);
      for (const std::string_view candidate : {text, text_of(changed)}) {
        const auto read = read_full(candidate);
        if (read) must(full(read->network, read->address) == std::string(candidate));
        const auto commitment = read_commitment(candidate, {{1}});
        if (commitment) must(commitment_text({{1}}, *commitment) == candidate);
      }
      break;
    }
    case 1:
      if (const auto decoded = Bech32::decode(text)) {
        must(Bech32::decode(decoded->encode())->program == decoded->program);
      }
      if (const auto fingerprint = canonical_short_fingerprint(text)) {
        must(encode_short(*fingerprint) == text);
      }
      break;
    case 2: {
      const auto address = read_full(sample.address)->address;
      const Descriptor descriptor = Descriptor::new_v2(false, {{2}}, address).value();
      const Bytes changed = damaged(descriptor.bytes(), bytes);
      if (const auto decoded = Descriptor::decode(changed)) must(equal(decoded->bytes(), changed));
      break;
    }
    case 3: {
      const Bytes changed =
          damaged_and_signed(sample, sample.directory.records()[0], bytes, RECORD_LABEL);
      if (const auto record = sample.verifier.verify_record(changed)) {
        must(record->registration.full_address.size() == FULL_ADDRESS_LENGTH);
      }
      break;
    }
    case 4: {
      const Bytes changed = damaged_and_signed(sample, sample.directory.page(0), bytes, PAGE_LABEL);
      if (const auto page = sample.verifier.verify_page(changed)) {
        must(page->end.count - page->start.count == page->records.size());
      }
      break;
    }
    case 5: {
      const Verifier& verifier = sample.verifier;
      const Bytes& record = sample.directory.records()[0];
      const auto first = verifier.verify_record(record);
      const Bytes twin = sample.directory.record({}, first->registration.bytes, 1001);
      const Bytes evidence = equivocation(*first, *verifier.verify_record(twin)).value();
      const Bytes changed = damaged(evidence, bytes);
      if (verifier.verify_evidence(changed)) must(changed == evidence);
      break;
    }
    default:
      break;
  }
  return 0;
}
