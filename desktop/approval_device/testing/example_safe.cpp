#include "desktop/approval_device/testing/example_safe.hpp"

#include "foundation/crypto/hashing/sha2.hpp"
#include "foundation/values/errors/result.hpp"
#include "foundation/values/testing/results.hpp"

namespace korvane::approval_device {

namespace {

Id derived_id(const Id& seed, std::string_view name) {
  return crypto::sha256({seed, bytes_of(name)});
}

SecretArray<32> secret(const Id& seed, std::string_view name) {
  return SecretArray<32>(derived_id(seed, name).bytes);
}

}  // namespace

ExampleSafe::ExampleSafe(const Id& seed, std::string_view password)
    : owner(secret(seed, "owner").view()),
      folder_secret(secret(seed, "folder")),
      folder(folder_secret.view(), std::span(seed.bytes).first<16>()),
      key(secret(seed, "key")),
      release_secret(secret(seed, "release")) {
  record = {.slot = {1, LOCAL_SERVICE, derived_id(seed, "safe"), derived_id(seed, "slot"),
                     derived_id(seed, "ledger")},
            .record = {1, derived_id(seed, "incarnation"), derived_id(seed, "manifest"),
                       derived_id(seed, "root")},
            .record_id = derived_id(seed, "record"),
            .salt = derived_id(seed, "salt")};
  const ClientCredential own = must(credential(password));
  verifier = own.enrollment_verifier();
  wrapped = must(own.wrap(RecordContext::of(record), release_secret.view(), key.view()));
}

EnrollmentRequest ExampleSafe::enrollment(const Id& releaser, std::uint64_t allowance,
                                          std::uint64_t now) const {
  return {.material = {verifier.clone(), folder.public_key(), release_secret.clone(), record},
          .releaser = releaser,
          .request = derived_id(record.record_id, "request"),
          .allowance = allowance,
          .expires = now + 60};
}

SafeResult<ClientCredential> ExampleSafe::credential(std::string_view password) const {
  return ClientCredential::create(password, folder_secret.view(), RecordContext::of(record));
}

CommandResult<SecretArray<32>> ExampleSafe::open(const LocalPeer& device,
                                                 std::string_view password) const {
  const CommandError denied{"CONTROLLED_OPEN_DENIED",
                            "The approval device did not approve this opening."};
  const ClientCredential own = KORVANE_TRY(or_error(credential(password), denied));
  Session session = KORVANE_TRY(device.connect(folder_key_id(folder.public_key()), {}));
  return or_error(open_with_approval(session, folder, own, {record, wrapped}), denied);
}

}  // namespace korvane::approval_device
