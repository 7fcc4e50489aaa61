#include "chain/stark/commitment/points.hpp"

namespace korvane::stark {

std::vector<Extension> powers(const Extension& base, std::size_t count) {
  std::vector<Extension> result(count);
  Extension power(Field(1));
  for (Extension& element : result) {
    element = power;
    power *= base;
  }
  return result;
}

}  // namespace korvane::stark
