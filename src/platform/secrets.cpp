#include "platform/secrets.hpp"

#include <gio/gio.h>

#include <functional>
#include <memory>
#include <vector>

#include "common/text.hpp"
#include "platform/documents.hpp"

namespace platform {
namespace {

using common::ErrorKind, common::Json, common::Result, common::Secret;

constexpr const char* service_name = "org.freedesktop.secrets";
constexpr const char* service_path = "/org/freedesktop/secrets";
constexpr const char* service_interface = "org.freedesktop.Secret.Service";

template <class T>
struct Unref {
    void operator()(T* object) const { g_object_unref(object); }
};
template <class T>
using Owned = std::unique_ptr<T, Unref<T>>;
using Variant = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;

common::Failure locked() { return common::fail("the desktop's store of passwords is locked", ErrorKind::locked); }
common::Failure stopped() {
    return common::fail("stopped while waiting for the desktop's store of passwords", ErrorKind::stopped);
}

// Of kind not_found when there is no store.
common::Failure take_error(GError* error) {
    const std::unique_ptr<GError, decltype(&g_error_free)> owner(error, g_error_free);
    const std::unique_ptr<char, decltype(&g_free)> name(g_dbus_error_get_remote_error(error), g_free);
    const auto is = [&](GQuark domain, int code) { return g_error_matches(error, domain, code); };
    if (name && std::string_view(name.get()) == "org.freedesktop.Secret.Error.IsLocked") return locked();
    if (is(G_IO_ERROR, G_IO_ERROR_CANCELLED)) return stopped();
    if (is(G_IO_ERROR, G_IO_ERROR_TIMED_OUT) || is(G_DBUS_ERROR, G_DBUS_ERROR_NO_REPLY))
        return common::fail("the desktop's store of passwords does not answer", ErrorKind::timed_out);
    const bool is_missing =
        is(G_DBUS_ERROR, G_DBUS_ERROR_SERVICE_UNKNOWN) || is(G_DBUS_ERROR, G_DBUS_ERROR_NAME_HAS_NO_OWNER);
    return common::fail("the desktop's store of passwords failed: " + std::string(error->message),
                        is_missing ? ErrorKind::not_found : ErrorKind::other);
}

std::string path_in(const Variant& answer, size_t place) {
    const Variant path(g_variant_get_child_value(answer.get(), place), g_variant_unref);
    return g_variant_get_string(path.get(), nullptr);
}

GVariant* attributes_of(const std::string& target) {
    return g_variant_new_parsed("{'target': %s, 'xdg:schema': 'tessel.wyf.app'}", target.c_str());
}

using Locked = Secrets::Locked;

// The store of the desktop, as the Secret Service interface offers it, for one call of ours. libsecret would do the
// same, but it knows only the bus of the process, and hangs when it is stopped while the user is asked.
class Store {
public:
    // Null when the desktop has none. Otherwise it is unlocked, for which the user may be asked.
    static Result<std::unique_ptr<Store>> open(const Environment& environment, Locked when_locked,
                                               std::stop_token stop) {
        const std::string address = environment.get_or("DBUS_SESSION_BUS_ADDRESS", "");
        if (address.empty()) return std::unique_ptr<Store>();
        std::unique_ptr<Store> store(new Store(when_locked, std::move(stop)));
        constexpr auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        GError* error = nullptr;
        store->bus_.reset(
            g_dbus_connection_new_for_address_sync(address.c_str(), flags, nullptr, store->cancellable_.get(), &error));
        if (!store->bus_) {
            common::Failure failure = take_error(error);
            if (failure.error.kind == ErrorKind::other) return std::unique_ptr<Store>();  // the bus has gone
            return failure;
        }
        auto session =
            store->ask_store(service_path, service_interface, "OpenSession", g_variant_new_parsed("('plain', <''>)"));
        if (!session && session.error().kind == ErrorKind::not_found) return std::unique_ptr<Store>();
        if (!session) return std::move(session).failure();
        store->session_ = path_in(*session, 1);

        // Some stores hide what is in them while they are locked.
        TRY(const std::string collection, store->default_collection());
        if (!collection.empty()) CHECK(store->unlock(collection));
        return store;
    }

