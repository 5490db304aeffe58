#include "cloud/landing_page.hpp"

#include "cloud/landing_page.html.hpp"
#include "common/text.hpp"
#include "net/landing.hpp"

namespace cloud {

net::Response page(std::string_view heading, std::string_view text, std::string status) {
    std::string html = common::replace_all(std::string(landing_page_html), "{heading}", heading);
    net::Response response = net::html_page(common::replace_all(std::move(html), "{text}", text), std::move(status));
    response.headers.push_back({"Cache-Control", "no-store"});
    return response;
}

}  // namespace cloud
