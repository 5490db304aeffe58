#include "connections/connect_sessions.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>

#include "common/digest.hpp"
#include "common/log.hpp"
#include "common/record.hpp"
#include "common/text.hpp"
#include "platform/files.hpp"

// Lists of a fixed length, each place with a type of its own.
template <class... Values>
struct common::Codec<std::tuple<Values...>> {
    static Result<std::tuple<Values...>> decode(const Json& json) {
        const Json::Array* array = json.as_array();
        if (!array || array->size() != sizeof...(Values))
            return wrong_type(json, "a list of " + std::to_string(sizeof...(Values)));
        std::tuple<Values...> values;
        Result<> outcome;
        auto item = array->begin();
        const auto read = [&]<class Value>(Value& value) {
            auto decoded = common::decode<Value>(*item++);
            if (decoded)
                value = *std::move(decoded);
            else
                outcome = std::move(decoded).failure();
        };
        std::apply([&](auto&... value) { (read(value), ...); }, values);
        if (!outcome) return std::move(outcome).failure();
        return values;
    }
    static Json encode(const std::tuple<Values...>& values) {
        Json::Array array;
        std::apply([&](const auto&... value) { (array.push_back(common::encode(value)), ...); }, values);
        return array;
    }
};

namespace connections {

using namespace std::chrono_literals;
using common::fail, common::Result;
using state::Stamp;

// The numbers are texts, for some readers of JSON would round them.
struct ConnectSessions::Document {
    using Text = std::string;
    std::vector<std::tuple<Text, Text>> ended = {};               // account, time
    Text evicted_floor;                                           // time
    std::vector<std::tuple<Text, Text, bool, Text>> epochs = {};  // account, session, whether it has ended, beginning
    std::vector<std::tuple<Text, Text, Text>> issued = {};        // operation, account, session
    std::vector<std::tuple<Text, Text>> issued_journeys = {};     // operation, journey
    bool sessions_seen = false;

