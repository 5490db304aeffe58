#include "shell/gtk/gtk_thread.hpp"

#include <glib.h>

#include "common/bug.hpp"

namespace shell::gtk {

GtkThread::~GtkThread() { end(); }

void GtkThread::post(std::function<void()> work) {
    std::scoped_lock lock(mutex_);
    if (ended_.stop_requested()) return;
    work_.push_back(std::move(work));
    if (source_) return;
    const auto do_work = [](gpointer self) -> gboolean {
        static_cast<GtkThread*>(self)->do_work();
        return G_SOURCE_REMOVE;
    };
    source_ = g_idle_add_full(G_PRIORITY_DEFAULT, do_work, this, nullptr);
}

void GtkThread::do_work() {
    std::deque<std::function<void()>> work;
    {
        std::scoped_lock lock(mutex_);
        work.swap(work_);
        source_ = 0;
    }
    for (const auto& item : work) item();
}

void GtkThread::end() {
    std::deque<std::function<void()>> dropped;
    {
        std::scoped_lock lock(mutex_);
        dropped.swap(work_);
        if (source_) g_source_remove(std::exchange(source_, 0));
        ended_.request_stop();
    }
}

bool GtkThread::wait(common::Signal& signal, std::stop_token stop) const {
    if (std::this_thread::get_id() == id_) common::bug("the GTK thread would wait for itself");
    std::stop_source either;
    const auto request_stop = [&either] { either.request_stop(); };
    const std::stop_callback on_stop(stop, request_stop);
    const std::stop_callback on_end(ended_.get_token(), request_stop);
    return signal.wait(either.get_token());
}

}  // namespace shell::gtk
