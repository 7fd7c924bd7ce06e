#include "xlsx/calc/evaluator.h"

#include <fmt/format.h>

#include "base/text.h"
#include "xlsx/calc/functions.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

constexpr int maxDepth = 300;  // names may name each other
constexpr std::size_t maxRemembered = 100'000, maxMemoryKey = 512, maxArrayText = 64u << 20;

Value binary(const Value& a, std::string_view sign, const Value& b, Calendar calendar) {
    if (a.IsFault()) return a;
    if (b.IsFault()) return b;
    if (sign == "&") return Checked(a.Plain() + b.Plain());
    if (sign[0] == '=' || sign[0] == '<' || sign[0] == '>') return Satisfies(Compare(a, b), sign);
    const auto left = ToNumber(a, calendar), right = ToNumber(b, calendar);
    if (left.IsFault() || right.IsFault()) return Fault::Value;
    const auto x = left.Number(), y = right.Number();
    switch (sign[0]) {
    case '+':
        return Checked(x + y);
    case '-':
        return Checked(x - y);
    case '*':
        return Checked(x * y);
    case '/':
        return y == 0 ? Value(Fault::DivideByZero) : Checked(x / y);
    default:
        return Checked(Power(x, y));
    }
}

// A single row or column repeats to fit the others; -1 beyond the end of a longer one.
int indexIn(const Matrix& matrix, int row, int column) {
    if (matrix.Height == 1) row = 0;
    if (matrix.Width == 1) column = 0;
    return row < matrix.Height && column < matrix.Width ? row * matrix.Width + column : -1;
}

Value elementOf(const Operand& operand, int row, int column) {
    if (!operand.Array) return operand.Scalar;
    const int at = indexIn(*operand.Array, row, column);
    return at < 0 ? Value(Fault::NotAvailable) : operand.Array->Values[at];
}

Operand pieceOf(const Operand& operand, int row, int column) {
    const int at = operand.Places ? indexIn(*operand.Array, row, column) : -1;
    return at < 0 ? Operand(elementOf(operand, row, column)) : (*operand.Places)[at];
}

// Whether the function has to run for each of its elements.
bool spreadsOver(char takes, const Operand& argument) {
    return argument.Places || (takes == 'v' && argument.Array);
}

void growToHold(const Operand& operand, int& height, int& width) {
    if (!operand.Array) return;
    height = std::max(height, operand.Array->Height);
    width = std::max(width, operand.Array->Width);
}

// Empty for a call that is not worth remembering.
std::string memoryKey(const Function& function, std::span<const Operand> arguments) {
    std::string key(function.Name);
    const auto add = [&](const auto& plain) {
        key.append(reinterpret_cast<const char*>(&plain), sizeof plain);
    };
    for (const auto& argument : arguments) {
        if (argument.Array) return {};
        add(argument.Ranges.size());
        for (const auto& range : argument.Ranges) add(range);
        add(argument.Scalar.Type());
        if (argument.Scalar.IsNumber())
            add(argument.Scalar.Number());
        else
            key += argument.Scalar.Plain() + '\0';
    }
    return key.size() <= maxMemoryKey ? key : "";
}

// SUMIF(A1:A9,1,B1) adds up cells of B1:B9.
bool addsUpOtherShape(const Node& node) {
    const auto shapeOf = [](const Node& cells) {
        const auto area = cells.Source.Is == Token::Kind::Reference ? *ParseArea(cells.Source.Body) : Area();
        return std::pair(area.Height(), area.Width());
    };
    if (node.Is == Node::Kind::Call && node.Children.size() == 3) {
        const auto name = FunctionName(node.Source.Body);
        const auto &tested = node.Children[0], &added = node.Children[2];
        if ((name == "SUMIF" || name == "AVERAGEIF") &&
            (tested.Is != Node::Kind::Reference || added.Is != Node::Kind::Reference ||
             tested.Source.Is != added.Source.Is || shapeOf(tested) != shapeOf(added)))
            return true;
    }
    return std::ranges::any_of(node.Children, addsUpOtherShape);
}
bool addsUpOtherShape(std::string_view formula) {
    const auto tree = ParseFormula(formula);
    return tree && addsUpOtherShape(*tree);
}

}  // namespace

