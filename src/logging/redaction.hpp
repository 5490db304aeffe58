#pragma once
// Takes credentials out of what leaves the program. applog_redact() is for the lines of the host log and fast enough
// for every one of them; redact_diagnostics_text() is for texts that are shown or sent away, and also hides who the
// user is. Both may meet what they have hidden before. Any thread may call.

#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace logging {

class Redaction {
public:
    explicit Redaction(const std::string& cloud_token_prefix);
    ~Redaction();

    std::string applog_redact(std::string_view line) const;
    // A person's identifiers become short hashes, the same ones everywhere, so that a reader can still follow one
    // person.
    std::string redact_diagnostics_text(std::string_view text, std::vector<std::string> home_variants) const;
    // The same for a short text about a crash, which may speak of anything: also without other people's folders and
    // the rooms, messages and tokens of chat servers, on one line and at most `limit` characters long.
    std::string redact_crash_text(std::string_view text, const std::vector<std::string>& home_variants,
                                  size_t limit) const;

private:
    struct Rules;

    const std::vector<std::string> token_prefixes_;
    const std::unique_ptr<const Rules> rules_;
};

// The texts under which the home folder may appear: as given, and where it really lies, each also as URLs and JSON
// write it.
std::vector<std::string> home_path_variants(const std::filesystem::path& home);

// Whether a URL may be logged only without the value of this query parameter.
bool is_secret_query_key(std::string_view key);

}  // namespace logging
