#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace korvane::mesh::upnp {

// An element of an XML document that has no others inside.
struct ScalarField {
  std::size_t depth = 0;  // of the root: 0
  std::string name;       // without its prefix
  std::string text;       // without white space around it

  bool operator==(const ScalarField&) const = default;
};
using ScalarFields = std::vector<ScalarField>;

// In the order in which they end. An element "service" with others inside stands there too, without
// text. Nothing for a document that is unsound, too deep, or has a document type.
std::optional<ScalarFields> scalar_fields(std::string_view document);

// The text of the field with this name, if there is exactly one.
std::optional<std::string_view> field(const ScalarFields& fields, std::string_view name);

}  // namespace korvane::mesh::upnp
