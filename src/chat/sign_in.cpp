#include "chat/sign_in.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>

#include "cloud/landing_page.hpp"
#include "common/bug.hpp"
#include "common/digest.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "common/url.hpp"
#include "engine/engine.hpp"
#include "net/landing.hpp"
#include "net/open_browser.hpp"
#include "state/homeserver_base.hpp"

namespace chat {
namespace {

using namespace std::chrono_literals;
using common::fail, common::Json, common::Result;

const std::string label = "matrix-sso";
constexpr auto longest_wait = 900s;

void log(const std::string& text) { common::log(label + ": " + text); }

std::string_view trim_name(std::string_view name) {
    name = common::trim(name);
    name.remove_prefix(std::min(name.find_first_not_of('/'), name.size()));
    return name.substr(0, name.find_last_not_of('/') + 1);
}

bool is_plain(std::string_view text) { return common::percent_encode_component(text) == text; }

bool is_valid_server_name(std::string_view text) {
    const size_t colon = text.find(':');
    const std::string_view host = text.substr(0, colon);
    const std::string_view port = colon == text.npos ? "0" : text.substr(colon + 1);
    if (port.empty() || port.find_first_not_of("0123456789") != port.npos) return false;
    return host == "localhost" || (host.contains('.') && !host.starts_with('.') && !host.ends_with('.') &&
                                   is_plain(host) && host.find_first_of("_~") == host.npos);
}

// A token must not leave this computer in the clear.
bool sso_base_allowed(const std::string& base, std::string_view server_name) {
    if (base.starts_with("https://")) return true;
    const auto url = common::parse_url(base);
    return server_name.empty() && base.starts_with("http://") && url && url->username.empty() &&
           url->password.empty() && state::is_loopback_host(*url->host);
}

// As it came, without taking a plus for a blank: it may be part of a token.
std::string parameter(std::string_view target, std::string_view name) {
    std::string value;
    for (const std::string_view part :
         common::split(target.substr(std::min(target.find('?'), target.size() - 1) + 1), '&'))
        if (part.starts_with(name) && part.substr(name.size()).starts_with('=') && part.size() > name.size() + 1)
            value = common::percent_decode(part.substr(name.size() + 1));
    return value;
}

net::Response expired_page() {
    return cloud::page("This sign-in link expired",
                       "Return to the Tessel app and choose Retry — you can close this tab.", "200 OK");
}

}  // namespace

struct SignIn::Attempt {
    const std::string key;
    std::stop_source end = {};
    std::atomic<bool> came_through_link = false;  // why it ended
    std::optional<std::string> url = {};
    std::optional<Result<std::string>> outcome = {};
};

// What leads to the server and back.
struct SignIn::Way {
    std::string host;  // for the log
    std::string base;
    std::string provider;
    std::string server_name;
    std::string state = common::random_token_16();
    std::string challenge = common::random_token_16();
    uint64_t epoch = 0;

