#include "assistant/tools/browser/recipes/booking.h"

#include <fmt/format.h>

#include <algorithm>

#include "assistant/tools/browser/core/action_log.h"
#include "assistant/tools/browser/core/report.h"
#include "assistant/tools/browser/recipes/making/patterns.h"
#include "base/files/files.h"
#include "base/text_forms.h"

namespace tools {
namespace {

using pattern::In;

const re2::LazyRE2 failedWords{
    R"((?i)\b(card|payment)\s+(was|has\s+been|is)\s+(declined|refused|rejected|not\s+accepted)\b|)"
    R"(\b(card|payment|transaction|booking|order)\s+(did\s+not|didn['’]t)\s+go\s+through\b|)"
    R"(\bunable\s+to\s+(process|complete)\s+(your|the|this)\s+(payment|transaction|booking|order)\b|)"
    R"(\b(card|payment|transaction|booking|order)\s+(has\s+)?(failed|was\s+declined|declined|)"
    R"((was\s+)?unsuccessful|could\s+not\s+be\s+(processed|completed)|was\s+not\s+(successful|completed))|)"
    R"(\b(otp|one[- ]time\s+(password|code)|session)\s+(has\s+)?(expired|timed\s+out)|\btimed\s+out\b|)"
    R"(\binsufficient\s+(funds|balance)\b|)"
    R"(\bwe\s+could\s?n[o']t\s+(process|complete)\s+(your\s+)?(payment|booking))"};
const re2::LazyRE2 pendingWords{
    R"((?i)\b(payment|booking|transaction|order)\s+(is\s+)?)"
    R"((pending|being\s+processed|under\s+process|on\s+hold|awaiting\s+confirmation)|)"
    R"(\bpending\s+confirmation\b|\bprocessing\s+your\s+(payment|booking)\b|)"
    R"(\bawaiting\s+(payment\s+)?confirmation\b|)"
    R"(\bfor\s+your\s+(booking|reservation|appointment)\s+(request|enquiry|inquiry)\b|)"
    R"(\b(booking|reservation|appointment)\s+request\s+((has|was)\s+(been\s+)?)?(sent|received)\b|)"
    R"(\brequest\s+is\s+(waiting|pending)\b|\banfrage\b[^.!?]*\b(geschickt|gesendet|gestellt)\b|\berst\s+gültig\b)"};
const re2::LazyRE2 awaitingPayment{R"((?i)\bawaiting\s+payment\b(\s+confirmation\b)?)"};
// "Will be confirmed after payment". Once a payment is processed or verified, it has been made.
const re2::LazyRE2 promisedForPayment{
    R"((?i)\b(confirmed|booked|reserved|issued|completed?)\b[^.!?]*\b(after|once|when|upon|until|on|only\s+if)\s+)"
    R"((you\s+|the\s+|your\s+|full\s+)*(have\s+)?(pay|paid|payment)\b)"
    R"((\s+(is|has\s+been)\s+(made|complete[d]?))?\s*([.,;!\n]|$))"};
// "Order placed before 2 pm arrives tomorrow" tells what is so of any.
const re2::LazyRE2 condition{
    R"((?i)\b(if|unless|in\s+case|in\s+the\s+event|should\s+(you|your|the|a|any)|when(ever)?|once|until|as\s+soon\s+as|)"
    R"((placed|received|confirmed|booked|completed?)\s+(before|within|instantly|immediately|in\s+(\d|minutes|seconds)))\b)"};
const re2::LazyRE2 confirmedWords{
    R"((?i)\b(booking|reservation|trip|ticket|order|purchase|appointment|table|room|seat|stay|flight)\s+)"
    R"(((no\.?\s*|number\s+)?#?\s*[A-Z-]*\d[A-Z0-9-]*\s+)?((is|are|was|has\s+been|have\s+been)\s+)?(now\s+)?)"
    R"((confirmed|successful|completed?)\b|\border\s+((is|was|has\s+been)\s+)?(received|placed)\b|)"
    R"(\byour\b[^.!?|]*\s(is|are)\s+(now\s+)?booked\b|)"
    // "Your table for two at Luigi's is confirmed", but not "your order ships after the payment is confirmed".
    R"(\byour\s+(booking|reservation|trip|order|appointment|table|room|stay|flight)\s+)"
    R"((((in|at|for|with|of|from|to|on|by|and|the|an?|two|people|guests?|nights?)|(?-i:[\p{Lu}\d])[^\s.!?|,;]*[.,]?)\s+)+)"
    R"((is|has\s+been)\s+(now\s+)?confirmed\b|)"
    R"((\byour|\d)\s+(bookings|reservations|tickets|orders|seats|rooms)\s+((are|have\s+been)\s+)?(now\s+)?confirmed\b|)"
    R"(\b(thank\s+you|thanks)\s+for\s+(booking|your\s+(booking|reservation|purchase|payment|order))\b|)"
    R"(\b(vielen\s+dank|danke)\s+für\s+(ihre|deine)[nr]?\s+(buchung|bestellung|einkauf|zahlung)\b|)"
    R"(\bmerci\s+pour\s+votre\s+(commande|réservation|achat|paiement)\b|)"
    R"(\bgracias\s+por\s+(su|tu)\s+(compra|pedido|reserva|pago)\b|)"
    R"(\bgrazie\s+per\s+(il\s+(tuo|suo)|la\s+(tua|sua))\s+(ordine|acquisto|pagamento|prenotazione)\b|)"
    R"(\bbooked\s+successfully\b|\bsuccessfully\s+booked\b)"};
const re2::LazyRE2 confirmedAlone{R"((?i)\bconfirmed\b)"};  // says something only beside a reference
const re2::LazyRE2 paidWords{
    R"((?i)\b(payment|transaction)\s+((is|was|has\s+been)\s+)?(successful|completed?|received|approved)\b)"};
const re2::LazyRE2 notConfirmed{
    R"((?i)(\bnot|\bcannot|n['’]t|\bwill|\byet\s+to)\s+(yet\s+)?(be\s+|been\s+)?confirmed\b)"};
const re2::LazyRE2 confirmedLater{
    R"((?i)\b((confirmed|booked)[ \t]+(only[ \t]+)?(after|if|once|when|until|upon|on[ \t]+receipt|subject[ \t]+to))\b)"};
// On a button, or in a sentence.
const re2::LazyRE2 asksToPay{
    R"((?im)\bpay\s+(now\b|securely\b|(\p{Sc}|rs\.?|(?-i:[A-Z]{3}))\s?[1-9]|[1-9][\d.,]*\s?(\p{Sc}|(?-i:[A-Z]{3})\b))|)"
    R"(^\W*pay\W*$|(^|[.!?]\s+)pay\s+(within|by|before|until|with|the|your|a|for|online|deposit|invoice)\b|)"
    R"(\b(unpaid|not\s+(yet\s+)?paid)\b|\bsubject\s+to\s+payment\b|\bscan\b[^.!?\n]*\bto\s+pay\b|)"
    R"(\b(wait(ing)?\s+for|await(ing)?)\s+(your|the)\s+(bank\s+)?(payment|transfer|deposit)\b|)"
    R"(\bjetzt\s+(be)?zahlen\b|\bpayer\s+maintenant\b|\bpagar\s+ahora\b|\bpaga\s+ora\b|)"
    R"(^\W*((be)?zahlen|payer|pagar|paga)(\s+\p{Sc}?\s?[1-9][\d.,]*\s?(\p{Sc}|(?-i:[A-Z]{3}))?)?\W*$|)"
    R"(\b(kosten|zahlungs)pflichtig\s+(buchen|bestellen)\b|\bbitte\s+überweisen\b|)"
    R"(\bzahlung\s+(ist\s+)?(noch\s+)?(ausstehend|offen|fehlgeschlagen)\b|\bwarten\s+auf\s+(ihre|deine|die)\s+zahlung|)"
    R"(\ben\s+attente\s+d[eu]\s+(votre\s+)?paiement\b|\bpaiement\s+(est\s+|a\s+été\s+)?(en\s+attente|refusé|échoué)|)"
    R"(\bpendiente\s+de\s+pago\b|\bpago\s+(está\s+|ha\s+sido\s+)?(pendiente|rechazado|fallido)\b|)"
    R"(\beffectuer\s+(le|un|votre)\s+(paiement|virement)\b|\brealice\s+(el|la|una)\s+(pago|transferencia)\b|)"
    R"(\beffettua(re)?\s+(il|un)\s+(pagamento|bonifico)\b|)"
    R"(\bin\s+attesa\s+d(i|el)\s+pagamento\b|\bpagamento\s+(è\s+)?(in\s+(attesa|sospeso)|rifiutato|non\s+riuscito)\b|)"
    R"(\bplease\s+(pay|transfer)\b|\bwon['’]t\s+be\s+charged\s+yet\b|)"
    R"(\b(book|buy|confirm|review|reserve|accept)\s*(and|&)\s*pay\b|\bplace\s+(your\s+|the\s+)?order\b|)"
    R"(\b(proceed|continue|go)\s+to\s+(pay(ment)?|checkout)\b|\b(make|submit)\s+(a\s+|your\s+|the\s+)?payment\b|)"
    R"(\bcomplete\s+(your\s+|the\s+)?(payment|purchase)\b|)"
    R"(\b((amount|balance|total|payment)\s+(due|to\s+pay)|outstanding\s+(balance|amount))\b\W*((?-i:[A-Z]{3})\s?)?[1-9])"};
// "Paid with Google Pay $240", "Nothing to pay now", and "If you cancel later, you pay $80".
const re2::LazyRE2 notAsked{R"((?i)(\b(google|apple|samsung|amazon)|\bnothing(\s+(left|more|else))?(\s+to)?|)"
                            R"((\b(no|not|never)|n['’]t)(\s+(need|have|required))?(\s+to)?|)"
                            R"(\bcancel\b[^.!?\n]*\byou(['’]ll|\s+will)?(\s+have\s+to)?)\s+$)"};
// "Pay $240 at the hotel."
const re2::LazyRE2 askedLater{
    R"((?i)^([^.!?\n]|\.\d){0,40}?\b(at\s+((the|your|our)\s+)?(hotel|property|accommodation|venue|restaurant|)"
    R"(reception|desk|counter|door|station|store|shop|clinic|check-?in|pick-?up)|)"
    R"((up)?on\s+(arrival|site|delivery|board)|when\s+you\s+(arrive|stay|check))\b)"};
// "Details > Payment > Order complete" stands above each of these pages.
const re2::LazyRE2 lastStep{R"((?i)\b(payment|billing|checkout(\s+details)?)\s*[|>›→»·/]?\s*(\d\W{0,2})?)"
                            R"((order|booking|reservation)\s+(completed?|confirmed)\b)"};
const re2::LazyRE2 newLine{R"(\n\s*([^a-z\s]))"};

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
const re2::LazyRE2 amountPaid{
    R"((?i)\b(?:amount\s+paid|total\s+paid|you\s+paid|paid|grand\s+total|total\s+(?:fare|amount|price)|total))"
    R"(\s*[:\-–]?\s*((?:₹|rs\.?|inr|\$|€|£|usd|eur|aed)\s?[\d,]+(?:\.\d{1,2})?))"};
const re2::LazyRE2 writtenDate{
    R"((?i)\b(?:(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*,?\s+)?\d{1,2}\s+)"
    R"((?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*,?\s+\d{4}\b|\b\d{4}-\d{2}-\d{2}\b)"};
const re2::LazyRE2 unsafeInFileName{"[^A-Za-z0-9._-]+"};

// The matches of a pattern from left to right, each with its first two groups.
class matches {
public:
    matches(std::string_view text, const re2::LazyRE2& pattern) : text(text), pattern(*pattern) {}

