// What the page that a payment led to says about the booking.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "assistant/ask_model.h"

namespace tools {

enum class BookingStatus {
    Confirmed,  // and nothing is to be paid now
    Failed,
    Pending,  // somebody has yet to accept it
    Unpaid,
    // From here on nothing is known.
    Unknown,   // the page doesn't say
    Unjudged,  // the model gave no usable answer
};

// What the page does not say is empty.
struct BookingDetails {
    BookingStatus Status = BookingStatus::Unjudged;
    std::string Said;  // the page's own words about the outcome
    bool Paid = false;
    std::string Amount;  // that was paid
    std::string PNR, Flight, Route, Date;
    std::vector<std::string> Times;  // two at most
    std::string Passenger;

    std::string Summary() const;
    std::string NextStep() const;  // empty when it is confirmed
};

BookingDetails ReadBooking(base::Context& ctx, const assistant::AskModel& ask, std::string_view page);

// A plain name that ends in ".pdf": of the `file` that was asked for, else of the booking.
std::string TicketFileName(std::string_view file, const BookingDetails& booking);

}  // namespace tools
