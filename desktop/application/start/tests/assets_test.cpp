#include "desktop/application/start/assets.hpp"

#include <brotli/encode.h>
#include <gtest/gtest.h>

#include <list>

namespace korvane::application {

TEST(Assets, AnswerEachAddressWithItsFileOrThePage) {
  std::list<Bytes> packed;
  const auto file = [&packed](std::string_view path, std::string_view text) {
    Bytes& bytes = packed.emplace_back(100);
    std::size_t size = bytes.size();
    BrotliEncoderCompress(11, 22, BROTLI_MODE_GENERIC, text.size(), bytes_of(text).data(), &size,
                          bytes.data());
    return EmbeddedFile{path, text.size(), ByteView(bytes).first(size)};
  };
  std::vector<EmbeddedFile> files = {file("/index.html", "page"), file("/about.html", "about"),
                                     file("/assets/a-b.js", "script"), file("/a/index.html", "a")};
  const Assets assets(files);
  const struct {
    std::string_view path, content, type;
  } cases[] = {
      {"", "page", "text/html"},
      {"/", "page", "text/html"},
      {"/index.html", "page", "text/html"},
      {"/wallet", "page", "text/html"},
      {"/about", "about", "text/html"},
      {"/a/", "a", "text/html"},
      {"/assets/a-b.js", "script", "text/javascript"},
      {"/assets/a%2Db.js", "script", "text/javascript"},
      {"/assets/a%2", "page", "text/html"},
      {"/../etc/passwd", "page", "text/html"},
  };
  for (const auto& [path, content, type] : cases) {
    const auto served = assets.serve(path);
    ASSERT_TRUE(served) << path;
    EXPECT_EQ(std::string(served->content.begin(), served->content.end()), content) << path;
    EXPECT_EQ(served->type, type) << path;
    EXPECT_EQ(served->policy.empty(), type != "text/html") << path;
  }
  EXPECT_EQ(assets.get("/wallet"), std::nullopt);

  files[2].size = 5;  // not the size of the packed file
  EXPECT_EQ(assets.get("/assets/a-b.js"), std::nullopt);
  EXPECT_EQ(Assets({}).serve("/"), std::nullopt);
}

}  // namespace korvane::application