    bool Next() {
        const int groups = std::min(pattern.NumberOfCapturingGroups(), 2);
        return pattern.Match(text, End(), text.size(), RE2::UNANCHORED, found, 1 + groups);
    }
    std::string operator[](int group) const { return std::string(found[group]); }
    std::size_t End() const { return found[0].data() ? found[0].data() - text.data() + found[0].size() : 0; }
    std::size_t Start() const { return End() - found[0].size(); }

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

bool awaitsPayment(std::string_view text) {
    for (matches match(text, awaitingPayment); match.Next();)
        if (match[1].empty()) return true;
    return false;
}

// "If the payment failed, call us" says nothing about this one, nor does "Payment failed?" above the answer.
// Blanks stand in their place.
std::string withoutConditions(std::string_view page) {
    std::string stated(page);
    for (std::size_t at = 0; at < page.size();) {
        auto end = page.find_first_of(".!?\n", at);
        // A line may end in the middle of a sentence.
        while (end < page.size() && page[end] == '\n') {
            const auto next = page.find_first_not_of(" \t\r\n", end);
            if (next == page.npos || page[next] < 'a' || page[next] > 'z') break;
            end = page.find_first_of(".!?\n", next);
        }
        end = std::min(end, page.size());
        const auto sentence = page.substr(at, end - at);
        re2::StringPiece word;
        const auto depends = [&](const re2::LazyRE2& pattern) {
            return pattern->Match(sentence, 0, sentence.size(), RE2::UNANCHORED, &word, 1);
        };
        const bool asks = end < page.size() && page[end] == '?';
        auto unsaid = end;
        if (asks)
            unsaid = at;
        else if (depends(confirmedLater) || depends(condition))
            unsaid = word.data() - page.data();
        for (; unsaid < end; unsaid++)
            if (stated[unsaid] != '\n') stated[unsaid] = ' ';
        at = end + 1;
    }
    return stated;
}

// These find the pattern in `stated`, which is as long as the page, and give the page's own words.
std::string sentenceAround(std::string_view page, std::string_view stated, const re2::LazyRE2& pattern) {
    constexpr std::size_t before = 60, after = 100;
    constexpr auto stops = ".!?\n";
    matches match(stated, pattern);
    if (!match.Next()) return "";
    auto from = text::CutBytes(page, match.Start() - std::min(match.Start(), before)).size();
    if (const auto stop = page.substr(from, match.Start() - from).find_last_of(stops); stop != page.npos)
        from += stop + 1;
    auto tail = text::CutBytes(page.substr(match.End()), after);
    if (const auto stop = tail.find_first_of(stops); stop != page.npos) tail = tail.substr(0, stop + 1);
    return std::string(text::Trim(page.substr(from, match.End() - from + tail.size())));
}

std::string saidAround(std::string_view page, std::string_view stated, const re2::LazyRE2& pattern) {
    const auto lines = text::Split(page, "\n"), statedLines = text::Split(stated, "\n");
    for (std::size_t at = 0; at < lines.size(); at++) {
        if (!In(text::OneLine(statedLines[at]), pattern)) continue;
        auto said = text::OneLine(lines[at]);
        // A heading has its reason below it.
        const auto next = std::find_if(lines.begin() + at + 1, lines.end(),
                                       [](auto one) { return !text::Trim(one).empty(); });
        if (said.size() < 30 && next != lines.end()) said += ": " + text::OneLine(*next);
        return text::Abridge(said, 220);
    }
    return sentenceAround(page, stated, pattern);
}

// The sentence that asks for money; empty when none does.
std::string demandIn(std::string_view page) {
    static const RE2 sentenceEnd(R"([.!?]\s|\n)");
    for (matches match(page, asksToPay); match.Next();) {
        auto before = page.substr(0, match.Start()), after = page.substr(match.End());
        if (In(before, notAsked) || In(after, askedLater)) continue;
        for (re2::StringPiece rest(before); RE2::FindAndConsume(&rest, sentenceEnd);) before = rest;
        if (re2::StringPiece rest(after); RE2::FindAndConsume(&rest, sentenceEnd))
            after.remove_suffix(rest.size());
        return text::Abridge(text::OneLine(page.substr(before.data() - page.data(),
                                                       after.data() + after.size() - before.data())),
                             220);
    }
    return "";
}

void readStatus(const std::string& page, bool onPaymentPage, BookingDetails& booking) {
    using enum BookingStatus;
    const auto stated = withoutConditions(page), flat = text::OneLine(stated), whole = text::OneLine(page);
    // "Your trip", and below it "Complete your payment", are two things.
    auto affirmed = stated;
    RE2::GlobalReplace(&affirmed, *newLine, R"( | \1)");
    affirmed = text::OneLine(affirmed);
    RE2::GlobalReplace(&affirmed, *lastStep, "");
    const bool denied = RE2::GlobalReplace(&affirmed, *notConfirmed, "") > 0 || In(page, confirmedLater);
    const bool referenced = !booking.PNR.empty();
    const auto& bookedWords = referenced && !In(affirmed, confirmedWords) ? confirmedAlone : confirmedWords;
    const bool isBooked = In(affirmed, bookedWords), inWords = isBooked || In(affirmed, paidWords);
    const auto said = [&](const re2::LazyRE2& words) {
        const auto found = saidAround(page, stated, words);
        return found.empty() ? saidAround(page, page, words) : found;
    };
    const auto& affirming = isBooked ? bookedWords : paidWords;
    const auto says = [&](BookingStatus status, const re2::LazyRE2& words) {
        booking.Status = status;
        booking.Said = said(words);
        // What is paid may well be pending.
        if (!isBooked && (!inWords || status == Pending)) return;
        auto yes = said(affirming), no = booking.Said;
        if (yes == no) {
            yes = sentenceAround(page, stated, affirming);
            no = sentenceAround(page, stated, words);
        }
        if (yes == no) return;  // "The payment was successful, but the booking has failed"
        booking.Status = Disputed;
        booking.Said = yes;
        booking.But = no;
    };

    if (In(flat, failedWords)) return says(Failed, failedWords);
    if (awaitsPayment(whole)) return says(Unpaid, awaitingPayment);
    if (In(whole, promisedForPayment)) return says(Unpaid, promisedForPayment);
    if (In(flat, pendingWords)) return says(Pending, pendingWords);
    if (onPaymentPage && !inWords) {
        booking.Status = Unpaid;  // the reference may be of what is only held
    } else if (denied && !inWords) {
        says(Pending, In(page, confirmedLater) ? confirmedLater : notConfirmed);
    } else if (inWords || referenced) {
        booking.Status = Confirmed;
        booking.Said = inWords ? said(affirming) : "PNR " + booking.PNR;
        // Many shops confirm at such an address; others speak of a confirmation before they are paid.
        if (onPaymentPage && !referenced) booking.Status = Disputed;
        booking.But = demandIn(page);
        if (booking.But.empty()) return;
        booking.Status = Disputed;
        if (booking.Said.contains(booking.But)) booking.Said = sentenceAround(page, stated, affirming);
    }
}

std::string sentenceOf(const std::vector<std::string>& parts) {
    if (parts.empty()) return "";
    const auto joined = text::Join(parts, ", ");
    const auto first = text::CutRunes(joined, 1);
    return fmt::format("\n{}{}.", text::Upper(first), joined.substr(first.size()));
}

std::string outcomeOf(const BookingDetails& booking) {
    switch (booking.Status) {
    case BookingStatus::Confirmed:
        return booking.PNR.empty() ? "Booking confirmed." : "Booking confirmed — PNR " + booking.PNR + ".";
    case BookingStatus::Failed:
        return fmt::format("The booking did NOT go through: the page says {}.", text::Quote(booking.Said));
    case BookingStatus::Pending:
        return fmt::format("The booking is still pending: the page says {}.", text::Quote(booking.Said));
    case BookingStatus::Unpaid:
        return "The tab is still on the payment page: nothing says it was paid.";
    case BookingStatus::Disputed:
        if (booking.But.empty())
            return fmt::format("The page says {}, but its address is that of a payment page.",
                               text::Quote(booking.Said));
        return fmt::format("The page says two things: {}, but also {}.", text::Quote(booking.Said),
                           text::Quote(booking.But));
    case BookingStatus::Unknown:
        break;
    }
    return "The page does not say whether the booking went through.";
}

}  // namespace

BookingDetails ReadBooking(std::string_view page, const std::string& address) {
    const auto flat = text::OneLine(page);
    BookingDetails booking{.PNR = referenceIn(flat)};
    readStatus(std::string(page), In(PathOf(address), pattern::PaymentPage), booking);

    for (matches match(flat, flightNumber); booking.Flight.empty() && match.Next();)
        if (!booking.PNR.contains(match[1] + match[2])) booking.Flight = match[1] + " " + match[2];
    if (matches match(flat, route); match.Next()) booking.Route = match[1] + " → " + match[2];
    if (matches match(flat, writtenDate); match.Next()) booking.Date = match[0];
    for (matches match(flat, pattern::ClockTime); booking.Times.size() < 2 && match.Next();)
        booking.Times.push_back(match[0]);
    if (matches match(page, passenger); match.Next()) booking.Passenger = match[1] + match[2];
    if (matches match(flat, amountPaid); match.Next()) booking.Amount = match[1];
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
        return "Next: the person has not paid yet. Hand the payment page back to them (browser_ask_user) "
               "if they still want to book.";
    case BookingStatus::Pending:
        return "Next: the airline has not confirmed it yet. Tell the person to wait for the confirmation "
               "email or SMS, or check the booking later on the site's \"My trips\" / \"Manage booking\" "
               "page with the PNR; do not pay again meanwhile.";
    case BookingStatus::Disputed:
        return "Next: read the page (browser_read) to see which of the two holds for this booking, or ask the "
               "person. Nobody should pay again before that is clear.";
    case BookingStatus::Unknown:
        break;
    }
    return "Next: read the page (browser_read) or ask the person how the payment went.";
}

std::string TicketFileName(std::string_view file, const BookingDetails& booking) {
    std::string name(text::Trim(files::Base(file)));
    if (name.empty() || name == "." || name == "/")
        name = "e-ticket-" + (booking.PNR.empty() ? base::Time::Now().Local().Format("%Y-%m-%d") : booking.PNR);
    RE2::GlobalReplace(&name, *unsafeInFileName, "-");
    return text::Lower(name).ends_with(".pdf") ? name : name + ".pdf";
}

}  // namespace tools
