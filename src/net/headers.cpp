#include "net/headers.hpp"

#include "common/text.hpp"

namespace net {

const std::string* find_header(const Headers& headers, std::string_view name) {
    for (const Header& header : headers)
        if (common::equals_ignoring_ascii_case(header.name, name)) return &header.value;
    return nullptr;
}

}  // namespace net
