// The way into the trees: by a process, or by a point.
#include <signal.h>

#include <algorithm>

#include "assistant/screen/system/linux/accessible.h"

namespace screen {
namespace {

constexpr std::size_t mostAtOnce = 64, mostAhead = 600;
constexpr int deepest = 40;

// By the frames, since GTK's own search does not get past a row of tabs: a tab's page lies outside the tab.
AXRef innermost(base::Context& ctx, const AXInfo& parent, Point point, int depth) {
    const auto infos =
        Accessible::InfoOfAll(ctx, depth < deepest ? std::span(parent.Children) : std::span<const AXRef>{});
    AXRef empty;  // a group without anything there may lie over its sibling
    for (std::size_t i = infos.size(); i-- > 0;) {
        const auto& info = infos[i];
        const bool here = info.Frame && info.Frame->Contains(point);
        // Some containers tell no place, or a wrong one.
        const bool unplaced = info.Subrole == "AXTabButton" ||
                              (info.Role == "AXGroup" && (!info.Frame || info.Frame->Y <= FarAway));
        if (!info.Readable() || info.Hidden || (!here && !unplaced)) continue;
        if (auto inner = innermost(ctx, info, point, depth + 1)) return inner;
        if (here && info.Role != "AXGroup") return parent.Children[i];
        if (here) empty = parent.Children[i];
    }
    return depth == 0 ? empty : nullptr;
}

// Layouts are many small groups, and each would cost its own round trips. So a level of them is asked at once.
void readAhead(base::Context& ctx, std::vector<AXInfo>& infos) {
    std::vector<AXInfo*> level;
    for (auto& info : infos) level.push_back(&info);
    for (std::size_t left = mostAhead; !level.empty();) {
        std::vector<AXInfo*> groups;
        std::vector<AXRef> children;
        for (auto* info : std::exchange(level, {})) {
            if (info->Role != "AXGroup" || info->Children.size() > left) continue;
            left -= info->Children.size();
            groups.push_back(info);
            children.insert(children.end(), info->Children.begin(), info->Children.end());
        }
        auto read = Accessible::InfoOfAll(ctx, children);
        auto next = std::make_move_iterator(read.begin());
        for (auto* group : groups) {
            group->ReadAhead.assign(next, next + group->Children.size());
            next += group->Children.size();
            for (auto& child : group->ReadAhead) level.push_back(&child);
        }
    }
}

class accessibility : public AccessibilityPort {
public:
    explicit accessibility(std::shared_ptr<Trees> trees) : trees(std::move(trees)) {}

    bool Available() override { return trees->Bus->Connection() != nullptr; }

    AXRef Application(int pid) override {
        if (pid < 1 || (::kill(pid, 0) != 0 && errno == ESRCH)) return nullptr;
        return Accessible::OfProgram(trees, pid);
    }

    Found At(base::Context& ctx, Point point) override {
        auto x = XServer::Open(trees->Session);
        const auto top = x ? WindowAt(*x, point) : std::nullopt;
        const auto program = top ? Application(top->PID) : nullptr;
        if (!program) return {};
        const auto windows = program->List(ctx, AXList::Windows);
        const auto infos = Accessible::InfoOfAll(ctx, windows);
        const auto nearest = std::ranges::min_element(infos, {}, [&](const AXInfo& info) {
            return std::pair(!info.Frame || info.Minimized, Distance(info.Frame.value_or(Rect{}), top->Frame));
        });
        if (nearest == infos.end() || !nearest->Frame) return {};
        base::Context searching(ctx, AXTimeout);
        auto inner = innermost(searching, *nearest, point, 0);
        return {inner ? inner : windows[nearest - infos.begin()], top->PID};
    }

    std::vector<AXInfo> InfoOfSome(base::Context& ctx, std::span<const AXRef> objects) override {
        auto infos = Accessible::InfoOfAll(ctx, objects.first(std::min(objects.size(), mostAtOnce)));
        readAhead(ctx, infos);
        return infos;
    }

private:
    const std::shared_ptr<Trees> trees;
};

}  // namespace

std::shared_ptr<AccessibilityPort> NewAccessibility(const Session& session, std::shared_ptr<Bus> bus) {
    return std::make_shared<accessibility>(std::make_shared<Trees>(session, std::move(bus)));
}

}  // namespace screen
