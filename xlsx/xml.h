// The XML of a package's parts; only for this folder. Some writers put a prefix before every element, so names
// are compared without it and new elements take their parent's.
#pragma once
#include <functional>
#include <initializer_list>
#include <pugixml.hpp>
#include <string>
#include <vector>

#include "base/error.h"

namespace xlsx::xml {

using Node = pugi::xml_node;

base::Result<pugi::xml_document> Parse(std::string_view text);
// The document without what its element `list` holds. That is given to `visit`, an `item` at a time: as a whole
// it would take ten times its size.
base::Result<pugi::xml_document> ParseAround(std::string_view text, std::string_view list,
                                             std::string_view item,
                                             const std::function<base::Result<>(Node)>& visit);
std::string Print(Node node);

std::string_view Name(Node node);
std::string_view Prefix(Node node);  // with its colon
Node Child(Node parent, std::string_view name);
std::vector<Node> Children(Node parent, std::string_view name);
Node Append(Node parent, std::string_view name);
// The child of that name. A new one goes where the format wants it: after those named in `after`.
Node Ensure(Node parent, std::string_view name, std::initializer_list<std::string_view> after = {});
pugi::xml_attribute Attribute(Node node, const char* name);  // made when it is missing
// As they would stand in a tag, each after a blank.
std::string AttributesExcept(Node node, std::initializer_list<std::string_view> names);

void AppendEscaped(std::string& out, std::string_view text);
// A cell's text, in which "_x000D_" stands for what XML cannot hold.
std::string EncodeText(std::string_view text);
std::string DecodeText(std::string_view text);
std::string RichText(Node holder);  // of a shared or an inline string

}  // namespace xlsx::xml
