/*
 * Turns the text of a formula into a tree by recursive descent. The text is split into tokens,
 * blanks without meaning are dropped, and the parser then climbs through the levels of precedence,
 * while brackets, calls and arrays start again at the lowest. Its methods share one position in
 * the tokens; a failure moves that to the end, so that they need not check after each step and
 * Parse alone reports it.
 */
#include "xlsx/calc/syntax.h"

#include "base/text.h"
#include "xlsx/sheet.h"

namespace xlsx {
namespace {

using enum Node::Kind;
using Lexeme = Token::Kind;

constexpr int maxDepth = 100;
// Weakest first: the parser compares these and adds one, so their order is the precedence. No
// token has the level signs; it marks that a leading minus binds tighter than a power, and -2^2 is
// (-2)^2, which is 4.
enum level { comparison, joining, sum, product, power, signs, intersection, span, primary };

int levelOf(const Token& token) {
    if (token.Is == Lexeme::Space) return intersection;
    if (token.Is != Lexeme::Sign || token.Body.empty()) return -1;
    switch (token.Body[0]) {
    case '=':
    case '<':
    case '>':
        return comparison;
    case '&':
        return joining;
    case '+':
    case '-':
        return sum;
    case '*':
    case '/':
        return product;
    case '^':
        return power;
    case ':':
        return span;
    default:
        // Below all levels, so that commas, closing brackets and % end a chain.
        return -1;
    }
}

// A blank between two references is an operator; all others mean nothing.
std::vector<Token> meaningfulTokens(std::string_view formula) {
    auto tokens = Tokenize(formula);
    const auto names = [](const Token& token) {
        return token.Is == Lexeme::Reference || token.Is == Lexeme::Name || token.Is == Lexeme::Table;
    };
    // Packs in place: what stands before kept is final, so tokens[kept - 1] is the last token that
    // stayed.
    std::size_t kept = 0;
    for (std::size_t at = 0; at < tokens.size(); at++)
        if (tokens[at].Is != Lexeme::Space ||
            (kept > 0 && at + 1 < tokens.size() && names(tokens[kept - 1]) && names(tokens[at + 1])))
            tokens[kept++] = tokens[at];
    tokens.resize(kept);
    return tokens;
}

// Moves the child in, where an initializer list would copy its whole subtree.
Node wrapped(Node::Kind kind, Node child) {
    Node node{.Is = kind};
    node.Children.reserve(2);
    node.Children.push_back(std::move(child));
    return node;
}

// After its first failure it sees no more tokens, so that every loop ends.
class parser {
public:
    explicit parser(std::string_view formula) : tokens(meaningfulTokens(formula)) {}

    base::Result<Node> Parse() {
        auto tree = expression();
        if (at < tokens.size()) unexpected();
        if (!failure.empty()) return base::Error("the formula is not valid: " + failure);
        return tree;
    }

private:
    void fail(std::string why) {
        // Later complaints only follow from the jump to the end, so the first one stays.
        if (failure.empty()) failure = std::move(why);
        at = tokens.size();
    }
    void unexpected() {
        fail(at < tokens.size() ? "unexpected " + text::Quote(tokens[at].Written()) : "it ends too early");
    }
    bool sees(std::string_view sign) const {
        return at < tokens.size() && tokens[at].Is == Lexeme::Sign && tokens[at].Body == sign;
    }
    bool take(std::string_view sign) { return sees(sign) && ++at; }
    void expect(std::string_view sign) {
        if (!take(sign)) unexpected();
    }
    int nextLevel() const { return at < tokens.size() ? levelOf(tokens[at]) : -1; }

    Node expression() {
        // Brackets, calls and arrays come back through here, so this bounds the recursion.
        if (++depth > maxDepth) fail("it is nested too deeply");
        auto node = operators(comparison);
        depth--;
        return node;
    }

    // All operators of that level and above.
    Node operators(int lowest) {
        auto node = lowest <= signs ? signedOperand() : operand();
        for (int level = nextLevel(); level >= lowest; level = nextLevel()) {
            // In 1-2+3 one Chain takes all three operands. In 1+2*3 the call for the next level
            // takes 2*3 as one operand, and in 1+2=3 the finished sum becomes the first operand of
            // a new Chain.
            node = wrapped(Chain, std::move(node));
            while (nextLevel() == level) {
                const auto sign = level == intersection ? " " : tokens[at].Body;
                at++;
                node.Children.push_back(operators(level + 1));
                node.Children.back().Sign = sign;
            }
        }
        return node;
    }

