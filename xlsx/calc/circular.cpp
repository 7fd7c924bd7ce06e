#include "xlsx/calc/circular.h"

#include <fmt/format.h>

#include "base/text.h"
#include "xlsx/calc/references.h"

namespace xlsx {
namespace {

constexpr std::size_t maxLinks = 2'000'000, maxNamed = 6;

class graph {
public:
    graph(const Workbook& book, Cells& cells) : book(book), cells(cells) {
        for (int sheet = 0; sheet < std::ssize(book.Sheets); sheet++)
            for (const auto& [column, line] : cells.Lines({sheet, {1, 1, MaxRow, MaxColumn}}))
                for (const int row : line.Open) nodes.push_back({sheet, column, row});
    }

    bool Link(base::Context& ctx) {
        for (std::size_t from = 0; from < nodes.size(); from++) {
            if (ctx.Cancelled()) return false;
            firstLink.push_back(links.size());
            const auto [sheet, at] = placeOf(from);
            if (const auto array = book.Sheets[sheet].Filled.find(at);
                array != book.Sheets[sheet].Filled.end()) {
                if (!linkInto({sheet, Area::Between(array->second, array->second)})) return false;
                continue;
            }
            const auto formula = book.Sheets[sheet].Find(at)->Formula->TextAt(at);
            for (const auto& reference : TokensRead(formula, Reads::Surely)) {
                if (reference.Is != Token::Kind::Reference) continue;
                const auto named = CellsNamed(book, reference, sheet);
                for (const auto& range : named.Ranges) {
                    if (range.Sheet == sheet && range.Area.Holds(at))
                        selfReferences[from] = reference.Written();
                    if (!linkInto(range)) return false;
                }
            }
        }
        firstLink.push_back(links.size());
        return true;
    }

    // Tarjan's search for strongly connected components, on a stack of its own.
    std::vector<Circle> Circles() const {
        constexpr int finished = std::numeric_limits<int>::max();
        std::vector<Circle> circles;
        std::vector<int> order(nodes.size()), low(nodes.size()), turn(nodes.size()), path, members,
            next = firstLink;
        int visited = 0, left = 0;
        const auto enter = [&](int node) {
            order[node] = low[node] = ++visited;
            path.push_back(node);
            members.push_back(node);
        };
        for (int root = 0; root < std::ssize(nodes); root++) {
            if (!order[root]) enter(root);
            while (!path.empty()) {
                const int node = path.back();
                if (next[node] < firstLink[node + 1]) {
                    const int other = links[next[node]++];
                    if (order[other])
                        low[node] = std::min(low[node], order[other]);
                    else
                        enter(other);
                    continue;
                }
                path.pop_back();
                turn[node] = ++left;
                if (!path.empty()) low[path.back()] = std::min(low[path.back()], low[node]);
                if (low[node] != order[node]) continue;
                const auto start = std::find(members.rbegin(), members.rend(), node).base() - 1;
                for (auto member = start; member != members.end(); ++member) order[*member] = finished;
                const std::span all(start, members.end());
                std::ranges::sort(all, {}, [&](int member) { return turn[member]; });
                if (all.size() > 1 || selfReferences.contains(node)) circles.push_back(describe(all));
                members.erase(start, members.end());
            }
        }
        return circles;
    }

private:
    Place placeOf(int node) const { return {nodes[node][0], {nodes[node][2], nodes[node][1]}}; }

    bool linkInto(const Range& range) {
        for (const auto& [column, line] : cells.Lines(range)) {
            if (line.Open.empty()) continue;
            const std::array last{range.Sheet, column, range.Area.Bottom};
            auto node = std::ranges::lower_bound(nodes, std::array{range.Sheet, column, range.Area.Top});
            for (; node != nodes.end() && *node <= last; ++node) links.push_back(node - nodes.begin());
            if (links.size() > maxLinks) return false;
        }
        return true;
    }

    Circle describe(std::span<int> members) const {
        Circle circle;
        const std::set<int> own(members.begin(), members.end());
        for (const int member : members) circle.Cells.push_back(placeOf(member));
        std::ranges::sort(members, {}, [&](int node) {
            return std::pair(std::string_view(book.Sheets[nodes[node][0]].Name), node);
        });
        circle.IsNew = std::ranges::any_of(circle.Cells, [&](Place place) {
            return !book.HasResult(*book.Sheets[place.Sheet].Find(place.At));
        });
        for (const int member : members) {
            const auto place = placeOf(member);
            std::vector<std::string> others;
            for (std::size_t at = 0; at < members.size() && others.size() < maxNamed; at++)
                if (members[at] != member) others.push_back(CellLabel(book, placeOf(members[at]), place.Sheet));
            const auto self = selfReferences.find(member);
            if (self != selfReferences.end())
                circle.Messages[place] = fmt::format(
                    "a circular reference: {} takes in this cell itself{}, so Excel warns and shows 0 — end "
                    "the range above it{}",
                    self->second, others.empty() ? "" : " (and " + text::Join(others, ", ") + ")",
                    others.empty() ? " (e.g. the rows of the items only)" : "");
            else
                circle.Messages[place] = CircleMessage(others);
            for (int at = firstLink[member]; at < firstLink[member + 1]; at++)
                if (!own.contains(links[at])) circle.Reads.push_back(placeOf(links[at]));
        }
        return circle;
    }

    const Workbook& book;
    Cells& cells;
    std::vector<std::array<int, 3>> nodes;  // sheet, column and row; ascending
    std::vector<int> links, firstLink;      // a node's links end where the next one's begin
    std::map<int, std::string> selfReferences;
};

}  // namespace

std::vector<Circle> FindCircles(base::Context& ctx, const Workbook& book, Cells& cells) {
    graph formulas(book, cells);
    if (!formulas.Link(ctx)) return {};
    return formulas.Circles();
}

std::string CircleMessage(const std::vector<std::string>& others) {
    return fmt::format("a circular reference with {}: each depends on the other, so Excel warns and shows 0",
                       text::Join(others, ", "));
}

std::string CellLabel(const Workbook& book, Place place, int seenFromSheet) {
    return (place.Sheet == seenFromSheet ? "" : book.Sheets[place.Sheet].Name + "!") + CellName(place.At);
}

}  // namespace xlsx
