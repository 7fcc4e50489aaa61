#include "node/publication/export_directory/file_names.hpp"

#include <fmt/format.h>

#include "foundation/values/numbers/decimal.hpp"

namespace korvane::publication {
namespace {

constexpr std::string_view CANDIDATE = "candidate-", VOTE = "vote-", ENDING = ".zer2.bin";
constexpr std::size_t DIGITS = 20;  // digits of each number in a file name

}  // namespace

std::string candidate_name(std::uint64_t roster_sequence, std::uint64_t height) {
  return fmt::format("{}{:020}-{:020}{}", CANDIDATE, roster_sequence, height, ENDING);
}

std::string vote_name(const ledger::Statement& statement, std::uint8_t slot) {
  return fmt::format("{}{:020}-{:020}-{}{}", VOTE, statement.roster_sequence,
                     statement.anchor_height, slot, ENDING);
}

std::string publication_name(std::uint64_t height) {
  return fmt::format("{}{:020}.json", PUBLICATION_PREFIX, height);
}

std::string observed_name(std::string_view prefix, std::uint64_t roster_sequence,
                          std::uint64_t height) {
  return fmt::format("{}{:020}-{:020}{}", prefix, roster_sequence, height, CERTIFICATE_SUFFIX);
}

std::string digest_name(const Id& digest, std::string_view suffix) {
  return to_hex(digest) + std::string(suffix);
}

std::optional<std::uint64_t> candidate_height(std::string_view name) {
  if (name.size() != CANDIDATE.size() + 2 * DIGITS + 1 + ENDING.size() ||
      !name.starts_with(CANDIDATE) || !name.ends_with(ENDING)) {
    return std::nullopt;
  }
  std::string_view height = name.substr(CANDIDATE.size() + DIGITS + 1, DIGITS);
  height.remove_prefix(std::min(height.find_first_not_of('0'), DIGITS - 1));
  return u64_from_decimal(height);
}

bool is_checkpoint_state(std::string_view name) {
  return candidate_height(name) || name.ends_with(SNAPSHOT_SUFFIX);
}

bool is_checkpoint_material(std::string_view name) {
  return name == CURSOR_FILE || name.starts_with(CANDIDATE) || name.starts_with(VOTE) ||
         name.starts_with(PUBLICATION_PREFIX) || name.ends_with(SNAPSHOT_SUFFIX) ||
         name.ends_with(WITNESS_SUFFIX) || name.ends_with(CERTIFICATE_SUFFIX);
}

}  // namespace korvane::publication
