#include "base/json/json.h"

#include <boost/json/src.hpp>  // the library itself, compiled here and nowhere else

namespace base::json {

const Value* Find(const Value& value, std::string_view key) {
    return value.is_object() ? value.get_object().if_contains(key) : nullptr;
}

std::string_view Text(const Value* value) {
    return value && value->is_string() ? std::string_view(value->get_string()) : std::string_view();
}

}  // namespace base::json
