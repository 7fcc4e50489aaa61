#include "foundation/system/sockets/stream.hpp"

#include <gtest/gtest.h>

#include "foundation/concurrency/threads/threads.hpp"
#include "foundation/system/sockets/listener.hpp"
#include "foundation/system/sockets/udp.hpp"
#include "foundation/system/testing/temporary_directory.hpp"

namespace korvane::system {

using namespace std::chrono_literals;

namespace {

const Deadline PATIENT(30s);

SocketAddress loopback(const char* text) { return *SocketAddress::parse(text); }

}  // namespace

TEST(Stream, CarriesMoreThanTheSystemBuffers) {
  const TemporaryDirectory temporary;
  const auto path = temporary.path("socket");
  const auto tcp = *Listener::bind_tcp(loopback("127.0.0.1:0"));
  const auto tcp6 = Listener::bind_tcp(loopback("[::1]:0"));  // not every machine has IPv6
  const auto local = *Listener::bind_local(path);
  std::vector<std::pair<const Listener*, Stream>> pairs;
  pairs.emplace_back(&tcp, *connect_tcp(*tcp.local_address(), PATIENT));
  if (tcp6) pairs.emplace_back(&*tcp6, *connect_tcp(*tcp6->local_address(), PATIENT));
  pairs.emplace_back(&local, *connect_local(path, PATIENT));

  Bytes sent(8 << 20);
  for (std::size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<std::uint8_t>(i * i >> 8);
  for (const auto& [listener, client] : pairs) {
    const auto server = *listener->accept(PATIENT);
    auto writer = *start_thread("writer", 0, [&] {
      EXPECT_TRUE(client.write(sent, PATIENT));
      EXPECT_TRUE(client.finish_writing());
    });
    Bytes received(sent.size());
    EXPECT_TRUE(server.read_exactly(received, PATIENT));
    EXPECT_TRUE(received == sent);
    EXPECT_EQ(server.read_exactly(std::span(received).first(1), PATIENT).error(),
              (IoError{IoError::Kind::end_of_stream, "unexpected end of file"}));
    EXPECT_TRUE(server.write(bytes_of("answer"), PATIENT)) << "one side may end before the other";
    EXPECT_TRUE(writer.join());
  }
  EXPECT_FALSE(*tcp.try_accept());
}

TEST(Stream, EndsWithItsDeadline) {
  const auto listener = *Listener::bind_tcp(loopback("127.0.0.1:0"));
  const auto client = *connect_tcp(*listener.local_address(), PATIENT);
  const auto server = *listener.accept(PATIENT);
  Bytes buffer(1);
  EXPECT_EQ(client.read_some(buffer, Deadline(1ms)).error().text, "native operation deadline");
  EXPECT_EQ(listener.accept(Deadline(0ms)).error().text, "native operation deadline");
  // Nobody reads, so the system's buffers fill up.
  EXPECT_EQ(client.write(Bytes(64 << 20), Deadline(50ms)).error().text,
            "native operation deadline");

  const Cancellation stop;
  std::string text;
  auto waiting = *start_thread(
      "waiting", 0, [&] { text = client.read_some(buffer, Deadline(30s, stop)).error().text; });
  stop.cancel();
  EXPECT_TRUE(waiting.join());
  EXPECT_EQ(text, "native admission cancelled");
}

TEST(Stream, NamesHowTheOtherSideFailed) {
  std::optional<Listener> listener = *Listener::bind_tcp(loopback("127.0.0.1:0"));
  const auto address = *listener->local_address();
  const auto client = *connect_tcp(address, PATIENT);
  {
    const auto server = *listener->accept(PATIENT);
    ASSERT_TRUE(client.write(bytes_of("unread"), PATIENT));
    ASSERT_TRUE(wait_until(Ready::to_read, server.descriptor(), PATIENT));
  }  // closed with unread bytes: the system resets the connection
  Bytes buffer(1);
  EXPECT_EQ(client.read_some(buffer, PATIENT).error().kind, IoError::Kind::connection_reset);
  EXPECT_EQ(client.write(buffer, PATIENT).error().kind, IoError::Kind::broken_pipe);
  listener.reset();
  EXPECT_EQ(connect_tcp(address, PATIENT).error().text, "Connection refused");
}

TEST(UdpSocket, AnswersTheSender) {
  const auto server = *UdpSocket::bind(loopback("127.0.0.1:0"));
  const auto client = *UdpSocket::bind(loopback("127.0.0.1:0"));
  ASSERT_TRUE(client.send_to(*server.local_address(), bytes_of("question"), PATIENT));
  Bytes buffer(100);
  const auto received = *server.receive(buffer, PATIENT);
  EXPECT_EQ(text_of(buffer).substr(0, received.size), "question");
  EXPECT_EQ(received.from, *client.local_address());
  EXPECT_EQ(server.receive(buffer, Deadline(1ms)).error().kind, IoError::Kind::timed_out);
}

}  // namespace korvane::system
