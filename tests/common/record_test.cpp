#include "common/record.hpp"

#include <gtest/gtest.h>

namespace common {
namespace {

struct Point {
    int16_t x = 1;
    double y = 2;

    static constexpr auto members() {
        return common::members("Point", required("x", &Point::x), member("y", &Point::y));
    }
};

struct Shape {
    std::string name = "unnamed";
    std::vector<Point> points{{5, 6}};
    Point center{7, 8};
    std::optional<bool> closed;
    std::optional<std::string> note;

    static constexpr auto members() {
        return common::members("Shape", required("name", &Shape::name), member("points", &Shape::points),
                               member("center", &Shape::center), member("closed", &Shape::closed),
                               omitted("note", &Shape::note));
    }
};

TEST(Record, ReadsStrictly) {
    struct {
        const char *json, *outcome;  // the record written again, or the error
    } const cases[]{
        {R"({"note": "n", "closed": true, "center": {"x": 3}, "points": [], "name": "s", "other": [1]})",
         R"({"name":"s","points":[],"center":{"x":3,"y":2.0},"closed":true,"note":"n"})"},
        {R"({"name": "s", "closed": null, "note": null})",
         R"({"name":"s","points":[{"x":5,"y":6.0}],"center":{"x":7,"y":8.0},"closed":null})"},
        {R"(["s", [[1, 2], {"x": 3}]])",
         R"({"name":"s","points":[{"x":1,"y":2.0},{"x":3,"y":2.0}],"center":{"x":7,"y":8.0},"closed":null})"},
        {R"({"name": "s", "other": 1, "other": 2, "center": [-3]})",
         R"({"name":"s","points":[{"x":5,"y":6.0}],"center":{"x":-3,"y":2.0},"closed":null})"},
        {"{}", "missing field `name`"},
        {R"({"name": "s", "name": "s"})", "duplicate field `name`"},
        {R"({"name": null})", "invalid type: null, expected a string"},
        {R"({"name": 3})", "invalid type: integer `3`, expected a string"},
        {R"({"name": "s", "points": {}})", "invalid type: map, expected a sequence"},
        {R"({"name": "s", "closed": "yes"})", "invalid type: string \"yes\", expected a boolean"},
        {R"({"name": "s", "center": {"x": 40000}})", "invalid value: integer `40000`, expected i16"},
        {R"({"name": "s", "center": {"x": 1.50}})", "invalid type: floating point `1.5`, expected i16"},
        {R"({"name": "s", "center": true})", "invalid type: boolean `true`, expected struct Point"},
        {"[]", "invalid length 0, expected struct Shape with 5 elements"},
        {"[1, 2, 3, 4, 5, 6]", "invalid length 6, expected struct Shape with 5 elements"},
    };
    for (const auto& [json, outcome] : cases) {
        const auto shape = decode<Shape>(*parse_json(json));
        EXPECT_EQ(shape ? write_json(encode(*shape)) : shape.error().text, outcome) << json;
    }
}

TEST(Record, ReadsLeniently) {
    const auto read = [](const char* json) { return write_json(encode(decode_leniently<Shape>(*parse_json(json)))); };
    EXPECT_EQ(
        read(R"({"name": 3, "points": [{"x": 1}, 2, {"x": "no"}, {"x": 4}], "center": {"x": "no", "y": 5},
                       "closed": true})"),
        R"({"name":"unnamed","points":[{"x":1,"y":2.0},{"x":4,"y":2.0}],"center":{"x":7,"y":5.0},"closed":true})");
    const std::string defaults = write_json(encode(Shape()));
    EXPECT_EQ(read(R"({"points": "no", "center": null, "closed": "no", "note": 1})"), defaults);
    EXPECT_EQ(read("[]"), defaults);
}

}  // namespace
}  // namespace common
