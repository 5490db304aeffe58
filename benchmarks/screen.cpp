// What the program's helpers for the screen cost: to film it, beside ffmpeg; to read a selection, beside xclip; and the
// agent's pointer, also while it has nothing to show, beside another program that only waits.

#include <fmt/format.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <fstream>

#include "../tests/common/program_in_front.hpp"
#include "../tests/gtk/own_screen.hpp"
#include "platform/files.hpp"
#include "time_of.hpp"

namespace {

using namespace std::chrono_literals;

const std::string quill = std::filesystem::canonical("/proc/self/exe").parent_path() / "quill";
const std::string quill_in_shell = "\"" + quill + "\"";
const std::filesystem::path folder = std::filesystem::temp_directory_path() / fmt::format("quill-bench-{}", ::getpid());
const std::filesystem::path command_file = folder / "pointer-cmd.json";

void run(const std::string& command) {
    if (std::system((command + " >/dev/null 2>&1").c_str()) != 0) fmt::print("failed: {}\n", command);
}

// Of all that the command starts.
double processor_seconds(const std::string& command) {
    const auto spent = [] {
        rusage usage{};
        ::getrusage(RUSAGE_CHILDREN, &usage);
        return static_cast<double>(usage.ru_utime.tv_sec + usage.ru_stime.tv_sec) +
               static_cast<double>(usage.ru_utime.tv_usec + usage.ru_stime.tv_usec) / 1e6;
    };
    const double before = spent();
    run(command);
    return spent() - before;
}

// A program that runs until its standard input ends, or this one.
struct Waiting {
    explicit Waiting(const std::string& command)
        : input(::popen(("echo $$ >" + (folder / "id").native() + "; exec " + command + " 2>/dev/null").c_str(), "w")) {
        std::this_thread::sleep_for(1s);
        std::ifstream(folder / "id") >> id;
    }
    ~Waiting() {
        ::kill(id, SIGTERM);
        ::pclose(input);
    }
    double private_kilobytes() const {
        std::ifstream lines(fmt::format("/proc/{}/smaps_rollup", id));
        double sum = 0, size = 0;
        for (std::string word; lines >> word;)
            if (word.starts_with("Private_") && lines >> size) sum += size;
        return sum;
    }
    double processor_milliseconds() const {
        double nanoseconds = 0;
        std::ifstream(fmt::format("/proc/{}/schedstat", id)) >> nanoseconds;
        return nanoseconds / 1e6;
    }

    FILE* const input;
    int id = 0;
};

void film() {
    const Waiting text("xterm -e 'while sleep 0.1; do date +%N; done'");
    const std::string ffmpeg =
        "timeout 20 ffmpeg -y -f x11grab -framerate 10 -i $DISPLAY -t 5 -pix_fmt yuv420p -c:v libx264 -preset veryfast "
        "-tune zerolatency -g 10 -b:v 2621k -movflags frag_keyframe ";
    std::vector<double> ours, theirs;
    for (int round = 0; round < 5; ++round) {
        ours.push_back(
            processor_seconds("sleep 5 | " + quill_in_shell + " --record-clip " + (folder / "a.mp4").native()));
        theirs.push_back(processor_seconds(ffmpeg + (folder / "b.mp4").native()));
    }
    fmt::print("five seconds of film      {:5.2f} s of a core    ffmpeg  {:5.2f} s\n", median(ours), median(theirs));
}

void read_selection(const platform::Environment& environment) {
    const ProgramInFront program(*platform::XConnection::open(environment), {"a few words"});
    std::filesystem::copy_file(quill, folder / "ax-read");
    std::vector<double> ours, theirs;
    for (int round = 0; round < 200; ++round) {
        ours.push_back(time_of(1, [] { run("exec " + (folder / "ax-read").native()); }));
        theirs.push_back(time_of(1, [] { run("exec xclip -o"); }));
    }
    fmt::print("what is selected          {:5.2f} ms             xclip   {:5.2f} ms\n", median(ours), median(theirs));
}

void point(const platform::Environment& environment) {
    const auto connection = *platform::XConnection::open(environment);
    const auto middle = [&] {
        const auto& screen = connection.screen();
        const xcb_rectangle_t place = {static_cast<int16_t>(screen.width_in_pixels / 2),
                                       static_cast<int16_t>(screen.height_in_pixels / 2), 1, 1};
        return platform::take_picture(connection, connection.root(), place)->pixels[0];
    };
    int stamp = 0;
    const auto write = [&](const std::string& members) {
        (void)platform::write_file_atomic(command_file, fmt::format("{{\"ts\":{},{}}}", ++stamp, members));
    };
    const Waiting overlay(quill_in_shell + " --pointer-overlay " + command_file.native()),
        xclip("xclip -i -quiet /dev/null");
    const double memory = overlay.private_kilobytes() - xclip.private_kilobytes(),
                 before = overlay.processor_milliseconds();
    for (int second = 0; second < 60; ++second) {
        run("touch " + (folder / "core-status.json").native());  // the engine writes there, too
        std::this_thread::sleep_for(1s);
    }
    fmt::print("a waiting pointer         {:5.0f} KB more than xclip, {:.1f} ms of a core in a minute\n", memory,
               overlay.processor_milliseconds() - before);

    const uint32_t empty = middle();
    std::vector<double> times;
    for (int round = 0; round < 50; ++round) {
        times.push_back(time_of(1, [&] {
            write(R"("nx":0.5,"ny":0.5,"label":"here")");
            while (middle() == empty) {
            }
        }));
        write(R"("hide":true)");
        while (middle() != empty) std::this_thread::sleep_for(1ms);
    }
    fmt::print("until the pointer is seen {:5.2f} ms, at most {:.2f} ms\n", median(times), std::ranges::max(times));
}

}  // namespace

int main(int, char** arguments) {
    move_to_own_screen(arguments);
    std::filesystem::create_directories(folder);
    const platform::Environment environment(platform::Environment::of_process());
    const auto desktop =
        platform::XConnection::open(environment);  // the server begins anew when its last client leaves
    film();
    read_selection(environment);
    point(environment);
    std::filesystem::remove_all(folder);
}
