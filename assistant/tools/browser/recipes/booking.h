// What the page that a payment led to says about the booking.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace tools {

enum class BookingStatus {
    Confirmed,
    Failed,
    Pending,
    Unpaid,
    Disputed,  // the page says that it is confirmed, but also that it isn't, or is still a payment page
    Unknown,
};

// What the page does not say is empty.
struct BookingDetails {
    BookingStatus Status = BookingStatus::Unknown;
    std::string Said;  // the page's own words about the outcome
    std::string But;   // those against it, when it is disputed; empty: the address is
    std::string PNR, Flight, Route, Date;
    std::vector<std::string> Times;  // two at most
    std::string Passenger, Amount;

    std::string Summary() const;
    std::string NextStep() const;  // empty when it is confirmed
};

BookingDetails ReadBooking(std::string_view page, const std::string& address);

// A plain name that ends in ".pdf": of the `file` that was asked for, else of the booking.
std::string TicketFileName(std::string_view file, const BookingDetails& booking);

}  // namespace tools
