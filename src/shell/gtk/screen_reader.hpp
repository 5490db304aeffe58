#pragma once
// Says what a page tells by itself, in its live regions: WebKitGTK hands none of them on to a screen reader. As long as
// none runs, the pages send nothing. For the GTK thread.

#include <webkit2/webkit2.h>

#include <functional>
#include <string>

#include "shell/gtk/objects.hpp"

namespace shell::gtk {

class ScreenReader {
public:
    // To be made before the first page. `on_change` is called whenever one has come or gone, also when one runs
    // already.
    explicit ScreenReader(std::function<void()> on_change);
    ~ScreenReader();

    bool runs() const;
    void tell(WebKitWebView* page) const;  // whether one runs; also those that this view will show later

private:
    // A page tells nobody of its controls unless somebody wants to know when its process begins. That is us, for
    // whoever comes later.
    const Owned<GDBusConnection> wish_;
    const std::function<void()> on_change_;
    const Owned<GCancellable> ended_{g_cancellable_new()};
    Owned<GDBusProxy> status_;
    WebKitUserScript* const script_;
};

GtkWidget* add_speaker(GtkBox* frame);  // takes no room there
void say(GtkWidget* speaker, const std::string& text);

}  // namespace shell::gtk
