/*
 * Opens a server on this computer, sends the browser off and blocks the caller until a request is
 * judged to be the awaited one, or until the stop. Requests arrive on the server's threads and
 * meet the caller in a shared Place, whose mutex lets one be judged at a time. Its has_ended flag
 * is set once, by the judgement that ends the wait or by the caller after a stop, and nothing is
 * judged afterwards.
 */
#include "net/landing.hpp"

#include <algorithm>
#include <mutex>

#include "common/digest.hpp"
#include "common/url.hpp"
#include "common/wait.hpp"

namespace net {
namespace {

Parameters parameters_of(const Request& request) {
    Parameters parameters;
    const std::string_view target = request.target;
    // Without a "?" this is the target's size, so the query is empty: npos is cut to size - 1,
    // then 1 is added. In "/a?x=1" the mark is at 2 and the query starts at 3.
    const size_t query = std::min(target.find('?'), target.size() - 1) + 1;
    // The body comes second, so its value replaces one of the same name from the query.
    for (const std::string_view part : {target.substr(query), std::string_view(request.body)})
        for (common::FormField& field : common::parse_form(part))
            parameters.values.insert_or_assign(std::move(field.name), std::move(field.value));
    return parameters;
}

// A parameter that is missing compares as an empty string. With nothing expected, the path alone
// decides.
bool proves(const Request& request, const Parameters& parameters, const Landing& landing) {
    return request.path == landing.path && std::ranges::all_of(landing.expected, [&](const auto& parameter) {
               return common::is_same_secret(parameters.get(parameter.first), parameter.second);
           });
}

}  // namespace

Response html_page(std::string html, std::string status) {
    return {.status = std::move(status),
            .headers = {{"Content-Type", "text/html; charset=utf-8"}},
            .body = shared_text(std::move(html))};
}

Response not_found() { return html_page("not found", "404 Not Found"); }

std::string Parameters::get(const std::string& name) const {
    const auto found = values.find(name);
    return found == values.end() ? "" : found->second;
}

common::Result<> wait_for_browser(common::Clock& clock, const Landing& landing, std::stop_token stop) {
    // Shared with the handler, because the server can outlive this call once it is handed to
    // `keep`. For the same reason it holds a copy of the landing.
    struct Place {
        const Landing landing;
        std::mutex judging = {};
        bool has_ended = false;
        Response afterwards = not_found();
        common::Signal end = {};
    };
    const auto place = std::make_shared<Place>(landing);
    const auto answer = [place](const Request& request) {
        const std::scoped_lock lock(place->judging);
        const Parameters parameters = parameters_of(request);
        const bool is_proven = proves(request, parameters, place->landing);
        // Has to come before judge(), whose captures may refer to the caller's locals, which can
        // be gone by now.
        if (place->has_ended) return is_proven ? place->afterwards : not_found();
        Judgement judgement = place->landing.judge(request, is_proven ? &parameters : nullptr);
        place->has_ended = judgement.ends_wait;
        if (place->has_ended) place->end.notify();
        return std::move(judgement.answer);
    };
    constexpr size_t max_size = 16 * 1024;
    auto server = LoopbackServer::start(clock,
                                        {.name = "sign-in",
                                         .port = landing.port,
                                         .methods = {},
                                         .max_head = max_size,
                                         .max_body = max_size,
                                         .one_request = true},
                                        answer, stop);
    if (!server) return common::fail("could not bind listener: " + server.error().text, server.error().kind);
    // The port is the one really bound, as landing.port may be 0. The server listens already, so
    // the browser can't come too early.
    CHECK(landing.open((*server)->port()));
    place->end.wait(stop);

    std::unique_lock lock(place->judging);  // an answer that was being judged at the stop has counted
    // Setting the flag here too keeps a late request from being judged after a stop. The old value
    // tells whether the browser had come, and it counts even if the stop arrived meanwhile.
    const bool came_back = std::exchange(place->has_ended, true);
    std::optional<Landing::Afterwards> afterwards = landing.afterwards ? landing.afterwards() : std::nullopt;
    if (afterwards) place->afterwards = std::move(afterwards->answer);
    lock.unlock();
    // Runs without the lock, so that requests can be answered while the server changes hands.
    if (afterwards) afterwards->keep(*std::move(server));
    if (!came_back) return common::fail("the browser did not come back", common::ErrorKind::stopped);
    return {};
}

}  // namespace net