Value ShownValue(const Operand& result, int row, int column) {
    auto value = elementOf(result, row, column);
    return value.IsBlank() ? Value(0) : value;
}

Operand Evaluator::Run(std::string_view formula, bool asArray) {
    auto result = valuesOf(evaluateText(formula, asArray), asArray);
    ShowsFirst = !asArray && result.Array;
    return asArray ? result : Operand(ShownValue(result, 0, 0));
}

void Evaluator::CheckLastResult(std::string_view formula, bool canRun) {
    constexpr std::string_view restless[] = {"TODAY",     "NOW",    "RAND",     "RANDBETWEEN",
                                             "RANDARRAY", "OFFSET", "INDIRECT", "CELL"};
    if (depth == maxDepth) Refuse("it uses a name that refers to itself");
    depth++;
    for (const auto& token : TokensRead(formula, Reads::Perhaps)) {
        const auto function = token.Is == Token::Kind::Function ? FunctionName(token.Body) : "";
        const bool readsMore = token.Body == "#" ||  // D2#: the formula in D2 may fill more cells by now
                               ((function == "SUMIF" || function == "AVERAGEIF") && addsUpOtherShape(formula));
        if (canRun && (readsMore || text::IsOneOf(function, restless)))
            Refuse("its text does not tell all that it rests on");
        if (Halted()) break;
        if (token.Prefix.contains('[') && !token.Prefix.starts_with("[0]")) continue;
        if (token.Is == Token::Kind::Name)
            if (const auto name = FindName(Book, token, Own.Sheet))
                CheckLastResult(Shifted(name->Formula, Own.At.Row - 1, Own.At.Column - 1), canRun);
        const auto read = CellsRead(Book, token, Own);
        requireAll(read);
        if (std::ranges::any_of(read.Ranges, [&](const Range& range) {
                return Book.Results == Results::Old || Values.AnyChanged(range);
            }))
            Refuse("it reads a cell that has changed");
    }
    depth--;
}

Operand Evaluator::Refuse(std::string why) {
    if (!Halted()) Failure = std::move(why);
    return {};
}

bool Evaluator::GoesOn() {
    if (++steps % 64 == 0 && ctx.Cancelled()) Refuse(std::string(OutOfTime));
    return !Halted();
}

bool Evaluator::Require(const Range& range) {
    if (Halted()) return false;
    if (Values.FirstOpen(range))
        Awaited = range;
    else if ((Lacks = Values.FirstFailed(range)))
        Refuse(fmt::format("it depends on {}!{}, which was not computed", Book.Sheets[Lacks->Sheet].Name,
                           CellName(Lacks->At)));
    return !Halted();
}

Operand Evaluator::Resolve(const Token& reference, bool asArray) {
    if (reference.Prefix.contains('[') && !reference.Prefix.starts_with("[0]"))
        return Refuse("it refers to another workbook");
    if (reference.Is == Token::Kind::Reference) return CellsNamed(Book, reference, Own.Sheet);
    if (!known.empty() && reference.Prefix.empty())
        for (const auto& [name, value] : known | std::views::reverse)
            if (name == Folded(reference.Body)) return value;
    const auto name = reference.Is == Token::Kind::Name ? FindName(Book, reference, Own.Sheet) : nullptr;
    if (!name) return TableCellsNamed(Book, reference.Body, Own);
    const auto outside = std::exchange(known, {});
    // A name's formula is written as seen from A1, and always calculates with arrays.
    auto meaning = evaluateText(Shifted(name->Formula, Own.At.Row - 1, Own.At.Column - 1), true);
    known = outside;
    return asArray || !meaning.Array || meaning.Places || meaning.Array->Values.size() > 1
               ? meaning
               : Operand(meaning.Array->Values[0]);
}

Operand Evaluator::evaluateText(std::string_view formula, bool asArray) {
    const auto tree = ParseFormula(formula);
    return tree ? evaluate(*tree, asArray) : Refuse(tree.error().Text());
}

Operand Evaluator::evaluate(const Node& node, bool asArray) {
    if (!GoesOn()) return {};
    if (depth == maxDepth) return Refuse("it is nested too deeply, or uses a name that refers to itself");
    depth++;
    auto result = evaluateKind(node, asArray);
    depth--;
    return result;
}

