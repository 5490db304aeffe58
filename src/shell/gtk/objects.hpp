#pragma once
// GTK's objects and signals in the terms of this program. For the GTK thread.

#include <glib-object.h>

#include <functional>
#include <memory>

namespace shell::gtk {

struct Unref {
    void operator()(gpointer object) const { g_object_unref(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Unref>;

template <class Returned, class... Parameters>
void connect_function(gpointer object, const char* signal, std::function<Returned(Parameters...)> handler,
                      GConnectFlags flags) {
    using Handler = std::function<Returned(Parameters...)>;
    const auto call = +[](Parameters... parameters, gpointer data) -> Returned {
        return (*static_cast<Handler*>(data))(parameters...);
    };
    const auto forget = +[](gpointer data, GClosure*) { delete static_cast<Handler*>(data); };
    g_signal_connect_data(object, signal, G_CALLBACK(call), new Handler(std::move(handler)), forget, flags);
}

// Calls the handler for as long as the object lives. It takes every parameter of the signal.
template <class Handler>
void connect(gpointer object, const char* signal, Handler handler, GConnectFlags flags = GConnectFlags(0)) {
    connect_function(object, signal, std::function(std::move(handler)), flags);
}

}  // namespace shell::gtk
