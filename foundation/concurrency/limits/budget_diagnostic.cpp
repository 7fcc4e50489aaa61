#include "foundation/concurrency/limits/budget_diagnostic.hpp"

#include <utility>

namespace korvane::budget_diagnostic {
namespace {

constexpr std::string_view NO_MEMORY = "checkpoint retained allocation failed";

struct Entry {
  Operation operation;
  std::string_view word, text;
};
constexpr Entry OPERATIONS[] = {
    {Operation::retained_artifact, "retained_artifact",
     "checkpoint retained artifact budget unavailable"},
    {Operation::retained_reader_metadata, "retained_reader_metadata",
     "checkpoint retained reader metadata budget unavailable"},
    {Operation::archive_preparation, "archive_preparation",
     "checkpoint archive preparation budget unavailable"},
    {Operation::capture_context, "capture_context",
     "checkpoint capture context budget unavailable"},
    {Operation::restore_context, "restore_context",
     "checkpoint restore context budget unavailable"},
    {Operation::retained_allocation, "retained_allocation", NO_MEMORY},
};

}  // namespace

std::string_view word(Operation operation) {
  return OPERATIONS[std::to_underlying(operation)].word;
}

Error::Error(korvane::Error error) : korvane::Error(std::move(error)) {
  for (const Entry& entry : OPERATIONS) {
    if (text == entry.text) refusal = Refusal{entry.operation, {}, {}};
  }
}

Error Error::allocation(std::uint64_t requested) {
  Error error{std::string(NO_MEMORY)};
  error.refusal->requested = requested;
  return error;
}

Result<Budget::Reservation> reserve(const Budget& budget, std::uint64_t bytes, Operation operation,
                                    std::string_view text) {
  auto reservation = budget.reserve(bytes);
  if (reservation) return *std::move(reservation);
  Error error{std::string(text)};
  error.refusal = Error::Refusal{operation, bytes, reservation.error()};
  return std::unexpected(std::move(error));
}

}  // namespace korvane::budget_diagnostic