    Node signedOperand() {
        int minuses = 0;
        while (sees("-") || sees("+")) minuses += tokens[at++].Body == "-";
        auto node = operators(intersection);
        if (minuses > 0) node = wrapped(Negate, std::move(node));
        // Two minuses are not nothing: they make a number of a text or a truth value. So an even
        // count leaves two Negates and an odd count one, however many are written.
        if (minuses > 0 && minuses % 2 == 0) node = wrapped(Negate, std::move(node));
        for (int percents = 0; percents < 4 && take("%"); percents++) node = wrapped(Percent, std::move(node));
        return node;
    }

    Node operand() {
        if (take("(")) return bracketed();
        if (take("{")) return array();
        if (at == tokens.size() || tokens[at].Is == Lexeme::Sign || tokens[at].Is == Lexeme::Space) {
            unexpected();
            return {};
        }
        const auto& token = tokens[at++];
        const auto body = token.Body;
        if (token.Is == Lexeme::Function) return call(token);
        if (token.Is == Lexeme::Error) {
            // What is left of a reference to a deleted sheet: #REF!B2
            const auto next = at < tokens.size() ? tokens[at].Is : Lexeme::Sign;
            if (body == "#REF!" && (next == Lexeme::Reference || next == Lexeme::Error)) at++;
            return {.Constant = *FaultAtStart(body)};
        }
        if (token.Is == Lexeme::Table && !body.ends_with(']')) fail("a bracket is not closed");
        // Drops the outer quotes and makes doubled ones single: "a""b" is a"b.
        if (token.Is == Lexeme::Text)
            return {.Constant = text::ReplaceAll(body.substr(1, body.size() - 2), "\"\"", "\"")};
        if (token.Is == Lexeme::Number) {
            const auto number = text::Parse<double>(body);
            return {.Constant = number ? Value(*number) : Value(Fault::Number)};
        }
        if (token.Is == Lexeme::Name)
            if (const auto word = FunctionName(body); word == "TRUE" || word == "FALSE")
                return {.Constant = word == "TRUE"};
        Node node{.Is = Reference, .Source = token};
        // A1# goes into the tree as the call ANCHORARRAY(A1), with the reference as its only
        // child.
        if (token.Is != Lexeme::Reference || !take("#")) return node;
        node = wrapped(Call, std::move(node));
        node.Source = {Lexeme::Function, "", "ANCHORARRAY"};
        return node;
    }

    Node bracketed() {
        auto node = expression();
        // In a call a comma separates arguments, so levelOf does not know it; only directly inside
        // brackets does it join ranges, as in (A1,B2).
        if (sees(",")) node = wrapped(Chain, std::move(node));
        while (take(",")) {
            node.Children.push_back(expression());
            node.Children.back().Sign = ",";
        }
        expect(")");
        return node;
    }

    Node call(const Token& name) {
        Node node{.Is = Call, .Source = name};
        expect("(");
        if (take(")")) return node;
        node.Children.reserve(4);
        // An argument left out still takes its place: IF(A1,,2) has three children, the second a
        // blank.
        do node.Children.push_back(sees(",") || sees(")") ? Node() : expression());
        while (take(","));
        expect(")");
        return node;
    }

    Node array() {
        Node node{.Is = Array};
        do {
            int width = 0;
            do {
                node.Children.push_back(expression());
                width++;
            } while (take(","));
            // Width is 0 until the first row ends. {1,2;3,4} gives a width of 2 and four children,
            // row after row; {1,2;3} fails.
            if (node.Width && node.Width != width) fail("the rows of an array differ in length");
            node.Width = width;
        } while (take(";"));
        expect("}");
        return node;
    }

    const std::vector<Token> tokens;
    std::size_t at = 0;
    int depth = 0;
    std::string failure;
};

}  // namespace

base::Result<Node> ParseFormula(std::string_view formula) {
    // size() counts bytes, and a character of UTF-8 takes up to four.
    if (formula.size() > 4 * MaxFormulaLength) return base::Error("the formula is too long");
    return parser(formula).Parse();
}

}  // namespace xlsx
