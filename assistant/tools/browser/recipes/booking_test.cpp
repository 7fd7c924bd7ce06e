#include "assistant/tools/browser/recipes/booking.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace tools {
namespace {

using enum BookingStatus;
using testing::HasSubstr;
using testing::Not;

BookingDetails read(const std::string& page, const std::string& answer = "") {
    base::Context ctx;
    const auto ask = [&](base::Context&, const assistant::ModelQuestion& question) {
        EXPECT_EQ(question.Material, page);
        return answer.empty() ? std::nullopt : std::optional(answer);
    };
    return ReadBooking(ctx, ask, page);
}

TEST(Booking, EndsAsTheModelReadsIt) {
    const auto* page = "Thanks for your request!\nYour host’s “yes” is still missing. Total $640";
    const auto* yes = "SAYS: Your host's \"yes\" is still missing.";
    const struct {
        std::string answer;
        BookingStatus status;
        bool paid = false;
        const char* amount = "";
    } cases[] = {
        {std::string("END: REQUESTED\nPAID: no\n") + yes, Pending},
        {std::string("end: Confirmed \n\nPAID: $640\n") + yes, Confirmed, true, "$640"},
        {std::string("**END:** CONFIRMED\n**PAID:** yes\n") + yes, Confirmed, true},
        {std::string("END: CONFIRMED\nPAID: $64\n") + yes, Confirmed, true},
        {std::string("END: REQUESTED\nPAID: No, $640 is only held\n") + yes, Pending},
        {"END: UNPAID\nPAID: no\nSAYS: Thanks for your request! Your host", Unpaid},
        {"END: FAILED\nPAID: no\nSAYS: Total $640", Failed},
        {"END: UNSAID\nPAID: none\nSAYS:", Unknown},
        // What the page doesn't say is no answer, nor is any other form.
        {"END: CONFIRMED\nPAID: $640\nSAYS: Your booking is confirmed.", Unjudged},
        {"END: CONFIRMED\nPAID: $640\nSAYS: \"\"", Unjudged},
        {"END: BOOKED\nPAID: no\nSAYS: Total $640", Unjudged},
        {"It is confirmed.", Unjudged},
        {"", Unjudged},
    };
    for (const auto& c : cases) {
        const auto booking = read(page, c.answer);
        EXPECT_EQ(booking.Status, c.status) << c.answer;
        EXPECT_EQ(booking.Paid, c.paid) << c.answer;
        EXPECT_EQ(booking.Amount, c.amount) << c.answer;
    }
}

TEST(Booking, IsToldWithThePagesOwnWords) {
    const std::string flight =
        "PNR: AB1234\n6E-2131 JAI to DEL\nSat, 5 Dec 2026 09:45 11:05 12:00\nPassenger 1: Ms Mira Rao\nSeat "
        "Four\nTotal paid: ₹4,999.50";
    EXPECT_EQ(read(flight, "END: CONFIRMED\nPAID: ₹4,999.50\nSAYS: Total paid: ₹4,999.50").Summary(),
              "Booking confirmed — PNR AB1234.\nThe page says \"Total paid: ₹4,999.50\".\n"
              "Flight 6E 2131, JAI → DEL, Sat, 5 Dec 2026, 09:45 → 11:05.\n"
              "Passenger Ms Mira Rao, amount paid ₹4,999.50.");
    EXPECT_EQ(read("Your bank\nsaid no.", "END: FAILED\nPAID: no\nSAYS: Your bank\nsaid no.").Summary(),
              R"(The booking did NOT go through: the page says "Your bank said no.".)");
    for (const auto* end : {"REQUESTED", "UNPAID", "UNSAID"}) {
        const auto next = [&](const std::string& paid) {
            return read("One moment", fmt::format("END: {}\nPAID: {}\nSAYS: One moment", end, paid)).NextStep();
        };
        EXPECT_THAT(next("no"), Not(HasSubstr("pay again"))) << end;
        EXPECT_NE(next("yes"), next("no")) << end;
    }
}

TEST(Booking, HasTheReferenceThatIsNamedOne) {
    const std::pair<const char*, const char*> cases[] = {
        {"PNR: ab12cd", "AB12CD"},
        {"Booking reference number: XK12Z9", "XK12Z9"},
        {"Your PNR is QWERTY", "QWERTY"},
        {"PNR no. NO1234", "NO1234"},
        {"Find it by PNR number. Confirmation code # ZZTOPS", "ZZTOPS"},
        {"Your booking reference follows by mail", ""},
        {"PNR STATUS", ""},
        {"PNR: NUMBER", ""},
        {"Booking reference: pending", ""},
    };
    for (const auto& [page, reference] : cases) EXPECT_EQ(read(page).PNR, reference) << page;
}

TEST(Booking, NamesTheTicketPlainly) {
    const std::pair<const char*, const char*> cases[] = {{"", "e-ticket-AB12CD.pdf"},
                                                         {"/", "e-ticket-AB12CD.pdf"},
                                                         {"../tickets/my ticket", "my-ticket.pdf"},
                                                         {"Trip.PDF", "Trip.PDF"}};
    for (const auto& [file, name] : cases) EXPECT_EQ(TicketFileName(file, {.PNR = "AB12CD"}), name);
}

}  // namespace
}  // namespace tools
