/*
 * Obtains, keeps and gives back the credentials with which the rooms' own agents sign in. mint
 * claims one from the cloud and puts it in the engine's vault, where the other calls look it up by
 * room; resume goes through all the room-host entries instead. The signal host is not called
 * directly: bind, resume, produce and teardown leave request files in the engine's workspace and
 * don't wait for them to be carried out. mint and resume also publish the owner's profile. A room
 * needs a credential in the vault before bind, produce or schedule can succeed.
 */
#include "chat/room_hosts.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "chat/room_host_names.hpp"
#include "common/log.hpp"
#include "common/text.hpp"
#include "engine/engine.hpp"
#include "net/json_api.hpp"
#include "platform/files.hpp"

namespace chat {
namespace {

using common::fail, common::Json, common::Result, common::Secret;

void log(const std::string& text) { common::log("signal-host: " + text); }

// A value without text gives an empty string, so callers have one case to test for missing fields.
std::string trimmed(const Json& value) { return common::text_in(value).value_or(""); }

bool is_success(int status) { return status >= 200 && status <= 299; }

// The identity that the cloud has lent the room, as the vault keeps it.
Result<Json> read_claim(const std::string& key, const std::string& room_id, const std::string& label,
                        const Json& body) {
    // Checked before anything is stored, so that an incomplete answer can't replace a complete
    // credential in the vault.
    for (const char* name : {"agent_id", "user_access_token", "user_device_id"})
        if (body[name].text_or("").empty())
            return fail(
                fmt::format("claim-agent returned 200 without {} — is the backend pinned before "
                            "purpose=room-host?",
                            name));
    std::string user_id = trimmed(body["agent_id"]);
    if (user_id.empty()) return fail("claim-agent returned an empty agent_id");
    // A bare id is completed with the server's name: "bot7" and "example.org" give
    // "@bot7:example.org". An id that starts with @ is taken as it is.
    if (!user_id.starts_with('@')) {
        const std::string server = trimmed(body["server_name"]);
        if (server.empty())
            return fail("claim-agent returned agent_id without server_name — cannot derive the host mxid");
        user_id = "@" + user_id + ":" + server;
    }
    Json::Object value{{"key", key},
                       {"label", label},
                       {"room_id", room_id},
                       {"user_id", user_id},
                       {"access_token", body["user_access_token"]},
                       {"device_id", body["user_device_id"]},
                       {"agent_id", body["agent_id"]}};
    // The optional fields are left out when empty, so a reader of the entry finds either a value
    // or no field.
    if (!body["bearer"].text_or("").empty()) value.set("relay_bearer", body["bearer"]);
    if (!body["homeserver_url"].text_or("").empty()) value.set("homeserver_url", body["homeserver_url"]);
    return Json(std::move(value));
}

// The status becomes a word for the caller: 201 is "minted", 429 alone is "retryable", and a 500
// is "failed".
std::string classify_claim(int status) {
    if (is_success(status)) return "minted";
    return status == 402 ? "ceiling" : status == 409 ? "conflict" : status == 429 ? "retryable" : "failed";
}

// With its port; empty when it is no user's id.
std::string server_of(const std::string& user_id) {
    // The first colon ends the local part, so "@a:example.org:8448" gives "example.org:8448". The
    // test for more than 1 refuses "@:example.org", whose local part is empty.
    const size_t colon = user_id.find(':');
    return user_id.starts_with('@') && colon != user_id.npos && colon > 1 ? user_id.substr(colon + 1) : "";
}

// Why the signal host must not, or need not, take the credential up again.
std::optional<std::string> reason_to_skip(const std::string& owner, const std::optional<std::string>& key,
                                          const Json& value, const Json& bound_agents) {
    // The tests go from the entry's name to its contents. A name that gives no key is refused
    // before the record is looked at, and callers may use the key whenever no reason comes back.
    if (!key) return "poisoned-key";
    const std::string room = trimmed(value["room_id"]), user = trimmed(value["user_id"]),
                      device = trimmed(value["device_id"]);
    // The record has to agree with the name it is stored under: the same key, ending in the suffix
    // of the room that it records. Both user ids must also name a server, since the next test
    // compares these.
    const auto suffix = room_key_suffix(room);
    if (trimmed(value["key"]) != *key || !suffix || !key->ends_with(*suffix) || server_of(user).empty() ||
        server_of(owner).empty())
        return "vault-malformed";
    if (!common::equals_ignoring_ascii_case(server_of(user), server_of(owner))) return "other-homeserver";
    if (device.empty() || trimmed(value["access_token"]).empty()) return "vault-malformed";
    const Json* bound = nullptr;  // of several with one key the last
    if (const Json::Array* agents = bound_agents.as_array())
        for (const Json& agent : *agents)
            if (agent["owner"] == Json(owner) && trimmed(agent["key"]) == *key) bound = &agent;
    // Room, user and device all have to agree. After a new mint with another device the key is the
    // same but the binding is out of date, so the credential is taken up again.
    if (bound && trimmed((*bound)["room_id"]) == room && trimmed((*bound)["user_id"]) == user &&
        trimmed((*bound)["device_id"]) == device)
        return "already-bound";
    return std::nullopt;
}

Json or_null(const std::optional<std::string>& text) { return text ? Json(*text) : Json(); }

}  // namespace

// An entry that is absent and one that doesn't parse as JSON both come back as null; only a
// failure of the vault is an error. A caller that must tell the first two apart asks the vault
// again, as bind does.
Result<Json> RoomHosts::read(const std::string& vault_name, std::stop_token stop) {
    TRY(const std::optional<Secret> value, engine_.vault.get(vault_name, std::move(stop)));
    return value ? common::parse_json(value->reveal()).value_or({}) : Json();
}

// Six characters of a room's id are in the name, and whoever runs a server chooses its ids: another room's is no match.
Result<std::vector<RoomHosts::Credential>> RoomHosts::find(const std::string& room_id, std::stop_token stop) {
    TRY(std::vector<std::string> all_names, engine_.vault.names(stop));
    TRY(const std::vector<std::string> names, room_host_names(std::move(all_names), room_id));
    std::vector<Credential> found;
    for (const std::string& name : names) {
        // A failed read is kept in the credential instead of ending the search, so one unreadable
        // entry doesn't hide the others. Whoever needs the contents has to check the value first.
        Result<Json> value = read(name, stop);
        const std::string room = value ? trimmed((*value)["room_id"]) : "";  // it may be this room's
        // An entry that names no room, or can't be read, stays in the list, because its name alone
        // fits this room. The list keeps the sorted order of the names, so the first element is
        // the same from call to call while the entries don't change.
        if (room.empty() || room == trimmed(room_id))
            found.push_back({name, key_of_vault_name(name), std::move(value)});
    }
    return found;
}

// Promises a key but not a readable record: the credential's value may still be an error or null.
// produce and schedule need only the key, while bind checks the value itself. When several entries
// fit, the first by name counts, even if its name is damaged and a later one is not.
Result<RoomHosts::Credential> RoomHosts::find_held(const std::string& room_id, std::stop_token stop) {
    TRY(const std::vector<Credential> found, find(room_id, std::move(stop)));
    if (found.empty())
        return fail("this Mac holds no room-host credential for " + room_id + " — signal_host_mint runs first");
    if (!found[0].key) return fail("vault key " + found[0].vault_name + " is not a Dedira Ravo credential");
    return found[0];
}

// The vault name decides the form. With it the file is "req-" and the key, and the text carries a
// vault_key; without it the file begins with "produce-req-". Thus "rebind" and "teardown" for one
// key share a path and the later request takes the place of the earlier, while a produce request
// has a path of its own.
Result<std::filesystem::path> RoomHosts::request(const std::string& kind, const std::string& key,
                                                 const std::string& room_id, const std::string& vault_name) {
    const auto workspace = engine_.workspace.resolve_workspace_cached();
    if (!workspace) return fail("could not resolve the engine workspace — is the engine running?");
    Json::Object text{{"v", 1}, {"kind", kind}, {"key", key}, {"room_id", room_id}};
    if (!vault_name.empty()) text.set("vault_key", vault_name);
    const std::filesystem::path path =
        *workspace / "state/control/signal-host" / ((vault_name.empty() ? "produce-req-" : "req-") + key + ".json");
    CHECK(platform::write_file_atomic(path, common::write_json(text)));
    return path;
}

RoomHosts::Answer RoomHosts::mint(const std::string& base, const std::string& token, const std::string& room,
                                  const std::string& room_name, const std::optional<std::string>& wanted_label,
                                  std::stop_token stop) {
    // Taken before the first wait, since publish and invalidate below need the moment at which
    // this call began, not the one at which the cloud answered.
    const OwnerProfile::Moment begin = owner_.now();
    const std::string room_id = trimmed(room);
    TRY(const std::string key, room_host_key(room_name, room_id));
    std::string label = trimmed(wanted_label.value_or(""));
    // The label goes to the cloud and into the stored record, because teardown releases the claim
    // by it. Its own fallback is also the key.
    if (label.empty()) label = key;
    const std::string vault_name = vault_name_of(key);
    // Two rooms of the same name whose ids begin alike get the same key, and storing would
    // overwrite the other room's credential. This is checked before the cloud is asked, so that no
    // claim is made in vain. An entry of the same room, or one that names no room, doesn't stop
    // the mint and is replaced.
    TRY(const Json before, read(vault_name, stop));
    if (const std::string other = trimmed(before["room_id"]); !other.empty() && other != room_id)
        return fail("the agent of another room has the same name, " + key + ": rename one of the rooms first");

    TRY(const cloud::ConnectHttpResult answer,
        cloud_.connect_post(
            base, "api/claim-agent", Secret(token),
            Json::Object{{"purpose", "room-host"}, {"room_id", room_id}, {"label", label}, {"auto_spawn", true}},
            "claim-agent", stop));
    Json::Object result{{"http_status", answer.http_status},
                        {"outcome", classify_claim(answer.http_status)},
                        {"key", key},
                        {"label", label},
                        {"room_id", room_id}};
    if (const std::string* error = answer.body["error"].as_text()) result.set("error", *error);
    // A refusal by the cloud is a regular result with its status and outcome, not an error, and
    // the vault stays as it was.
    if (!is_success(answer.http_status)) return Json(std::move(result));

    TRY(const Json value, read_claim(key, room_id, label, answer.body));
    // Stored before the profile is published. If storing fails the call ends with an error, though
    // the cloud has already granted the claim.
    CHECK(engine_.vault.set(vault_name, Secret(common::write_json(value)), stop));
    log(fmt::format("minted key={} label={} host={}", key, label, value["user_id"].text_or("")));
    const std::string homeserver = value["homeserver_url"].text_or("");
    const Result<std::string> owner = homeserver.empty() ? fail("claim-agent returned no homeserver_url")
                                                         : owner_.publish(homeserver, Secret(token), begin, stop);
    // The mint still counts as done without a profile, since the credential is already in the
    // vault. An older profile is invalidated so that it isn't taken for the current owner's.
    if (!owner) {
        log("owner-profile not written; invalidating any stale profile (daemon stays gated): " + owner.error().text);
        owner_.invalidate(begin);
    }
    result.set("host_mxid", value["user_id"]);
    return Json(std::move(result));
}

RoomHosts::Answer RoomHosts::resume(const std::string& base, const std::string& token, std::stop_token stop) {
    const OwnerProfile::Moment begin = owner_.now();
    TRY(std::vector<std::string> names, engine_.vault.names(stop));
    std::erase_if(names, [](const std::string& name) { return !is_room_host_name(name); });
    // With nothing to resume the call ends before the base is examined or the owner's profile
    // touched.
    if (names.empty())
        return Json(Json::Object{{"outcome", "nothing-held"}, {"resumed", Json::Array()}, {"skipped", Json::Array()}});
    std::string homeserver = trimmed(base);
    // Removes all slashes at the end. For a base of slashes only, find_last_not_of gives npos,
    // npos + 1 is 0, and the whole text goes, which the next test catches.
    homeserver.erase(homeserver.find_last_not_of('/') + 1);
    if (homeserver.empty()) return fail("signal_host_resume: empty base");
    // Unlike in mint, a failure here ends the call: the owner's id that publish returns is needed
    // below to judge each credential.
    const auto owner = owner_.publish(homeserver, Secret(token), begin, stop);
    if (!owner) {
        log("resume: owner-profile not written; invalidating any stale profile (daemon stays gated): " +
            owner.error().text);
        owner_.invalidate(begin);
        return fail("signal_host_resume: owner profile not written: " + owner.error().text, owner.error().kind);
    }

    const auto workspace = engine_.workspace.resolve_workspace_cached();
    if (!workspace) return fail("could not resolve the engine workspace — is the engine running?");
    // Read once for all names, so each credential is compared with the same state of the bindings.
    const Json bound = platform::read_json(*workspace / "state/signal-host/matrixrtc-agents.json");
    Json::Array resumed, skipped;
    for (const std::string& name : names) {
        const auto secret = engine_.vault.get(name, stop);
        const Json value = secret && *secret ? common::parse_json((*secret)->reveal()).value_or({}) : Json();
        const auto key = key_of_vault_name(name);
        // The value is null both after a failed read and for an absent entry, so these two cases
        // are sorted out before the contents are judged.
        const std::optional<std::string> reason = !secret    ? "vault-read-failed"
                                                  : !*secret ? "vault-absent"
                                                             : reason_to_skip(*owner, key, value, bound);
        if (reason) {
            // A skipped entry is reported by its vault name, because it may have no valid key; a
            // resumed one by its key.
            skipped.push_back(Json::Object{{"key", name}, {"reason", *reason}});
            continue;
        }
        // The key is present here, since its absence would have been a reason to skip. A request
        // that can't be written ends the whole call, while files written for earlier names stay;
        // calling again writes the same paths.
        CHECK(request("rebind", *key, trimmed(value["room_id"]), name));
        resumed.push_back(*key);
    }
    log(fmt::format("resume owner={} resumed={} skipped={}", *owner, common::write_json(resumed), skipped.size()));
    return Json(Json::Object{{"outcome", "resumed"},
                             {"owner_mxid", *owner},
                             {"resumed", std::move(resumed)},
                             {"skipped", std::move(skipped)}});
}

// Gives up the cloud's claim by the room's id, without looking into the vault. So it needs no
// credential on this computer, and one that is held stays there; teardown is what removes it.
RoomHosts::Answer RoomHosts::release(const std::string& base, const std::string& token, const std::string& room,
                                     std::stop_token stop) {
    const std::string room_id = trimmed(room);
    // Only the check matters here: a malformed room id fails before it becomes part of a request.
    CHECK(room_key_suffix(room_id));
    TRY(const cloud::ConnectHttpResult answer,
        cloud_.connect_delete(base, "api/room-hosts/" + common::percent_encode_component(room_id), Secret(token),
                              "room-host-release", std::move(stop)));
    const int status = answer.http_status;
    Json::Object result{{"room_id", room_id}, {"http_status", status}, {"outcome", "released"}};
    if (is_success(status)) return Json(std::move(result));
    const bool has_no_route = status == 404 || status == 405;
    const bool is_refused = status == 400 || status == 401 || status == 403;
    // What the same request would meet again is final. For example 403 gives "failed" with
    // retryable false, while 409 or 500 gives "retry" with true. A success has returned above
    // without the fields retryable and error.
    const bool is_final = has_no_route || is_refused;
    result.set("outcome", is_final ? "failed" : "retry");
    result.set("retryable", !is_final);
    result.set("error", has_no_route ? "the backend has no owner room-host release route (pin predates #822)"
                        : is_refused ? "the room-host release was refused (bad auth or not this owner's claim)"
                                     : "the room-host claim could not be released; retry");
    return Json(std::move(result));
}

// The step's report; one with an error ends the teardown.
Result<Json::Object> RoomHosts::remove_schedule(const std::string& key, std::stop_token stop) {
    const std::string dashboard = "http://127.0.0.1:" + std::to_string(engine_.addresses.dashboard_port);
    net::JsonApi api(engine_.host, dashboard, {}, std::chrono::seconds(15),
                     {.headers = {{"User-Agent", "wayfarer-desktop-signal-host/1"}, {"Origin", dashboard}}});
    const auto answer = api.remove("/api/schedules/signal-room-" + key, std::move(stop));
    // Without an answer there is no step to report, so this becomes an error of the whole
    // teardown, before anything else has been removed.
    if (!answer) return fail("dashboard unreachable at " + dashboard + ": " + answer.error().text, answer.error().kind);
    // A missing schedule counts as done; otherwise a teardown repeated after a later step had
    // failed could never pass this one.
    const bool is_absent = answer->status == 404;
    const bool is_done = answer->ok() || is_absent;
    Json::Object step{{"step", "cron_delete"},
                      {"outcome", is_absent ? "already_absent"
                                  : is_done ? "deleted"
                                            : "failed"},
                      {"http_status", answer->status}};
    if (!is_done) {
        log(fmt::format("cron-delete http={} body={}", answer->status, common::first_characters(answer->body, 200)));
        // The field "error" is the sign by which teardown knows that it has to stop.
        step.set("error", "cron delete returned http=" + std::to_string(answer->status));
    }
    return step;
}

// First what runs here, last what the vault keeps: whatever fails, a later call finds the room again.
RoomHosts::Answer RoomHosts::teardown(const std::string& base, const std::string& token, const std::string& room,
                                      std::stop_token stop) {
    const std::string room_id = trimmed(room);
    TRY(const std::vector<Credential> found, find(room_id, stop));
    // An empty search is a success, so calling again after a finished teardown gives "torn_down"
    // once more.
    if (found.empty())
        return Json(Json::Object{{"room_id", room_id},
                                 {"outcome", "torn_down"},
                                 {"retryable", false},
                                 {"steps", Json::Array{Json::Object{{"step", "already_absent"},
                                                                    {"outcome", "no_credential_on_this_mac"}}}}});
    // One call deals with the first matching entry only. Further ones stay in the vault and are
    // found by the next call.
    const auto& [vault_name, known_key, credential] = found[0];
    if (!known_key) return fail("vault key " + vault_name + " is not a Dedira Ravo credential — refusing teardown");
    // A credential that can't be read ends the call here, before the schedule, the roster or the
    // claim is touched.
    TRY(const Json value, credential);
    const std::string key = *known_key;
    // The cloud knows the claim by the label given at the mint. A record without one, or one that
    // didn't parse, falls back to the key, which is also the label that mint chooses by default.
    const std::string label = trimmed(value["label"]).empty() ? key : value["label"].text_or("");
    Json::Array steps;
    // The detail is the name of one extra field and about is its value, as in "http_status" with
    // 200. An empty detail adds no field.
    const auto add_step = [&](const char* step, const char* outcome, const std::string& detail = "",
                              const Json& about = {}) {
        Json::Object report{{"step", step}, {"outcome", outcome}};
        if (!detail.empty()) report.set(detail, about);
        steps.push_back(std::move(report));
    };
    // Closes the report with the steps made so far, so the caller sees how far an unfinished
    // teardown came. Only the outcome "retry" is marked retryable.
    const auto end = [&](const char* outcome) -> Answer {
        return Json(Json::Object{{"room_id", room_id},
                                 {"key", key},
                                 {"label", label},
                                 {"outcome", outcome},
                                 {"retryable", std::string_view(outcome) == "retry"},
                                 {"steps", steps}});
    };

    TRY(Json::Object schedule, remove_schedule(key, stop));
    // Has to be read before the next line moves the report away.
    const bool is_scheduled = schedule.find("error");
    steps.push_back(std::move(schedule));
    if (is_scheduled) return end("retry");

    // The request is only left for the signal host, so the step says "requested" and the teardown
    // goes on without knowing whether the roster has changed.
    const auto requested = request("teardown", key, room_id, vault_name);
    if (!requested) {
        add_step("roster_remove", "failed", "error", requested.error().text);
        return end("retry");
    }
    add_step("roster_remove", "requested", "request_path", requested->native());

    // A cloud that can't be reached returns an error from here without the list of steps. The
    // vault still holds the credential, so a later call starts over, and the steps above can be
    // repeated.
    TRY(const cloud::ConnectHttpResult claim,
        cloud_.connect_delete(base, "api/claim-agent/" + common::percent_encode_component(label), Secret(token),
                              "claim-agent-delete", stop));
    const int status = claim.http_status;
    constexpr int final_refusals[] = {400, 401, 403, 404, 405};
    // A 404 gives the step "terminal" and the outcome "failed"; a 500 gives "retry" for both. In
    // either case the return below comes before the vault's entry is removed, so the label isn't
    // lost.
    const bool is_final = std::ranges::find(final_refusals, status) != std::end(final_refusals);
    add_step("claim_release", is_success(status) ? "released" : is_final ? "terminal" : "retry", "http_status", status);
    if (!is_success(status)) {
        // The last step is the claim_release that was just added, so the cloud's own text joins
        // that report.
        if (const std::string* error = claim.body["error"].as_text()) steps.back().as_object()->set("error", *error);
        return end(is_final ? "failed" : "retry");
    }

    // Comes last because this entry is how find recognises the room. Once it is gone, a later call
    // reports that there is nothing to tear down.
    if (const auto removed = engine_.vault.remove(vault_name, stop); !removed) {
        add_step("vault_delete", "failed", "error", removed.error().text);
        return end("retry");
    }
    add_step("vault_delete", "deleted");
    log(fmt::format("teardown key={} label={} released", key, label));
    return end("torn_down");
}

// Changes nothing. The key comes from the first entry alone, so held is false when that name is
// damaged, although vault_keys still lists it. Entries that couldn't be read are listed too, as
// find keeps them.
RoomHosts::Answer RoomHosts::status(const std::string& room_id, std::stop_token stop) {
    TRY(const std::vector<Credential> found, find(room_id, std::move(stop)));
    const std::optional<std::string> key = found.empty() ? std::nullopt : found[0].key;
    Json::Array names;
    for (const Credential& credential : found) names.push_back(credential.vault_name);
    return Json(Json::Object{{"room_id", trimmed(room_id)},
                             {"held", key.has_value()},
                             {"key", or_null(key)},
                             {"cron_name", key ? Json("signal-room-" + *key) : Json()},
                             {"vault_keys", std::move(names)}});
}

RoomHosts::Answer RoomHosts::bind(const std::string& room, const std::string& host_id, std::stop_token stop) {
    const std::string room_id = trimmed(room);
    TRY(const Credential held, find_held(room_id, stop));
    TRY(const Json value, held.value);
    // Null may mean that the entry has gone or that it isn't JSON, so a second look at the vault
    // picks the right message. A damaged entry passes this block and fails at the missing user_id
    // below.
    if (value.is_null()) {
        TRY(const auto kept, engine_.vault.get(held.vault_name, stop));
        if (!kept) return fail(held.vault_name + " is listed but holds nothing — the credential is gone; re-mint");
    }
    const std::string* user_id = value["user_id"].as_text();
    if (!user_id) return fail(held.vault_name + " does not record a host user_id");
    // The room's settings and this computer have to name the same agent. Otherwise the signal host
    // would be asked to bind a credential that the room doesn't expect.
    if (trimmed(*user_id) != trimmed(host_id))
        return fail(fmt::format("roomtype.host names {}, but this Mac's credential for {} is {} — bind refused",
                                host_id, room_id, *user_id));
    // The same kind of request that resume writes, here for one room and without the checks of
    // owner and device.
    TRY(const std::filesystem::path path, request("rebind", *held.key, room_id, held.vault_name));
    log(fmt::format("bind key={} host={} rebind-request={}", *held.key, *user_id, path.native()));
    return Json(Json::Object{{"outcome", "bound"},
                             {"key", *held.key},
                             {"room_id", room_id},
                             {"host_mxid", *user_id},
                             {"roster", "requested"},
                             {"request_path", path.native()}});
}

RoomHosts::Answer RoomHosts::produce(const std::string& room, std::stop_token stop) {
    const std::string room_id = trimmed(room);
    TRY(const Credential held, find_held(room_id, std::move(stop)));
    // Without a vault name the file is a "produce-req-" one, which leaves a waiting rebind or
    // teardown for the same key in place.
    TRY(const std::filesystem::path path, request("produce", *held.key, room_id));
    log(fmt::format("produce requested key={} req={}", *held.key, path.native()));
    return Json(Json::Object{
        {"outcome", "requested"}, {"key", *held.key}, {"room_id", room_id}, {"request_path", path.native()}});
}

// Sets up nothing: it checks that a credential is held and reports the name under which the
// schedule runs, the same that remove_schedule deletes.
RoomHosts::Answer RoomHosts::schedule(const std::string& room, std::stop_token stop) {
    const std::string room_id = trimmed(room);
    TRY(const Credential held, find_held(room_id, std::move(stop)));
    return Json(Json::Object{{"outcome", "supervisor-owned"},
                             {"key", *held.key},
                             {"room_id", room_id},
                             {"cron_name", "signal-room-" + *held.key}});
}

// The names stand in the order of each method's parameters, so a change to one list needs the same
// change in the other. The stop token has no name here.
void RoomHosts::add_commands(commands::Table& table) {
    table.add("signal_host_mint", {"base", "accessToken", "roomId", "roomName", "label"}, this, &RoomHosts::mint);
    table.add("signal_host_resume", {"base", "accessToken"}, this, &RoomHosts::resume);
    table.add("signal_host_release", {"base", "accessToken", "roomId"}, this, &RoomHosts::release);
    table.add("signal_host_bind", {"roomId", "hostMxid"}, this, &RoomHosts::bind);
    table.add("signal_room_teardown", {"base", "accessToken", "roomId"}, this, &RoomHosts::teardown);
    table.add("signal_room_status", {"roomId"}, this, &RoomHosts::status);
    table.add("signal_room_produce", {"roomId"}, this, &RoomHosts::produce);
    // The engine keeps the schedule itself.
    table.add("signal_room_schedule", {"roomId", "cron", "shellTimeoutS"},
              [this](const std::string& room_id, const std::string&, std::optional<uint64_t>, std::stop_token stop) {
                  return schedule(room_id, std::move(stop));
              });
}

}  // namespace chat
