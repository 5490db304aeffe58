#pragma once
// The header lines of HTTP requests and answers, in the order in which they stand there.

#include <string>
#include <string_view>
#include <vector>

namespace net {

struct Header {
    std::string name;
    std::string value;
};
using Headers = std::vector<Header>;

// The first one of that name, whatever its case; null when there is none.
const std::string* find_header(const Headers& headers, std::string_view name);

}  // namespace net