    Result<std::optional<Secret>> get(const std::string& target) {
        TRY(const auto items, find(target));
        if (items.empty()) return std::optional<Secret>();
        CHECK(unlock(items.front()));
        TRY(const Variant answer, ask_store(items.front(), "org.freedesktop.Secret.Item", "GetSecret",
                                            g_variant_new("(o)", session_.c_str())));
        const Variant secret(g_variant_get_child_value(answer.get(), 0), g_variant_unref);
        const Variant value(g_variant_get_child_value(secret.get(), 2), g_variant_unref);
        gsize size = 0;
        const auto* text = static_cast<const char*>(g_variant_get_fixed_array(value.get(), &size, 1));
        return std::optional(Secret(std::string(text, size)));
    }

    // Where secrets are kept. The user chooses a password for a new one.
    Result<std::string> make_collection() {
        TRY(const std::string collection, default_collection());
        if (!collection.empty()) return collection;
        CHECK(call(service_path, service_interface, "CreateCollection",
                   g_variant_new_parsed("({'org.freedesktop.Secret.Collection.Label': <'Login'>}, 'default')")));
        return default_collection();
    }

    Result<> set(const std::string& target, const std::string& user, const Secret& secret) {
        TRY(const std::string collection, make_collection());
        const std::string label = common::to_utf8(target + " (" + user + ")");
        const std::string& text = secret.reveal();
        return call(collection, "org.freedesktop.Secret.Collection", "CreateItem",
                    g_variant_new_parsed("({'org.freedesktop.Secret.Item.Label': <%s>, "
                                         "'org.freedesktop.Secret.Item.Attributes': <%@a{ss}>}, "
                                         "(%o, @ay [], %@ay, 'text/plain'), true)",
                                         label.c_str(), attributes_of(target), session_.c_str(),
                                         g_variant_new_fixed_array(G_VARIANT_TYPE_BYTE, text.data(), text.size(), 1)));
    }

    Result<> remove(const std::string& target) {
        TRY(const auto items, find(target));
        for (const std::string& item : items) {
            CHECK(unlock(item));
            CHECK(call(item, "org.freedesktop.Secret.Item", "Delete", nullptr));
        }
        return {};
    }

private:
    Store(Locked when_locked, std::stop_token stop)
        : when_locked_(when_locked),
          stop_(std::move(stop)),
          cancellable_(g_cancellable_new()),
          cancel_(stop_, [this] { g_cancellable_cancel(cancellable_.get()); }) {}

    Result<Variant> ask_store(const std::string& path, const char* interface, const char* method, GVariant* arguments) {
        GError* error = nullptr;
        Variant answer(g_dbus_connection_call_sync(bus_.get(), service_name, path.c_str(), interface, method, arguments,
                                                   nullptr, G_DBUS_CALL_FLAGS_NONE, -1, cancellable_.get(), &error),
                       g_variant_unref);
        if (!answer) return take_error(error);
        return answer;
    }

    // For methods whose last result is a question that the user must answer first, "/" for none.
    Result<> call(const std::string& path, const char* interface, const char* method, GVariant* arguments) {
        TRY(const Variant answer, ask_store(path, interface, method, arguments));
        const std::string question = path_in(answer, g_variant_n_children(answer.get()) - 1);
        if (question == "/") return {};
        return when_locked_ == Locked::fails ? Result<>(locked()) : ask_user(question);
    }

    Result<> ask_user(const std::string& question) {
        enum class Answer { none, yes, no } answer = Answer::none;
        const std::unique_ptr<GMainContext, decltype(&g_main_context_unref)> context(g_main_context_new(),
                                                                                     g_main_context_unref);
        g_main_context_push_thread_default(context.get());
        const auto listen = [&](const char* sender, const char* interface, const char* signal, const char* path,
                                const char* argument, GDBusSignalCallback callback) {
            return g_dbus_connection_signal_subscribe(bus_.get(), sender, interface, signal, path, argument,
                                                      G_DBUS_SIGNAL_FLAGS_NONE, callback, &answer, nullptr);
        };
        const guint completed = listen(
            service_name, "org.freedesktop.Secret.Prompt", "Completed", question.c_str(), nullptr,
            [](auto, auto, auto, auto, auto, GVariant* result, gpointer answer) {
                const Variant dismissed(g_variant_get_child_value(result, 0), g_variant_unref);
                *static_cast<Answer*>(answer) = g_variant_get_boolean(dismissed.get()) ? Answer::no : Answer::yes;
            });
        const guint gone = listen(
            "org.freedesktop.DBus", "org.freedesktop.DBus", "NameOwnerChanged", nullptr, service_name,
            [](auto, auto, auto, auto, auto, auto, gpointer answer) { *static_cast<Answer*>(answer) = Answer::no; });
        auto asked = ask_store(question, "org.freedesktop.Secret.Prompt", "Prompt", g_variant_new("(s)", ""));
        {
            const std::stop_callback wake(stop_, [&] { g_main_context_wakeup(context.get()); });
            while (asked && answer == Answer::none && !stop_.stop_requested())
                g_main_context_iteration(context.get(), TRUE);
        }
        g_dbus_connection_signal_unsubscribe(bus_.get(), completed);
        g_dbus_connection_signal_unsubscribe(bus_.get(), gone);
        g_main_context_pop_thread_default(context.get());
        if (!asked) return std::move(asked).failure();
        if (answer == Answer::none) return stopped();
        if (answer == Answer::no) return locked();
        return {};
    }

