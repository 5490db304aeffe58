#include "platform/processes.hpp"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <unistd.h>

namespace platform {
namespace {

TEST(PortOwner, IsWhoeverGetsWhatIsSentToThisComputer) {
    const auto line = [](const std::string& address, const std::string& state, int user) {
        return "   0: " + address + " 00000000:0000 " + state + " 00000000:00000000 00:00000000 00000000 " +
               std::to_string(user) + "        0 4242 1\n";
    };
    const std::string head = "  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid\n";
    const std::string everywhere = line("00000000:1EA3", "0A", 1), elsewhere = line("0200007F:1EA3", "0A", 2),
                      here = line("0100007F:1EA3", "0A", 3), connection = line("0100007F:1EA3", "01", 4),
                      other_port = line("0100007F:1EA4", "0A", 5), zeros(24, '0');
    const std::string here6 = line(zeros + "01000000:1EA3", "0A", 6),
                      everywhere6 = line(zeros + "00000000:1EA3", "0A", 7),
                      mapped = line("0000000000000000FFFF00000100007F:1EA3", "0A", 8);
    const struct {
        std::string table, table6;
        std::optional<uint32_t> owner;
    } cases[] = {
        {elsewhere + connection + other_port, "", std::nullopt},
        {everywhere + here, everywhere6, 3},
        {everywhere, mapped, 1},
        {elsewhere, here6 + everywhere6 + mapped, 8},
        {"", here6 + everywhere6, 7},
        {"", here6, 6},
    };
    for (const auto& [table, table6, owner] : cases)
        EXPECT_EQ(port_owner(7843, head + table, head + table6), owner) << table << table6;
}

TEST(PortOwner, IsKnownAsLongAsSomebodyListens) {
    for (const char* address : {"127.0.0.1", "::1"}) {
        addrinfo wanted{};
        wanted.ai_socktype = SOCK_STREAM;
        addrinfo* place = nullptr;
        ASSERT_EQ(::getaddrinfo(address, "0", &wanted, &place), 0);
        Descriptor socket(::socket(place->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
        const bool is_bound = ::bind(socket.get(), place->ai_addr, place->ai_addrlen) == 0;
        if (!is_bound && place->ai_family == AF_INET6) continue;  // not every computer has it
        ASSERT_TRUE(is_bound && ::getsockname(socket.get(), place->ai_addr, &place->ai_addrlen) == 0);
        const uint16_t port = ntohs(reinterpret_cast<sockaddr_in*>(place->ai_addr)->sin_port);  // also that of IPv6
        ::freeaddrinfo(place);

        EXPECT_EQ(port_owner(port), std::nullopt) << address;
        ASSERT_EQ(::listen(socket.get(), 1), 0);
        EXPECT_EQ(port_owner(port), ::geteuid()) << address;
        socket = {};
        EXPECT_EQ(port_owner(port), std::nullopt) << address;
    }
}

}  // namespace
}  // namespace platform
