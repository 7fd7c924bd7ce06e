// The walk through a window's tree: which elements become numbered controls, and under which names.
#pragma once
#include "assistant/screen/access/reader.h"

namespace screen {

// A row without a name is named by the values of these in it.
inline constexpr std::string_view RowTextRoles[] = {"AXStaticText", "AXTextField", "AXTextArea",
                                                    "AXSearchField", "AXComboBox"};
inline constexpr std::string_view RowTextSeparator = " · ";
inline constexpr std::size_t ClippedCell = 40;
inline constexpr int DeepestControl = 40;  // a tree may be endless

// Without its flags.
AXWindow WindowOf(int id, const AXInfo& info);

// Adds to the snapshot's Windows, Scope, Nodes, More and Partial. Its limits hold for all its windows together.
class Walker {
public:
    Walker(AXReader reader, AXSnapshot& snapshot) : reader(reader), snapshot(snapshot) {}

    void ReadWindow(int id, const AXRef& window);

private:
    struct place {
        int Depth = 0;
        int Window = 0;
        Rect Clip{};                   // what of it is visible
        int* RowsOutOfView = nullptr;  // of the table that it is in
    };
    bool full();
    void walkChildren(const AXInfo& parent, std::size_t count, place at);
    void walk(const AXRef& object, const AXInfo& info, place at);
    bool enterSubWindow(const AXRef& object, const AXInfo& info, place& at);
    bool leavesOutRow(const AXInfo& info, const place& at);
    void addNode(const AXRef& object, const AXInfo& info, const place& at);
    void nameRow(std::size_t index);
    void titleFromText(int window, std::size_t index);

    AXReader reader;
    AXSnapshot& snapshot;
    const base::Context::Clock::time_point started = base::Context::Clock::now();
    int visited = 0;
    int texts = 0;
    std::set<int> calledByTip;  // a label says better what they are
};

}  // namespace screen
