// One element of another program, as AT-SPI shows it. accessible.cpp finds one's way, reading.cpp reads,
// acting.cpp acts.
#pragma once
#include "assistant/screen/system/linux/kept_actions.h"
#include "assistant/screen/system/linux/roles.h"
#include "assistant/screen/system/linux/x11/x_windows.h"

namespace screen {

// What all elements share. Safe to use from several threads.
class Trees {
public:
    Trees(screen::Session session, std::shared_ptr<screen::Bus> bus)
        : Session(std::move(session)), Bus(std::move(bus)) {}

    // AT-SPI cannot be asked who has the focus: it is whoever was last seen with it, and still has it.
    void NoteFocus(const BusAddress& address);
    std::optional<BusAddress> LastFocus(const std::string& name);

    // GTK 4 tells of its windows alone that they are showing, and lists what is closed as well, without a size.
    bool IsGtk4(base::Context& ctx, const std::string& name);

    const screen::Session Session;
    const std::shared_ptr<screen::Bus> Bus;
    KeptActions Actions{Bus};

private:
    std::mutex mutex;
    std::map<std::string, BusAddress> focus;  // by bus name
    std::map<std::string, bool> gtk4;         // by bus name, once it has been asked
};

// It never changes, and knows the way by which it was reached.
class Accessible : public AXObject, public std::enable_shared_from_this<Accessible> {
public:
    struct Place {
        BusAddress Address{};  // a program's own has no name while that is not on the bus
        int Row = -1;          // from 0 on: it stands for that row of the table at Address
        int PID = 0;
        screen::Within Within = screen::Within::Window;
        std::shared_ptr<Accessible> Parent{};
        // From 0 on: a sheet's cell, known by its place, as its Address is new at each reading.
        int Column = -1;
    };
    Accessible(std::shared_ptr<Trees> trees, Place place) : trees(std::move(trees)), place(std::move(place)) {}

    static std::shared_ptr<Accessible> OfProgram(std::shared_ptr<Trees> trees, int pid);
    static std::vector<AXInfo> InfoOfAll(base::Context& ctx, std::span<const AXRef> objects);

    std::uint64_t Hash() const override;
    bool SameAs(const AXObject& other) const override;
    AXInfo Info(base::Context& ctx) override;
    AXValue Value(base::Context& ctx, std::size_t characters) override;
    AXRef Linked(base::Context& ctx, AXLink link) override;
    std::vector<AXRef> List(base::Context& ctx, AXList list) override;
    AXMenuMarks Marks(base::Context& ctx) override;
    std::set<AXAction> Actions(base::Context& ctx) override;
    bool TakesValue(base::Context& ctx) override;
    AXCode Perform(base::Context& ctx, AXAction action, std::chrono::milliseconds limit) override;
    AXCode SetText(base::Context& ctx, const std::string& text) override;
    AXCode SetNumber(base::Context& ctx, double number) override;
    AXCode Set(base::Context& ctx, AXFlag flag) override;

private:
    class reading;
    struct nature {
        AtspiRole Role = ATSPI_ROLE_INVALID;
        screen::States States;
    };

    bool isProgram() const { return place.Address.Path == RootPath; }
    bool isWindow() const { return place.Within == Within::Application; }
    BusAddress address() const;
    AXRef child(BusAddress address, Within within, int row = -1);
    Reply ask(base::Context& ctx, std::string_view method, GVariant* arguments = nullptr);
    bool offers(base::Context& ctx, std::string_view interface);  // GTK complains aloud when asked for another
    nature natureNow(base::Context& ctx);
    std::optional<XWindow> xWindow(const std::vector<XWindow>& candidates, const AXInfo& info) const;

    AXRef focusedWindow(base::Context& ctx);
    AXRef focusedElement(base::Context& ctx);
    AXRef menuBar(base::Context& ctx);
    AXRef menu(base::Context& ctx);
    AXRef verticalScrollBar(base::Context& ctx);

    std::map<AXAction, int> ownActions(base::Context& ctx, AtspiRole role);
    AXCode doAction(base::Context& ctx, int index, std::chrono::milliseconds limit);
    AXCode select(base::Context& ctx);
    AXCode selectRow(base::Context& ctx, int wanted);
    AXCode focusRow(base::Context& ctx);
    AXCode grabFocus(base::Context& ctx);
    AXCode clickInPopup(base::Context& ctx);
    AXCode closeMenu(base::Context& ctx);
    AXCode scrollToVisible(base::Context& ctx);
    AXCode switchOn(base::Context& ctx);
    AXCode onWindow(base::Context& ctx, const std::function<void(XServer&, xcb_window_t)>& act);

    const std::shared_ptr<Trees> trees;
    const Place place;
};

// Where GTK puts what is scrolled away, and some containers that are not: it tells no place for them.
inline constexpr double FarAway = -1e7;
double Distance(const Rect& a, const Rect& b);  // how unlike they are
AtspiRole RoleOf(const Reply& reply);
States StatesOf(const Reply& reply, bool isGtk4 = false);
// The start of an element's text; nothing when it has none. `characters`: 0 for all.
void AskText(Calls& calls, const BusAddress& address, std::size_t characters,
             std::function<void(std::optional<std::string>)> then);

}  // namespace screen
