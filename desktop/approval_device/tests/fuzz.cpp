#include <cstdlib>

#include "desktop/approval_device/controlled_safes/registration.hpp"
#include "desktop/approval_device/protocol/enrollment.hpp"
#include "desktop/approval_device/protocol/opening.hpp"
#include "desktop/approval_device/protocol/record_json.hpp"
#include "desktop/approval_device/protocol/recovery.hpp"
#include "desktop/approval_device/testing/example_slot.hpp"
#include "foundation/values/json/json.hpp"
#include "foundation/values/testing/changed_sample.hpp"

namespace {

using namespace korvane;
using namespace korvane::approval_device;

// One message of each kind.
const std::vector<Bytes>& messages() {
  static const std::vector<Bytes> SAMPLES = [] {
    const Domain opening{.suite = 1, .generation = 1, .operation = Operation::normal};
    const Domain owner{.suite = 1, .generation = 1, .operation = Operation::owner};
    const auto command = [](Action action) { return OwnerCommand{{}, std::move(action)}; };
    std::vector<Bytes> samples;
    for (const Body& body : std::initializer_list<Body>{
             Enrollment{}, EnrollmentAck{.status = Status::accepted},
             Refusal{{}, RefusalReason::other, Status::refused},
             CommandReceipt{.phase = Phase::applied, .status = Status::accepted}, command(Grant{}),
             command(Prepare{}), command(Commit{}), command(Retire{}),
             command(ConfirmRetirement{.ids = {id_of(1), id_of(2)}}), command(Rotate{}),
             command(Revoke{})}) {
      samples.push_back(Message{body, owner}.encode().value());
    }
    for (const Body& body :
         std::initializer_list<Body>{OpenInit{}, OpenInit{.extra = id_of(1)}, OpenChallenge{}}) {
      samples.push_back(Message{body, opening}.encode().value());
    }
    return samples;
  }();
  return SAMPLES;
}

}  // namespace

// Whatever a decoder accepts must encode to the same bytes.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const ByteView bytes(data + 1, size - 1);
  const auto same = [&](ByteView encoded) {
    if (!equal(encoded, bytes)) std::abort();
  };
  switch (data[0] % 5) {
    case 0: {
      const Bytes changed = changed_sample(messages()[data[0] / 5 % messages().size()], bytes);
      const auto message = Message::decode(changed);
      if (message ? message->encode().value() != changed : bytes.empty()) std::abort();
      break;
    }
    case 1:
      if (const auto request = ReplacementRequest::decode(bytes)) same(request->encode());
      break;
    case 2:
      if (const auto value = parse_json(bytes, 24576)) {
        Attempt attempt, again;
        if (!read_json(*value, attempt)) break;
        if (!read_json(as_json(attempt), again) || again != attempt) std::abort();
      }
      break;
    case 3:
      static_cast<void>(StoredRegistration::decode(bytes));
      break;
    default:
      static_cast<void>(verify_enrollment(bytes, {}));
  }
  return 0;
}
