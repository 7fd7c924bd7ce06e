#include "assistant/tools/browser/recipes/booking.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "assistant/tools/browser/recipes/making/patterns.h"
#include "assistant/tools/browser/recipes/texts.h"
#include "base/files/files.h"
#include "base/text_forms.h"

namespace tools {
namespace {

// Captures what stands between the label and the reference, and the reference.
const re2::LazyRE2 labelledReference{
    R"((?i)\b(?:pnr|booking\s+(?:reference|ref\b\.?|id|code|number|no\b\.?)|)"
    R"(confirmation\s+(?:number|code|no\b\.?)|reservation\s+(?:code|number|id)))"
    R"((?:\s*(?:reference|number|no|code|id)\b\.?)*((?:\s*(?:is\b|[:#-]))*)\s*([A-Z0-9][A-Z0-9-]{4,11})\b)"};
const re2::LazyRE2 labelWord{"(?i)reference|number|no|code|id"};
const re2::LazyRE2 introducing{"(?i)[:#]|is"};

const re2::LazyRE2 flightNumber{R"(\b([A-Z][A-Z0-9]|[0-9][A-Z])\s?-?\s?(\d{2,4})\b)"};
const re2::LazyRE2 route{R"(\b([A-Z]{3})\s*(?:→|->|–|—|-|to)\s*([A-Z]{3})\b)"};
const re2::LazyRE2 passenger{
    R"(\b(?i:passenger|traveller|traveler|guest|name)s?(?:[ \t]*\d)?[ \t]*[:\-–]?[ \t]*)"
    R"(((?i:mr|ms|mrs|miss|mstr|dr)\.?[ \t]+)?([A-Z][a-zA-Z'’-]+(?:[ \t]+[A-Z][a-zA-Z'’-]+){1,3}))"};
const re2::LazyRE2 writtenDate{
    R"((?i)\b(?:(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*,?\s+)?\d{1,2}\s+)"
    R"((?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*,?\s+\d{4}\b|\b\d{4}-\d{2}-\d{2}\b)"};
const re2::LazyRE2 unsafeInFileName{"[^A-Za-z0-9._-]+"};

constexpr std::size_t mostOfPage = 20'000;  // characters that the model is shown
const re2::LazyRE2 answerForm{R"((?is)END:\s*(\w+)\s+PAID:\s*([^\n]+?)\s*\n\s*SAYS:\s*(.*))"};
const re2::LazyRE2 nothingPaid{R"((?i)^(?:no(?:ne|thing)?\b|[\PN0]*$))"};  // "no", "$0", but not "NOK 500"
const re2::LazyRE2 betweenWords{R"([^\pL\pM\pN]+)"};

// The matches of a pattern from left to right, each with its first two groups.
class matches {
public:
    matches(std::string_view text, const re2::LazyRE2& pattern) : text(text), pattern(*pattern) {}

