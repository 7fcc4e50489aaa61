#include "foundation/crypto/keys/certificate.hpp"

#include <openssl/pem.h>

#include "foundation/crypto/openssl.hpp"
#include "foundation/values/numbers/arithmetic.hpp"

namespace korvane::crypto {

bool is_certificate(std::string_view pem) {
  const RefusalExpected refusal;
  const std::unique_ptr<BIO, OpensslFree<BIO_free_all>> in(
      BIO_new_mem_buf(pem.data(), narrow<int>(pem.size())));
  const std::unique_ptr<X509, OpensslFree<X509_free>> certificate(
      PEM_read_bio_X509(in.get(), nullptr, nullptr, nullptr));
  return certificate != nullptr;
}

}  // namespace korvane::crypto