Operand Evaluator::evaluateKind(const Node& node, bool asArray) {
    const auto only = [&] { return valuesOf(evaluate(node.Children[0], asArray), asArray); };
    switch (node.Is) {
    case Node::Kind::Constant:
        return node.Constant;
    case Node::Kind::Reference:
        return Resolve(node.Source, asArray);
    case Node::Kind::Call:
        return call(node, asArray);
    case Node::Kind::Chain:
        return chain(node, asArray);
    case Node::Kind::Negate:
        return operate(0, "-", only());
    case Node::Kind::Percent:
        return operate(only(), "/", 100);
    case Node::Kind::Array:
        break;
    }
    return spread(node.Children.size() / node.Width, node.Width, [&](int row, int column) {
        return elementOf(valuesOf(evaluate(node.Children[row * node.Width + column], false), false), 0, 0);
    });
}

Operand Evaluator::valuesOf(Operand operand, bool asArray) {
    if (operand.Places) return firstValuesOf(operand);
    if (operand.Ranges.empty()) return operand;
    if (operand.Ranges.size() > 1) return Fault::Value;
    auto range = operand.Ranges[0];
    auto& area = range.Area;
    if (!asArray) {
        TookOwn = TookOwn || area.Height() > 1 || area.Width() > 1;
        const Position at{area.Height() == 1 ? area.Top : Own.At.Row,
                          area.Width() == 1 ? area.Left : Own.At.Column};
        if (!area.Holds(at)) return Fault::Value;
        area = Area::Between(at, at);
    }
    if (area.Height() == MaxRow) {
        area.Bottom = Values.LastRow;
        TookColumns = true;
    }
    if (!Require(range)) return {};
    const Grid grid(Values, range);
    if (grid.Size() == 1) return grid.At(0, 0);
    return spread(grid.Height, grid.Width, [&](int row, int column) { return grid.At(row, column); });
}

Operand Evaluator::firstValuesOf(const Operand& places) {
    return spread(places.Array->Height, places.Array->Width, [&](int row, int column) {
        const auto piece = pieceOf(places, row, column);
        return valuesOf(Grid(Values, piece).Part(0, 0, 1, 1).Whole(), true).Scalar;
    });
}

void Evaluator::requireAll(const Operand& operand) {
    for (const auto& range : operand.Ranges) Require(range);
    if (operand.Places)
        for (const auto& piece : *operand.Places) requireAll(piece);
}

Operand Evaluator::spread(int height, int width, const std::function<Value(int, int)>& element) {
    Matrix matrix{height, width};
    std::size_t textBytes = 0;
    for (int at = 0; at < double(height) * width; at++) {
        if (double(height) * width > MaxArraySize || textBytes > maxArrayText)
            Refuse("it needs an array that is too large");
        if (!GoesOn()) return {};
        const auto& value = matrix.Values.emplace_back(element(at / width, at % width));
        if (value.IsText()) textBytes += value.Text().size();
    }
    return matrix;
}

Operand Evaluator::chain(const Node& node, bool asArray) {
    auto result = evaluate(node.Children[0], asArray);
    for (const auto& next : std::span(node.Children).subspan(1)) {
        if (next.Sign == ":" || next.Sign == " " || next.Sign == ",") {
            result = CombineRanges(result, next.Sign[0], evaluate(next, asArray));
            continue;
        }
        const auto left = valuesOf(std::move(result), asArray);
        result = operate(left, next.Sign, valuesOf(evaluate(next, asArray), asArray));
    }
    return result;
}

Operand Evaluator::operate(const Operand& a, std::string_view sign, const Operand& b) {
    if (!a.Array && !b.Array) return binary(a.Scalar, sign, b.Scalar, Book.Calendar);
    int height = 1, width = 1;
    growToHold(a, height, width);
    growToHold(b, height, width);
    return spread(height, width, [&](int row, int column) {
        return binary(elementOf(a, row, column), sign, elementOf(b, row, column), Book.Calendar);
    });
}

