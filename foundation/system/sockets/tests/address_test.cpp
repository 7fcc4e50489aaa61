#include "foundation/system/sockets/address.hpp"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include "foundation/system/sockets/socket_path.hpp"
#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::system {

using namespace std::string_view_literals;

TEST(SocketAddress, HasOneText) {
  const struct {
    std::string_view read, written;
  } cases[] = {
      {"192.0.2.1:65535", "192.0.2.1:65535"},
      {"[::]:0", "[::]:0"},
      {"[0:0:0:0:0:0:0:1]:80", "[::1]:80"},
      {"[2001:DB8:0:0:1:0:0:1]:80", "[2001:db8::1:0:0:1]:80"},
      {"[1:0:2:3:4:5:6:7]:80", "[1:0:2:3:4:5:6:7]:80"},
      {"[1:2:3:4:5:6:0:0]:80", "[1:2:3:4:5:6::]:80"},
      {"[::ffff:1.2.3.4]:80", "[::ffff:1.2.3.4]:80"},
      {"[::1.2.3.4]:80", "[::102:304]:80"},
      {"[fe80::1%7]:80", "[fe80::1%7]:80"},
      {"[fe80::1%lo]:80", "[fe80::1%1]:80"},
  };
  for (const auto& [read, written] : cases) {
    const auto address = SocketAddress::parse(read);
    ASSERT_TRUE(address) << read;
    EXPECT_EQ(address->text(), written);
    EXPECT_EQ(SocketAddress::parse(written), address);
  }
  for (const auto text :
       {"192.0.2.1"sv, "192.0.2.1:"sv, "192.0.2.1:65536"sv, "192.0.2.01:80"sv, "192.0.2:80"sv,
        "[192.0.2.1]:80"sv, "::1:80"sv, "[::1%1]:80"sv, "[fe80::1%]:80"sv, "[fe80::1%0]:80"sv,
        "[fe80::1%no-such]:80"sv, "[::1:80"sv, "192.0.2.1:+80"sv, " 192.0.2.1:80"sv,
        "192.0.2.1\0:80"sv, "localhost:80"sv, ""sv}) {
    EXPECT_FALSE(SocketAddress::parse(text)) << text;
  }
}

TEST(IpAddress, KnowsPrivateAndLoopbackRanges) {
  for (const auto* text : {"10.0.0.0", "172.16.0.0", "172.31.255.255", "192.168.4.1"}) {
    EXPECT_TRUE(IpAddress::parse(text)->is_private_v4()) << text;
  }
  for (const auto* text : {"11.0.0.0", "172.15.0.0", "172.32.0.0", "192.169.0.1", "a00::"}) {
    EXPECT_FALSE(IpAddress::parse(text)->is_private_v4()) << text;
  }
  for (const auto& [text, loopback] :
       {std::pair{"127.9.9.9", true}, {"::1", true}, {"128.0.0.1", false}, {"::2", false}}) {
    EXPECT_EQ(IpAddress::parse(text)->is_loopback(), loopback) << text;
  }
}

TEST(SocketPath, MustFitAndNameAFile) {
  const auto* const relative = "directory lookup socket requires an absolute filesystem path";
  const std::string longest = "/" + std::string(102, 'x');
  const struct {
    std::string path, error;
  } cases[] = {
      {"/run/socket", ""},
      {longest, ""},
      {longest + "x", "directory lookup socket path exceeds the Unix socket limit (104 bytes)"},
      {longest + std::string("\0", 1), "directory lookup socket path contains a NUL byte"},
      {"run/socket", relative},
      {"/run/..", relative},
      {"/", relative},
      {"", relative},
  };
  for (const auto& [path, error] : cases) {
    const auto result = validate_socket_path(path);
    EXPECT_EQ(result ? "" : result.error().text, error) << path;
  }
}

TEST(SocketPath, NeedsAPrivateDirectoryWithItsTrueName) {
  const TemporaryDirectory temporary;
  const auto directory = temporary.path("private");
  ASSERT_EQ(mkdir(directory.c_str(), 0700), 0);
  ASSERT_EQ(symlink(".", temporary.path("link").c_str()), 0);
  const auto error = [](const std::string& path, std::uint32_t user = geteuid()) {
    const auto result = validate_private_directory(path, user);
    return result ? "" : result.error().text;
  };
  const auto* const refused =
      "directory lookup requires a canonical owner directory with mode 0700";
  EXPECT_EQ(error(directory), "");
  EXPECT_EQ(error(directory + "//"), "");
  EXPECT_EQ(error(directory, geteuid() + 1), refused);
  EXPECT_EQ(error(temporary.path("link/private")), refused);
  EXPECT_EQ(error(temporary.path("private/../private")), refused);
  EXPECT_EQ(error(temporary.path("missing")), "No such file or directory");
  for (const auto mode : {0750U, 01700U}) {
    chmod(directory.c_str(), mode);
    EXPECT_EQ(error(directory), refused) << mode;
  }
}

}  // namespace korvane::system
