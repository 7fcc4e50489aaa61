#include <cstdlib>

#include "desktop/updates/install/control_directory.hpp"
#include "desktop/updates/policy/policy_history.hpp"
#include "desktop/updates/testing/signer.hpp"
#include "foundation/crypto/hashing/blake2.hpp"
#include "foundation/values/bytes/base64.hpp"
#include "foundation/values/testing/changed_sample.hpp"

// The first byte of the input chooses the decoder.
namespace korvane::updates {

namespace {

const std::string ORIGIN = "https://updates.example";

void must(bool holds) {
  if (!holds) std::abort();
}

const Signer& signer() {
  static const Signer SIGNER;
  return SIGNER;
}

void signature(ByteView input) {
  static const Trust trust = *Trust::parse(signer().public_key());
  static const std::string sound = signer().sign(bytes_of("archive"), "comment");
  const auto digest = crypto::Blake2b().update(bytes_of("archive")).finish();
  must(!trust.verify(digest, input));
  if (input.empty()) return;
  std::string text = sound;
  for (std::size_t i = 1; i < input.size(); ++i) {
    text[(input[0] + i) % text.size()] = static_cast<char>(input[i]);
  }
  // The signature does not cover its first line, so only that may be changed.
  const std::size_t rest = sound.find('\n');
  const auto comment = trust.verify(digest, bytes_of(text));
  must(!comment || (*comment == "comment" && text.substr(rest) == sound.substr(rest)));
}

// Whether the text is valid as a manifest. Signs it, because otherwise it would not be read.
bool accepts_manifest(ByteView input) {
  static const Maker maker = signer().maker(ORIGIN);
  const auto policy = maker.authenticate(signer().sign_manifest(std::string(text_of(input)), 1));
  must(!policy || policy->manifest.revision == 1);
  return policy.has_value();
}
void manifest(ByteView input) { accepts_manifest(input); }

void changed_manifest(ByteView input) {
  static const std::string sound = ReleaseNote{.deadline = 2'000'000'000}.manifest(ORIGIN);
  must(accepts_manifest(changed_sample(bytes_of(sound), input)) || !input.empty());
}

// A record that was read is written in one form, and reading that form again gives the same record.
template <class Record>
void record(ByteView input) {
  const auto read = Record::parse(input);
  if (!read) return;
  const std::string text = read->text();
  must(Record::parse(bytes_of(text)).value().text() == text);
}

void base64(ByteView input) {
  const auto bytes = bytes_from_base64(text_of(input));
  must(!bytes || to_base64(*bytes) == text_of(input));
}

constexpr void (*DECODERS[])(ByteView) = {
    signature,       manifest, changed_manifest, record<PolicyRecord>, record<Transaction>,
    record<Outcome>, base64};

}  // namespace

}  // namespace korvane::updates

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace korvane;
  if (size == 0) return 0;
  updates::DECODERS[data[0] % std::size(updates::DECODERS)](ByteView(data, size).subspan(1));
  return 0;
}
