#include "state/gateway_lanes.hpp"

#include <algorithm>

#include "common/text.hpp"
#include "common/url.hpp"
#include "platform/files.hpp"
#include "state/active_homeserver.hpp"

namespace state {
namespace {

using Path = std::filesystem::path;

constexpr std::string_view quotes = "'\"";

std::string_view without_quotes(std::string_view value) {
    for (const char quote : quotes) {
        value.remove_prefix(std::min(value.find_first_not_of(quote), value.size()));
        value = value.substr(0, value.find_last_not_of(quote) + 1);
    }
    return value;
}

// Of an address with or without a scheme; empty when it has none.
std::string host_of(std::string_view address) {
    const size_t scheme = address.find("://");
    if (scheme != address.npos) address.remove_prefix(scheme + 3);
    const auto url = common::parse_url("http://" + std::string(address));
    return url ? url->host.value_or("") : "";
}

bool is_this_computer(std::string_view host, const std::string& loopback_domain) {
    if (host.ends_with('.')) host.remove_suffix(1);
    const auto is_in = [&](const std::string& domain) { return host == domain || host.ends_with("." + domain); };
    const bool is_ipv4 = host.find_first_not_of("0123456789.") == host.npos;
    return is_in("localhost") || is_in(loopback_domain) || host == "[::1]" || host.starts_with("[::ffff:7f") ||
           (is_ipv4 && (host == "0.0.0.0" || host.starts_with("127.")));
}

struct LaneHosts {
    std::vector<std::string> named;      // by the lane's name or its agent's
    std::vector<std::string> connected;  // where its messages come from
};

std::optional<LaneHosts> lane_hosts(const Addresses& addresses, const Path& channels, const std::string& lane) {
    LaneHosts hosts;
    std::string folder = "wayfarer";
    if (lane == "primary") {
        hosts.named = addresses.product_domains;
    } else {
        const auto lanes = lane_entries(platform::read_file(channels / folder / ".env").value_or(""));
        const auto found = lanes.find(lane);
        if (found == lanes.end()) return std::nullopt;
        folder = found->second;
        hosts.named = {host_of(folder)};
    }
    const std::string text = platform::read_file(channels / folder / ".env").value_or("");
    for (std::string_view line : common::lines(text)) {
        line = common::trim(line);
        const size_t equals = line.find('=');
        if (equals == line.npos) continue;
        const std::string_view key = line.substr(0, equals);
        std::string_view value = line.substr(equals + 1);
        if (!value.empty() && quotes.contains(value.front())) value.remove_prefix(1);
        value = value.substr(0, value.find_first_of(quotes));
        if (key == "WYF_REMOTE_TOKEN" || key == "REMOTE_TASK_URL")
            hosts.connected.push_back(host_of(value.substr(0, value.find('|'))));
        else if (key == "AGENT_MXID" && value.starts_with('@') && value.contains(':'))
            hosts.named.push_back(host_of(value.substr(value.find(':') + 1)));
    }
    return hosts;
}

}  // namespace

std::map<std::string, std::string> lane_entries(std::string_view text) {
    std::map<std::string, std::string> values;
    for (std::string_view line : common::lines(text)) {
        line = common::trim(line);
        if (line.starts_with("export ")) line.remove_prefix(7);
        const size_t equals = line.find('=');
        if (equals == line.npos || line.starts_with('#')) continue;
        values[std::string(common::trim(line.substr(0, equals)))] =
            without_quotes(common::trim(line.substr(equals + 1)));
    }

    std::map<std::string, std::string> folders;
    constexpr std::string_view token = "WYF_REMOTE_TOKEN_";
    for (const auto& [key, value] : values) {
        if (!key.starts_with(token)) continue;
        const std::string suffix = key.substr(token.size()), lane = common::lower_ascii(suffix);
        if (lane.empty() || lane.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_") != lane.npos) continue;
        const auto folder = values.find("REMOTE_TASK_CHANNEL_DIR_" + suffix);
        folders[lane] = folder != values.end() && !folder->second.empty() ? folder->second : lane + "-wayfarer";
    }
    return folders;
}

std::optional<std::string> resolve_active_lane(const Addresses& addresses, const platform::Folders& folders) {
    const Path channels = folders.app_data_dir() / "channels";
    const std::string text = platform::read_file(channels / "active-gateway-lane").value_or("");
    const std::string lane(common::trim(text));
    if (lane.empty() || lane == "all") return std::nullopt;
    const auto hosts = lane_hosts(addresses, channels, lane);
    if (!hosts || std::ranges::any_of(hosts->connected, [&](const std::string& host) {
            return is_this_computer(host, addresses.loopback_domain);
        }))
        return std::nullopt;

    const auto homeserver = read_active_homeserver(folders);
    if (!homeserver) return lane;
    const std::string host = host_of(*homeserver);
    const auto serves = [&](const std::vector<std::string>& list) { return std::ranges::count(list, host) > 0; };
    return !host.empty() && (serves(hosts->named) || serves(hosts->connected)) ? std::optional(lane) : std::nullopt;
}

}  // namespace state
