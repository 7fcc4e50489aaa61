#include "desktop/approval_device/protocol/message.hpp"

#include <gtest/gtest.h>

#include "desktop/approval_device/protocol/record_json.hpp"
#include "desktop/approval_device/testing/example_slot.hpp"
#include "foundation/values/json/json.hpp"

namespace korvane::approval_device {
namespace {

Domain example_domain(Operation operation) {
  return {.suite = 1,
          .network = id_of(2),
          .safe = id_of(3),
          .generation = 4,
          .slot = id_of(5),
          .incarnation = id_of(6),
          .request = id_of(7),
          .operation = operation};
}

OwnerCommand command(Action action) {
  return {.meta = {id_of(1), 2, id_of(3), id_of(4), id_of(5), 6}, .action = std::move(action)};
}

std::optional<CodecError> failure(const Bytes& bytes) {
  const auto message = Message::decode(bytes);
  return message ? std::nullopt : std::optional(message.error());
}

}  // namespace

TEST(Message, HasOneEncodingForEachKind) {
  const std::vector<Id> ids{id_of(1), id_of(2)};
  const struct {
    Body body;
    std::uint8_t kind;
    std::size_t size;
  } cases[] = {
      {Enrollment{.owner = id_of(1), .allowance = 3, .expires = 9}, 1, 176},
      {EnrollmentAck{.ledger = id_of(2), .status = Status::accepted}, 2, 129},
      {OpenInit{.client_nonce = id_of(3)}, 3, 97},
      {OpenInit{.extra = id_of(3)}, 3, 129},
      {OpenChallenge{.challenge = id_of(4), .deadline = 5}, 4, 168},
      {Refusal{id_of(5), RefusalReason::no_challenge, Status::refused}, 7, 34},
      {CommandReceipt{.version = 6, .phase = Phase::revoked, .status = Status::accepted}, 14, 106},
      {command(Grant{id_of(1), 1, 2, 3}), 8, 200},
      {command(Prepare{.generation = 2}), 9, 376},
      {command(Commit{.next_root = id_of(1)}), 10, 304},
      {command(Retire{.root = id_of(1)}), 11, 272},
      {command(ConfirmRetirement{.ids = ids}), 12, 242 + 64},
      {command(Rotate{.manifest = id_of(1)}), 13, 336},
      {command(Revoke{id_of(1), id_of(2)}), 15, 208},
  };
  for (const auto& [body, kind, size] : cases) {
    const bool opens = kind == 3 || kind == 4;
    const Message message{body, example_domain(opens ? Operation::normal : Operation::owner)};
    const Bytes bytes = message.encode().value();
    ASSERT_EQ(bytes.size(), MESSAGE_HEADER + size) << int{kind};
    EXPECT_EQ(bytes[40], kind);
    EXPECT_EQ(Message::decode(bytes), message) << int{kind};

    // Any other length is refused, and so is an operation that does not fit.
    for (std::size_t shorter = 0; shorter < bytes.size(); ++shorter) {
      EXPECT_EQ(failure({bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(shorter)}),
                CodecError::truncated);
    }
    Bytes changed = bytes;
    changed.push_back(0);
    EXPECT_EQ(failure(changed), CodecError::malformed);
    changed = bytes;
    changed[41] = opens ? 4 : 1;
    EXPECT_EQ(failure(changed),
              kind == 7 ? std::nullopt : std::optional(CodecError::wrong_operation));
  }
}

TEST(Message, RefusesWhatNoWriterProduces) {
  const auto encoded = [](Body body, Operation operation) {
    return Message{std::move(body), example_domain(operation)}.encode().value();
  };
  const Bytes init = encoded(OpenInit{}, Operation::normal);
  const Bytes refusal =
      encoded(Refusal{{}, RefusalReason::no_release, Status::refused}, Operation::normal);
  const Bytes confirm =
      encoded(command(ConfirmRetirement{.ids = {id_of(1), id_of(2)}}), Operation::owner);
  const struct {
    const Bytes& message;
    std::size_t at;
    std::uint8_t value;
    CodecError error;
  } cases[] = {
      {init, 0, 'k', CodecError::wrong_magic},
      {init, 7, 2, CodecError::wrong_version},
      {init, 40, 0, CodecError::invalid_value},
      {init, 40, 16, CodecError::invalid_value},
      {init, 40, 5, CodecError::reserved_kind},
      {init, 41, 5, CodecError::invalid_value},
      {init, 181, 96, CodecError::malformed},
      {init, 181, 98, CodecError::truncated},
      {init, 182 + 96, 2, CodecError::malformed},
      {init, 182 + 96, 1, CodecError::truncated},
      {refusal, 214, 5, CodecError::invalid_value},
      {refusal, 215, 0, CodecError::invalid_value},
      {confirm, 182 + 241, 0, CodecError::malformed},
      {confirm, 182 + 241, 65, CodecError::malformed},
      {confirm, 182 + 242, 3, CodecError::malformed},  // no longer ascending
  };
  for (const auto& [message, at, value, error] : cases) {
    Bytes changed = message;
    changed[at] = value;
    EXPECT_EQ(failure(changed), error) << at << " " << int{value};
  }
  EXPECT_EQ(failure(Bytes(4096)), CodecError::wrong_magic);
  EXPECT_EQ(failure(Bytes(4097)), CodecError::too_long);
}

TEST(RecordJson, IsWrittenInOneFormAndReadInAFew) {
  const Attempt attempt = example_attempt(example_material().release.record, 100);
  const std::string json = to_json(as_json(attempt));
  const auto reads = [&](JsonValue value) {
    Attempt read;
    return read_json(value, read) && read == attempt;
  };
  const JsonValue value = parse_json(bytes_of(json), 1 << 20).value();
  EXPECT_TRUE(json.starts_with("{\"domain\":{\"suite\":1,\"network\":["));
  EXPECT_TRUE(json.ends_with("],\"deadline\":130}"));
  EXPECT_TRUE(reads(value));

  JsonObject fields = *value.object();
  std::ranges::reverse(fields);
  fields.push_back({"unknown", nullptr});
  EXPECT_TRUE(reads(fields));
  fields.erase(fields.begin());  // the deadline
  EXPECT_FALSE(reads(fields));

  JsonArray values;
  for (const JsonMember& member : *value.object()) values.push_back(member.value);
  EXPECT_TRUE(reads(values));
  values.emplace_back(nullptr);
  EXPECT_FALSE(reads(values));
  values.resize(9);
  EXPECT_FALSE(reads(values));

  const auto operation = [](JsonValue written) {
    Operation read{};
    return read_json(written, read) ? std::optional(read) : std::nullopt;
  };
  EXPECT_EQ(operation("Owner"), Operation::owner);
  EXPECT_EQ(operation(JsonObject{{"Normal", nullptr}}), Operation::normal);
  EXPECT_EQ(operation("DecoyOwner"), std::nullopt);
  EXPECT_EQ(operation(""), std::nullopt);
  SlotIdentity slot;
  EXPECT_FALSE(read_json(
      JsonArray{65536U, as_json(Id()), as_json(Id()), as_json(Id()), as_json(Id())}, slot));
}

}  // namespace korvane::approval_device
