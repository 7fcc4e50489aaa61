#pragma once

#include <string_view>

#include "foundation/values/json/json.hpp"

namespace korvane {

// Like `parse_json`, for documents with one lenient place: in the object that is the document's
// member of this name, a later member replaces an earlier one with the same key.
Result<JsonValue> parse_json_replacing(ByteView text, std::size_t most_bytes,
                                       std::string_view object);

}  // namespace korvane
