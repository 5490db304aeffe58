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
    const size_t query = std::min(target.find('?'), target.size() - 1) + 1;
    for (const std::string_view part : {target.substr(query), std::string_view(request.body)})
        for (common::FormField& field : common::parse_form(part))
            parameters.values.insert_or_assign(std::move(field.name), std::move(field.value));
    return parameters;
}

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
    std::mutex judging;
    bool has_ended = false;
    common::Signal end;
    const auto answer = [&](const Request& request) {
        const std::scoped_lock lock(judging);
        if (has_ended) return not_found();
        const Parameters parameters = parameters_of(request);
        Judgement judgement = landing.judge(request, proves(request, parameters, landing) ? &parameters : nullptr);
        has_ended = judgement.ends_wait;
        if (has_ended) end.notify();
        return std::move(judgement.answer);
    };
    {
        constexpr size_t max_size = 16 * 1024;
        const auto server = LoopbackServer::start(
            clock, {.name = "sign-in", .port = landing.port, .methods = {}, .max_head = max_size, .max_body = max_size},
            answer, stop);
        if (!server) return common::fail("could not bind listener: " + server.error().text, server.error().kind);
        CHECK(landing.open((*server)->port()));
        end.wait(stop);
    }  // an answer that was being judged at the stop has counted
    if (!has_ended) return common::fail("the browser did not come back", common::ErrorKind::stopped);
    return {};
}

}  // namespace net
