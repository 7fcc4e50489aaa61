#include "tools/lab/peers/peer.hpp"

#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "foundation/system/testing/file_content.hpp"
#include "node/identity/testing/known_identities.hpp"
#include "tools/lab/lab.hpp"

namespace korvane::lab {

using namespace identity;
using namespace peers;

namespace {

namespace fs = std::filesystem;

constexpr auto OWN_DESCRIPTOR = "own.descriptor";

// All nodes of the laboratory are on one network.
PeerBinding network() { return test_binding(); }

template <class T>
T must(IdentityResult<T> result, std::string_view what) {
  if (!result) give_up(fmt::format("{}: {}", what, text(result.error())));
  return *std::move(result);
}

Descriptor read_descriptor(const fs::path& file) {
  const Bytes bytes = system::content_of<Bytes>(file);
  return must(Descriptor::decode(bytes, network()), file.string());
}

void write_descriptor(const fs::path& file, const Descriptor& descriptor) {
  std::ofstream out(file, std::ios::binary);
  out << text_of(descriptor.encoded());
  if (!out.flush()) give_up("cannot write " + file.string());
}

std::vector<std::string> need_arguments(const Call& call, std::size_t count) {
  if (call.arguments().size() != count) give_up("--help shows the arguments");
  return call.arguments();
}

Result<> init(const Call& call) {
  const std::string directory = need_arguments(call, 1)[0];
  if (mkdir(directory.c_str(), 0700) != 0 && errno != EEXIST) give_up("cannot make " + directory);
  const auto made = NativeIdentity::initialize(directory, network());
  if (!made) return fail(fmt::format("{}; {} is as it was", text(made.error()), directory));
  write_descriptor(fs::path(directory) / OWN_DESCRIPTOR, must(made->descriptor(), directory));
  say("node {}", to_hex(made->fingerprint()));
  say("its peers pin {}", (fs::path(directory) / OWN_DESCRIPTOR).string());
  return {};
}

Result<> pin(const Call& call) {
  const auto words = need_arguments(call, 2);
  const fs::path directory = words[0];
  const auto peer = read_descriptor(words[1]);
  const auto pin = must(PeerPin::from_trusted_descriptor(peer, network()), words[1]);
  const auto written = pin.persist(directory);
  if (!written) return fail(fmt::format("{}; {} is as it was", text(written.error()), words[0]));
  write_descriptor(directory / (pin_filename(peer.fingerprint()) + ".descriptor"), peer);
  say("pinned {}", to_hex(peer.fingerprint()));
  return {};
}

Result<> listen(const Call& call) {
  const PeerNode node(need_arguments(call, 1)[0]);
  const auto listener = listen_at(call.text("--at", "127.0.0.1:0"));
  say("listening at {}", need(or_text(listener.local_address(), "no address")).text());
  auto session = node.await(listener);
  if (!session) return fail(reason(session.error()));
  say_authenticated(*session);
  const auto frame = session->receive_frame(Deadline(std::chrono::seconds(5)));
  if (!frame) return fail(reason(frame.error()));
  say("the peer says: {}", text_of(frame->payload));
  const auto answered = session->send_control(frame->type, frame->id, frame->payload);
  if (!answered) return fail(reason(answered.error()));
  return {};
}

Result<> dial(const Call& call) {
  const auto words = need_arguments(call, 2);
  const PeerNode node(words[0]);
  const auto address = system::SocketAddress::parse(words[1]);
  if (!address) give_up("no address: " + words[1]);
  auto session = node.dial(*address);
  if (!session) return fail(reason(session.error()));
  say_authenticated(*session);
  const std::string greeting = call.text("--say", "good day");
  const auto sent = session->send_control(ControlHeader::APPLICATION, 1, bytes_of(greeting));
  if (!sent) return fail(reason(sent.error()));
  const auto answer = session->receive_frame(Deadline(std::chrono::seconds(5)));
  if (!answer) return fail(reason(answer.error()));
  if (text_of(answer->payload) != greeting) return fail("the answer is another one");
  say("the peer has heard it");
  return {};
}

const Subcommand INIT{"peer init", "Makes the keys of a node in a folder, once", init, {}, "DIR"};
const Subcommand PIN{
    "peer pin", "Makes a node trust another one", pin, {}, "DIR DESCRIPTOR-OF-THE-OTHER"};
const Subcommand LISTEN{
    "peer listen",
    "Waits for the pinned peer and rejects all others",
    listen,
    {{"--at", "ADDRESS", "where to listen (default: a free port of 127.0.0.1)"}},
    "DIR"};
const Subcommand DIAL{"peer dial",
                      "Connects to the pinned peer and says something",
                      dial,
                      {{"--say", "TEXT", "the text to send (default \"good day\")"}},
                      "DIR ADDRESS"};

}  // namespace

PeerNode::PeerNode(const std::string& directory)
    : directory_(directory),
      authenticator_(must(NativeTlsAuthenticator::create(std::make_shared<const NativeIdentity>(
                              must(NativeIdentity::load(directory, network()), directory))),
                          directory)) {}

ExpectedPeer PeerNode::pinned() const {
  std::optional<ExpectedPeer> found;
  for (const auto& entry : fs::directory_iterator(directory_)) {
    if (!entry.path().string().ends_with(".pin.descriptor")) continue;
    if (found) give_up(directory_ + " has several pins; the laboratory wants one");
    const auto peer = read_descriptor(entry.path());
    const auto pin = must(PeerPin::load(directory_, peer.fingerprint(), network()), directory_);
    found = ExpectedPeer::from_pinned_descriptor(network(), peer, pin);
  }
  if (!found) give_up(directory_ + " has pinned nobody; see korvane-lab peer pin --help");
  return *found;
}

ChannelResult<Session> PeerNode::dial(const system::SocketAddress& address) const {
  const AdmissionContext admission(pinned(), Direction::outbound, std::chrono::steady_clock::now());
  auto socket =
      KORVANE_TRY(map_error(system::connect_tcp(address, admission.deadline()), io_error));
  return establish_socket(std::move(socket), authenticator_, admission, 1,
                          Budget(std::uint64_t{1} << 30));
}

ChannelResult<Session> PeerNode::await(const system::Listener& listener) const {
  const auto expected = pinned();
  const Deadline patience{std::chrono::minutes(1)};
  for (;;) {
    auto socket = KORVANE_TRY(map_error(listener.accept(patience), io_error));
    auto session =
        establish_socket(std::move(socket), authenticator_,
                         {expected, Direction::inbound, std::chrono::steady_clock::now()}, 1,
                         Budget(std::uint64_t{1} << 30));
    if (session) return session;
    say("turned a peer away: {}", reason(session.error()));
  }
}

system::Listener listen_at(const std::string& address) {
  const auto parsed = system::SocketAddress::parse(address);
  if (!parsed) give_up("no address: " + address);
  auto listener = system::Listener::bind_tcp(*parsed);
  if (!listener) give_up(address + ": " + listener.error().text);
  return *std::move(listener);
}

void say_authenticated(const Session& session) {
  const auto& channel = session.channel();
  say("authenticated");
  say("peer   {}", to_hex(session.peer_fingerprint()));
  say("group  {}", channel.negotiated().group);
  say("suite  {}", channel.negotiated().suite);
  say("wire   {} bytes", channel.received().bytes + channel.sent().bytes);
}

}  // namespace korvane::lab
