// The browser's driver beside Playwright, on the same browser and pages. Medians, in milliseconds.
#include <fmt/format.h>

#include <algorithm>

#include "assistant/browser/host.h"
#include "assistant/browser/install/find.h"
#include "base/process/process.h"
#include "benchmarks/shared/measure.h"
#include "testing/home.h"
#include "testing/peers.h"
#include "testing/server.h"

namespace {

using namespace std::chrono_literals;
using Clock = base::Context::Clock;
using Figures = std::map<std::string, double>;

// Playwright's script gets the same number, so that both medians rest on equally many rounds.
constexpr int rounds = 9;

// Turns an error into an exception, which main prints before it ends with status 1.
template <typename T>
T must(base::Result<T> result) {
    if (!result) throw std::runtime_error(result.error().Text());
    if constexpr (!std::is_void_v<T>) return std::move(*result);
}

// Only the work is timed; what puts the page or the browser back before each round is not.
double median(
    const std::function<void()>& work, const std::function<void()>& before = [] {}, int count = rounds) {
    std::vector<double> times;
    for (int round = 0; round < count; round++) {
        before();
        times.push_back(bench::MillisecondsOf(work));
    }
    return bench::Median(times);
}

// The three buttons cover three ways in which a click can end: a change at once, one after a
// request of 200 ms, and a new page. The table's 2000 rows make listing a page expensive.
void servePages(test::ScriptedServer& site) {
    std::string form = R"html(<button onclick="p.textContent = 'Done'">at once</button>
        <button onclick="fetch('/slow').then((r) => r.text()).then((t) => p.textContent = t)">request</button>
        <button onclick="location = '/next'">new page</button><p id=p></p>)html";
    for (int i = 0; i < 20; i++)
        form += fmt::format(
            "<p><label>Field {0} <input></label> <select aria-label='Size {0}'><option>S<option>L"
            "</select> <label><input type=checkbox> Extra {0}</label>",
            i);
    std::string table = "<table>";
    for (int i = 0; i < 2000; i++)
        table +=
            fmt::format("<tr><td><a href=/{0}>Hotel {0}</a><td>Town<td>{0} EUR<td><button>Book</button>", i);
    for (const auto& [path, html] : {std::pair{"/form", form}, {"/table", table}, {"/next", "Done"}})
        site.Answer("GET", path, 200, "<!doctype html>" + html, {{"Content-Type", "text/html"}});
    site.On("GET", "/slow", [](net::Request& request, net::ResponseWriter& out) {
        if (request.Ctx.Sleep(200ms)) out.Write("Done");
    });
}

Figures measureOurs(const std::string& site) {
    base::Context ctx;
    const test::TemporaryHome home;
    browser::Host host({home.File("browser"), home.File("Downloads")});
    browser::TabPtr tab;
    // Gives each start a chat of its own, so that none gets the tab of an earlier one.
    int chats = 0;
    const auto form = [&] { must(tab->Page().Navigate(ctx, site + "/form")); };
    const auto start = [&] {
        tab = must(host.AgentTab(ctx, std::to_string(chats++))).Tab;
        form();
    };
    // The host is stopped before each of the three starts, so each one begins without a running
    // browser. The last start leaves the tab that all later figures use.
    Figures figures{{"start to first page", median(
                                                start, [&] { host.Stop(); }, 3)}};

    // Taken only now, because every start puts another tab in place of the one before.
    auto& page = tab->Page();
    browser::Acted acted;
    figures["list, form"] = median([&] { must(page.Snapshot(ctx)); });
    figures["a JPEG"] = median([&] { must(page.Screenshot(ctx)); });
    // Loading the form again, untimed, empties the field that the round before has filled.
    figures["40 keys"] =
        median([&] { must(page.FillTarget(ctx, std::string(40, 'a'), {.Name = "Field 1"}, acted)); }, form);
    for (const std::string name : {"at once", "request", "new page"}) {
        const auto click = [&] {
            // The watch has to begin before the click, or a change that comes at once could be
            // missed.
            auto watch = page.Begin(ctx);
            must(page.ClickTarget(ctx, {.Name = name}, acted));
            const auto change = watch.Settle(ctx, 3s);
            // A settle that returns before the button has done its work would give a figure that
            // is too good, so it ends the benchmark instead.
            if (!change.Navigated && change.Texts.empty())
                throw std::runtime_error("settled before the result");
        };
        figures["click, " + name] = median(click, form);
    }
    must(tab->OpenAndSettle(ctx, site + "/table", 3s));
    figures["list, table"] = median([&] { must(page.Snapshot(ctx)); });
    // A size among the times: it is put in the same table so that the ratio compares how long the
    // two lists are.
    figures["kB of that list"] = static_cast<double>(must(page.Snapshot(ctx)).Lines().size()) / 1000;
    return figures;
}

Figures measurePlaywright(const std::string& site) {
    base::Context ctx;
    const auto program = must(browser::FindBrowser(ctx, nullptr));
    // The script gets the browser found here and the same site, and prints its figures as one JSON
    // object from name to number.
    const auto ran = must(base::Run(
        ctx, {.Arguments = test::PeerCommand("browser_bench.js", {program, site, std::to_string(rounds)})}));
    if (ran.Status != 0) throw std::runtime_error(ran.Errors);
    return must(json::Read<Figures>(ran.Output));
}

}  // namespace

int main() try {
    test::ScriptedServer site;
    servePages(site);
    const auto ours = measureOurs(site.Url());
    const auto theirs = measurePlaywright(site.Url());
    fmt::print("{:22}{:>10}{:>12}{:>8}\n", "", "ours", "Playwright", "ratio");
    // Both sides must use the same names, as a missing one throws here. A ratio below 1 means that
    // ours took less: 50 against 100 gives 0.50.
    for (const auto& [name, figure] : ours)
        fmt::print("{:22}{:10.1f}{:12.1f}{:8.2f}\n", name, figure, theirs.at(name), figure / theirs.at(name));
    fmt::print("A click of ours includes the quiet time after it: 120 ms, or 300 ms on a new page.\n");
} catch (const std::exception& failure) {
    fmt::print(stderr, "{}\n", failure.what());
    return 1;
}
