#include <cstdlib>

#include "desktop/approval_device/controlled_safes/registration.hpp"
#include "desktop/approval_device/protocol/enrollment.hpp"
#include "desktop/approval_device/protocol/opening.hpp"
#include "desktop/approval_device/protocol/record_json.hpp"
#include "desktop/approval_device/protocol/recovery.hpp"
#include "foundation/values/json/json.hpp"

// What is accepted encodes to the same bytes.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  using namespace korvane;
  using namespace korvane::approval_device;
  if (size == 0) return 0;
  const ByteView bytes(data + 1, size - 1);
  const auto same = [&](ByteView encoded) {
    if (!equal(encoded, bytes)) std::abort();
  };
  switch (data[0] % 5) {
    case 0:
      if (const auto message = Message::decode(bytes)) same(message->encode().value());
      break;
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
