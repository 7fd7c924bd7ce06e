// YAML, read into and written from JSON values: yaml::Parse("name: x") gives {"name":"x"}.
#pragma once
#include <span>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace base::yaml {

// The first document of the text. Mappings keep the order of their keys; plain words like 12, true and null
// become numbers, booleans and null. Nothing at all is null. Under one of `textKeys` words stay as they were
// written: a code 007 is not the number 7.
Result<json::Value> Parse(std::string_view text, std::span<const std::string_view> textKeys = {});

// Objects keep the order of their keys. What a reader could take for something else than text is quoted.
std::string Write(const json::Value& value);

}  // namespace base::yaml

namespace yaml = base::yaml;
