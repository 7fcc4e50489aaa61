#include "foundation/web_client/testing/server_identity.hpp"

#include <openssl/ec.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include <memory>

#include "foundation/values/errors/result.hpp"

namespace korvane::web_client {

namespace {

using Key = std::unique_ptr<EVP_PKEY, void (*)(EVP_PKEY*)>;
using Certificate = std::unique_ptr<X509, void (*)(X509*)>;

void must(bool worked) { KORVANE_REQUIRE(worked, "no certificate can be made"); }

struct Extension {
  int number;
  const char* value;
};

Certificate certify(const char* name, EVP_PKEY* key, const char* issuer, EVP_PKEY* issuer_key,
                    std::initializer_list<Extension> extensions, int first_day = -1) {
  Certificate made(X509_new(), X509_free);
  X509* const x509 = made.get();
  const auto write = [](X509_NAME* to, const char* text) {
    return X509_NAME_add_entry_by_txt(to, "CN", MBSTRING_ASC,
                                      reinterpret_cast<const unsigned char*>(text), -1, -1, 0) == 1;
  };
  constexpr long DAY = 24 * 60 * 60;
  std::uint32_t serial = 0;
  must(x509 != nullptr &&
       RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial) == 1);
  must(X509_set_version(x509, X509_VERSION_3) == 1 &&
       ASN1_INTEGER_set(X509_get_serialNumber(x509), long{serial} + 1) == 1 &&
       X509_gmtime_adj(X509_getm_notBefore(x509), first_day * DAY) != nullptr &&
       X509_gmtime_adj(X509_getm_notAfter(x509), (first_day + 3650) * DAY) != nullptr &&
       write(X509_get_subject_name(x509), name) && write(X509_get_issuer_name(x509), issuer) &&
       X509_set_pubkey(x509, key) == 1);
  for (const auto& [number, value] : extensions) {
    const std::unique_ptr<X509_EXTENSION, void (*)(X509_EXTENSION*)> extension(
        X509V3_EXT_conf_nid(nullptr, nullptr, number, value), X509_EXTENSION_free);
    must(extension != nullptr && X509_add_ext(x509, extension.get(), -1) == 1);
  }
  must(X509_sign(x509, issuer_key, EVP_sha256()) > 0);
  return made;
}

template <class Write>
std::string pem(Write write) {
  const std::unique_ptr<BIO, int (*)(BIO*)> out(BIO_new(BIO_s_mem()), BIO_free);
  must(out != nullptr && write(out.get()) == 1);
  char* bytes = nullptr;
  const long count = BIO_get_mem_data(out.get(), &bytes);
  return {bytes, static_cast<std::size_t>(count)};
}

}  // namespace

ServerIdentity ServerIdentity::create(int first_day) {
  const Key root_key(EVP_EC_gen("P-256"), EVP_PKEY_free), key(EVP_EC_gen("P-256"), EVP_PKEY_free);
  must(root_key != nullptr && key != nullptr);
  const auto root = certify("root of this machine", root_key.get(), "root of this machine",
                            root_key.get(), {{NID_basic_constraints, "critical,CA:TRUE"}});
  const auto server =
      certify("server", key.get(), "root of this machine", root_key.get(),
              {{NID_subject_alt_name, "IP:127.0.0.1,IP:::1,DNS:localhost"}}, first_day);
  return {pem([&](BIO* out) { return PEM_write_bio_X509(out, root.get()); }),
          pem([&](BIO* out) { return PEM_write_bio_X509(out, server.get()); }) + pem([&](BIO* out) {
            return PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
          })};
}

}  // namespace korvane::web_client