    static constexpr auto members() {
        return common::members("EndedFile", common::required("ended", &Document::ended),
                               common::required("evicted_floor", &Document::evicted_floor),
                               common::member("epochs", &Document::epochs), common::member("issued", &Document::issued),
                               common::member("issued_journeys", &Document::issued_journeys),
                               common::member("sessions_seen", &Document::sessions_seen));
    }
};

namespace {

constexpr size_t most_entries = 64;

template <class Entries>
void drop_oldest(Entries& entries) {
    while (entries.size() > most_entries) entries.pop_front();
}

void remember(std::deque<std::string>& operations, const std::string& operation) {
    if (std::ranges::count(operations, operation) > 0) return;
    operations.push_back(operation);
    drop_oldest(operations);
}

bool contains(const std::deque<std::string>& operations, const std::string& operation) {
    return std::ranges::count(operations, operation) > 0;
}

// Accounts stand in no file in clear.
std::string digest_of(const std::string& account) { return common::sha256_hex(common::trim(account)); }

Stamp stamp_in(const std::string& text) { return common::parse_unsigned(text).value_or(0); }

common::Failure with_code(const char* code, const common::Error& error) {
    return fail(std::string(code) + ": " + error.text, error.kind);
}

common::Failure obsolete(const std::string& reason, const std::string& operation, common::ErrorKind kind = {}) {
    return fail("obsolete_operation: " + reason + ": connect operation " + (operation.empty() ? "-" : operation) +
                    " is no longer current; nothing was written",
                kind);
}

constexpr const char* session_required =
    "session_required: no live session for this account on this host; begin one and retry";

void log(const std::string& text) { common::log("connect: " + text); }

}  // namespace

std::filesystem::path ConnectSessions::file() const {
    return host_.folders.app_data_dir() / "channels/wayfarer/connect-ended.json";
}

// Only this program writes the file. After the first time it is read to see that nothing has happened to it, for a
// damaged one must not be written over.
Result<> ConnectSessions::load() {
    const auto read = [&]() -> Result<> {
        TRY(const auto text, platform::read_file_if_present(file()));
        if (!text) {
            if (!is_loaded_ && state::connect_sessions_seen(host_.folders))
                return fail(file().native() + " is missing after a session began here");
            is_loaded_ = true;
            return {};
        }
        auto json = common::parse_json(*text);
        auto document = json ? common::decode<Document>(*json) : std::move(json).failure();
        if (!document) return fail("parse " + file().native() + ": " + document.error().text);
        if (!std::exchange(is_loaded_, true)) take(*document);
        return {};
    };
    const auto outcome = read();
    is_readable_ = static_cast<bool>(outcome);
    if (!outcome) return with_code("session_unknown", outcome.error());
    return {};
}

void ConnectSessions::take(const Document& document) {
    const auto ended_meanwhile = std::exchange(ended_, {});  // while the file could not be read
    for (const auto& [account, at] : document.ended) ended_.emplace_back(account, stamp_in(at));
    std::ranges::stable_sort(ended_, {}, &std::pair<std::string, Stamp>::second);
    forgotten_end_ = std::max(forgotten_end_, stamp_in(document.evicted_floor));
    for (const auto& [account, name, has_ended, begun] : document.epochs) {
        sessions_[account] = {name, stamp_in(begun), has_ended};
        last_stamp_ = std::max(last_stamp_, stamp_in(begun));
    }
    for (const auto& [id, account, session] : document.issued) operations_.push_back({id, account, session, ""});
    for (const auto& [id, journey] : document.issued_journeys)
        for (Operation& operation : operations_)
            if (operation.id == id) operation.journey = journey;
    drop_oldest(operations_);
    has_seen_sessions_ |= document.sessions_seen;
    if (!ended_.empty()) last_stamp_ = std::max(last_stamp_, ended_.back().second);
    last_stamp_ = std::max(last_stamp_, forgotten_end_);
    for (const auto& [account, at] : ended_meanwhile) note_end(account);
}

Result<> ConnectSessions::save() const {
    if (!is_readable_) return fail("session_unknown: the record on disk is unreadable; reset it before writing");
    Document document{.evicted_floor = std::to_string(forgotten_end_),
                      .sessions_seen = has_seen_sessions_ || !sessions_.empty()};
    for (const auto& [account, at] : ended_) document.ended.emplace_back(account, std::to_string(at));
    for (const auto& [account, session] : sessions_)
        document.epochs.emplace_back(account, session.name, session.has_ended, std::to_string(session.begun));
    for (const Operation& operation : operations_) {
        document.issued.emplace_back(operation.id, operation.account, operation.session);
        if (!operation.journey.empty()) document.issued_journeys.emplace_back(operation.id, operation.journey);
    }
    return platform::write_file_atomic(file(), common::write_json(common::encode(document)));
}

Stamp ConnectSessions::next_stamp() {
    const auto now = std::chrono::duration_cast<std::chrono::nanoseconds>(host_.clock.time().time_since_epoch());
    return last_stamp_ = std::max(static_cast<Stamp>(std::max<int64_t>(now.count(), 0)), last_stamp_ + 1);
}

const ConnectSessions::Session* ConnectSessions::live_session(const std::string& account) const {
    const auto session = sessions_.find(account);
    return session != sessions_.end() && !session->second.has_ended && live_.contains(account) ? &session->second
                                                                                               : nullptr;
}

const ConnectSessions::Operation* ConnectSessions::find(const std::string& operation) const {
    const auto found = std::ranges::find(operations_, operation, &Operation::id);
    return found == operations_.end() ? nullptr : &*found;
}

bool ConnectSessions::is_older(const std::string& operation, const std::string& other) const {
    const auto one = std::ranges::find(operations_, operation, &Operation::id);
    const auto is_other = [&](const Operation& later) { return later.id == other; };
    return operation != other && std::find_if(one, operations_.end(), is_other) != operations_.end();
}

Stamp ConnectSessions::end_of(const std::string& account) const {
    const auto end = std::ranges::find(ended_, account, &std::pair<std::string, Stamp>::first);
    return end == ended_.end() ? 0 : end->second;
}

void ConnectSessions::note_end(const std::string& account) {
    std::erase_if(ended_, [&](const auto& end) { return end.first == account; });
    if (const auto session = sessions_.find(account); session != sessions_.end()) session->second.has_ended = true;
    live_.erase(account);
    ended_.emplace_back(account, next_stamp());
    for (; ended_.size() > most_entries; ended_.pop_front())
        forgotten_end_ = std::max(forgotten_end_, ended_.front().second);
}

Result<> ConnectSessions::begin(const std::string& account) {
    if (common::trim(account).empty()) return fail("connect_session_begin: no account");
    const std::string digest = digest_of(account);
    const std::scoped_lock lock(mutex_);
    CHECK(load());
    const auto old = sessions_.find(digest);
    if (old == sessions_.end() || old->second.has_ended) {
        const auto before = sessions_;
        sessions_[digest] = {common::random_token_16(), next_stamp()};
        if (const auto saved = save(); !saved) {
            sessions_ = before;
            return with_code("session_persist_failed", saved.error());
        }
    }
    if (const auto noted = state::note_connect_sessions_seen(host_.folders); !noted)
        return with_code("session_persist_failed", noted.error());
    live_.insert(digest);
    log("connect_session_begin");
    return {};
}

Result<> ConnectSessions::reset(const std::string& account) {
    if (common::trim(account).empty()) return fail("session_reset_failed: no account");
    const std::string digest = digest_of(account);
    const std::scoped_lock lock(mutex_);
    (void)load();  // as much as can be read, for the other accounts
    std::filesystem::path aside = file();
    aside += ".quarantined-" + std::to_string(next_stamp());
    std::error_code error;
    std::filesystem::rename(file(), aside, error);
    if (error && error != std::errc::no_such_file_or_directory)
        return fail("session_reset_failed: move " + file().native() +
                    " aside: " + platform::system_error_text(error.value()));

    for (const auto& [operation, owner] : waiting_)
        if (owner == common::trim(account)) withdraw(operation);
    std::erase_if(operations_, [&](const Operation& operation) { return operation.account == digest; });
    sessions_.erase(digest);
    note_end(digest);
    has_seen_sessions_ = is_loaded_ = is_readable_ = true;
    if (const auto saved = save(); !saved) return with_code("session_reset_failed", saved.error());
    log("connect_session_reset quarantined=" + aside.filename().native());
    return {};
}

Result<uint32_t> ConnectSessions::end(const std::string& account) {
    if (common::trim(account).empty()) return 0U;
    const std::scoped_lock lock(mutex_);
    // What is written from now on must know of the end, even when the disk does not.
    const auto loaded = load();
    std::vector<std::string> withdrawn;
    for (const auto& [operation, owner] : waiting_)
        if (owner == common::trim(account) && !contains(withdrawn_, operation)) withdrawn.push_back(operation);
    for (const std::string& operation : withdrawn) withdraw(operation);
    note_end(digest_of(account));
    Result<> saved = save();
    for (int tries = 1; tries < 3 && !saved; ++tries) saved = save();
    log(fmt::format("cancel_connect_ops_for_account withdrew={} ops=[{}]", withdrawn.size(),
                    common::join(withdrawn, ",")));
    if (!loaded) return fail(loaded.error());
    if (!saved) return with_code("end_persist_failed", saved.error());
    return static_cast<uint32_t>(withdrawn.size());
}

void ConnectSessions::forget() {
    const std::scoped_lock lock(mutex_);
    for (const auto& [operation, owner] : waiting_) withdraw(operation);
    sessions_.clear();
    operations_.clear();
    ended_.clear();
    live_.clear();
    forgotten_end_ = next_stamp();
    has_seen_sessions_ = false;
    is_loaded_ = is_readable_ = true;
    std::error_code ignored;
    std::filesystem::remove(file(), ignored);
}

Result<Stamp> ConnectSessions::ended_at(const std::string& account) {
    const std::scoped_lock lock(mutex_);
    CHECK(load());
    return end_of(digest_of(account));
}

Result<std::optional<std::string>> ConnectSessions::issue(const std::optional<std::string>& account,
                                                          const std::optional<std::string>& journey) {
    if (common::trim(account.value_or("")).empty()) return std::optional<std::string>();
    const std::string digest = digest_of(*account);
    const std::scoped_lock lock(mutex_);
    const auto issue = [&]() -> Result<std::string> {
        CHECK(load());
        const Session* session = live_session(digest);
        if (!session) return fail(session_required);
        const auto before = operations_;
        const std::string id = common::random_token_16();
        operations_.push_back({id, digest, session->name, std::string(common::trim(journey.value_or("")))});
        drop_oldest(operations_);
        if (const auto saved = save(); !saved) {
            operations_ = before;
            return with_code("session_persist_failed", saved.error());
        }
        return id;
    };
    auto id = issue();
    log(id ? "connect_start issued op=" + *id : "issue_for_start refused reason=" + id.error().text);
    if (!id) return std::move(id).failure();
    return std::optional(*id);
}

Result<std::string> ConnectSessions::resume(const std::string& account, const std::string& journey) {
    const std::string digest = digest_of(account);
    const std::scoped_lock lock(mutex_);
    CHECK(load());
    const Session* session = live_session(digest);
    if (!session) return fail(session_required);
    const std::string_view wanted = common::trim(journey);
    const auto newest = std::find_if(operations_.rbegin(), operations_.rend(), [&](const Operation& operation) {
        return operation.account == digest && !wanted.empty() && operation.journey == wanted;
    });
    if (newest == operations_.rend()) return obsolete("unknown_operation", "", common::ErrorKind::not_found);
    if (contains(committed_, newest->id)) return obsolete("already_committed", newest->id);
    if (newest->session != session->name) return obsolete("session_ended", newest->id);
    log("connect_resume op=" + newest->id);
    return newest->id;
}

bool ConnectSessions::cancel(const std::string& operation) {
    const std::string id(common::trim(operation));
    const std::scoped_lock lock(mutex_);
    const bool was_latest = !id.empty() && withdraw(id);
    log("cancel_connect_op op=" + id + " was_latest=" + (was_latest ? "true" : "false"));
    return was_latest;
}

bool ConnectSessions::withdraw(const std::string& operation) {
    remember(withdrawn_, operation);
    const bool is_written = contains(committed_, operation) || admitted_ == operation;
    bool was_latest = false;
    for (auto& [lane, claim] : claims_) {
        if (claim.operation != operation) continue;
        was_latest = true;
        if (!is_written) claim.operation.clear();
    }
    tell_waiting();
    return was_latest;
}

ConnectSessions::Turn ConnectSessions::claim(const std::string& lane, const std::string& operation,
                                             const std::string& account) {
    if (contains(committed_, operation)) return Turn::already_committed;
    if (contains(withdrawn_, operation)) return Turn::cancelled;
    Claim& claim = claims_[lane];
    if (claim.operation.empty()) {
        if (!claim.account.empty() && !account.empty() && claim.account != account) return Turn::superseded;
        claim.operation = operation;
    }
    if (claim.operation == operation) return Turn::now;
    return contains(committed_, claim.operation) ? Turn::superseded : Turn::wait;
}

void ConnectSessions::tell_waiting() {
    ++changes_;
    changed_.notify_all();
}

ConnectSessions::Attempt::~Attempt() {
    if (operation_.empty()) return;
    const std::scoped_lock lock(sessions_.mutex_);
    sessions_.waiting_.erase(operation_);
    if (sessions_.admitted_ == operation_) sessions_.admitted_.clear();
    // One that has written nothing holds up nobody: whoever waits for it may have his turn.
    if (!admission_ && !contains(sessions_.committed_, operation_))
        std::erase_if(sessions_.claims_, [&](const auto& claim) { return claim.second.operation == operation_; });
    sessions_.tell_waiting();
}

common::Failure ConnectSessions::Attempt::refuse(const std::string& reason, const std::string& when) {
    sessions_.waiting_.erase(operation_);
    log("write_connect_env refused " + when + "op=" + (operation_.empty() ? "-" : operation_) + " lane=" + lane_ +
        " reason=" + reason);
    return obsolete(reason, operation_,
                    reason == "already_committed" ? common::ErrorKind::already_exists : common::ErrorKind::other);
}

Result<> ConnectSessions::Attempt::arrive() {
    const std::scoped_lock lock(sessions_.mutex_);
    CHECK(sessions_.load());
    arrival_ = sessions_.next_stamp();
    if (operation_.empty()) {
        log("write_connect_env without an operation id (older web build); treated as current");
    } else if (!contains(sessions_.committed_, operation_) && !contains(sessions_.withdrawn_, operation_)) {
        Claim& claim = sessions_.claims_[lane_];
        if (!contains(sessions_.committed_, claim.operation) || !sessions_.is_older(operation_, claim.operation)) {
            claim = {operation_, account_};
            sessions_.waiting_[operation_] = account_;
        }
    }
    return {};
}

Result<state::Lanes::Guard> ConnectSessions::Attempt::take_turn(state::Lanes& lanes, std::stop_token stop) {
    const auto stopped = [] { return fail("the program is ending; nothing was written", common::ErrorKind::stopped); };
    std::optional<common::TimeLimit> limit;
    while (true) {
        auto guard = lanes.lock(stop);
        if (!guard) return stopped();
        std::unique_lock lock(sessions_.mutex_);
        switch (operation_.empty() ? Turn::now : sessions_.claim(lane_, operation_, account_)) {
            case Turn::now: return *std::move(guard);
            case Turn::already_committed: return refuse("already_committed");
            case Turn::cancelled: return refuse("cancelled");
            case Turn::superseded: return refuse("superseded");
            case Turn::wait: break;
        }
        guard.reset();
        if (!limit) limit.emplace(sessions_.host_.clock, 30s, stop);
        const auto has_changed = [&, before = sessions_.changes_] { return sessions_.changes_ != before; };
        if (sessions_.changed_.wait(lock, limit->token(), has_changed)) continue;
        if (!limit->passed()) return stopped();
        log("write_connect_env waited 30s for its replacement");
        return refuse("retry");
    }
}

Result<state::LaneBinding> ConnectSessions::Attempt::admit(const state::LaneState& state, const std::string& agent,
                                                           const std::string& journey, const std::string& caller) {
    const state::LaneBinding& record = state.record;
    const auto refuse = [&](const std::string& reason) { return this->refuse(reason, "at write "); };
    const std::scoped_lock lock(sessions_.mutex_);
    if (const auto loaded = sessions_.load(); !loaded) {
        log(loaded.error().text);
        return refuse("session_unknown");
    }
    const Stamp intent = state.intent ? state.intent->at : 0;
    sessions_.last_stamp_ = std::max({sessions_.last_stamp_, record.at, record.finished, intent});

    state::LaneBinding binding{.operation = operation_, .account = account_, .journey = journey, .agent = agent};
    if (const Operation* issued = sessions_.find(operation_)) {
        if (issued->account != digest_of(account_)) return refuse("unknown_operation");
        const auto session = sessions_.sessions_.find(issued->account);
        if (session == sessions_.sessions_.end() || session->second.name != issued->session ||
            session->second.has_ended)
            return refuse("session_ended");
        if (!sessions_.live_.contains(issued->account)) return refuse("session_required");
        if (issued->journey != journey) return refuse("journey_mismatch");
        binding.session = issued->session;
    } else if (sessions_.has_seen_sessions_ || !sessions_.sessions_.empty()) {
        return refuse("unknown_operation");
    }

    const bool is_repetition = !operation_.empty() && operation_ == record.operation;
    const bool is_replay = !journey.empty() && !account_.empty() && !agent.empty() && journey == record.journey &&
                           account_ == record.account && agent == state.agent;
    if (sessions_.is_older(operation_, record.operation)) return refuse("superseded");
    if (is_repetition || is_replay) return refuse("already_committed");

    const char* warning = nullptr;
    change_ = "committed";
    if (state.agent.empty()) {
        if (journey.empty()) warning = "first binding without journey";
    } else if (!account_.empty() && !record.account.empty() && account_ != record.account) {
        change_ = "account_switch";
        binding.replaced_other_account = true;
    } else if (!agent.empty() && agent != state.agent && !journey.empty()) {
        return refuse("lane_bound_to_other_agent");
    } else if (journey.empty()) {
        if (!agent.empty() && agent != state.agent) warning = "agent_changed";
        change_ = "rewrite";
        binding.replaced_other_account = record.replaced_other_account;
    }

    const Stamp ended = sessions_.end_of(digest_of(account_));
    const bool is_cancelled = (ended ? ended : sessions_.forgotten_end_) >= arrival_;
    if (!operation_.empty()) {
        const Turn turn = sessions_.claim(lane_, operation_, account_);
        if (turn == Turn::already_committed) return refuse("already_committed");
        if (turn == Turn::superseded || turn == Turn::wait) return refuse("superseded");
        if (turn == Turn::cancelled || is_cancelled) return refuse("cancelled");
        sessions_.admitted_ = operation_;
        sessions_.waiting_.erase(operation_);
        sessions_.tell_waiting();
    } else if (is_cancelled) {
        return refuse("cancelled");
    }
    if (warning)
        common::log(fmt::format("connect_op WARNING {} op={} lane={} {}", warning,
                                operation_.empty() ? "legacy" : operation_, lane_, caller));
    binding.at = admission_ = sessions_.next_stamp();
    return binding;
}

Stamp ConnectSessions::Attempt::stamp() {
    const std::scoped_lock lock(sessions_.mutex_);
    return sessions_.next_stamp();
}

void ConnectSessions::Attempt::finish() {
    const std::string operation = operation_.empty() ? "-" : operation_;
    const std::scoped_lock lock(sessions_.mutex_);
    if (!operation_.empty()) {
        remember(sessions_.committed_, operation_);
        common::log("connect_op " + change_ + " op=" + operation + " lane=" + lane_ +
                    (change_ == "committed" ? account_.empty() ? " account=absent" : " account=present" : ""));
    }
    if (sessions_.end_of(digest_of(account_)) > admission_)
        common::log("connect_op orphaned op=" + operation + " lane=" + lane_);
}

}  // namespace connections