    Result<> unlock(const std::string& path) {
        return call(service_path, service_interface, "Unlock", g_variant_new_parsed("([%o],)", path.c_str()));
    }

    // Empty when there is none yet.
    Result<std::string> default_collection() {
        TRY(const Variant answer,
            ask_store(service_path, service_interface, "ReadAlias", g_variant_new("(s)", "default")));
        const std::string path = path_in(answer, 0);
        return path == "/" ? std::string() : path;
    }

    Result<std::vector<std::string>> find(const std::string& target) {
        TRY(const Variant answer, ask_store(service_path, service_interface, "SearchItems",
                                            g_variant_new("(@a{ss})", attributes_of(target))));
        std::vector<std::string> items;
        GVariantIter *unlocked = nullptr, *locked = nullptr;
        g_variant_get(answer.get(), "(aoao)", &unlocked, &locked);
        for (GVariantIter* list : {unlocked, locked}) {
            for (const char* path; g_variant_iter_next(list, "&o", &path);) items.emplace_back(path);
            g_variant_iter_free(list);
        }
        return items;
    }

    const Locked when_locked_;
    const std::stop_token stop_;
    const Owned<GCancellable> cancellable_;
    const std::stop_callback<std::function<void()>> cancel_;
    Owned<GDBusConnection> bus_;
    std::string session_;
};

// What has changed while the desktop had no store: a text for a secret, null for one that was removed. It is newer than
// what a store holds that the user's next desktop may have, and goes when the secret changes there.
std::filesystem::path private_file(const Folders& folders) { return folders.app_data_dir() / "secrets.json"; }
// A damaged one tells nothing; whatever else is kept from then on has its place, and it lies beside that.
constexpr DocumentForm private_form{.damaged = DocumentForm::Damaged::is_set_aside};

}  // namespace

Result<> Secrets::unlock(std::stop_token stop) const {
    TRY(const auto store, Store::open(environment_, Locked::asks_user, std::move(stop)));
    if (store) CHECK(store->make_collection());
    return {};
}

Result<std::optional<Secret>> Secrets::get(const std::string& target, std::stop_token stop) {
    TRY(const auto text, read_file_if_present(private_file(folders_)));
    const Json document = common::parse_json(text.value_or("{}")).value_or(Json());
    const Json* const own = document.as_object() ? document.as_object()->find(target) : nullptr;
    if (own) return own->as_text() ? std::optional(Secret(*own->as_text())) : std::nullopt;
    TRY(const auto store, Store::open(environment_, when_locked_, std::move(stop)));
    if (!store) return std::optional<Secret>();
    return store->get(target);
}

Result<> Secrets::set(const std::string& target, const std::string& user, const Secret& value, std::stop_token stop) {
    TRY(const auto store, Store::open(environment_, when_locked_, std::move(stop)));
    if (!store)
        return edit_document(private_file(folders_), private_form,
                             [&](auto& file) { file.set(target, value.reveal()); });
    CHECK(store->set(target, user, value));
    return edit_document(private_file(folders_), private_form, [&](auto& file) { (void)file.remove(target); });
}

Result<> Secrets::remove(const std::string& target, std::stop_token stop) {
    TRY(const auto store, Store::open(environment_, when_locked_, std::move(stop)));
    if (!store)
        return edit_document(private_file(folders_), private_form, [&](auto& file) { file.set(target, nullptr); });
    CHECK(store->remove(target));
    return edit_document(private_file(folders_), private_form, [&](auto& file) { (void)file.remove(target); });
}

}  // namespace platform
