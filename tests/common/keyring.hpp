#pragma once
// A session bus of the test's own, and on it the keyring of a real desktop, which lies in the test's folder. Its
// questions go to somebody who never answers.

#include <gio/gio.h>

#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/files.hpp"

class Keyring {
public:
    explicit Keyring(std::filesystem::path folder) : folder_(std::move(folder)) {
        (void)platform::write_file_atomic(folder_ / "bus.conf",
                                          "<busconfig><type>session</type><listen>unix:dir=" + folder_.native() +
                                              "</listen><policy context=\"default\"><allow eavesdrop=\"true\"/><allow "
                                              "send_destination=\"*\"/><allow own=\"*\"/></policy></busconfig>");
        run("dbus-daemon --config-file=bus.conf --fork --print-address=3 --print-pid=4 3>address 4>bus.pid");
        address_ = platform::read_file(folder_ / "address").value_or("\n");
        address_.pop_back();  // the line feed
        listen();
    }
    ~Keyring() {
        g_object_unref(user_);
        run("kill -9 $(cat keyring.pid) $(cat bus.pid)");
    }

    const std::string& address() const { return address_; }
    int questions() const { return questions_; }  // so far

    // Anew, in the place of the one that runs.
    void start_locked() { start(""); }
    void start_unlocked() { start("--unlock"); }
    void hang() { run("kill -STOP $(cat keyring.pid)"); }

private:
    // The bus learns of the old one's end a moment later, and would send our next call there.
    void start(const std::string& options) {
        run("export DBUS_SESSION_BUS_ADDRESS=$(cat address)\n"
            "answers() { dbus-send --session --print-reply --dest=org.freedesktop.DBus / "
            "org.freedesktop.DBus.GetNameOwner string:org.freedesktop.secrets; }\n"
            "touch keyring.pid; kill $(cat keyring.pid); while answers; do sleep 0.01; done\n"
            "printf password | gnome-keyring-daemon --foreground --components=secrets " +
            options +
            " >log 2>&1 &\n"
            "echo $! >keyring.pid\n"
            "until answers; do sleep 0.01; done");
    }
    void run(const std::string& script) const {
        (void)platform::write_file_atomic(folder_ / "script", script);
        const std::string at = folder_.native();
        (void)std::system(("cd " + at + " && env -i PATH=\"$PATH\" HOME=" + at + " XDG_RUNTIME_DIR=" + at +
                           " sh ./script >/dev/null 2>&1")
                              .c_str());
    }
    void listen() {
        constexpr auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
        user_ = g_dbus_connection_new_for_address_sync(address_.c_str(), flags, nullptr, nullptr, nullptr);
        g_variant_unref(g_dbus_connection_call_sync(user_, "org.freedesktop.DBus", "/", "org.freedesktop.DBus",
                                                    "RequestName",
                                                    g_variant_new("(su)", "org.gnome.keyring.SystemPrompter", 0),
                                                    nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        const auto take = [](GDBusConnection*, GDBusMessage* message, gboolean incoming, gpointer questions) {
            if (!incoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL)
                return message;
            ++*static_cast<std::atomic<int>*>(questions);
            g_object_unref(message);
            return static_cast<GDBusMessage*>(nullptr);
        };
        questions_ = 0;
        g_dbus_connection_add_filter(user_, take, &questions_, nullptr);
    }

    const std::filesystem::path folder_;
    std::string address_;
    GDBusConnection* user_ = nullptr;
    // Not within the object: the thread sanitizer doesn't see how GLib's thread gets to know that.
    static inline std::atomic<int> questions_ = 0;
};
