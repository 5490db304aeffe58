#include "shell/gtk/scheme.hpp"

#include "shell/gtk/objects.hpp"

namespace shell::gtk {

void respond(WebKitURISchemeRequest* request, const Head& head, const std::string& body) {
    const auto size = static_cast<gssize>(body.size());
    const Owned<GInputStream> stream(
        g_memory_input_stream_new_from_data(g_memdup2(body.data(), body.size()), size, g_free));
    respond_with_stream(request, head, stream.get(), size);
}

void respond_with_stream(WebKitURISchemeRequest* request, const Head& head, GInputStream* body, int64_t size) {
    SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    for (const auto& [name, value] : head.headers) soup_message_headers_append(headers, name, value.c_str());
    const Owned<WebKitURISchemeResponse> response(webkit_uri_scheme_response_new(body, size));
    webkit_uri_scheme_response_set_status(response.get(), static_cast<unsigned>(head.status), nullptr);
    webkit_uri_scheme_response_set_content_type(response.get(), head.media_type.c_str());
    webkit_uri_scheme_response_set_http_headers(response.get(), headers);
    webkit_uri_scheme_request_finish_with_response(request, response.get());
}

std::string origin_of(const char* address) {
    if (!address) return "";
    WebKitSecurityOrigin* origin = webkit_security_origin_new_for_uri(address);
    g_autofree char* text = webkit_security_origin_to_string(origin);
    webkit_security_origin_unref(origin);
    return text ? text : "";
}

}  // namespace shell::gtk