    Result<std::string> url(uint16_t port) const {
        const std::string back = common::percent_encode_component(
            fmt::format("http://127.0.0.1:{}/matrix-sso-callback?state={}", port, state));
        const std::string server(trim_name(server_name));
        if (server_name.empty())
            return fmt::format("{}/_matrix/client/v3/login/sso/redirect/{}?redirectUrl={}&action=login",
                               base.substr(0, base.find_last_not_of('/') + 1), provider, back);
        if (!is_valid_server_name(server)) return fail("invalid homeserver name");
        return fmt::format(
            "https://{0}/login/{0}/?ssoRedirectUrl={1}&cloudChallenge={2}&cloudPort={3}&cloudHandoff=code", server,
            back, challenge, port);
    }
};

struct SignIn::Return {
    std::string login_token;
    std::string cloud_code;
    std::optional<cloud::CloudSessionGrant> grant;  // the cloud's session itself
};

Result<std::string> SignIn::matrix_sso_login(const std::string& base, const std::string& provider,
                                             const std::optional<std::string>& server, std::stop_token stop) {
    const std::string server_name(common::trim(server.value_or("")));
    const std::string key =
        base.substr(0, base.find_last_not_of('/') + 1) + "\n" + provider + "\n" + std::string(trim_name(server_name));
    const std::string host = common::parse_url(base).value_or({}).authority();
    std::unique_lock lock(mutex_);
    if (const Handle waiting = waiting_; waiting && waiting->key == key) {
        log("login start joined the pending sign-in host=" + host);
        if (waiting->url) engine_.events.emit("matrix-sso://login-url", Json::Object{{"url", *waiting->url}}, "main");
        if (!changed_.wait(lock, stop, [&] { return waiting->outcome.has_value(); }))
            return fail("the sign-in in progress ended without a result", common::ErrorKind::stopped);
        return *waiting->outcome;
    }
    if (waiting_) waiting_->end.request_stop();
    const Handle attempt = waiting_ = std::make_shared<Attempt>(key);
    lock.unlock();

    Result<std::string> outcome = fail("login task failed: it crashed");
    common::guarded([&] { outcome = lead(attempt, {host, base, provider, server_name}, stop); });
    lock.lock();
    if (waiting_ == attempt) waiting_.reset();
    attempt->outcome = outcome;
    changed_.notify_all();
    return outcome;
}

Result<std::string> SignIn::lead(const Handle& attempt, Way way, std::stop_token stop) {
    if (!sso_base_allowed(way.base, way.server_name)) return fail("homeserver base URL must be https");
    if (way.provider.empty() || !is_plain(way.provider)) return fail("invalid idp id");
    const auto named = way.server_name.empty() ? std::nullopt : std::optional(way.server_name);
    TRY(const cloud::Session::Start start, session_.note_cloud_environment(named, stop));
    way.epoch = start.epoch;
    if (named) {
        const std::scoped_lock lock(mutex_);
        handoff_ = {attempt, way.challenge, way.epoch, engine_.host.clock.now()};
    }

    const common::Instant opened = engine_.host.clock.now();
    const auto back = wait_for_return(attempt, way, stop);
    const auto waited = std::chrono::duration_cast<std::chrono::milliseconds>(engine_.host.clock.now() - opened);
    if (!back) {
        log(fmt::format("login failed host={} after={}ms: {}", way.host, waited.count(), back.error().text));
        if (back.error().kind == common::ErrorKind::stopped) end_handoff(way.challenge, false);
        return fail(back.error());
    }
    log(fmt::format("login token received host={} after={}ms cloud_handoff={}", way.host, waited.count(),
                    back->grant                ? "yes"
                    : back->cloud_code.empty() ? "no"
                                               : "code"));
    sign_in_to_cloud(way, *back, stop);
    return back->login_token;
}

Result<SignIn::Return> SignIn::wait_for_return(const Handle& attempt, const Way& way, std::stop_token stop) {
    const std::stop_callback quit(stop, [&] { attempt->end.request_stop(); });
    const common::TimeLimit limit(engine_.host.clock, longest_wait, attempt->end.get_token());
    const auto place = std::make_shared<std::stop_source>();
    Return back;

    const auto judge = [&](const net::Request& request, const net::Parameters* proven) -> net::Judgement {
        if (limit.token().stop_requested()) return {expired_page()};
        const bool is_post = request.method == "POST" || request.method == "OPTIONS";
        if (!way.server_name.empty() && is_post && request.path == cloud::handoff_path) {
            auto handoff =
                cloud::take_handoff(request, way.challenge, "https://" + std::string(trim_name(way.server_name)));
            if (handoff.grant) back.grant = std::move(handoff.grant);
            return {std::move(handoff.answer)};
        }
        if (proven) back.login_token = parameter(request.target, "loginToken");
        if (back.login_token.empty()) return {net::not_found()};
        const std::string code = proven->get("cloudCode");
        if (!way.server_name.empty() && cloud::is_valid_link_code(code)) back.cloud_code = code;
        return {
            cloud::page("Signed in", "You can return to the app and close this tab<script>close()</script>", "200 OK"),
            true};
    };
    const auto afterwards = [&]() -> std::optional<net::Landing::Afterwards> {
        if (attempt->came_through_link) return std::nullopt;
        const auto already = [] {
            return cloud::page(
                "The app is already signed in.",
                "To use a different account, sign out in the app and sign out of the cloud service's web "
                "site in this browser. Then sign in again from the app.",
                "200 OK");
        };
        return net::Landing::Afterwards{back.login_token.empty() ? expired_page() : already(),
                                        [=, this](auto server) { keep_place(std::move(server), place); }};
    };
    {
        constexpr size_t max_places = 4;
        const std::scoped_lock lock(mutex_);
        places_.push_back(place);
        if (places_.size() > max_places) places_.front()->request_stop(), places_.pop_front();
    }
    const auto waited = net::wait_for_browser(engine_.host.clock,
                                              {.path = "/matrix-sso-callback",
                                               .expected = {{"state", way.state}},
                                               .open = [&](uint16_t port) { return open_browser(*attempt, way, port); },
                                               .judge = judge,
                                               .afterwards = afterwards},
                                              limit.token());
    if (waited) return back;
    if (waited.error().kind != common::ErrorKind::stopped) return fail(waited.error());
    if (attempt->came_through_link) return fail("sign-in completed through a browser link");
    if (limit.passed()) return fail("sign-in timed out — no login token arrived", common::ErrorKind::timed_out);
    return fail("sign-in cancelled", common::ErrorKind::stopped);
}

// Without a browser the person can still open the address himself.
Result<> SignIn::open_browser(Attempt& attempt, const Way& way, uint16_t port) {
    TRY(const std::string url, way.url(port));
    log(fmt::format("login start host={} idp={} via={} callback_port={}", way.host, way.provider,
                    way.server_name.empty() ? "synapse-direct" : "web-client:" + way.server_name, port));
    {
        const std::scoped_lock lock(mutex_);
        attempt.url = url;
    }
    engine_.events.emit("matrix-sso://login-url", Json::Object{{"url", url}}, "main");
    const auto opened = net::wait_browser_open(engine_.host, engine_.tasks, url, 10s, attempt.end.get_token());
    if (!opened && opened.error().kind != common::ErrorKind::stopped) {
        log("could not open the browser: " + opened.error().text);
        engine_.events.emit("matrix-sso://open-failed", Json::Object{{"message", opened.error().text}}, "main");
    }
    return {};
}

// Whoever loads the page again still gets an answer for a while.
void SignIn::keep_place(std::shared_ptr<net::LoopbackServer> server, const std::shared_ptr<std::stop_source>& end) {
    engine_.tasks.run("signed-in page", [this, server, end](std::stop_token stop) {
        const std::stop_callback quit(stop, [&] { end->request_stop(); });
        engine_.host.clock.sleep(longest_wait, end->get_token());
    });
}

// Whatever comes of it, the chat is signed in.
void SignIn::sign_in_to_cloud(const Way& way, const Return& back, std::stop_token stop) {
    auto grant = back.grant;
    if (!grant && back.cloud_code.empty()) return;
    const auto report = [&](const std::string& text, const std::string& reason) {
        log(fmt::format("{} host={}{}", text, way.host, reason.empty() ? "" : ": " + reason));
    };
    if (!grant) {
        const std::string failure = "hand-off code NOT redeemed";
        if (session_.cloud_session_epoch() != way.epoch)
            return report(failure, "a cloud logout ran during the sign-in");
        auto redeemed =
            cloud_.redeem_handoff_code(session_.effective_cloud_base_url(), back.cloud_code, way.challenge, stop);
        if (!redeemed) return report(failure, redeemed.error().text);
        grant = *std::move(redeemed);
    }
    const auto stored = cloud_.cloud_login_complete(*grant, label, way.epoch, stop);
    if (!stored) return report("cloud session from this hop NOT stored", stored.error().text);
    report("cloud session stored in the same hop", "");
    end_handoff(way.challenge, true);
}

void SignIn::end_handoff(const std::string& challenge, bool is_done) {
    const std::scoped_lock lock(mutex_);
    if (!handoff_ || handoff_->challenge != challenge) return;
    if (is_done) {
        handoff_->attempt->came_through_link = true;
        handoff_->attempt->end.request_stop();
    }
    handoff_.reset();
}

std::optional<SignIn::Handoff> SignIn::claim_handoff() {
    const std::scoped_lock lock(mutex_);
    if (handoff_ &&
        (engine_.host.clock.now() - handoff_->since >= longest_wait || handoff_->attempt->end.stop_requested()))
        handoff_.reset();
    if (!handoff_ || std::exchange(handoff_->is_claimed, true)) return std::nullopt;
    return handoff_;
}

bool SignIn::redeem_cloud_code(const std::string& code, std::stop_token stop) {
    const std::string base = session_.effective_cloud_base_url();
    const auto refuse = [](const std::string& reason) {
        log(reason);
        return false;
    };
    if (code.empty()) return false;
    if (!cloud::is_valid_link_code(code)) return refuse("link cloud code refused: malformed");
    const auto handoff = claim_handoff();
    if (!handoff)
        return refuse("link cloud code refused: no sign-in is waiting for one, or a code is already at the cloud");
    const auto is_signed_out = [&] { return session_.cloud_session_epoch() != handoff->epoch; };
    const auto drop = [&](const std::string& reason) {
        end_handoff(handoff->challenge, false);
        return refuse(reason);
    };
    const auto release = [&](const std::string& reason) {  // another code may come
        const std::scoped_lock lock(mutex_);
        if (handoff_ && handoff_->challenge == handoff->challenge) handoff_->is_claimed = false;
        return refuse(reason);
    };
    if (is_signed_out()) return drop("link cloud code refused: a cloud logout ran since the sign-in began");
    const auto grant = cloud_.redeem_handoff_code(base, code, handoff->challenge, stop);
    if (!grant) return release("link cloud code NOT redeemed: " + grant.error().text);
    if (is_signed_out()) return drop("link cloud code redeemed but dropped: a cloud logout ran meanwhile");
    if (handoff->attempt->end.stop_requested())
        return drop("link cloud code redeemed but dropped: the sign-in was cancelled");
    const auto stored = cloud_.cloud_login_complete(*grant, label, handoff->epoch, stop);
    if (!stored) return release("cloud session from a browser link NOT stored: " + stored.error().text);
    log("cloud session stored from a browser link");
    end_handoff(handoff->challenge, true);
    return true;
}

bool SignIn::cancel() {
    const std::scoped_lock lock(mutex_);
    if (!waiting_) return false;
    std::exchange(waiting_, nullptr)->end.request_stop();
    return true;
}

void SignIn::add_commands(commands::Table& table) {
    table.add("matrix_sso_login", {"homeserverBaseUrl", "idpId", "serverName"}, this, &SignIn::matrix_sso_login);
    table.add("matrix_sso_redeem_cloud_code", {"code"}, this, &SignIn::redeem_cloud_code);
    table.add("matrix_sso_cancel", {}, [this] {
        if (cancel()) log("login cancelled");
    });
}

}  // namespace chat
