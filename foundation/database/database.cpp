#include "foundation/database/database.hpp"

#include <utility>

#include "foundation/database/engine_code.hpp"
#include "foundation/database/environment.hpp"
#include "foundation/database/structure.hpp"
#include "foundation/database/transaction_state.hpp"
#include "foundation/values/errors/result.hpp"

namespace korvane::database {

Database::Database(std::shared_ptr<Environment> environment)
    : environment_(std::move(environment)) {}
Database::Database(Database&&) noexcept = default;
Database& Database::operator=(Database&&) noexcept = default;
Database::~Database() = default;

DatabaseResult<Database> Database::create(const std::filesystem::path& path) {
  auto environment = KORVANE_TRY(Environment::create(path));
  return Database(std::move(environment));
}

DatabaseResult<Database> Database::open(const std::filesystem::path& path) {
  auto environment = KORVANE_TRY(Environment::open(path));
  return Database(std::move(environment));
}

DatabaseResult<ReadTransaction> Database::read() const {
  MDB_txn* const begun = KORVANE_TRY(environment_->begin_read());
  return ReadTransaction(std::make_unique<TransactionState>(environment_, begun, false));
}

DatabaseResult<WriteTransaction> Database::write() {
  MDB_txn* const begun = KORVANE_TRY(environment_->begin_write());
  auto state = std::make_unique<TransactionState>(environment_, begun, true);
  if (!environment_->file().is_in_place()) return std::unexpected(Failure::refused);
  const auto savepoints = KORVANE_TRY(state->savepoints());
  if (!savepoints.empty()) state->newest_savepoint = savepoints.back();
  return WriteTransaction(std::move(state));
}

DatabaseResult<> Database::check() const {
  if (!environment_->file().is_in_place()) return failed(Failure::refused);
  return check_structure(environment_->file().descriptor());
}

system::FileId Database::file_id() const { return environment_->file().id(); }

}  // namespace korvane::database