// LET(name, value, …, result)
Operand Evaluator::callLet(const Node& node, bool asArray) {
    const int count = node.Children.size();
    if (count < 3 || count % 2 == 0) return Refuse("LET takes pairs of a name and a value, and then a result");
    const auto outside = known.size();
    for (int at = 0; at + 1 < count && !Halted(); at += 2) {
        const auto& name = node.Children[at];
        if (name.Is != Node::Kind::Reference || name.Source.Is != Token::Kind::Name)
            return Refuse("LET takes pairs of a name and a value, and then a result");
        auto value = evaluate(node.Children[at + 1], asArray);
        known.emplace_back(Folded(name.Source.Body), std::move(value));
    }
    auto result = Halted() ? Operand() : evaluate(node.Children.back(), asArray);
    known.resize(outside);
    return result;
}

Operand Evaluator::call(const Node& node, bool asArray) {
    const auto name = FunctionName(node.Source.Body);
    if (name == "LET") return callLet(node, asArray);
    const auto function = FindFunction(name);
    if (!function && (IsExcelFunction(name) || FindName(Book, node.Source, Own.Sheet)))
        return Refuse(name +
                      " is not a function this checker computes; Excel computes it on opening, other apps may "
                      "show the cell empty until then");
    if (!function)
        return Refuse(
            name +
            " is not a function that Excel has: it shows #NAME?, unless an add-in brings it. Formulas "
            "take the English names, such as SUM");
    const int count = node.Children.size();
    if (count < function->Least || count > function->Most)
        return Refuse(fmt::format("{} has too {} arguments", name, count < function->Least ? "few" : "many"));

    std::vector<Operand> arguments;
    arguments.reserve(count);
    bool spreads = false;
    for (int at = 0; at < count; at++) {
        // A branch that is not taken is not looked at: it may be circular, or use a function that we lack.
        if (at > 0 && function->Pick && !spreads) {
            Call first{*this, arguments, asArray};
            const auto picked = function->Pick(first);
            if (first.Failed) return *first.Failed;
            if (picked <= 0 || picked >= count) return function->Run(first);
            const auto& branch = node.Children[picked];
            return evaluate(branch, asArray);
        }
        const char takes = function->Takes(at);
        auto argument = evaluate(node.Children[at], asArray || takes == 'a' || takes == 'p');
        if (takes == 'v' || (takes == 'a' && argument.Places))
            argument = valuesOf(std::move(argument), asArray);
        if (takes != 'p') requireAll(argument);
        if (Halted()) return {};
        spreads = spreads || spreadsOver(takes, argument);
        arguments.push_back(std::move(argument));
    }
    return spreads ? applyToEach(*function, arguments) : apply(*function, arguments, asArray);
}

Operand Evaluator::apply(const Function& function, std::span<const Operand> arguments, bool asArray) {
    const auto key = function.Remembered ? memoryKey(function, arguments) : "";
    if (!key.empty())
        if (const auto known = memory.find(key); known != memory.end()) return known->second;
    Call call{*this, arguments, asArray};
    auto result = function.Run(call);
    if (call.Failed) result = *call.Failed;
    result.Scalar = Checked(std::move(result.Scalar));
    if (!key.empty() && !Halted() && memory.size() < maxRemembered) memory.emplace(key, result.Scalar);
    return result;
}

Operand Evaluator::applyToEach(const Function& function, const std::vector<Operand>& arguments) {
    int height = 1, width = 1;
    for (std::size_t at = 0; at < arguments.size(); at++)
        if (spreadsOver(function.Takes(at), arguments[at])) growToHold(arguments[at], height, width);
    const bool givesCells = function.Name == "OFFSET" || function.Name == "INDIRECT";
    std::vector<Operand> places;
    auto single = arguments;
    auto result = spread(height, width, [&](int row, int column) {
        for (std::size_t at = 0; at < arguments.size(); at++)
            if (spreadsOver(function.Takes(at), arguments[at]))
                single[at] = pieceOf(arguments[at], row, column);
        auto one = apply(function, single, true);
        if (!givesCells) return elementOf(valuesOf(std::move(one), true), 0, 0);
        places.push_back(std::move(one));
        return Value();
    });
    if (givesCells && !Halted())
        result.Places = std::make_shared<const std::vector<Operand>>(std::move(places));
    return result;
}

}  // namespace xlsx
