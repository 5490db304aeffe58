#pragma once
// Answers to what pages request from the program's own URI schemes. For the GTK thread.

#include <webkit2/webkit2.h>

#include <string>
#include <utility>
#include <vector>

namespace shell::gtk {

struct Head {
    int status = 200;
    std::string media_type = "text/plain";
    std::vector<std::pair<const char*, std::string>> headers = {};
};

void respond(WebKitURISchemeRequest* request, const Head& head, const std::string& body = {});
// The body goes on as long as the stream does.
void respond_with_stream(WebKitURISchemeRequest* request, const Head& head, GInputStream* body, int64_t size = -1);

// "http://localhost:44548", as WebKit names it in requests; empty when there is none.
std::string origin_of(const char* address);

}  // namespace shell::gtk
