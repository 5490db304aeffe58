#pragma once
// The program's end of bridge.js: it takes the requests that pages send to the scheme "ipc" and turns them into calls.
// Any frame can send one, strangers' too. WebKit names the frame's origin in each, and no page can change that.
// Lives on the GTK thread; only a call's answer and its channels are used elsewhere.

#include <webkit2/webkit2.h>

#include <map>

#include "shell/gtk/dropped_files.hpp"
#include "shell/gtk/gtk_thread.hpp"
#include "shell/gtk/objects.hpp"
#include "shell/gtk/page_stream.hpp"

namespace shell::gtk {

class Bridge {
public:
    struct Handlers {
        std::function<std::string(WebKitWebView* page)> find_label;
        std::function<void(Call)> on_call;
        std::function<bool(WebKitWebView* page, const std::string& url)> may_show;
        std::function<void(WebKitWebView* page, const std::string& text)> say;  // to a screen reader
    };
    Bridge(std::shared_ptr<GtkThread> thread, WebKitWebContext* context, DroppedFiles& dropped_files,
           Handlers handlers);
    ~Bridge();

    static void add_script(WebKitUserContentManager* scripts);

private:
    void take(WebKitURISchemeRequest* request);
    void serve_page(WebKitURISchemeRequest* request, const std::string& what, const std::string& page);
    void start_call(WebKitURISchemeRequest* request, std::string name, const std::string& page);
    void start_stream(WebKitURISchemeRequest* request, const std::string& page);
    std::shared_ptr<PageStream> find_stream(const std::string& page) const;

    const std::shared_ptr<GtkThread> thread_;
    DroppedFiles& dropped_files_;
    const Handlers handlers_;
    std::map<uint64_t, Owned<WebKitURISchemeRequest>> unanswered_;
    uint64_t next_id_ = 0;
    std::map<std::string, std::shared_ptr<PageStream>> streams_;  // by the number that the page has given it
};

}  // namespace shell::gtk
