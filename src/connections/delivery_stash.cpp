#include "connections/delivery_stash.hpp"

#include <algorithm>

#include "common/digest.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"

namespace connections {
namespace {

using common::fail, common::Json, common::Result;
using Text = std::optional<std::string>;

constexpr uint64_t longest_age = 24 * 60 * 60;

common::Failure unknown(const common::Error& error) { return fail("delivery_unknown: " + error.text, error.kind); }

Result<Delivery> read_delivery(const std::filesystem::path& file) {
    TRY(const std::string text, platform::read_file(file));
    auto json = common::parse_json(text);
    auto delivery = json ? common::decode<Delivery>(*json) : std::move(json).failure();
    if (!delivery) return fail("parse " + file.native() + ": " + delivery.error().text);
    return delivery;
}

}  // namespace

std::optional<std::string> without_blanks(const std::optional<std::string>& text) {
    const std::string_view rest = text ? common::trim(*text) : "";
    return rest.empty() ? std::nullopt : Text(rest);
}

std::optional<bool> DeliveryStash::stash_connect_delivery(const std::string& lane, const ConnectPurpose& purpose,
                                                          int http_status, const Json& body) {
    const Text account = without_blanks(purpose.account), line = body["env_line"].text_or("");
    if (!account || !without_blanks(line) || http_status != 200) return std::nullopt;
    const std::string* agent = body["agent_id"].as_text();
    Delivery delivery{.env_line = *line,
                      .agent_id = agent ? Text(*agent) : std::nullopt,
                      .account = *account,
                      .journey = without_blanks(purpose.journey),
                      .received_at = now(),
                      .id = common::random_token_16()};

    const std::scoped_lock lock(mutex_);
    if (const auto old = read_delivery(file(lane))) last_seq_ = std::max(last_seq_, old->seq);
    delivery.seq = ++last_seq_;
    const std::string text = common::write_json(common::encode(delivery));
    Result<> written;
    for (int tries = 0; tries < 3; ++tries) {
        written = platform::write_file_atomic(file(lane), text);
        if (written) break;
    }
    if (written) {
        in_memory_.erase(lane);
        common::log("connect: delivery stashed lane=" + lane);
    } else {
        common::log("connect: delivery stash failed, kept in memory for this run: " + written.error().text);
        in_memory_[lane] = std::move(delivery);
    }
    return static_cast<bool>(written);
}

Result<std::optional<Delivery>> DeliveryStash::load(const std::string& lane) {
    const auto is_old = [&](const Delivery& delivery) { return now() >= delivery.received_at + longest_age; };
    const auto kept = in_memory_.find(lane);
    std::optional<Delivery> newest;
    if (kept != in_memory_.end() && is_old(kept->second))
        in_memory_.erase(kept);
    else if (kept != in_memory_.end())
        newest = kept->second;

    auto written = read_delivery(file(lane));
    if (!written && written.error().kind != common::ErrorKind::not_found) return unknown(written.error());
    std::error_code ignored;
    if (written && is_old(*written))
        std::filesystem::remove(file(lane), ignored);
    else if (written && (!newest || written->seq >= newest->seq))
        newest = *std::move(written);
    return newest;
}

Result<std::map<std::string, Delivery>> DeliveryStash::load_all_of(const std::string& account) {
    std::vector<std::string> lanes;
    for (const auto& [lane, delivery] : in_memory_) lanes.push_back(lane);
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder(), error), end; !error && entry != end;
         entry.increment(error))
        if (entry->path().extension() == ".json") lanes.push_back(entry->path().stem());
    if (error && error != std::errc::no_such_file_or_directory)
        return unknown({"list " + folder().native() + ": " + platform::system_error_text(error.value())});

    std::map<std::string, Delivery> found;
    for (const std::string& lane : lanes) {
        TRY(auto delivery, load(lane));
        if (delivery && delivery->account == common::trim(account)) found[lane] = *std::move(delivery);
    }
    return found;
}

Result<ConnectLine> DeliveryStash::resolve_stashed_env_line(const std::string& lane, const ConnectPurpose& purpose,
                                                            const std::optional<common::Secret>& env_line,
                                                            const Text& agent_id) {
    const Text account = without_blanks(purpose.account);
    Result<std::optional<Delivery>> found = std::optional<Delivery>();
    if (account) {
        const std::scoped_lock lock(mutex_);
        found = load(lane);
    }
    const bool fits =
        found && *found && (*found)->account == account && (*found)->journey == without_blanks(purpose.journey);
    if (env_line && !common::trim(env_line->reveal()).empty())
        return ConnectLine{*env_line, agent_id, fits && (*found)->env_line == env_line->reveal() ? (*found)->id : ""};

    if (!found) return std::move(found).failure();
    if (!fits) return fail("no env_line, and no delivered credential is stashed for this account");
    const Delivery& delivery = **found;
    const Text agent = without_blanks(agent_id);
    if (agent && delivery.agent_id && agent != delivery.agent_id)
        return fail("delivery_agent_mismatch: the stashed delivery is for another agent");
    common::log("connect: write_connect_env resumes a stashed delivery lane=" + lane);
    return ConnectLine{common::Secret(delivery.env_line), delivery.agent_id ? delivery.agent_id : agent, delivery.id};
}

void DeliveryStash::commit_stashed_delivery(const std::string& lane, const std::string& delivery) {
    if (delivery.empty()) return;
    const std::scoped_lock lock(mutex_);
    const auto kept = in_memory_.find(lane);
    if (kept != in_memory_.end() && kept->second.id == delivery) in_memory_.erase(kept);
    const auto written = read_delivery(file(lane));
    std::error_code ignored;
    if (written && written->id == delivery) std::filesystem::remove(file(lane), ignored);
}

Result<bool> DeliveryStash::has_pending_delivery(const ConnectPurpose& purpose) {
    const Text account = without_blanks(purpose.account), journey = without_blanks(purpose.journey);
    if (!account) return false;
    const std::scoped_lock lock(mutex_);
    TRY(const auto found, load_all_of(*account));
    return std::ranges::any_of(found, [&](const auto& entry) { return !journey || entry.second.journey == journey; });
}

Result<uint32_t> DeliveryStash::discard_account_deliveries(const std::string& account) {
    const std::scoped_lock lock(mutex_);
    TRY(const auto found, load_all_of(account));
    for (const auto& [lane, delivery] : found) {
        in_memory_.erase(lane);
        std::error_code ignored;
        std::filesystem::remove(file(lane), ignored);
    }
    return static_cast<uint32_t>(found.size());
}

void DeliveryStash::forget() {
    const std::scoped_lock lock(mutex_);
    in_memory_.clear();
    std::error_code ignored;
    std::filesystem::remove_all(folder(), ignored);
}

}  // namespace connections
