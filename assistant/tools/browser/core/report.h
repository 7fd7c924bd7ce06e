// Tells the model what an action did. None of these fails: what a page does not answer in time is left out.
#pragma once
#include "assistant/tools/browser/core/chat.h"

namespace tools {

// `tab` is the one that was acted on.
std::string ObserveAfter(base::Context& ctx, const BrowserChat& chat, browser::Tab& tab,
                         const browser::Change& change);
// The same in a few words, for a step that others follow. Begins with a blank, or is empty.
std::string StepNote(base::Context& ctx, const BrowserChat& chat, browser::Tab& tab,
                     const browser::Change& change);
// The new tab that the tools act on from now on, once it has settled; null when there is none.
browser::TabPtr FollowOpened(base::Context& ctx, const BrowserChat& chat, const browser::Tab& tab,
                             const browser::Change& change);

// Of a page just reached. `preview` counts characters.
std::string PageSummary(base::Context& ctx, browser::Page& page, int limit = 30, int preview = 700);
browser::Snapshot SnapshotQuick(base::Context& ctx, browser::Page& page, browser::SnapshotOptions options);

// These begin with a line break, or are empty.
std::string StillNeeded(base::Context& ctx, browser::Page& page, const browser::Change& change, bool unchanged);
std::string FramesNote(base::Context& ctx, browser::Page& page);
std::string BusyNote(const browser::Change& change);
// `all` is asked for the page's other elements, when the button that searches is not among `listed`.
std::string OneTurnFormNote(const std::vector<browser::SnapItem>& listed,
                            const std::function<std::vector<browser::SnapItem>()>& all);

std::string ActedText(std::string_view verb, const browser::Acted& acted);
std::string DismissedNote(const std::vector<std::string>& covers);  // with a blank at its end; empty for none
std::string JoinTexts(const std::vector<std::string>& texts, std::size_t limit);
std::string ShortName(std::string_view name, std::size_t words);
std::string RoughDuration(browser::Duration took);  // to a tenth of a second

}  // namespace tools
