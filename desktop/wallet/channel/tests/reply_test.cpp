#include "desktop/wallet/channel/reply.hpp"

#include <gtest/gtest.h>

namespace korvane::wallet {

TEST(Reply, ReadsOneFormAndRefusesTheRest) {
  const struct {
    std::string text;
    std::string again;  // the same reply as the wallet writes it; empty if it is refused
  } cases[] = {
      {R"({"code":"payment_fee","status":"error"})", R"({"status":"error","code":"payment_fee"})"},
      {R"({"status":"error"})", ""},
      {R"({"status":"error","code":"x","message":"y"})", ""},
      {R"({"status":"cancelled","extra":1})", R"({"status":"cancelled"})"},
      {R"({"status":"batch_read"})", R"({"status":"batch_read","payment":null})"},
      {R"({"status":"batch_read","payment":null})", R"({"status":"batch_read","payment":null})"},
      {R"({"status":"open","wallet":{"address":"a"}})",
       R"({"status":"open","wallet":{"address":"a","short_address":null,"network_pending":false,)"
       R"("published":false}})"},
      {R"({"status":"open","wallet":{"address":"a","short_address_enabled":true}})", ""},
      {R"({"status":"open"})", ""},
      {R"({"status":"shut"})", ""},
      {R"({"wallet":{"address":"a"}})", ""},
  };
  for (const auto& [text, again] : cases) {
    const auto reply = read_reply(*parse_json(bytes_of(text), 1000));
    EXPECT_EQ(reply ? to_json(reply_json(*reply)) : "", again) << text;
  }
}

}  // namespace korvane::wallet
