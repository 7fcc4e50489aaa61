#pragma once

#include <string>

#include "foundation/concurrency/limits/deadline.hpp"
#include "foundation/values/bytes/bytes.hpp"

namespace korvane::local_services {

// The request with which a wallet hands in a payment: its envelope and the fee sidecar.
Bytes submission_request(ByteView payment);

// Everything that the node answers to these bytes, after which the connection ends. With `finish`
// it learns that no more will come.
Result<Bytes> ask_socket(const std::string& path, ByteView request, const Deadline& deadline,
                         bool finish = false);

// Gives the id under which the payment now waits.
Result<Id> submit_payment(const std::string& path, ByteView payment, const Deadline& deadline);

}  // namespace korvane::local_services
