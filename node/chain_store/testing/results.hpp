#pragma once

#include <stdexcept>

#include "foundation/values/errors/result.hpp"

namespace korvane::chain_store {

// The value of what must not fail.
template <class T>
T must(Result<T> result) {
  if (!result) throw std::runtime_error(result.error().text);
  return *std::move(result);
}
inline void must(const Result<>& result) {
  if (!result) throw std::runtime_error(result.error().text);
}

// The text of a failure; empty without one.
template <class T>
std::string refusal(const Result<T>& result) {
  return result ? "" : result.error().text;
}

}  // namespace korvane::chain_store
