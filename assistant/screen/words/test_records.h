// Short ways to write a snapshot down.
#pragma once
#include "assistant/screen/ports/records.h"

namespace screen::sample {

// Enabled and in view.
inline AXNode Control(int id, std::string role, std::string name, int window = 1) {
    return {.ID = id, .Role = role, .Name = name, .Enabled = true, .InView = true, .Window = window};
}

inline AXNode Button(int id, std::string name, int window = 1) { return Control(id, "AXButton", name, window); }

inline AXNode Holding(AXNode node, std::string value) {
    node.Value = value;
    node.HasValue = true;
    return node;
}

inline AXNode Field(int id, std::string name, std::string value) {
    return Holding(Control(id, "AXTextField", name), value);
}

inline AXNode Label(int id, std::string words, int window = 1) {
    return Holding(Control(id, "AXStaticText", "", window), words);
}

template <typename Field, typename Value>
AXNode With(AXNode node, Field AXNode::*field, Value value) {
    node.*field = value;
    return node;
}

// One window, [1] "Draft", that was read.
inline AXSnapshot Notes(std::vector<AXNode> nodes) {
    return {.App = {.Name = "Notes"}, .Windows = {{.ID = 1, .Title = "Draft"}}, .Scope = {1}, .Nodes = nodes};
}

}  // namespace screen::sample
