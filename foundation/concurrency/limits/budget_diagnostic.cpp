#include "foundation/concurrency/limits/budget_diagnostic.hpp"

#include <utility>

namespace korvane::budget_diagnostic {
namespace {

constexpr std::string_view WORDS[] = {
    "retained_artifact", "retained_reader_metadata", "archive_preparation",
    "capture_context",   "restore_context",          "retained_allocation",
};

}  // namespace

std::string_view word(Operation operation) { return WORDS[std::to_underlying(operation)]; }

Error::Error(korvane::Error error) : korvane::Error(std::move(error)) {
  if (const auto operation = code.as<Operation>()) refusal = Refusal{*operation, {}, {}};
}

Error Error::allocation(std::uint64_t requested) {
  Error error =
      fail("checkpoint retained allocation failed", Operation::retained_allocation).error();
  error.refusal->requested = requested;
  return error;
}

Result<Budget::Reservation> reserve(const Budget& budget, std::uint64_t bytes, Operation operation,
                                    std::string_view text) {
  auto reservation = budget.reserve(bytes);
  if (reservation) return *std::move(reservation);
  Error error = fail(std::string(text), operation).error();
  error.refusal = Error::Refusal{operation, bytes, reservation.error()};
  return std::unexpected(std::move(error));
}

}  // namespace korvane::budget_diagnostic