    bool Next() {
        const int groups = std::min(pattern.NumberOfCapturingGroups(), 2);
        const auto end = found[0].data() ? found[0].data() - text.data() + found[0].size() : 0;
        return pattern.Match(text, end, text.size(), RE2::UNANCHORED, found, 1 + groups);
    }
    std::string operator[](int group) const { return std::string(found[group]); }

private:
    const std::string_view text;
    const re2::RE2& pattern;
    re2::StringPiece found[3];
};

// "Your booking reference follows by mail" names none.
std::string referenceIn(std::string_view text) {
    // What is no reference may be the beginning of the next label, so the search goes on from there.
    for (re2::StringPiece between, found; RE2::PartialMatch(text, *labelledReference, &between, &found);) {
        const std::string word(found), capitals = text::Upper(word);
        const bool hasDigit = word.find_first_of("0123456789") != std::string::npos;
        const bool introduced = RE2::PartialMatch(between, *introducing);
        if (hasDigit || (introduced && word == capitals && !RE2::FullMatch(word, *labelWord))) return capitals;
        text.remove_prefix(found.data() - text.data());
    }
    return "";
}

// Also when the words are quoted or broken into lines otherwise.
bool standsOn(std::string_view page, std::string_view words) {
    std::string all = fmt::format(" {} ", text::Lower(page)), wanted = fmt::format(" {} ", text::Lower(words));
    for (auto* text : {&all, &wanted}) RE2::GlobalReplace(text, *betweenWords, " ");
    return wanted != " " && all.contains(wanted);
}

void judgeEnd(base::Context& ctx, const assistant::AskModel& ask, std::string_view page,
              BookingDetails& booking) {
    using enum BookingStatus;
    const std::map<std::string, BookingStatus> ends{{"CONFIRMED", Confirmed},
                                                    {"REQUESTED", Pending},
                                                    {"UNPAID", Unpaid},
                                                    {"FAILED", Failed},
                                                    {"UNSAID", Unknown}};
    const auto answer = ask(ctx, {.Task = texts::booking_end,
                                  .Material = std::string(text::CutRunes(page, mostOfPage)),
                                  .MostTokens = 300});
    std::string word, paid, said;
    if (!answer || !RE2::FullMatch(text::ReplaceAll(*answer, "*", ""), *answerForm, &word, &paid, &said))
        return;
    const auto end = ends.find(text::Upper(word));
    if (end == ends.end() || (end->second != Unknown && !standsOn(page, said))) return;
    booking.Status = end->second;
    booking.Said = text::Abridge(text::TrimAny(text::OneLine(said), "\""), 220);
    const bool isYes = text::Lower(paid).starts_with("yes");
    booking.Paid = isYes || !pattern::In(paid, nothingPaid);
    if (booking.Paid && !isYes && standsOn(page, paid)) booking.Amount = paid;
}

std::string sentenceOf(const std::vector<std::string>& parts) {
    if (parts.empty()) return "";
    const auto joined = text::Join(parts, ", ");
    const auto first = text::CutRunes(joined, 1);
    return fmt::format("\n{}{}.", text::Upper(first), joined.substr(first.size()));
}

std::string outcomeOf(const BookingDetails& booking) {
    const auto said = text::Quote(booking.Said);
    switch (booking.Status) {
    case BookingStatus::Confirmed:
        return fmt::format("Booking confirmed{}{}.\nThe page says {}.", booking.PNR.empty() ? "" : " — PNR ",
                           booking.PNR, said);
    case BookingStatus::Failed:
        return fmt::format("The booking did NOT go through: the page says {}.", said);
    case BookingStatus::Pending:
        return fmt::format("The booking is still pending: the page says {}.", said);
    case BookingStatus::Unpaid:
        return fmt::format("The booking is not paid yet: the page says {}.", said);
    case BookingStatus::Unknown:
        return "The page does not say whether the booking went through.";
    case BookingStatus::Unjudged:
        break;
    }
    return "Whether the booking went through could not be judged: only the page's own words tell.";
}

}  // namespace

BookingDetails ReadBooking(base::Context& ctx, const assistant::AskModel& ask, std::string_view page) {
    const auto flat = text::OneLine(page);
    BookingDetails booking{.PNR = referenceIn(flat)};
    judgeEnd(ctx, ask, page, booking);

    for (matches match(flat, flightNumber); booking.Flight.empty() && match.Next();)
        if (!booking.PNR.contains(match[1] + match[2])) booking.Flight = match[1] + " " + match[2];
    if (matches match(flat, route); match.Next()) booking.Route = match[1] + " → " + match[2];
    if (matches match(flat, writtenDate); match.Next()) booking.Date = match[0];
    for (matches match(flat, pattern::ClockTime); booking.Times.size() < 2 && match.Next();)
        booking.Times.push_back(match[0]);
    if (matches match(page, passenger); match.Next()) booking.Passenger = match[1] + match[2];
    return booking;
}

std::string BookingDetails::Summary() const {
    std::vector<std::string> journey, people;
    if (!Flight.empty()) journey.push_back("flight " + Flight);
    if (!Route.empty()) journey.push_back(Route);
    if (!Date.empty()) journey.push_back(Date);
    if (Times.size() == 2) journey.push_back(text::Join(Times, " → "));
    if (!Passenger.empty()) people.push_back("passenger " + Passenger);
    if (!Amount.empty()) people.push_back("amount paid " + Amount);
    return outcomeOf(*this) + sentenceOf(journey) + sentenceOf(people);
}

std::string BookingDetails::NextStep() const {
    switch (Status) {
    case BookingStatus::Confirmed:
        return "";
    case BookingStatus::Failed:
        return "Next: nothing was booked by this attempt. Tell the person, and offer to go back to the "
               "payment page so they can try again (or another way to pay); check the bank or card "
               "statement before paying twice.";
    case BookingStatus::Unpaid:
        return fmt::format(
            "Next: the person has not paid {}yet. Hand the payment page back to them (browser_ask_user) if "
            "they still want to book. Where the page says that the order is placed, only the payment is "
            "missing: do not order again.",
            Paid ? "all of it " : "");
    case BookingStatus::Pending:
        return fmt::format(
            "Next: it has not been confirmed yet. Tell the person to wait for the confirmation email or SMS, "
            "or check the booking later on the site's \"My trips\" / \"Manage booking\" page with the PNR{}.",
            Paid ? "; do not pay again meanwhile" : "");
    case BookingStatus::Unjudged:
        return "Next: tell the person what the page says about the booking, in its own words; say neither that "
               "it is booked nor that it isn't where the page doesn't.";
    case BookingStatus::Unknown:
        break;
    }
    return fmt::format("Next: read the page (browser_read) or ask the person how the payment went{}.",
                       Paid ? "; do not pay again meanwhile" : "");
}

std::string TicketFileName(std::string_view file, const BookingDetails& booking) {
    std::string name(text::Trim(files::Base(file)));
    if (name.empty() || name == "." || name == "/")
        name = "e-ticket-" + (booking.PNR.empty() ? base::Time::Now().Local().Format("%Y-%m-%d") : booking.PNR);
    RE2::GlobalReplace(&name, *unsafeInFileName, "-");
    return text::Lower(name).ends_with(".pdf") ? name : name + ".pdf";
}

}  // namespace tools
