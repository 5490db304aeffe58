#include "state/homeserver_base.hpp"

#include "common/log.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "platform/files.hpp"

namespace state {
namespace {

std::filesystem::path file_in(const platform::Folders& folders) {
    return folders.app_data_dir() / "channels/active-homeserver-base";
}

struct Record {
    std::string domain;
    std::string base;
};
std::optional<Record> read_homeserver_base(const std::filesystem::path& file) {
    const std::string text = platform::read_file(file).value_or("");
    const auto lines = common::lines(std::string_view(text));
    if (lines.size() < 2) return std::nullopt;
    return Record{std::string(common::trim(lines[0])), std::string(common::trim(lines[1]))};
}

}  // namespace

bool is_loopback_host(std::string_view host) {
    return host == "localhost" || host.ends_with(".localhost") || host == "[::1]" ||
           (host.starts_with("127.") && host.find_first_not_of("0123456789.") == host.npos);
}

std::optional<std::string> validate_homeserver_base(std::string_view domain, std::string_view base) {
    const auto url = common::parse_url(common::trim(base));
    if (!url || !url->host || url->host->empty()) return std::nullopt;
    const bool is_loopback = is_loopback_host(*url->host);
    if (url->scheme != "https" && !(url->scheme == "http" && is_loopback)) return std::nullopt;
    if (!url->username.empty() || !url->password.empty() || url->query || url->fragment) return std::nullopt;
    const std::string owner = common::lower_ascii(common::trim(domain));
    if (!is_loopback && url->host != owner && !url->host->ends_with("." + owner)) return std::nullopt;
    const std::string text = url->text();
    return text.substr(0, text.find_last_not_of('/') + 1);
}

std::string chat_base_url(const platform::Folders& folders, const std::string& domain) {
    const auto record = read_homeserver_base(file_in(folders));
    if (record && record->domain == domain)
        if (auto base = validate_homeserver_base(domain, record->base)) return *std::move(base);
    return domain.starts_with("dev.") ? "https://dev-chat." + domain.substr(4) : "https://chat." + domain;
}

void record_homeserver_base(const platform::Folders& folders, const std::string& domain,
                            const std::optional<std::string>& base) {
    const std::filesystem::path file = file_in(folders);
    if (const auto valid = base ? validate_homeserver_base(domain, *base) : std::nullopt) {
        // A line break in the domain would put another address in the second line.
        if (domain.find_first_of("\r\n") != domain.npos) return;
        if (const auto written = platform::write_file_atomic(file, domain + "\n" + *valid + "\n"); !written)
            common::log("note_active_homeserver: cannot record the homeserver's base URL: " + written.error().text);
        return;
    }
    const auto record = read_homeserver_base(file);
    std::error_code ignored;
    if (record && record->domain != domain) std::filesystem::remove(file, ignored);
}

}  // namespace state
