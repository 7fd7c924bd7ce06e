// A formula as a tree.
#pragma once
#include "base/error.h"
#include "xlsx/formula.h"
#include "xlsx/values/value.h"

namespace xlsx {

struct Node {
    enum class Kind {
        Constant,   // also an argument that was left out, as a blank
        Reference,  // to cells, a name or a table, as Source says
        Array,
        Call,
        Negate,
        Percent,
        Chain,  // operands of one precedence, from left to right; flat, so that a long sum is no deep tree
    };
    Kind Is = Kind::Constant;
    Value Constant;
    Token Source{};
    std::string_view Sign;  // in a Chain, what stands before it
    int Width = 0;          // of an Array
    std::vector<Node> Children;
};

// The tree points into `formula`.
base::Result<Node> ParseFormula(std::string_view formula);

}  // namespace xlsx
