#include "assistant/tools/browser/recipes/booking.h"

#include <gmock/gmock.h>

namespace tools {
namespace {

using enum BookingStatus;

TEST(Booking, TellsHowItWent) {
    const struct {
        const char *page, *path;
        BookingStatus status;
        const char* reference = "";
    } cases[] = {
        {"PNR: ab12cd", "/done", Confirmed, "AB12CD"},
        {"Booking reference number: XK12Z9", "/done", Confirmed, "XK12Z9"},
        {"Your PNR is QWERTY", "/done", Confirmed, "QWERTY"},
        {"PNR no. NO1234", "/done", Confirmed, "NO1234"},
        {"Find it by PNR number. Confirmation code # ZZTOPS", "/done", Confirmed, "ZZTOPS"},
        {"Thank you for booking", "/done", Confirmed},
        {"Your booking reference follows by mail", "/done", Unknown},
        {"PNR STATUS", "/done", Unknown},
        {"PNR: NUMBER", "/done", Unknown},
        {"Booking reference: pending", "/done", Unknown},
        {"Payment failed. PNR: AB12CD", "/done", Failed, "AB12CD"},
        {"Your booking is confirmed", "/checkout", Disputed},
        {"Order received\nThank you for your order. Order number: 1234", "/checkout/order-received/1234",
         Disputed},
        {"Choose how to pay\nTotal: $240", "/checkout", Unpaid},
        {"PNR: AB12CD", "/book#payment", Unpaid, "AB12CD"},
        {"PNR: AB12CD will be confirmed once you pay", "/payment", Unpaid, "AB12CD"},
        {"Booking confirmed. PNR: AB12CD", "/payment/done", Confirmed, "AB12CD"},
        {"PNR: AB12CD, awaiting payment", "/done", Unpaid, "AB12CD"},
        {"Awaiting payment confirmation", "/done", Pending},
        {"Your booking is not yet confirmed", "/done", Pending},
        {"Booking confirmed.\nIf the payment failed, call us.\nPayment failed? See below", "/done", Confirmed},
        {"Your booking is confirmed, and you get a mail once the ticket is issued.", "/done", Confirmed},
        {"Review your trip. Your booking will be confirmed after payment.", "/review", Unpaid},
        {"Your booking will be confirmed once the payment is verified.", "/done", Pending},
        {"Your card was declined.", "/done", Failed},
        {"Card declined", "/done", Failed},
        {"Booking confirmed\nThe card has been declined", "/done", Disputed},
        {"Your payment was successful but your booking has failed.", "/done", Failed},
        {"We were unable to process your payment", "/payment", Failed},
        {"Thanks for your order!", "/checkout/done", Disputed},
        {"Purchase complete", "/payment/status", Disputed},
        {"Vielen Dank für Ihre Bestellung!", "/checkout/danke", Disputed},
        {"You're all set! Your table is booked.", "/done", Confirmed},
        {"Your trip\nComplete your payment", "/review", Unknown},
        {"Payment received. We are processing your booking.", "/done", Pending},
        {"Your booking is confirmed after we receive your payment. PNR: AB12CD", "/done", Pending, "AB12CD"},
        {"Your seats are held for 10 minutes. PNR: AB12CD\nPay now", "/review", Disputed, "AB12CD"},
        {"Booking confirmed, PNR AB12CD. An earlier payment failed.", "/payment/done", Disputed, "AB12CD"},
        // Nobody has paid yet.
        {"Instantly confirmed, free cancellation.\nPay now", "/trip", Unknown},
        {"Basket\nOrder placed before 2 pm arrives tomorrow.\nGo to checkout", "/basket", Unknown},
        {"Confirmed availability\nTotal 240 EUR\nPay", "/review", Unknown},
        {"\"Booking confirmed in minutes!\" Ann\nBook and pay", "/review", Unknown},
        {"Your booking is confirmed.\nPay 240 EUR", "/done", Disputed},
        {"Your room is confirmed. Please transfer the deposit within 3 days.", "/done", Disputed},
        {"Thank you for your reservation. Pay within 24 hours to keep it.", "/done", Disputed},
        {"Reservation confirmed\nBalance due: €120.50", "/done", Disputed},
        {"Your order is confirmed\nPlace order", "/done", Disputed},
        {"Booking reference: AB12CD\nPay $240.50", "/trip", Disputed, "AB12CD"},
        {"Confirmed! PNR: AB12CD\nMake a payment", "/trip", Disputed, "AB12CD"},
        {"Reservation complete in 2 steps\nStep 1: details", "/review", Unknown},
        {"98% of trips confirmed\nCheckout", "/basket", Unknown},
        {"Booked successfully, a lovely host\nReserve\nYou won't be charged yet", "/room", Disputed},
        {"Your table is booked once you pay the deposit.\nPay deposit", "/table", Pending},
        {"Your order has been placed\nStatus: Unpaid", "/done", Disputed},
        {"Order received. We are waiting for your payment.", "/done", Disputed},
        {"Booking confirmed, subject to payment within 24 hours", "/done", Disputed},
        {"Reservation confirmed\nOutstanding balance: 340.00 EUR", "/done", Disputed},
        {"Thank you for your order!\nPay with TWINT", "/done", Disputed},
        {"Vielen Dank für Ihre Buchung\nJetzt bezahlen", "/done", Disputed},
        {"Vielen Dank für Ihre Bestellung!\nZahlung ausstehend", "/done", Disputed},
        {"Danke für Ihre Buchung. Bitte überweisen Sie 45 €.", "/done", Disputed},
        {"Merci pour votre commande\nPayer 45 €", "/done", Disputed},
        {"Merci pour votre réservation. Le paiement a été refusé.", "/done", Disputed},
        {"Gracias por su compra\nPago pendiente", "/done", Disputed},
        {"Grazie per il tuo ordine\nIn attesa di pagamento", "/done", Disputed},
        {"Merci pour votre commande. Veuillez effectuer le virement.", "/done", Disputed},
        {"Your order ships after the payment is confirmed.", "/done", Unknown},
        {"You get a mail after your reservation request is confirmed.", "/done", Unknown},
        {"Cart\nPayment\nOrder complete\nYour name", "/details", Unknown},
        {"1 Details 2 Payment 3 Booking confirmed\nContinue", "/details", Unknown},
        // It is paid, or to be paid there.
        {"Cart\nPayment\nOrder complete\nThank you for your order", "/done", Confirmed},
        {"Reservation confirmed. If you cancel after 3 January, you pay $80.", "/done", Confirmed},
        {"Your order is confirmed\nPay 0 EUR now\nWays to pay", "/done", Confirmed},
        {"Your booking in Rome is confirmed.\nPrice €240", "/done", Confirmed},
        {"Your table for two with Dr. Berg on 14 May has been confirmed", "/done", Confirmed},
        {"Merci pour votre commande\nPayer plus tard, comment ?", "/done", Confirmed},
        {"Confirmed\nPNR: AB12CD", "/payment/done", Confirmed, "AB12CD"},
        {"Order #1234 is confirmed. Paid with Google Pay $240. Nothing to pay now.", "/done", Confirmed},
        {"Your reservation is confirmed. Pay €240.50 at the hotel. Balance due: €0.00", "/done", Confirmed},
        {"Your table is now confirmed. You don't need to pay now.", "/done", Confirmed},
        {"Order placed 27 December 2026\nPayment options\nBuy now, pay later with a card", "/orders",
         Confirmed},
    };
    for (const auto& c : cases) {
        const auto booking = ReadBooking(c.page, std::string("https://air.example") + c.path);
        EXPECT_EQ(booking.Status, c.status) << c.page;
        EXPECT_EQ(booking.PNR, c.reference) << c.page;
    }
}

TEST(Booking, SumsUpThePage) {
    const auto summary = [](const std::string& page) { return ReadBooking(page, "/done").Summary(); };
    EXPECT_EQ(summary("PNR: AB1234\n6E-2131 JAI to DEL\nSat, 5 Dec 2026 09:45 11:05 12:00\n"
                      "Passenger 1: Ms Mira Rao\nSeat Four\nTotal paid: ₹4,999.50"),
              "Booking confirmed — PNR AB1234.\nFlight 6E 2131, JAI → DEL, Sat, 5 Dec 2026, 09:45 → 11:05.\n"
              "Passenger Ms Mira Rao, amount paid ₹4,999.50.");
    EXPECT_EQ(
        summary("Shop\nPayment  declined\n\nYour bank said no at 10:15.\nHome"),
        R"(The booking did NOT go through: the page says "Payment declined: Your bank said no at 10:15.".)");
    EXPECT_EQ(summary("Hello. Your payment\nis pending for now! Bye"),
              R"(The booking is still pending: the page says "Your payment\nis pending for now!".)");
    EXPECT_EQ(summary("Payment pending\nWe will write when your bank has agreed."),
              "The booking is still pending: the page says "
              "\"Payment pending: We will write when your bank has agreed.\".");
    EXPECT_EQ(summary("Booking confirmed. An earlier payment failed."),
              "The page says two things: \"Booking confirmed.\", but also \"An earlier payment failed.\".");
    EXPECT_EQ(summary("Trip confirmed! Complete your payment to get the ticket. Bye"),
              "The page says two things: \"Trip confirmed!\", but also \"Complete your payment to get the "
              "ticket.\".");
    EXPECT_EQ(ReadBooking("Thank you for your order.", "/checkout/done").Summary(),
              R"(The page says "Thank you for your order.", but its address is that of a payment page.)");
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
